import { succeeds } from '../../lib/async/succeeds.ts';
import { withTimeout } from '../../lib/async/timing.ts';
import { isPawnThread } from '../../lib/workspace/thread-roles.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { mayPass } from '../database/sqlite-errors.ts';
import { Logger } from '../base/logger.ts';
import type { Log } from '../base/logger.ts';
import type { CleanShutdownStore } from './clean-shutdown-store.ts';
import type { RecoveryResult, RestartRecoveryService, WorkingThread } from './restart-recovery-service.ts';

/** An instance that quits writes to the registry several times. */
const TAKE_OVER_DEBOUNCE_MS = 2_000;
/** A thread is at work a little before its turn has an owner, and no turn takes this long to begin. */
const BEGINNING_MS = 60_000;
const LONGEST_WAIT_MS = 15_000;
/** A full disk may have room by then. */
const AGAIN_MS = 10_000;

/** What this process knows of the others on the same configuration root. */
export interface LiveInstances {
  hasOtherLiveInstance(): boolean;
  hasEarlierLiveInstance(): boolean;
  isRunOwnerAlive(pid: number): boolean;
  isAskedElsewhere(threadId: string): boolean;
  liveInstancePids(): number[];
  onLiveInstanceSetChanged(listener: () => void): () => void;
}

export interface InterruptedWork {
  recovery: Pick<RestartRecoveryService, 'findWorkingThreads' | 'recover' | 'isKeptBack'>;
  resumePendingWork(): Promise<void>;
  /** Offers to go on with those that stand still. */
  leaveWorkflowsToUser(): Promise<void>;
  resumeRecoveredThreads(threads: readonly Thread[]): Promise<void>;
  /** Nobody goes on with it by itself. Never rejects. */
  leaveStopped(thread: Thread): Promise<void>;
  /** Those of threads at rest, whichever instance they were written in. */
  sendWaitingMessages(): Promise<void>;
  /** Once those that go on are at work again. */
  tellTakenOver(threadIds: readonly string[]): void;
  /** Ends the cards of pawns that did not go on. */
  settlePawnsLeftBehind(): Promise<void>;
  cleanShutdownStore: Pick<CleanShutdownStore, 'reload' | 'consume' | 'isDeliberateStop'> | null;
  /** Ends what the others left running, and learns what their threads wait for. Never rejects. */
  prepareTakeOver(): Promise<void>;
  instances: LiveInstances;
  log?: Log;
}

/** What earlier processes left unfinished. A live instance keeps all of its own, and all that it might be at. */
export async function reconcileLeftWork(work: InterruptedWork, leftBehind: readonly WorkingThread[]): Promise<void> {
  const { instances, cleanShutdownStore, log = Logger } = work;
  if (instances.hasEarlierLiveInstance()) {
    log.info('Restart recovery left the live instance its own work', { pid: process.pid });
    return;
  }
  await cleanShutdownStore?.reload();
  // An instance that was still alive when they were noted may have ended with a turn that it owns no more.
  const ids = new Set(leftBehind.map(({ threadId }) => threadId));
  const left = work.recovery.findWorkingThreads().filter(({ threadId }) => ids.has(threadId));
  const result = await work.recovery.recover(left, {
    isRunOwnerAlive: (pid) => instances.isRunOwnerAlive(pid),
    isDeliberateStop: (...turn) => cleanShutdownStore?.isDeliberateStop(...turn) ?? false,
  });
  await cleanShutdownStore?.consume();
  reportRecovered(result, log);
  await work.resumePendingWork();
  await resume(work, result.recovered, result.remote);
  await work.sendWaitingMessages();
  failWithWhatMayPass(result);
}

/**
 * What instances that are gone left behind, while this one goes on. Where nobody owns the turn of a thread at work, it had
 * just ended when its instance died, or a living one is just beginning it. Answers those threads: what is still so when this
 * is called with them later was left behind, unless a living one waits for the user's answer to it. Workflows go on only where
 * they were driven, or when the user says so.
 */
export async function takeOverWork(
  work: InterruptedWork,
  unownedBefore: readonly string[] = [],
): Promise<readonly string[]> {
  const { instances, cleanShutdownStore, recovery, log = Logger } = work;
  await work.prepareTakeOver();
  await cleanShutdownStore?.reload();
  const working = recovery.findWorkingThreads();
  const mayBegin = working.filter(
    ({ threadId, ownerPid }) =>
      ownerPid === null &&
      instances.hasOtherLiveInstance() &&
      (!unownedBefore.includes(threadId) || instances.isAskedElsewhere(threadId)),
  );
  const orphaned = working
    .filter((thread) => !mayBegin.includes(thread))
    // What this instance had taken over, but could not settle, is its own. What it has settled is about to go on.
    .filter(({ ownerPid, isDue }) =>
      ownerPid === process.pid ? !isDue : ownerPid === null || !instances.isRunOwnerAlive(ownerPid),
    );
  const result = await recovery.recover(orphaned, {
    isRunOwnerAlive: (pid) => instances.isRunOwnerAlive(pid),
    isDeliberateStop: (...turn) => cleanShutdownStore?.isDeliberateStop(...turn) ?? false,
  });
  reportRecovered(result, log);
  const resumable = result.recovered.filter((thread) => !isPawnThread(thread));
  for (const thread of result.recovered.filter(isPawnThread)) {
    log.info('Pawn left stopped for its owner or the user', {
      projectId: thread.projectId,
      threadId: thread.id,
    });
    await work.leaveStopped(thread);
  }
  log.info('Coordinator handoff queues left for the user after a take-over', { pid: process.pid });
  await resume(work, resumable, result.remote);
  work.tellTakenOver([...result.recovered, ...result.completed, ...result.stopped].map(({ id }) => id));
  await work.leaveWorkflowsToUser();
  // A live instance may be about to send them itself.
  if (!instances.hasOtherLiveInstance()) await work.sendWaitingMessages();
  failWithWhatMayPass(result);
  return mayBegin.map(({ threadId }) => threadId);
}

interface TakeOverWatch {
  /** Settles once the thread has nothing left of an instance that is gone, or that takes too long. */
  takenOver(threadId: string): Promise<void>;
  /** Until then. */
  isLeftBehind(threadId: string): boolean;
  /** Looks again later at what a full disk left as it was. */
  failed(error: unknown): void;
  stop(): void;
}

/** Also follows those that were alive earlier in this start, and what they have begun since. */
export function watchForInstanceTakeOver(work: InterruptedWork, liveBefore: readonly number[]): TakeOverWatch {
  const { instances, recovery, log = Logger } = work;
  let known = liveBefore;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let due: PromiseWithResolvers<void> | undefined;
  let left: readonly string[] = [];
  let isStopped = false;
  let last = Promise.resolve();
  /** One after the other, so that none takes over what another is at. */
  const takeOver = (unownedBefore?: readonly string[]) => (last = last.then(() => takeOverNow(unownedBefore)));
  const takeOverNow = async (unownedBefore?: readonly string[]): Promise<void> => {
    try {
      const unowned = await takeOverWork(work, unownedBefore);
      if (unowned.length === 0 || unownedBefore || isStopped) return;
      timer = setTimeout(() => void takeOver(unowned), BEGINNING_MS).unref();
    } catch (error) {
      failed(error, unownedBefore);
    }
  };
  const failed = (error: unknown, unownedBefore?: readonly string[]): void => {
    log.error('Taking over the work of an instance that is gone failed:', error);
    if (mayPass(error) && !isStopped) timer = setTimeout(() => void takeOver(unownedBefore), AGAIN_MS).unref();
  };
  const look = (): void => {
    const live = instances.liveInstancePids();
    const someoneLeft = known.some((pid) => !live.includes(pid));
    known = live;
    if (!someoneLeft) return;
    clearTimeout(timer);
    const found = recovery.findWorkingThreads().filter(({ ownerPid }) => ownerPid !== process.pid);
    left = [...(due ? left : []), ...found.map(({ threadId }) => threadId)];
    const earlier = due;
    const now = Promise.withResolvers<void>();
    due = now;
    timer = setTimeout(() => {
      void takeOver().then(() => {
        now.resolve();
        if (due === now) due = undefined;
      });
    }, TAKE_OVER_DEBOUNCE_MS).unref();
    if (earlier) void now.promise.then(earlier.resolve);
  };
  const unfollow = instances.onLiveInstanceSetChanged(look);
  look();
  const isLeftBehind = (threadId: string): boolean => {
    // One that was killed has told nobody.
    look();
    return due !== undefined && left.includes(threadId);
  };
  return {
    isLeftBehind,
    async takenOver(threadId) {
      if (isLeftBehind(threadId) && due) await awaitTakeOver(due.promise);
      // By now the disk may have room.
      else if (recovery.isKeptBack(threadId)) await awaitTakeOver(takeOver());
    },
    failed: (error) => failed(error),
    stop() {
      isStopped = true;
      unfollow();
      clearTimeout(timer);
      due?.resolve();
    },
  };
}

/** The user's words to a thread that is taken over wait for that, but not for long. */
export async function awaitTakeOver(takeOver: Promise<void>): Promise<void> {
  await succeeds(withTimeout(takeOver, LONGEST_WAIT_MS, ''));
}

/** Once all others are settled. */
function failWithWhatMayPass({ failures }: RecoveryResult): void {
  const left = failures.find(({ error }) => mayPass(error));
  if (left) throw left.error;
}

async function resume(
  { resumeRecoveredThreads, settlePawnsLeftBehind }: InterruptedWork,
  threads: readonly Thread[],
  remote: readonly Thread[],
): Promise<void> {
  if (threads.length > 0) await resumeRecoveredThreads(threads);
  if (remote.length > 0) await resumeRecoveredThreads(remote);
  await settlePawnsLeftBehind();
}

function reportRecovered(
  { inspected, recovered, completed, stopped, remote, failures }: RecoveryResult,
  log: Log,
): void {
  const report = (text: string, threads: readonly Thread[]): void => {
    if (threads.length > 0)
      log.info(text, { inspected, threads: threads.map(({ projectId, id }) => ({ projectId, threadId: id })) });
  };
  report('Recovered interrupted threads', recovered);
  report('Finalized completed interrupted threads', completed);
  report('Settled deliberately stopped threads after a clean app close', stopped);
  report('Reattached remote Vantle turns still running on their Vantle', remote);
  if (failures.length > 0) log.error('Restart recovery completed with failures', failures);
}
