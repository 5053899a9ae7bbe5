/*
 * Moves the run of a thread between instances of the app, acting as the asking side and as the
 * answering side. The asking side takes an `adopt` lock, sends a request over the bus and lets its
 * engine adopt what comes back. The answering side checks that lock, stops the run and sends along
 * the work that belongs to it. A second path clears idle Codex sessions held elsewhere before a
 * prompt begins. Locks are held for the whole exchange and given back in `finally`, and failures
 * become answers with a reason.
 */
import type {
  HandedOffWork,
  IdleCodexRelease,
  ThreadTransferRelease,
  ThreadTransferResult,
  TransferAdoption,
  TransferPreflight,
  TransferTarget,
} from '../../../lib/types/thread-transfer.ts';
import { validateEntityId } from '../../../lib/validation.ts';
import type { TrustedIpcMain } from '../../ipc/trusted-ipc-main.ts';
import type { HandoffAnswer, HandoffRequest } from '../../instances/handoff-message.ts';
import type { InstanceHandoffBus } from '../../instances/instance-handoff-bus.ts';
import { type Log, Logger } from '../../base/logger.ts';
import type { ThreadTransferLock } from '../../instances/thread-transfer-lock.ts';
import { readHandedOffWork } from './handed-off-work.ts';

const TRANSFER_UNDER_WAY = 'Another transfer of this thread is already in progress.';
/**
 * Compared as text in `firstVerdict`, so an answering instance must use exactly this wording to be
 * counted as one that doesn't hold the session.
 */
const NO_LONGER_RUNNING = 'This instance is no longer running that thread.';

/** The conversation engine's side of a transfer. */
export interface TransferEngine {
  resolveTransferTarget(projectId: string, threadId: string): Promise<TransferTarget>;
  /**
   * Whatever the result holds besides `released` and `reason` travels to the taker as its details.
   */
  releaseThreadForTransfer(projectId: string, threadId: string, takerPid: number): Promise<ThreadTransferRelease>;
  /**
   * `owner` tells an instance that doesn't have the session from one that has it and can't let go.
   */
  releaseIdleCodexThreadForTransfer(projectId: string, threadId: string): Promise<IdleCodexRelease>;
  /**
   * Also called on the instance that released the thread, when its taker has given up. `released`
   * is missing if the answer carried no details.
   */
  adoptTransferredThread(projectId: string, threadId: string, released?: HandedOffWork): Promise<TransferAdoption>;
  attachThreadTransferPreflight(preflight: TransferPreflight): () => void;
}

export interface ThreadTransferOptions {
  bus: Pick<
    InstanceHandoffBus,
    'localPid' | 'start' | 'stop' | 'request' | 'respond' | 'onRequest' | 'setPeerInstancesPresent'
  >;
  locks: Pick<ThreadTransferLock, 'acquire' | 'holds' | 'release'>;
  instances: {
    isRunOwnerAlive(pid: number): boolean;
    liveInstancePids(): readonly number[];
    hasOtherLiveInstance(): boolean;
    onLiveInstanceSetChanged(listener: () => void): () => void;
  };
  log?: Log;
}

/** Moves the run of a thread to the instance whose window asks for it. */
export class ThreadTransferService {
  readonly #engine: TransferEngine;
  readonly #with: ThreadTransferOptions;
  readonly #log: Log;
  readonly #detachPreflight: () => void;
  #removeChannel: (() => void) | undefined;
  /**
   * Doubles as the sign that the service has started: a list with entries makes another `start` do
   * nothing.
   */
  #stops: (() => void)[] = [];

  constructor(engine: TransferEngine, options: ThreadTransferOptions) {
    this.#engine = engine;
    this.#with = options;
    this.#log = options.log ?? Logger;
    // Attached on construction, not in `start`, so prompts are checked from then until `dispose`.
    // A service started again after that would lack this check.
    this.#detachPreflight = engine.attachThreadTransferPreflight((...thread) =>
      this.prepareIdleCodexThreadForPrompt(...thread),
    );
  }

  registerIpc(ipc: Pick<TrustedIpcMain, 'handle' | 'removeHandler'>): void {
    ipc.handle('thread:transferRun', (_event, projectId, threadId) => this.transferToThisInstance(projectId, threadId));
    this.#removeChannel = () => ipc.removeHandler('thread:transferRun');
  }

  start(): void {
    if (this.#stops.length > 0) return;
    const { bus, instances } = this.#with;
    const syncPeers = (): void => bus.setPeerInstancesPresent(instances.hasOtherLiveInstance());
    // The listeners are in place before the bus starts, so that no early request finds nobody to
    // handle it.
    this.#stops = [
      instances.onLiveInstanceSetChanged(syncPeers),
      bus.onRequest((request) => void this.#handleRequest(request)),
    ];
    bus.start();
    // The listener hears of changes alone, so the present state has to be passed on once by hand.
    syncPeers();
  }

  dispose(): void {
    this.#detachPreflight();
    this.#removeChannel?.();
    for (const stop of this.#stops.splice(0)) stop();
    this.#with.bus.stop();
  }

  /** Never rejects. */
  async transferToThisInstance(projectId: unknown, threadId: unknown): Promise<ThreadTransferResult> {
    try {
      // The ids come from a window as unknown values. Checking them inside the `try` turns a bad
      // id into an ordinary failed result.
      return await this.#takeOver(validateEntityId(projectId, 'Project ID'), validateEntityId(threadId, 'Thread ID'));
    } catch (error) {
      this.#log.error('Cross-instance thread transfer failed:', error);
      return { ok: false, reason: 'The transfer could not be completed.' };
    }
  }

  /** Two processes must never write to one Codex session: whoever else still holds it, idle, lets go. Never rejects. */
  async prepareIdleCodexThreadForPrompt(projectId: string, threadId: string): Promise<TransferAdoption> {
    try {
      const target = await this.#engine.resolveTransferTarget(projectId, threadId);
      // What runs is moved only when the user asks for it. The turn that is about to begin is this instance's already.
      if (this.#isForeign(target)) return { ok: true };
      const { rootThreadId } = target;
      // This instance is left out, or it would ask itself to release the session it is about to
      // use.
      const peers = this.#with.instances.liveInstancePids().filter((pid) => pid !== this.#with.bus.localPid);
      if (peers.length === 0) return { ok: true };
      // All peers get the same lock token, by which they can tell that this transfer is still
      // wanted. The lock is on the root thread, the one they are asked to release.
      return await this.#withAdoptLock(projectId, rootThreadId, 'This thread is already being transferred.', (token) =>
        firstVerdict(
          peers.map((pid) => this.#with.bus.request(pid, projectId, rootThreadId, 'release-idle-codex-thread', token)),
        ),
      );
    } catch (error) {
      this.#log.error('Idle Codex thread transfer failed:', error);
      return { ok: false, reason: 'The Codex thread could not be transferred to this instance.' };
    }
  }

  /** Another instance asks for a thread. Never rejects. */
  async #handleRequest(request: HandoffRequest): Promise<void> {
    const { bus, locks } = this.#with;
    const { projectId, threadId, targetPid, operation } = request;
    if (targetPid !== bus.localPid) return;
    let token: string | null = null;
    try {
      // All instances are asked for an idle session at once, and must not refuse because of each other.
      const stopsRun = operation !== 'release-idle-codex-thread';
      // The owner's lock is of another kind than the `adopt` lock that the asking side holds at
      // the same time, so the two don't shut each other out. It keeps a second request from
      // stopping the same run.
      if (stopsRun) token = await locks.acquire(projectId, threadId, 'release');
      if (stopsRun && token === null) await bus.respond(request, 'refused', TRANSFER_UNDER_WAY);
      else await this.#release(request);
    } catch (error) {
      this.#log.error('Cross-instance thread release failed:', error);
      // Answering even after a failure spares the asking side the wait for its timeout.
      await bus.respond(request, 'refused', 'The instance running this thread could not stop its run.');
    } finally {
      if (token !== null) this.#unlock(projectId, threadId, 'release', token);
    }
  }

  async #takeOver(projectId: string, threadId: string): Promise<ThreadTransferResult> {
    const target = await this.#engine.resolveTransferTarget(projectId, threadId);
    const { rootThreadId, ownerPid } = target;
    // With no owner, with this instance as owner or with a dead one, nothing has to be stopped, so
    // neither lock nor message is needed.
    if (ownerPid === null || !this.#isForeign(target)) return { ok: true, noLongerForeign: true };
    return await this.#withAdoptLock<ThreadTransferResult>(
      projectId,
      rootThreadId,
      TRANSFER_UNDER_WAY,
      async (token) => {
        // The request names the root thread, as a run moves as a whole even if the user asked from
        // another of its threads.
        const answer = await this.#with.bus.request(ownerPid, projectId, rootThreadId, 'release-run', token);
        if (answer.status === 'accepted') {
          // Adoption happens while the lock is still held. Given back earlier, the lock would let
          // the owner or another instance take the thread in between.
          return await this.#engine.adoptTransferredThread(
            projectId,
            rootThreadId,
            answer.details && readHandedOffWork(answer.details),
          );
        }
        // A refusal or a timeout may only mean that the run ended or its owner quit meanwhile. The
        // target is therefore looked up afresh before the failure is reported.
        if (!this.#isForeign(await this.#engine.resolveTransferTarget(projectId, threadId)))
          return { ok: true, noLongerForeign: true };
        return { ok: false, reason: answer.reason ?? 'The instance running this thread did not hand it over.' };
      },
    );
  }

  async #release(request: HandoffRequest): Promise<void> {
    const { bus, locks } = this.#with;
    const { projectId, threadId, requesterPid, lockToken, operation } = request;
    // Nobody waits for this transfer any more.
    if (lockToken !== undefined && !(await locks.holds(projectId, threadId, 'adopt', requesterPid, lockToken))) {
      return bus.respond(request, 'refused', 'The transfer lock is not held by the requesting instance.');
    }
    if (operation === 'release-idle-codex-thread') {
      const { owner, released, reason } = await this.#engine.releaseIdleCodexThreadForTransfer(projectId, threadId);
      // An instance without the session answers `not-owner`, which the asking side passes over. A
      // holder that can't let go answers `refused` with its reason, and that ends the attempt.
      return bus.respond(request, !owner ? 'not-owner' : released ? 'accepted' : 'refused', reason);
    }
    // `work` collects everything except the verdict, so new fields of the engine's result travel
    // along without a change here.
    const { released, reason, ...work } = await this.#engine.releaseThreadForTransfer(
      projectId,
      threadId,
      requesterPid,
    );
    // Stopping a run can outlast the patience of the taker. If the taker waits 200 ms and the stop
    // takes longer, its lock is gone by now and an acceptance would reach nobody, leaving the
    // thread without an instance to run it.
    if (
      released &&
      lockToken !== undefined &&
      !(await locks.holds(projectId, threadId, 'adopt', requesterPid, lockToken))
    ) {
      this.#log.info('A thread that nobody took over goes on here', { projectId, threadId });
      // The work just collected goes back in, so that workers and open questions return with the
      // run.
      await this.#engine.adoptTransferredThread(projectId, threadId, work);
      return bus.respond(request, 'refused', 'The instance running this thread did not respond in time.');
    }
    // Empty work is sent as no details at all, and the taker then adopts without any.
    return bus.respond(
      request,
      released ? 'accepted' : 'refused',
      reason,
      Object.keys(work).length > 0 ? work : undefined,
    );
  }

  /**
   * A run whose recorded owner has died is not foreign: there is nobody left to ask.
   */
  #isForeign({ ownerPid }: TransferTarget): boolean {
    return ownerPid !== null && ownerPid !== this.#with.bus.localPid && this.#with.instances.isRunOwnerAlive(ownerPid);
  }

  async #withAdoptLock<T extends TransferAdoption>(
    projectId: string,
    threadId: string,
    busy: string,
    work: (token: string) => Promise<T>,
  ): Promise<T | TransferAdoption> {
    // A null token means that somebody else holds the lock, and `work` is never called.
    const token = await this.#with.locks.acquire(projectId, threadId, 'adopt');
    if (token === null) return { ok: false, reason: busy };
    try {
      // The `await` matters: without it, `finally` would give the lock back as soon as the work
      // had begun.
      return await work(token);
    } finally {
      this.#unlock(projectId, threadId, 'adopt', token);
    }
  }

  /** A lock that stays expires. */
  #unlock(...lock: Parameters<ThreadTransferLock['release']>): void {
    // Called from `finally` blocks, where an error thrown here would replace the result of a
    // transfer that is already done.
    try {
      this.#with.locks.release(...lock);
    } catch (error) {
      this.#log.error('A transfer lock could not be given back:', error);
    }
  }
}

/** One instance at most holds the session: its answer decides, without a wait for the others. */
async function firstVerdict(answers: readonly Promise<HandoffAnswer>[]): Promise<TransferAdoption> {
  // Throwing marks an answer that decides nothing, since `Promise.any` skips rejections. A refusal
  // by the holder is returned as a value and so counts as a verdict. With answers `not-owner`,
  // `refused` and one still pending, the refusal is the result at once.
  const verdicts = answers.map(async (answer): Promise<TransferAdoption> => {
    const { status, reason } = await answer;
    if (status === 'accepted') return { ok: true };
    if (status === 'not-owner' || reason === NO_LONGER_RUNNING) throw new Error(NO_LONGER_RUNNING);
    return { ok: false, reason: reason ?? 'The instance holding this Codex thread could not release its writer.' };
  });
  // When every peer has dropped out this way, nobody holds the session and the prompt may go
  // ahead. The same follows for an empty list.
  return await Promise.any(verdicts).catch(() => ({ ok: true }));
}
