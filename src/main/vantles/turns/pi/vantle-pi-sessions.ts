import { isRecord } from '../../../../lib/validation.ts';
import { JsonStore, type JsonStoreStorage } from '../../../storage/json-store.ts';

/** Where one Pi session works. */
export interface VantlePiSession {
  vantleId: string;
  /** The checkout; like the others an absolute path there. */
  cwd: string;
  /** For the files by which the driver and the session's extension talk. */
  root: string;
  /** The app's folder. */
  dataRoot: string;
  /** Holds the account's credentials and Pi's transcripts. */
  agentDirectory: string;
  /** Points Pi at the account. */
  environment: Record<string, string>;
}

interface SessionsDocument {
  sessions: Record<string, VantlePiSession>;
}

/** The Vantle of each Pi session. Kept, so that a session is found again to be read or deleted. */
export class VantlePiSessions {
  readonly #store: JsonStore<SessionsDocument>;

  constructor(storage: JsonStoreStorage) {
    this.#store = new JsonStore(storage, {
      path: 'vantles/pi-sessions.json',
      parse: parseDocument,
      empty: () => ({ sessions: {} }),
      damaged: 'aside',
    });
  }

  /** Before the first question. */
  async load(): Promise<void> {
    await this.#store.read();
  }

  get(sessionId: string): VantlePiSession | undefined {
    return this.#store.current.sessions[sessionId];
  }

  require(sessionId: string): VantlePiSession {
    const session = this.get(sessionId);
    if (!session) throw new Error(`No Vantle is bound to Pi session ${sessionId}, so this turn cannot start there.`);
    return session;
  }

  ids(): string[] {
    return Object.keys(this.#store.current.sessions);
  }

  idsForVantle(vantleId: string): string[] {
    return Object.entries(this.#store.current.sessions).flatMap(([id, session]) =>
      session.vantleId === vantleId ? [id] : [],
    );
  }

  /** For a session that is not known itself, as that of a sub-agent: of those in its checkout the one that was bound last. */
  routeFor(checkout: string): VantlePiSession | undefined {
    const wanted = comparable(checkout);
    return wanted === ''
      ? undefined
      : Object.values(this.#store.current.sessions).findLast(({ cwd }) => comparable(cwd) === wanted);
  }

  async bind(sessionId: string, session: VantlePiSession): Promise<void> {
    if (JSON.stringify(this.get(sessionId)) === JSON.stringify(session)) return;
    await this.#store.update(({ sessions }) => ({
      sessions: { ...without(sessions, sessionId), [sessionId]: session },
    }));
  }

  async forget(sessionId: string): Promise<void> {
    await this.#store.update(({ sessions }) =>
      sessions[sessionId] ? { sessions: without(sessions, sessionId) } : undefined,
    );
  }
}

function without(sessions: SessionsDocument['sessions'], sessionId: string): SessionsDocument['sessions'] {
  return Object.fromEntries(Object.entries(sessions).filter(([id]) => id !== sessionId));
}

function comparable(path: string): string {
  return path.replaceAll('\\', '/').replace(/\/+$/, '');
}

function parseDocument(value: unknown): SessionsDocument {
  const sessions = isRecord(value) && isRecord(value['sessions']) ? value['sessions'] : undefined;
  if (!sessions) throw new Error('Not a list of Pi sessions.');
  return {
    sessions: Object.fromEntries(
      Object.entries(sessions).flatMap(([id, each]) => (isSession(each) ? [[id, each]] : [])),
    ),
  };
}

function isSession(value: unknown): value is VantlePiSession {
  return (
    isRecord(value) &&
    ['vantleId', 'cwd', 'root', 'dataRoot', 'agentDirectory'].every((field) => typeof value[field] === 'string') &&
    isRecord(value['environment'])
  );
}
