import { isBetweenTurns, worksOn } from '../../lib/workspace/thread-needs.ts';
import { hasEndedWell, isThreadBusyStatus, isUnderWay, type ThreadStatus } from '../../lib/workspace/thread-status.ts';
import type { ThreadTries } from '../../lib/workspace/thread-tries.ts';
import { turnModelOf, turnRightsOf } from '../../lib/workspace/turn-model.ts';
import type { Thread, ThreadSettings, WorkLeft } from '../../lib/types/thread.ts';
import { maskFailure } from '../base/secret-masks.ts';
import { mayPass } from '../database/sqlite-errors.ts';
import type { ThreadRepo } from '../database/repositories/thread-repo.ts';
import type { ThreadRows } from './thread-rows.ts';

const RETRY_MS = 3_000;

export interface SetStatusOptions {
  /** False makes the thread wait for the user's attention. */
  read?: boolean;
  /** A sentence for the user. */
  error?: string;
  /** Raw detail, such as what a harness wrote. */
  errorDetail?: string;
  notify?: boolean;
  /** False leaves the thread's place in the lists alone. */
  touchActivity?: boolean;
  /** A turn begins with these settings. */
  turn?: ThreadSettings;
  /** What the turn that follows by itself is noted with. */
  tries?: ThreadTries;
  /** A turn is over, and this is left of the thread's work. Absent, the status tells. */
  waitsFor?: WorkLeft | undefined;
  /** The user has ended the turn, and nothing said before this time is gone on with unasked. */
  lastStopAt?: number | undefined;
}

const NO_TRIES = { lostTurns: undefined, freeWaits: undefined };

/** A thread's status, whether the user has seen it, and whether the user stopped it. */
export class ThreadStatusService {
  readonly #repo: ThreadRepo;
  readonly #rows: ThreadRows;
  /** By thread, what a full disk kept from being written. */
  readonly #due = new Map<string, NodeJS.Timeout>();
  /** By thread, when the user stopped it, until that is written. On a full disk it goes with the next status. */
  readonly #stops = new Map<string, number>();

  constructor(repo: ThreadRepo, rows: ThreadRows) {
    this.#repo = repo;
    this.#rows = rows;
  }

  /** A thread whose rest could not be written would look at work for good, so that is tried again until there is room. */
  async setStatus(
    projectId: string,
    threadId: string,
    status: ThreadStatus,
    options: SetStatusOptions = {},
  ): Promise<Thread> {
    clearTimeout(this.#due.get(threadId));
    this.#due.delete(threadId);
    try {
      return await this.#write(projectId, threadId, status, options);
    } catch (error) {
      if (mayPass(error) && !isThreadBusyStatus(status) && !this.#due.has(threadId)) {
        const again = () => void this.setStatus(projectId, threadId, status, options).catch(() => undefined);
        this.#due.set(threadId, setTimeout(again, RETRY_MS).unref());
      }
      throw error;
    }
  }

  async #write(projectId: string, threadId: string, status: ThreadStatus, options: SetStatusOptions): Promise<Thread> {
    const thread = await this.#rows.changeAndAnnounce(
      projectId,
      threadId,
      (stored) => {
        const now = Date.now();
        const thread = this.#withStop(stored);
        return {
          ...thread,
          ...(options.lastStopAt !== undefined && { settings: { ...thread.settings, lastStopAt: options.lastStopAt } }),
          ...errorFields(threadId, status, options, now),
          ...((status === 'completed' || status === 'failed') && { lastOutcome: status }),
          status,
          read: options.read ?? stored.read,
          lastActivity: options.touchActivity === false ? stored.lastActivity : now,
          statusAt: now,
          ...(options.turn && { turnModel: { ...turnModelOf(options.turn), ...turnRightsOf(options.turn) } }),
          waitsFor: 'waitsFor' in options ? options.waitsFor : workLeftIn(stored, status),
          ...(hasEndedWell(status) ? NO_TRIES : options.tries),
          updatedAt: now,
        };
      },
      { notify: options.notify },
    );
    this.#noteWritten(thread);
    return thread;
  }

  /** The caller announces what changed. */
  async markRead(projectId: string, threadId: string): Promise<Thread | undefined> {
    return (await this.#rows.exclusive(threadId, () => this.#repo.markReadViaWorker(projectId, threadId)))?.thread;
  }

  async markUnread(projectId: string, threadId: string): Promise<Thread | undefined> {
    return (await this.#rows.exclusive(threadId, () => this.#repo.markUnreadViaWorker(projectId, threadId)))?.thread;
  }

  /** Keeps every automatic resume away until the user prompts again, across restarts. */
  async markStoppedByUser(projectId: string, threadId: string, askedAt = Date.now()): Promise<void> {
    this.#stops.set(threadId, askedAt);
    this.#noteWritten(await this.#rows.change(projectId, threadId, (stored) => this.#withStop(stored)));
  }

  async clearStoppedByUser(projectId: string, threadId: string): Promise<void> {
    const stop = this.#stops.get(threadId);
    await this.#rows.change(projectId, threadId, (stored) => {
      const thread = this.#withStop(stored);
      const { stoppedByUserAt, ...settings } = thread.settings ?? {};
      return stoppedByUserAt === undefined ? stored : { ...thread, settings, updatedAt: Date.now() };
    });
    if (this.#stops.get(threadId) === stop) this.#stops.delete(threadId);
  }

  /** A turn begins by itself, or the user wants the thread to go on: from then on nothing has been tried. */
  async noteTries(projectId: string, threadId: string, tries: ThreadTries = {}): Promise<void> {
    const { lostTurns, freeWaits } = tries;
    await this.#rows.changeAndAnnounce(projectId, threadId, (stored) =>
      stored.lostTurns === lostTurns && stored.freeWaits === freeWaits ? stored : { ...stored, lostTurns, freeWaits },
    );
  }

  /**
   * Of a thread between two turns. Answers the thread when its work is done with this, which is then news to the user, as it
   * is when nobody but the user can go on with it, unless it counts as read. With a failure, the work broke off.
   */
  async setWorkLeft(
    projectId: string,
    threadId: string,
    waitsFor?: WorkLeft,
    { failure, read = false }: { failure?: string | undefined; read?: boolean } = {},
  ): Promise<Thread | undefined> {
    let isDone = false;
    const thread = await this.#rows.changeAndAnnounce(projectId, threadId, (stored) => {
      const left = waitsFor ?? (stored.status === 'awaiting_approval' ? 'user' : undefined);
      if (stored.waitsFor === left || !isBetweenTurns(stored)) return stored;
      isDone = waitsFor === undefined;
      const now = Date.now();
      const isAtRest = isDone || waitsFor === 'user';
      const news = isAtRest && worksOn(stored) && { read, lastActivity: now, statusAt: now };
      const goesOn = !worksOn(stored) && worksOn({ status: stored.status, ...(left && { waitsFor: left }) });
      const end = failure && {
        status: 'interrupted' as const,
        ...errorFields(threadId, 'interrupted', { error: failure }, now),
      };
      return { ...stored, ...(goesOn && { statusAt: now }), waitsFor: left, ...news, ...end, updatedAt: now };
    });
    return isDone ? thread : undefined;
  }

  async wasStoppedByUser(projectId: string, threadId: string): Promise<boolean> {
    if (this.#stops.has(threadId)) return true;
    const thread = await this.#rows.getOwnedThreadViaWorker(projectId, threadId);
    return thread?.settings?.stoppedByUserAt !== undefined;
  }

  #withStop(thread: Thread): Thread {
    const stoppedByUserAt = this.#stops.get(thread.id);
    if (stoppedByUserAt === undefined) return thread;
    const settings = { ...thread.settings, stoppedByUserAt, lastStopAt: stoppedByUserAt };
    return { ...thread, settings, updatedAt: Date.now() };
  }

  #noteWritten({ id, settings }: Thread): void {
    if (this.#stops.get(id) === settings?.stoppedByUserAt) this.#stops.delete(id);
  }
}

/** What an agent asks between two turns holds up nobody but the user, until it is settled. */
function workLeftIn({ status: before, waitsFor }: Thread, status: ThreadStatus): WorkLeft | undefined {
  if (isThreadBusyStatus(status)) return undefined;
  if (status === 'awaiting_approval')
    return before === 'created' || isUnderWay(before) ? waitsFor : (waitsFor ?? 'user');
  return before === 'awaiting_approval' && waitsFor === 'user' ? undefined : waitsFor;
}

/**
 * The sentence leads, since lists show the first line alone. A new failure without a text doesn't keep an older one's, and
 * neither does a good end: what stands beside it was left undone.
 */
function errorFields(
  threadId: string,
  status: ThreadStatus,
  { error, errorDetail }: SetStatusOptions,
  now: number,
): Pick<Thread, 'lastError' | 'lastErrorAt'> | undefined {
  const parts = [error, errorDetail].flatMap((text) => (text?.trim() ? maskFailure(threadId, text.trim()) : []));
  if (parts.length > 0) return { lastError: [...new Set(parts)].join('\n'), lastErrorAt: now };
  if (status === 'completed') return { lastError: undefined, lastErrorAt: undefined };
  return status === 'failed' ? { lastError: undefined, lastErrorAt: now } : undefined;
}
