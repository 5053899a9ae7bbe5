/*
 * Brings conversations back to work or to rest after the process that ran them has ended, and
 * keeps retries and connectivity tied to the chat engine. The constructor only wires the services
 * together and registers their shutdown steps. noteWorkLeftBehind must come before the first turn,
 * because it takes the snapshot of working threads that start reconciles later; until then its
 * hooks on the sending unit answer for those threads. start ends orphaned processes, loads
 * retries, reconciles the snapshot and then gives the hooks to the watch over other instances.
 */
import { existsSync } from 'node:fs';
import { openCards } from '../chat/chat-engine/cards/card-thread.ts';
import type { ChatEngine } from '../chat/chat-engine/chat-engine.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { drivesPiOnVantle, runsOnVantle } from '../../lib/vantles/vantle.ts';
import { settingsOfTurn } from '../../lib/workspace/turn-model.ts';
import type { Database } from '../database/database.ts';
import type { ThreadManager } from '../threads/thread-manager.ts';
import type { StorageEngine } from '../storage/storage-engine.ts';
import { ConnectivityService } from '../system/connectivity-service.ts';
import type { InstanceRegistry } from '../instances/instance-registry.ts';
import { Logger } from '../base/logger.ts';
import { RetrySchedulerService } from '../system/retry-scheduler-service.ts';
import type { BootstrapState } from './boot-state.ts';
import { awaitTakeOver, reconcileLeftWork, watchForInstanceTakeOver } from './instance-take-over.ts';
import { RestartRecoveryService } from './restart-recovery-service.ts';
import type { InterruptedCheckpoints, WorkingThread } from './restart-recovery-service.ts';
import type { ShutdownPipeline } from './shutdown.ts';
import { threadsInTurn } from '../chat/chat-engine/sessions/session-activity.ts';
import { announceClosedTurn } from '../chat/chat-engine/changes/checkpoint-finish.ts';
import { attachRetryScheduler } from '../chat/chat-engine/waits/retry-scheduling.ts';
import { leaveWorkflowsToUser, resumePendingWork } from '../chat/chat-engine/workflows/pending-workflows.ts';
import {
  leaveStopped,
  resumeRecoveredThreads,
  sendWaitingMessages,
} from '../chat/chat-engine/threads/thread-resume.ts';
import { settleInterruptedSubagents } from '../chat/chat-engine/messages/interrupted-subagents.ts';
import { joinWorkflows } from '../chat/chat-engine/turns/foreign-turns.ts';
import { goodEnd, reviewWorkLeftBehind } from '../chat/chat-engine/turns/work-end.ts';
import { takeInVantlePiTurn } from '../chat/chat-engine/turns/vantle-turn-routing.ts';
import { repairPendingRetryThreadStatuses } from '../chat/chat-engine/threads/thread-status-repair.ts';
import { persistStreamedTurnWork } from '../chat/chat-engine/events/streamed-work.ts';
import { recordSettledTurn } from '../chat/chat-engine/utilities/tool-usage.ts';
import { VantleTurnBindings } from '../vantles/turns/turn-binding.ts';

interface ConversationRecoveryOptions {
  /**
   * Its cleanShutdownStore is read only when start runs, so the slot must be filled by then; an
   * empty one is passed on as null.
   */
  state: BootstrapState;
  storage: StorageEngine;
  database: Database;
  threadManager: ThreadManager;
  chatEngine: ChatEngine;
  pipeline: ShutdownPipeline;
  checkpointManager: InterruptedCheckpoints;
  instances: InstanceRegistry;
  /** What an earlier run left running would go on writing beside the agents that are resumed. */
  agentProcesses: { reapOrphans(): Promise<{ killed: number[] }> };
  /** The device is taken to be offline while this file exists, and nobody outside is asked. */
  offlineMark?: string;
}

/** How conversations get over waits, lost connections and the end of the process that ran them. */
export class ConversationRecovery {
  readonly connectivity: ConnectivityService;
  readonly retryScheduler: RetrySchedulerService;
  readonly #options: ConversationRecoveryOptions;
  readonly #recovery: RestartRecoveryService;
  /**
   * Resolved at the end of start, whether settling worked or not, and never rejected.
   */
  readonly #settled = Promise.withResolvers<void>();
  #leftBehind: WorkingThread[] = [];
  #liveBefore: readonly number[] = [];

  constructor(options: ConversationRecoveryOptions) {
    const { storage, database, threadManager, chatEngine, pipeline, checkpointManager, instances, offlineMark } =
      options;
    this.#options = options;
    // With a mark given, the file is looked up anew at each probe, so creating or deleting it
    // takes effect at the next one.
    this.connectivity = new ConnectivityService(
      offlineMark === undefined ? {} : { probe: async () => !existsSync(offlineMark) },
    );
    this.retryScheduler = new RetrySchedulerService(storage, { instances });
    // This state is the chat engine's own, not the BootstrapState among the options.
    const { units, state } = chatEngine;
    state.connectivity = this.connectivity;
    attachRetryScheduler(chatEngine, this.retryScheduler);
    const bindings = new VantleTurnBindings(storage);
    this.#recovery = new RestartRecoveryService(
      database,
      threadManager,
      {
        // A dispatch under way is waited for first, so that the set of threads in a turn is not
        // read in the middle of it.
        isAtWork: async ({ id }) => {
          await units['turns-send-prompt'].dispatchSettled(id);
          return threadsInTurn(chatEngine).has(id);
        },
        isAsking: ({ id }) => openCards(chatEngine).some(({ threadId }) => threadId === id),
        // Stored bindings are looked up only when no other instance is alive. With one alive, the
        // thread's settings are enough to count it as remote, even before it has a binding.
        isRemote: async (thread) =>
          runsOnVantle(settingsOfTurn(thread)) &&
          // It may be on its way there from another instance.
          (instances.hasOtherLiveInstance() ||
            (await bindings.unfinished({ projectId: thread.projectId, threadId: thread.id })) !== undefined),
        isWaiting: ({ id }) => this.retryScheduler.listPending().some(({ threadId }) => threadId === id),
        outlivesApp: (thread) => drivesPiOnVantle(settingsOfTurn(thread)),
        goodEnd: (thread) => goodEnd(chatEngine, thread),
        // What was streamed is stored before the turn on the vantle is taken in. The second step
        // uses the same test as outlivesApp, so other threads end with the first.
        keepStreamedWork: async (thread) => {
          await persistStreamedTurnWork(chatEngine, thread.projectId, thread.id, thread.sessionId ?? null);
          if (drivesPiOnVantle(settingsOfTurn(thread))) await takeInVantlePiTurn(chatEngine, thread);
        },
        recordUsage: (thread, turn, failure) =>
          recordSettledTurn(
            chatEngine,
            { sessionId: thread.sessionId ?? '', threadId: thread.id },
            thread,
            turn[0]?.id,
            turn,
            failure,
          ),
        settleSubagents: (thread) => settleInterruptedSubagents(chatEngine, thread),
        tellChanges: ({ id, projectId }, checkpointId) =>
          announceClosedTurn(chatEngine, { sessionId: '', projectId, threadId: id }, checkpointId),
      },
      checkpointManager,
    );
    // A function is handed over and not a list, so each call sees the cards that are open at that
    // moment.
    instances.tellAskingThreads(() => openCards(chatEngine).map(({ threadId }) => threadId));
    pipeline.add('before', 'connectivity', () => this.connectivity.stop());
    pipeline.add('services', 'waiting threads', async () => {
      this.retryScheduler.dispose();
      await this.retryScheduler.flush();
    });
  }

  /** Once what an earlier process left is at work again, or at rest for good. */
  get settled(): Promise<void> {
    return this.#settled.promise;
  }

  /** Before anybody can begin a turn: from then on a thread at work may be one of this process. */
  noteWorkLeftBehind(): void {
    const { chatEngine, instances } = this.#options;
    // Taken together with the snapshot and not in start, so that both describe the same moment.
    this.#liveBefore = instances.liveInstancePids();
    this.#leftBehind = this.#recovery.findWorkingThreads();
    // Asks the snapshot as it stands at each call. Both hooks below stay in force until #settle
    // replaces them; should it fail before that, takenOver hands on a promise that start has
    // resolved by then.
    const isLeftBehind = (id: string) => this.#leftBehind.some(({ threadId }) => threadId === id);
    const sending = chatEngine.units['turns-send-prompt'];
    sending.isLeftBehind = isLeftBehind;
    sending.takenOver = async (id) => {
      // What goes on here already waits for no other thread, above all not with a stop.
      if (isLeftBehind(id) && !threadsInTurn(chatEngine).has(id)) await awaitTakeOver(this.#settled.promise);
    };
  }

  /** Once the window is there. Never rejects. */
  async start(): Promise<void> {
    // The failure is caught here so that the next line is reached in any case. Otherwise whoever
    // awaits settled, a prompt held by takenOver included, would wait for good.
    await this.#settle().catch((error: unknown) =>
      Logger.error('Interrupted conversations could not be settled:', error),
    );
    this.#settled.resolve();
  }

  /**
   * The order matters. Orphans are ended before anything is resumed, since they would write beside
   * the new agents. Pending retries are loaded before the reconciling, because isWaiting looks in
   * the scheduler's list: with that list still unread, a thread that waits for its retry would not
   * be recognised.
   */
  async #settle(): Promise<void> {
    const { state, storage, chatEngine, instances, pipeline } = this.#options;
    const { units } = chatEngine;
    this.connectivity.start();
    await this.#endOrphans();
    this.retryScheduler.setEnabled((await storage.getConfig()).autoRetryAfterReset);
    await this.retryScheduler.loadPending();
    await this.retryScheduler.refreshStoppedVeto();
    await repairPendingRetryThreadStatuses(chatEngine);
    this.connectivity.onRestored(() => this.retryScheduler.refresh());
    const work = {
      recovery: this.#recovery,
      instances,
      cleanShutdownStore: state.cleanShutdownStore,
      // Repeats for a later take-over what #settle does at the start, because the other instance
      // may have left processes and retries after the first look.
      prepareTakeOver: async () => {
        await this.#endOrphans();
        await this.retryScheduler.loadPending();
        await joinWorkflows(chatEngine);
      },
      resumePendingWork: () => resumePendingWork(chatEngine),
      leaveWorkflowsToUser: () => leaveWorkflowsToUser(chatEngine),
      resumeRecoveredThreads: (threads: readonly Thread[]) => resumeRecoveredThreads(chatEngine, threads),
      leaveStopped: (thread: Thread) => leaveStopped(chatEngine, thread),
      // Not awaited: the caller goes on at once, and the review follows when the take-over run is
      // through.
      tellTakenOver: (ids: readonly string[]) =>
        void chatEngine.workTakenOver.run(ids).then(() => reviewWorkLeftBehind(chatEngine)),
      sendWaitingMessages: () => sendWaitingMessages(chatEngine),
      settlePawnsLeftBehind: async () => units['assignment-workers']?.settlePawnsLeftBehind(),
    };
    units['turns-send-prompt'].isKeptBack = (id) => this.#recovery.isKeptBack(id);
    // Made before the reconciling, whose errors go to its failed handler. Its stop is registered
    // at once, so that a quit during the reconciling reaches the watch, too.
    const watch = watchForInstanceTakeOver(work, this.#liveBefore);
    pipeline.add('before', 'take-over of other instances', watch.stop);
    await reconcileLeftWork(work, this.#leftBehind).catch(watch.failed);
    // The hooks change hands only now; during the reconciling the ones from noteWorkLeftBehind
    // answered. If watch.failed has dealt with an error above, the exchange still takes place.
    units['turns-send-prompt'].takenOver = watch.takenOver;
    units['turns-send-prompt'].isLeftBehind = watch.isLeftBehind;
    await reviewWorkLeftBehind(chatEngine);
  }

  /**
   * A failure is logged and goes no further, so it does not keep the retries and conversations
   * from being settled.
   */
  async #endOrphans(): Promise<void> {
    try {
      const { killed } = await this.#options.agentProcesses.reapOrphans();
      if (killed.length > 0) Logger.info('Ended processes that an earlier run had left', { pids: killed });
    } catch (error) {
      Logger.error('Processes of an earlier run could not be ended:', error);
    }
  }
}
