/*
 * Builds the assistant services on top of the core, connects them by callbacks and returns them as
 * one object. Local changes are sent to the pages and published to other instances; changes made
 * by those are noticed in the database and refresh pages and schedule. The assistant space and the
 * Orvo orchestrator are set up before the channels are served. On quit the scheduler is stopped in
 * one phase and the run stores are flushed in another.
 */
import type { Utilities } from '../agent-tools/install.ts';
import type { Core } from '../core/core.ts';
import { readRows } from '../database/read-rows.ts';
import { ASSISTANTS_STATE_SQL } from '../database/repositories/assistant-repo.ts';
import { ForeignChanges } from '../instances/foreign-changes.ts';
import type { GatewayExecutors } from '../utilities/utility-orchestration-service/gateway-executors.ts';
import { serveAssistants } from './assistant-channels.ts';
import { AssistantManager } from './assistant-manager.ts';
import { startAutoAnswers } from './auto-answers/start-auto-answers.ts';
import { ChatEngineAssistantAuthoring } from './authoring/chat-engine-assistant-authoring.ts';
import type { ListVantles } from './orchestration/orchestration-services.ts';
import { startOrchestration } from './orchestration/start-orchestration.ts';
import { ensureOrvoOrchestrator } from './orvo/orvo-conversations.ts';
import { startOrvo } from './orvo/start-orvo.ts';
import { RunLists } from './run-lists.ts';
import { createAssistantRunThread } from './runs/run-thread.ts';
import { AssistantSchedulerService } from './scheduler/assistant-scheduler-service.ts';
import { AssistantSkipStore } from './scheduler/assistant-skip-store.ts';
import { BackgroundRunLedger } from './scheduler/background-run-ledger.ts';
import { MissedRunStore } from './scheduler/missed-run-store.ts';
import { createRunCallbacks } from './scheduler/run-callbacks.ts';

/**
 * Handed as a whole to the channels and the automatic answers, so both work on the same instances.
 */
export interface Assistants {
  readonly core: Core;
  /** Undefined while agents get no tools. */
  readonly utilities: Utilities | undefined;
  readonly manager: AssistantManager;
  /** The engine's unit `assistant-authoring`. */
  readonly authoring: ChatEngineAssistantAuthoring;
  readonly scheduler: AssistantSchedulerService;
  readonly ledger: BackgroundRunLedger;
  readonly runLists: RunLists;
  /** After every change of an assistant. */
  readonly broadcastChanged: () => void;
  /** What carries out the tools with which agents set other threads and assistants to work. */
  readonly executors: Pick<GatewayExecutors, 'orchestration' | 'orvo'>;
}

/** Makes the services of the assistants and serves their channels. */
export async function startAssistants(
  core: Core,
  utilities: Utilities | undefined,
  listVantles?: ListVantles,
): Promise<Assistants> {
  const { storage, database, threadManager, threadBroadcast, instances } = core;
  const manager = new AssistantManager({
    database,
    threadManager,
    configRoot: core.configRoot,
    // Shows the pages a task that `ensureTask` created on its own.
    announceThread: (thread) => threadBroadcast.broadcastThreadUpdate(thread),
  });
  // Sends the whole sorted list rather than the difference, so a page can replace what it has.
  const showAssistants = () => core.broadcast('assistant:changed', manager.listAssistants());
  // Changes from other instances go through `showAssistants` alone. Were they to come through
  // here, each instance would announce again what it had just learned.
  const broadcastChanged = () => {
    showAssistants();
    instances.publishTurnActivity();
  };
  const authoring = new ChatEngineAssistantAuthoring(core.chatEngine, manager, {
    broadcastChanged,
    // Carries just the id; whoever needs the text has to read the checkpoint.
    broadcastCheckpoint: (assistantId) => core.broadcast('assistant:checkpointChanged', assistantId),
    ...(utilities && { listUtilities: () => utilities.registry.list() }),
  });
  core.chatEngine.addUnits({ 'assistant-authoring': authoring });
  const missedRuns = new MissedRunStore(storage);
  const skippedRuns = new AssistantSkipStore(storage);
  // `runLists` is declared on the next line and needs the ledger itself. The arrow function
  // resolves that circle, provided the ledger reports no change while it is being constructed.
  const ledger = new BackgroundRunLedger({ storage, onChange: () => void runLists.announceBackground() });
  const runLists = new RunLists({ core, missedRuns, skippedRuns, ledger });
  // The scheduler shares `manager`, its task repository, the two stores and the ledger with the
  // other services, so run lists and scheduler see the same state.
  const scheduler = new AssistantSchedulerService({
    ...createRunCallbacks(core.chatEngine, (run) =>
      createAssistantRunThread({ threadManager, threadBroadcast, tasks: manager.tasks }, run),
    ),
    assistants: manager,
    tasks: manager.tasks,
    missedRuns,
    skippedRuns,
    ledger,
    // Asked at the moment of need, since which instance is the incumbent can change while the app
    // runs.
    isOwner: () => instances.isIncumbentInstance(),
    // Reads the configuration on each call, so a changed setting takes effect without a restart.
    runsMissedByItself: async () => (await storage.getConfig()).autoRunMissedAssistantRuns,
    onChange: () => void runLists.announcePlanned(),
    onTaskChanged(taskId) {
      const task = manager.findThread(taskId);
      if (task) threadBroadcast.broadcastThreadUpdate(task, { notify: false });
    },
  });
  // Everything but the executors, which need these services in order to be made.
  const services = {
    core,
    utilities,
    manager,
    authoring,
    scheduler,
    ledger,
    runLists,
    broadcastChanged,
  };
  const assistants: Assistants = {
    ...services,
    executors: { orchestration: startOrchestration(services, listVantles), orvo: startOrvo(services) },
  };
  // Before a page lists assistants.
  await core.projectManager.ensureAssistantSpace();
  // Comes after the assistant space exists and before the channels are served, so the first
  // request already finds both.
  await ensureOrvoOrchestrator({ assistantManager: manager, threadManager, storage });
  serveAssistants(assistants);
  startAutoAnswers(assistants);

  // Threads can change or be deleted without the scheduler taking part, so it learns here which
  // runs are settled and which threads to forget.
  threadBroadcast.subscribeThreadCorpus({
    updated: (thread) => scheduler.settleRun(thread),
    deleted: ({ id }) => scheduler.forgetThread(id),
  });
  const foreignAssistants = new ForeignChanges({
    instances,
    name: 'Assistants',
    // The state rows of the assistants are what is watched for changes by other instances.
    read: () => readRows(database.queryViaWorker<{ key: string; state: unknown }>(ASSISTANTS_STATE_SQL), 'Assistants'),
    onChange() {
      showAssistants();
      scheduler.refreshSchedule();
    },
  });
  foreignAssistants.start();
  // No new run should start while the app quits, and no foreign change should refresh the schedule
  // again.
  core.onQuit('before', 'assistant scheduler', () => {
    foreignAssistants.dispose();
    scheduler.stop();
  });
  // Writes out what the two stores and the ledger still hold, together and in a later phase than
  // the stop above.
  core.onQuit('storage', 'assistant runs', () =>
    Promise.all([missedRuns.flush(), skippedRuns.flush(), ledger.flush()]),
  );
  return assistants;
}
