import { stat } from 'node:fs/promises';
import { KeyedQueue } from '../../lib/async/keyed-queue.ts';
import { generateId } from '../../lib/ids.ts';
import { isRecord } from '../../lib/validation.ts';
import { maskMessages } from '../base/secret-masks.ts';
import {
  type CliSessionRecord,
  cliSessionPath,
  cliSessionsFolder,
  findLatestThreadCliSession,
  hashProjectPath,
  requireCliSession,
  type SessionFiles,
  whenDamaged,
} from './cli-session.ts';

const MISSING_SESSION = 'CLI session is unavailable:';

/** The configuration store, as far as drivers use it. */
export interface DriverStorage extends SessionFiles {
  readonly root: string;
  resolve(relativePath: string): string;
  write(relativePath: string, value: unknown): Promise<void>;
  remove(relativePath: string): Promise<void>;
}

/** The sessions of one driver: a file for each, and the live records of those in use. */
export class CliSessionStore {
  /** By session id; every change goes to the record in here before it is saved. */
  readonly live = new Map<string, CliSessionRecord>();
  readonly #driverId: string;
  readonly #storage: DriverStorage;
  readonly #account: Pick<CliSessionRecord, 'accountFolder'>;
  readonly #writes = new KeyedQueue();
  readonly #deleted = new Set<string>();
  /** By live session: the version of its file that the record stands for. */
  readonly #versions = new Map<string, string>();

  constructor(driverId: string, storage: DriverStorage, accountFolder?: string) {
    this.#driverId = driverId;
    this.#storage = storage;
    this.#account = accountFolder === undefined ? {} : { accountFolder };
  }

  async create(projectPath: string, title: string): Promise<string> {
    const id = generateId();
    await this.#keep({
      id,
      title,
      projectPathHash: hashProjectPath(projectPath),
      messages: [],
      createdAt: Date.now(),
      updatedAt: Date.now(),
    });
    return id;
  }

  /** Binds a session that somebody else named to a folder, whether it is known here or not. */
  async adopt(projectPath: string, sessionId: string, title: string): Promise<void> {
    const known = this.live.get(sessionId) ?? (await this.#storage.read(this.#pathOf(sessionId)).catch(whenDamaged));
    const projectPathHash = hashProjectPath(projectPath);
    const updatedAt = Date.now();
    await this.#keep(
      isSessionRecord(known)
        ? Object.assign(known, { projectPathHash, updatedAt })
        : { id: sessionId, title, projectPathHash, messages: [], createdAt: updatedAt, updatedAt },
    );
  }

  /** Throws for a session that is gone, or belongs to another folder. */
  async require(projectPath: string, sessionId: string): Promise<CliSessionRecord> {
    if (!this.live.has(sessionId)) this.#versions.set(sessionId, await this.#versionOf(sessionId));
    return requireCliSession(this.#storage, this.#driverId, this.live, projectPath, sessionId);
  }

  find(projectPath: string, sessionId: string): Promise<CliSessionRecord | undefined> {
    return this.require(projectPath, sessionId).catch((error: unknown) => {
      if (error instanceof Error && error.message.startsWith(MISSING_SESSION)) return undefined;
      throw error;
    });
  }

  /** Forgets a live record whose file another instance has written since. Answers whether it did. */
  forgetOutdated(sessionId: string): Promise<boolean> {
    return this.#writes.run(sessionId, async () => {
      if (!this.live.has(sessionId) || this.#versions.get(sessionId) === (await this.#versionOf(sessionId)))
        return false;
      return this.live.delete(sessionId);
    });
  }

  save(session: CliSessionRecord): Promise<void> {
    return this.#writes.run(session.id, async () => {
      if (this.#deleted.has(session.id)) return;
      const messages = maskMessages(session.threadId, session.messages);
      await this.#storage.write(this.#pathOf(session.id), { ...session, ...this.#account, messages });
      this.#versions.set(session.id, await this.#versionOf(session.id));
    });
  }

  /** Work that still goes on must not write a session anew that is being deleted. */
  refuseWrites(sessionId: string): void {
    this.#deleted.add(sessionId);
  }

  async remove(sessionId: string): Promise<void> {
    await this.#writes.run(sessionId, () => this.#storage.remove(this.#pathOf(sessionId)));
    this.live.delete(sessionId);
    this.#versions.delete(sessionId);
  }

  /** The session that a thread used last in a folder, under this account. */
  latestOfThread(projectPath: string, threadId: string): Promise<CliSessionRecord | null> {
    const { accountFolder } = this.#account;
    return findLatestThreadCliSession(this.#storage, this.#driverId, projectPath, threadId, accountFolder);
  }

  /** The sessions that a thread used before this one in the same folder, under the same account, one after the other. */
  async *olderOfThread(threadId: string, sessionId: string): AsyncGenerator<string> {
    const newest = await this.#storage.read(this.#pathOf(sessionId));
    if (!isSessionRecord(newest)) return;
    const folder = cliSessionsFolder(this.#driverId);
    for (const name of await this.#storage.list(folder).catch(() => [])) {
      if (!name.endsWith('.json') || name === `${sessionId}.json`) continue;
      const other = await this.#storage.read(`${folder}/${name}`).catch(() => null);
      // One that is as new belongs to another instance on the same configuration root.
      const isOlder =
        isSessionRecord(other) &&
        other.projectPathHash === newest.projectPathHash &&
        other.accountFolder === newest.accountFolder &&
        other.threadId === threadId &&
        other.updatedAt < newest.updatedAt;
      if (isOlder) yield other.id;
    }
  }

  async #keep(session: CliSessionRecord): Promise<void> {
    this.#deleted.delete(session.id);
    await this.save(session);
    this.live.set(session.id, session);
  }

  /** Every write makes a new file. */
  async #versionOf(sessionId: string): Promise<string> {
    const file = await stat(this.#storage.resolve(this.#pathOf(sessionId))).catch(() => undefined);
    return `${file?.ino}:${file?.mtimeMs}`;
  }

  #pathOf(sessionId: string): string {
    return cliSessionPath(this.#driverId, sessionId);
  }
}

function isSessionRecord(value: unknown): value is CliSessionRecord {
  return isRecord(value) && typeof value['id'] === 'string' && Array.isArray(value['messages']);
}
