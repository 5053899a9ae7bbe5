import type { AgentEvent, EngineEvent } from '../../../lib/types/agent-event.ts';
import type { AgentDriver } from '../../../lib/types/driver.ts';
import type { PendingQuestion } from '../../../lib/types/pending-question.ts';
import type { SessionRecord, SessionStatus } from '../../../lib/types/session.ts';
import type { Database } from '../../database/database.ts';
import type { ThreadManager } from '../../engines/thread-manager.ts';
import type { StorageEngine } from '../../storage/storage-engine.ts';
import { Logger } from '../../system/logger.ts';
import type { Log } from '../../system/logger.ts';
import type { ChatEngineTurnsSendPrompt } from './chat-engine-turns-send-prompt.ts';
import type { ChatEngineTurnsSteer } from './chat-engine-turns-steer.ts';
import type { ChatEngineTurns } from './chat-engine-turns.ts';
import type { EngineServices, TurnCheckpoints } from './engine-services.ts';
import { createEngineState } from './engine-state.ts';
import type { EngineState } from './engine-state.ts';
import { buildChatEngineUnits } from './units.ts';
import type { ChatEngineUnits } from './units.ts';

export interface ChatEngineOptions {
  storage: StorageEngine;
  database: Database;
  threadManager: ThreadManager;
  /** By harness id; the engine listens to each of them. */
  drivers?: Iterable<AgentDriver>;
  services: EngineServices;
  checkpointManager?: TurnCheckpoints;
  /** Threads whose creation is still being stored. */
  threadCreation?: { awaitReady(threadId: string): Promise<void> };
  /** The folder a scope works in; nothing for the project's own. */
  scopeRoots?: { resolveCompatibilityRoot(projectId: string, scopeBucketId?: string): Promise<string | null> };
  /** Refuses a user's new turn while the machine, or the Vantle it is for, has no room for it. */
  newTurnHold?: (vantleId?: string) => Promise<Error | null>;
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
  readonly checkpointManager: TurnCheckpoints | undefined;
  readonly threadCreation: ChatEngineOptions['threadCreation'];
  readonly scopeRoots: ChatEngineOptions['scopeRoots'];
  readonly log: Log;
  /** The shared drivers, by harness id. */
  readonly drivers = new Map<string, AgentDriver>();
  readonly sessionRegistry = new Map<string, SessionRecord>();
  readonly sessionStatuses = new Map<string, SessionStatus>();
  /** Sessions whose idle signal was taken for the current turn. */
  readonly handledIdleSessions = new Set<string>();
  /** By request id. */
  readonly pendingQuestions = new Map<string, PendingQuestion>();
  readonly state: EngineState;
  readonly units: ChatEngineUnits;
  readonly #newTurnHold: ChatEngineOptions['newTurnHold'];

  constructor(options: ChatEngineOptions) {
    this.storage = options.storage;
    this.database = options.database;
    this.threadManager = options.threadManager;
    this.checkpointManager = options.checkpointManager;
    this.threadCreation = options.threadCreation;
    this.scopeRoots = options.scopeRoots;
    this.log = options.log ?? Logger;
    this.#newTurnHold = options.newTurnHold;
    this.state = createEngineState(options.services);
    this.units = buildChatEngineUnits(this);
    for (const driver of options.drivers ?? []) {
      this.drivers.set(driver.id, driver);
      this.attachDriver(driver);
    }
  }

  /** Every driver goes through here before its first use. */
  attachDriver(driver: AgentDriver): void {
    if (this.state.agentProcesses) driver.setProcessObserver?.(this.state.agentProcesses);
    driver.onEvent((event) => this.handleDriverEvent(driver.id, event, driver));
  }

  /** Only what a person asked for is held back; the engine's own prompts belong to work that runs already. */
  async sendPrompt(...args: Parameters<ChatEngineTurnsSendPrompt['sendPrompt']>): ReturnType<ChatEngineTurnsSendPrompt['sendPrompt']> {
    const [, , settings, , , , , , , , origin = 'user'] = args;
    const hold = origin === 'user' ? await this.#newTurnHold?.(settings.vantleId) : undefined;
    if (hold) throw hold;
    return this.units['turns-send-prompt'].sendPrompt(...args);
  }

  steerPrompt(...args: Parameters<ChatEngineTurnsSteer['steerPrompt']>): ReturnType<ChatEngineTurnsSteer['steerPrompt']> {
    return this.units['turns-steer'].steerPrompt(...args);
  }

  resolve(...args: Parameters<ChatEngineTurns['resolve']>): ReturnType<ChatEngineTurns['resolve']> {
    return this.units.turns.resolve(...args);
  }

  handleDriverEvent(driverId: string, event: AgentEvent, driver?: AgentDriver): void {
    this.units.turns.handleDriverEvent(driverId, event, driver);
  }

  broadcast(event: EngineEvent): void {
    this.units['runtime-workflows'].broadcast(event);
  }
}
