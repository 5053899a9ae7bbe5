import type { Database } from '../database/database.ts';
import { type Log, Logger } from '../base/logger.ts';

/** Above the time a hand-off may take with the stop before and the resume after it. */
const TRANSFER_LOCK_TTL_MS = 90_000;

/** `adopt` is held by the instance that takes a run over, `release` by the one that gives it up. */
type TransferRole = 'adopt' | 'release';

interface ThreadTransferLockOptions {
  /** Asked only of other processes. */
  isRunOwnerAlive: (pid: number) => boolean;
  localPid?: number;
  ttlMs?: number;
  now?: () => number;
  log?: Log;
}

interface LockRow {
  holderPid: number;
  token: string;
  expiresAt: number;
}

/** Keeps two instances from moving one thread at the same time: a lease in the database they share. */
export class ThreadTransferLock {
  readonly #database: Pick<Database, 'prepare' | 'queryViaWorker'>;
  readonly #isRunOwnerAlive: (pid: number) => boolean;
  readonly #localPid: number;
  readonly #ttlMs: number;
  readonly #now: () => number;
  readonly #log: Log;
  #counter = 0;

  constructor(
    database: Pick<Database, 'prepare' | 'queryViaWorker'>,
    {
      isRunOwnerAlive,
      localPid = process.pid,
      ttlMs = TRANSFER_LOCK_TTL_MS,
      now = Date.now,
      log = Logger,
    }: ThreadTransferLockOptions,
  ) {
    this.#database = database;
    this.#isRunOwnerAlive = (pid) => pid === localPid || isRunOwnerAlive(pid);
    this.#localPid = localPid;
    this.#ttlMs = ttlMs;
    this.#now = now;
    this.#log = log;
  }

  /** The token that proves the claim; null while another live one stands. A claim of this process's own is made anew. */
  async acquire(projectId: string, threadId: string, role: TransferRole): Promise<string | null> {
    const acquiredAt = this.#now();
    const token = `${this.#localPid}-${acquiredAt}-${(this.#counter += 1)}`;
    const claim = [this.#localPid, token, acquiredAt, acquiredAt + this.#ttlMs] as const;
    const key = [projectId, threadId, role] as const;
    const insert = (): boolean =>
      this.#changes(
        'INSERT OR IGNORE INTO thread_transfer_locks (project_id, thread_id, role, holder_pid, token, acquired_at, expires_at) VALUES (?, ?, ?, ?, ?, ?, ?)',
        ...key,
        ...claim,
      );
    /** Only from whoever was seen to hold it. */
    const replace = (holder: number, ...heldToken: string[]): boolean =>
      this.#changes(
        `UPDATE thread_transfer_locks SET holder_pid = ?, token = ?, acquired_at = ?, expires_at = ?
       WHERE project_id = ? AND thread_id = ? AND role = ? AND holder_pid = ?${heldToken.length > 0 ? ' AND token = ?' : ''}`,
        ...claim,
        ...key,
        holder,
        ...heldToken,
      );
    if (insert()) return token;
    const held = await this.#read(...key);
    if (!held) return insert() ? token : null;
    if (held.holderPid === this.#localPid) return replace(this.#localPid) ? token : null;
    if (held.expiresAt >= this.#now() && this.#isRunOwnerAlive(held.holderPid)) return null;
    return replace(held.holderPid, held.token) ? token : null;
  }

  /** With a token, whether it is exactly that claim. One of a live holder lasts until somebody takes it over. */
  async holds(
    projectId: string,
    threadId: string,
    role: TransferRole,
    holderPid: number,
    token?: string,
  ): Promise<boolean> {
    const held = await this.#read(projectId, threadId, role);
    if (held?.holderPid !== holderPid || (token !== undefined && held.token !== token)) return false;
    return held.expiresAt >= this.#now() || this.#isRunOwnerAlive(holderPid);
  }

  release(projectId: string, threadId: string, role: TransferRole, token: string): void {
    this.#changes(
      'DELETE FROM thread_transfer_locks WHERE project_id = ? AND thread_id = ? AND role = ? AND token = ?',
      projectId,
      threadId,
      role,
      token,
    );
  }

  #changes(sql: string, ...params: (string | number)[]): boolean {
    return Number(this.#database.prepare(sql).run(...params).changes) === 1;
  }

  /** A lease that cannot be read counts as held elsewhere: its caller then fails to write one. */
  async #read(projectId: string, threadId: string, role: TransferRole): Promise<LockRow | undefined> {
    const {
      ok,
      rows: [row],
      error,
    } = await this.#database.queryViaWorker<{ holder_pid: number; token: string; expires_at: number }>(
      'SELECT holder_pid, token, expires_at FROM thread_transfer_locks WHERE project_id = ? AND thread_id = ? AND role = ?',
      [projectId, threadId, role],
      1,
    );
    if (!ok) this.#log.error('Thread transfer lock read failed', error ?? 'unknown error');
    return row && { holderPid: Number(row.holder_pid), token: String(row.token), expiresAt: Number(row.expires_at) };
  }
}
