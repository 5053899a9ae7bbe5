import { Logger } from '../../../base/logger.ts';
import type { OpenCodeServer } from './server.ts';

const SWEEP_INTERVAL_MS = 60_000;
/** Each server holds some hundred megabytes, and a new one is up in seconds. */
const IDLE_TTL_MS = { shared: 5 * 60_000, turn: 5 * 60_000, isolated: 30 * 60_000 } as const;

/** What a server is started for. */
export interface ServerPurpose {
  /** `shared` serves every project, `turn` one session with its tools, `isolated` one disposable session. */
  kind: keyof typeof IDLE_TTL_MS;
  projectPath: string;
  /** It reads the settings in a project's own files, and starts what they name. */
  loadsProject: boolean;
  /** What its tools were prepared as. */
  runtimeId?: string | undefined;
  /** Changes with the user's own configuration, which a server reads as it starts. */
  configuration?: string;
}

interface Entry {
  readonly purpose: ServerPurpose;
  readonly starting: AbortController;
  readonly ready: Promise<OpenCodeServer>;
  server?: OpenCodeServer;
  usedAt: number;
}

/** The servers of one driver, each under a key. Callers of one key share one start; a server that nothing uses is stopped. */
export class ServerPool {
  readonly #entries = new Map<string, Entry>();
  readonly #isBusy: (server: OpenCodeServer) => boolean;
  #sweep: NodeJS.Timeout | undefined;

  constructor(isBusy: (server: OpenCodeServer) => boolean) {
    this.#isBusy = isBusy;
  }

  /** The key's server; one that was started with other tools or settings is replaced. */
  ensure(
    key: string,
    purpose: ServerPurpose,
    start: (signal: AbortSignal) => Promise<OpenCodeServer>,
  ): Promise<OpenCodeServer> {
    const known = this.#entries.get(key);
    if (known && known.server?.isAvailable !== false && servesAlike(known.purpose, purpose)) {
      known.usedAt = Date.now();
      return known.ready;
    }
    void this.stop(key);
    const starting = new AbortController();
    const entry: Entry = { purpose, starting, usedAt: Date.now(), ready: start(starting.signal) };
    this.#entries.set(key, entry);
    this.#sweep ??= setInterval(() => this.#stopIdle(), SWEEP_INTERVAL_MS).unref();
    void entry.ready
      .then((server) => (entry.server = server).ended)
      .catch(() => undefined)
      .then(() => this.#forget(key, entry));
    return entry.ready;
  }

  /** Starts nothing. */
  running(key: string): OpenCodeServer | undefined {
    const entry = this.#entries.get(key);
    if (!entry?.server?.isAvailable) return undefined;
    entry.usedAt = Date.now();
    return entry.server;
  }

  /** Also one that is still starting. Never fails. */
  async stop(key: string): Promise<void> {
    const entry = this.#entries.get(key);
    if (!entry) return;
    this.#forget(key, entry);
    entry.starting.abort(new Error('OpenCode was stopped before its server was ready'));
    await (entry.server ?? (await entry.ready.catch(() => undefined)))?.stop();
  }

  async stopAll(): Promise<void> {
    await Promise.all(Array.from(this.#entries.keys(), (key) => this.stop(key)));
  }

  /** Stops those of the running servers that run no turn. */
  async stopUnused(isMeant: (purpose: ServerPurpose, idleMs: number) => boolean): Promise<void> {
    const unused = [...this.#entries].filter(
      ([, { server, purpose, usedAt }]) => server && !this.#isBusy(server) && isMeant(purpose, Date.now() - usedAt),
    );
    await Promise.all(unused.map(([key]) => this.stop(key)));
  }

  #stopIdle(): void {
    for (const entry of this.#entries.values())
      if (entry.server && this.#isBusy(entry.server)) entry.usedAt = Date.now();
    void this.stopUnused(({ kind, projectPath }, idleMs) => {
      if (idleMs >= IDLE_TTL_MS[kind]) Logger.info(`Reaping idle OpenCode ${kind} server`, { projectPath });
      return idleMs >= IDLE_TTL_MS[kind];
    });
  }

  #forget(key: string, entry: Entry): void {
    if (this.#entries.get(key) === entry) this.#entries.delete(key);
    if (this.#entries.size > 0) return;
    clearInterval(this.#sweep);
    this.#sweep = undefined;
  }
}

function servesAlike(one: ServerPurpose, other: ServerPurpose): boolean {
  return (
    one.loadsProject === other.loadsProject &&
    one.runtimeId === other.runtimeId &&
    one.configuration === other.configuration
  );
}
