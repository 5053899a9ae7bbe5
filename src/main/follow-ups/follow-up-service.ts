import { isDeepStrictEqual } from 'node:util';
import { FOLLOW_UP_MAX_HORIZON_MS, FOLLOW_UP_MIN_LEAD_MS } from '../../lib/capability-docs/follow-up.ts';
import { errorText } from '../../lib/error-text.ts';
import type { FollowUp, FollowUpAction } from '../../lib/types/follow-up.ts';
import type { Thread, ThreadSettings } from '../../lib/types/thread.ts';
import { isThreadBusyStatus } from '../../lib/workspace/thread-status.ts';
import { type Log, Logger } from '../base/logger.ts';
import { atMostAStart } from '../system/at-most-a-start.ts';
import type { FollowUpStore } from './follow-up-store.ts';

const FOLLOW_UP_BUSY_DEFER_MS = 5 * 60_000;
const MAX_DEFERRALS = 12;
/** By so much a time may have come nearer since an agent named it. */
const ON_ITS_WAY_MS = 1_000;
/** A machine that slept, or a clock that was set, delays no wake by more than this. */
const TIMER_SLICE_MS = 60_000;

export type WokenThread = Pick<
  Thread,
  'projectId' | 'status' | 'settings' | 'archived' | 'assignmentId' | 'assignmentTaskId'
>;
type FollowUpInput = Pick<FollowUp, 'projectId' | 'threadId' | 'dueAt' | 'note' | 'prompt'>;

interface FollowUpServiceOptions {
  store: FollowUpStore;
  /** Whether the scheduled work of the configuration root is this instance's. */
  isOwner(): boolean;
  findThread(threadId: string): WokenThread | undefined;
  /** Whether the thread is a run of an assistant that is paused. */
  isPausedRun(threadId: string): boolean;
  /** Begins a turn that the user sees. */
  sendPrompt(projectId: string, threadId: string, settings: ThreadSettings, text: string): Promise<unknown>;
  /** The armed wakes are others than before. */
  onChange: () => void;
  log?: Log;
}

/** Wakes threads at the times that their agents asked for: once, never early, and never in the middle of a turn. */
export class FollowUpService {
  readonly #with: FollowUpServiceOptions;
  readonly #store: FollowUpStore;
  readonly #log: Log;
  #timer: NodeJS.Timeout | undefined;
  #isTicking = false;
  /** Wakes on their way: armed no more, and not left to the user. */
  readonly #sending = new Set<FollowUp>();
  #refreshing: Promise<void> | undefined;
  #isStopped = false;

  constructor(options: FollowUpServiceOptions) {
    this.#with = options;
    this.#store = options.store;
    this.#log = options.log ?? Logger;
  }

  /** Reads what other instances have changed; also for when the scheduled work passes to one of them, or to this one. */
  refresh(): Promise<void> {
    return (this.#refreshing ??= this.#reload().finally(() => (this.#refreshing = undefined)));
  }

  async #reload(): Promise<void> {
    const before = this.list();
    await this.#store.reload();
    if (isDeepStrictEqual(before, this.list())) this.#arm();
    else this.#changed();
  }

  async stop(): Promise<void> {
    this.#isStopped = true;
    clearTimeout(this.#timer);
    await this.#store.flush();
  }

  /** The next one first. */
  list(): FollowUp[] {
    const sending = new Set([...this.#sending].map(({ id }) => id));
    return this.#store.list().filter(({ id }) => !sending.has(id));
  }

  listForThread(threadId: string): FollowUp[] {
    return this.list().filter((followUp) => followUp.threadId === threadId);
  }

  nextDueAt(): number | null {
    return this.#store.nextDueAt();
  }

  async schedule({ projectId, threadId, dueAt, note, prompt }: FollowUpInput): Promise<FollowUp> {
    const now = Date.now();
    const at = Math.round(dueAt);
    if (!Number.isFinite(at)) throw new Error('dueAt must be a valid time in milliseconds');
    if (at - now < FOLLOW_UP_MIN_LEAD_MS - ON_ITS_WAY_MS)
      throw new Error(
        'A follow-up must be at least a minute from now. For work that finishes sooner, keep polling in this turn.',
      );
    if (at - now > FOLLOW_UP_MAX_HORIZON_MS) throw new Error('A follow-up cannot be scheduled more than 30 days ahead');
    const thread = this.#with.findThread(threadId);
    if (!thread) throw new Error('That thread no longer exists, so nothing can be scheduled on it');
    if (thread.projectId !== projectId)
      throw new Error('A follow-up can only be scheduled on the thread that is running');
    const followUp = await this.#store.add({ projectId, threadId, dueAt: at, note, prompt });
    this.#changed();
    this.#log.info('Follow-up scheduled', {
      projectId,
      threadId,
      followUpId: followUp.id,
      minutes: Math.round((at - now) / 60_000),
    });
    return followUp;
  }

  /** False when it is not armed any more. */
  async update(id: string, action: FollowUpAction): Promise<boolean> {
    const found = await this.#apply(id, action);
    if (found) this.#changed();
    return found;
  }

  async #apply(id: string, action: FollowUpAction): Promise<boolean> {
    if (action === 'cancel') return (await this.#store.remove((each) => each.id === id)).length > 0;
    return this.#store.change(id, (each) => {
      if (action === 'pause') return { pausedAt: Date.now(), ...each };
      const { pausedAt: _paused, heldFor: _reason, ...followUp } = each;
      return { ...followUp, deferred: 0, resumedAt: Date.now() };
    });
  }

  /** For a thread that goes. Never rejects. */
  async cancelThread(threadId: string): Promise<void> {
    if (!this.#store.list().some((each) => each.threadId === threadId)) return;
    try {
      await this.#store.remove((each) => each.threadId === threadId);
      this.#changed();
    } catch (error) {
      // They are dropped when they are due.
      this.#log.error('The follow-ups of a deleted thread could not be cancelled', { threadId }, error);
    }
  }

  #changed(): void {
    this.#arm();
    this.#with.onChange();
  }

  #arm(minimumDelay = 0): void {
    clearTimeout(this.#timer);
    const dueAt = this.nextDueAt();
    if (this.#isStopped || this.#isTicking || dueAt === null || !this.#with.isOwner()) return;
    const delay = Math.max(minimumDelay, Math.min(dueAt - Date.now(), TIMER_SLICE_MS));
    this.#timer = setTimeout(() => void this.#tick(), delay).unref();
  }

  async #tick(): Promise<void> {
    this.#isTicking = true;
    let failed = false;
    try {
      await this.#fireDue();
    } catch (error) {
      failed = true;
      this.#log.error('Follow-up tick failed', error);
    } finally {
      this.#isTicking = false;
      this.#arm(failed ? TIMER_SLICE_MS : 0);
    }
  }

  async #fireDue(): Promise<void> {
    if (!this.#with.isOwner()) return;
    await this.#reload();
    const now = Date.now();
    const due = this.list().filter(({ pausedAt, dueAt }) => pausedAt === undefined && dueAt <= now);
    for (const followUp of due) {
      if (this.#isStopped) return;
      await this.#fire(followUp);
    }
  }

  async #fire(followUp: FollowUp): Promise<void> {
    const { id, projectId, threadId, deferred } = followUp;
    const names = { projectId, threadId, followUpId: id };
    const thread = this.#with.findThread(threadId);
    const isWoken = [...this.#sending].some((each) => each.threadId === threadId);
    const isBusy = thread !== undefined && (isWoken || isThreadBusyStatus(thread.status));
    if (thread?.projectId === projectId && isBusy && deferred < MAX_DEFERRALS) {
      await this.#store.change(id, (each) => ({
        ...each,
        dueAt: Date.now() + FOLLOW_UP_BUSY_DEFER_MS,
        deferred: each.deferred + 1,
      }));
      this.#log.dev('Follow-up deferred: the thread is mid-turn', names);
      return this.#changed();
    }
    if (thread?.projectId !== projectId) {
      await this.#store.remove((each) => each.id === id);
      this.#log.info('Follow-up dropped: its thread is gone', names);
      return this.#changed();
    }
    const obstacle =
      obstacleOf(thread, isBusy, followUp) ??
      (this.#with.isPausedRun(threadId) ? 'The assistant was paused' : undefined);
    // Before anything is sent: a wake may be left to the user, but never comes twice. Another instance, or the user, may be first.
    if (!(await this.#hold(id, obstacle ?? 'The app ended while this was sent'))) return;
    if (obstacle === undefined) await atMostAStart(this.#send(followUp, thread.settings ?? {}));
    this.#changed();
  }

  async #send(followUp: FollowUp, settings: ThreadSettings): Promise<void> {
    const { id, projectId, threadId, note, prompt } = followUp;
    const names = { projectId, threadId, followUpId: id };
    this.#sending.add(followUp);
    try {
      await this.#with.sendPrompt(projectId, threadId, settings, `Scheduled follow-up: ${note}\n\n${prompt}`);
      this.#log.info('Follow-up fired', names);
      await this.#store.remove((each) => each.id === id);
    } catch (error) {
      this.#log.error('Follow-up could not be dispatched', names, errorText(error));
      await this.#store.change(id, (each) => ({ ...each, heldFor: errorText(error) }));
    } finally {
      this.#sending.delete(followUp);
      this.#changed();
    }
  }

  /** False when somebody else has it. */
  #hold(id: string, heldFor: string): Promise<boolean> {
    return this.#store.change(id, (each) =>
      each.pausedAt === undefined ? { ...each, pausedAt: Date.now(), heldFor } : undefined,
    );
  }
}

/** Why the thread can't be woken, though it is there. */
function obstacleOf(
  { archived, settings, assignmentId, assignmentTaskId }: WokenThread,
  isBusy: boolean,
  { createdAt, resumedAt = createdAt }: FollowUp,
): string | undefined {
  if (archived) return 'The thread was archived';
  // Its Assignment may be stopped as a whole, or another worker may have its task.
  const isOfAssignment = (assignmentId ?? assignmentTaskId) !== undefined;
  if (isOfAssignment && (settings?.stoppedByUserAt ?? 0) >= resumedAt) return 'The thread was stopped';
  if (isBusy) return 'The thread was at work for an hour';
  return settings ? undefined : 'The thread had no model';
}
