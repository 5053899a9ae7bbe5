import type { AgentMessage } from '../../../lib/types/agent-message.ts';
import type { AgentEvent, EngineEvent } from '../../../lib/types/agent-event.ts';
import type { AgentDriver } from '../../../lib/types/driver.ts';
import type { SessionRecord, SessionStatus } from '../../../lib/types/session.ts';
import type { Thread, ThreadSettings } from '../../../lib/types/thread.ts';
import { OPENCODE_HARNESS_ID } from '../../../lib/opencode-version.ts';
import type { Database } from '../../database/database.ts';
import type { DriverTable } from '../../drivers/driver-table.ts';
import { EngineeringLifecycleEngine } from '../../threads/engineering-lifecycle-engine.ts';
import type { ThreadCreationCoordinator } from '../../threads/thread-creation-coordinator.ts';
import type { ThreadManager } from '../../threads/thread-manager.ts';
import type { StorageEngine } from '../../storage/storage-engine.ts';
import { Hook } from '../../base/hook.ts';
import { Logger } from '../../base/logger.ts';
import type { Log } from '../../base/logger.ts';
import { maskingListener } from './events/masked-events.ts';
import type { ChatEnginePermissions } from './cards/chat-engine-permissions.ts';
import type { ChatEngineTurnsSteer } from './turns/chat-engine-turns-steer.ts';
import type { EngineServices } from './engine-services.ts';
import type { TurnCheckpoints } from '../../checkpoints/turn-checkpoints.ts';
import { createEngineState } from './engine-state.ts';
import type { EngineState } from './engine-state.ts';
import type { TemporaryPrompt } from './side-chats/temporary-chat-turn.ts';
import type { PromptOptions } from './turns/turn-preparation.ts';
import { runningTurn } from './turns/running-turn.ts';
import { stopTurn } from './turns/turn-stop.ts';
import type { StopOptions } from './turns/turn-stop.ts';
import { buildChatEngineUnits } from './units.ts';
import type { ChatEngineUnits, OptionalUnits } from './units.ts';
import { copySessionToFork } from './threads/thread-session.ts';
import { getSessionStatus } from './sessions/session-status.ts';
import { isStreamEvent } from './messages/chat-engine-turns-stream.ts';
import { tellWorkElsewhere } from './messages/left-out.ts';

export interface ChatEngineOptions {
  storage: StorageEngine;
  database: Database;
  threadManager: ThreadManager;
  /** Makes the driver of each harness when it is first wanted. */
  driverTable: Pick<DriverTable, 'ids' | 'load' | 'create'>;
  services: EngineServices;
  checkpointManager: TurnCheckpoints;
  /** Threads whose creation is still being stored. */
  threadCreation: Pick<ThreadCreationCoordinator, 'awaitReady' | 'requireReady'>;
  /** The folder a scope works in; nothing for the project's own. */
  scopeRoots: {
    resolveCompatibilityRoot(projectId: string, scopeBucketId?: string, isBound?: boolean): Promise<string | null>;
  };
  /** Refuses a user's new turn while the machine, or the Vantle it is for, has no room for it. */
  newTurnHold: (vantleId?: string) => Promise<Error | null>;
  log?: Log;
}

/**
 * The conversation engine: every turn, card and transcript passes through it. It decides nothing itself; its operations
 * belong to the units, which share its members and its state.
 */
export class ChatEngine {
  readonly storage: StorageEngine;
  readonly database: Database;
  readonly threadManager: ThreadManager;
  /** The engineering stages that threads work through. */
  readonly engineeringLifecycle: EngineeringLifecycleEngine;
  readonly checkpointManager: TurnCheckpoints;
  readonly threadCreation: ChatEngineOptions['threadCreation'];
  readonly scopeRoots: ChatEngineOptions['scopeRoots'];
  readonly log: Log;
  /** The shared drivers that are made so far, by harness id. */
  readonly drivers = new Map<string, AgentDriver>();
  readonly state: EngineState;
  readonly sessionRegistry: EngineState['sessionRegistry'];
  readonly sessionStatuses: EngineState['sessionStatuses'];
  readonly handledIdleSessions: EngineState['handledIdleSessions'];
  readonly pendingQuestions: EngineState['pendingQuestions'];
  readonly units: ChatEngineUnits;
  readonly sessionRetired = new Hook<[sessionId: string]>('session retired');
  /** The user stopped whatever a thread was doing, or deletes the thread. */
  readonly threadStopped = new Hook<[projectId: string, threadId: string]>('thread stopped');
  /** They are gone for good. */
  readonly messagesDeleted = new Hook<[thread: Thread, messages: readonly AgentMessage[]]>('messages deleted');
  /** The agent hears the words of a turn once all who listen are done. */
  readonly turnStarting = new Hook<[thread: Thread]>('turn starting');
  /** A thread's turn is over and the thread has its resting status: finished, failed or stopped. Not waited for. */
  readonly turnSettled = new Hook<[thread: Thread]>('turn settled');
  /**
   * The same, and nothing is left that would begin its next turn: who works for it is through, too. Told once, also after a start.
   * Whoever waits for an outcome follows this, and not the ends of turns.
   */
  readonly workDone = new Hook<[thread: Thread]>('work done');
  /** An instance that is gone was at these. Those that go on are at work again. */
  readonly workTakenOver = new Hook<[threadIds: readonly string[]]>('work taken over');
  /** What the app's own short-lived sessions report. */
  readonly disposableSessionEvent = new Hook<[record: SessionRecord, event: AgentEvent]>(
    'event of a disposable session',
  );
  readonly #driverTable: ChatEngineOptions['driverTable'];
  /** What the user has said, until an agent takes it in. A machine out of reach takes long to answer whether it has room. */
  readonly onTheWay = new Set<{ threadId: string }>();
  readonly #newTurnHold: ChatEngineOptions['newTurnHold'];

  constructor(options: ChatEngineOptions) {
    this.storage = options.storage;
    this.database = options.database;
    this.threadManager = options.threadManager;
    this.engineeringLifecycle = new EngineeringLifecycleEngine(options.database);
    this.checkpointManager = options.checkpointManager;
    this.threadCreation = options.threadCreation;
    this.scopeRoots = options.scopeRoots;
    this.log = options.log ?? Logger;
    this.#driverTable = options.driverTable;
    this.#newTurnHold = options.newTurnHold;
    this.state = createEngineState(options.services);
    this.sessionRegistry = this.state.sessionRegistry;
    this.sessionStatuses = this.state.sessionStatuses;
    this.handledIdleSessions = this.state.handledIdleSessions;
    this.pendingQuestions = this.state.pendingQuestions;
    this.units = buildChatEngineUnits(this);
    this.threadManager.forked.add((...fork) => copySessionToFork(this, ...fork));
    this.threadManager.forked.add((...fork) => tellWorkElsewhere(this, ...fork));
    this.threadManager.forked.add(async ({ projectId, id }, fork, messages) => {
      if (fork.projectId === projectId)
        await this.checkpointManager.tellUndoneAgain(projectId, id, { threadId: fork.id, messages });
    });
    this.messagesDeleted.add(async ({ id }) => {
      for (const chat of this.state.temporaryChats.values()) if (chat.threadId === id) chat.isOutdated = true;
    });
    this.messagesDeleted.add((thread) => this.state.generatedArtifactService.settlePictures(thread));
    // Its folder came with all pictures of the first thread.
    this.threadManager.forked.add((_source, fork) => this.state.generatedArtifactService.settlePictures(fork));
  }

  /** A feature's own units; one that is there already, such as a stand-in until their code is loaded, is replaced. */
  addUnits(units: OptionalUnits): void {
    Object.assign(this.units, units);
  }

  /** Of every harness that has a driver, made or not. */
  harnessIds(): string[] {
    return [...new Set([...this.#driverTable.ids, ...this.drivers.keys()])];
  }

  /** Loaded and made at the first call. */
  async sharedDriver(harnessId: string): Promise<AgentDriver | undefined> {
    if (!this.drivers.has(harnessId)) await this.#driverTable.load(harnessId);
    const made = this.drivers.get(harnessId);
    if (made) return made;
    const driver = this.#driverTable.create(harnessId);
    if (!driver) return undefined;
    if (harnessId === OPENCODE_HARNESS_ID) this.state.openCodeDriverIsV2 = this.state.openCode.isV2Installed();
    this.attachDriver(driver);
    this.drivers.set(harnessId, driver);
    return driver;
  }

  /** Every driver goes through here before its first use. */
  attachDriver(driver: AgentDriver): void {
    driver.setProcessObserver?.(this.state.agentProcesses);
    const threadOf = (sessionId: string) =>
      (this.sessionRegistry.get(sessionId) ?? this.state.childSessions.get(sessionId))?.threadId;
    driver.onEvent(maskingListener(threadOf, (event) => this.units.turns.handleDriverEvent(driver.id, event, driver)));
  }

  /** What a person asks for; refused while the machine has no room for a new turn. A running one takes further words. */
  async sendPrompt(
    projectId: string,
    threadId: string,
    settings: ThreadSettings,
    text: string,
    options: Omit<PromptOptions, 'origin'> = {},
  ): Promise<AgentMessage> {
    const isJoining = runningTurn(this, this.threadManager.findThread(threadId)?.sessionId) !== undefined;
    const words = { threadId };
    this.onTheWay.add(words);
    try {
      const hold = isJoining ? null : await this.#newTurnHold(settings.vantleId);
      if (hold) throw hold;
      return await this.units['turns-send-prompt'].sendPrompt(projectId, threadId, settings, text, options);
    } finally {
      this.onTheWay.delete(words);
    }
  }

  /** The app's own words to an agent. They belong to work that runs already, so nothing holds them back. */
  sendInternalPrompt(
    projectId: string,
    threadId: string,
    settings: ThreadSettings,
    text: string,
    options: Omit<PromptOptions, 'origin'> = {},
  ): Promise<AgentMessage> {
    return this.units['turns-send-prompt'].sendPrompt(projectId, threadId, settings, text, {
      ...options,
      origin: 'internal',
    });
  }

  async sendTemporaryPrompt(prompt: TemporaryPrompt): Promise<AgentMessage> {
    const hold = await this.#newTurnHold(prompt.settings.vantleId);
    if (hold) throw hold;
    return this.units['temporary-chats'].sendTemporaryPrompt(prompt);
  }

  /** A steer joins work that runs already, so nothing holds it back. */
  readonly steerPrompt: ChatEngineTurnsSteer['steerPrompt'] = (...args) =>
    this.units['turns-steer'].steerPrompt(...args);
  /** Never waits. A page sees what led to an event before the event itself. */
  readonly broadcast = (event: EngineEvent): void => {
    const { turns, 'turns-stream': stream } = this.units;
    if (event.type === 'session.status') turns.announceTurnActivityChange();
    if (isStreamEvent(event)) return stream.queueStreamBroadcast(event);
    stream.flushStreamBroadcasts();
    stream.deliver(event);
  };
  readonly abort = (projectId: string, threadId: string, options?: StopOptions): Promise<void> =>
    stopTurn(this, projectId, threadId, options);
  readonly getSessionStatus = (projectId: string, threadId: string): Promise<SessionStatus | null> =>
    getSessionStatus(this, projectId, threadId);
  readonly replyPermission: ChatEnginePermissions['replyPermission'] = (...args) =>
    this.units.permissions.replyPermission(...args);
}
