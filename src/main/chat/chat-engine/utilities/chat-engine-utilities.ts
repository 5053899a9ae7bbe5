import { KeyedQueue } from '../../../../lib/async/keyed-queue.ts';
import { PROCESS_TOOL_NAMES } from '../../../../lib/gateway/gateway-tools.ts';
import {
  DESIGN_TAG,
  hasTag,
  opensSession,
  ORCHESTRATION_TAG,
  UTILITY_TAG,
  VIDEO_TAG,
} from '../../../../lib/gateway/message-tags.ts';
import type { AgentDriver } from '../../../../lib/types/driver.ts';
import type { Thread, ThreadSettings } from '../../../../lib/types/thread.ts';
import type { PreparedUtilityRuntime } from '../../../../lib/types/utility.ts';
import type { TagSession } from '../../../../lib/gateway/gateway-tools.ts';
import { isOrchestrationChildThread, usesThreadWorkspaceMount } from '../../../../lib/workspace/thread-roles.ts';
import type { AgentSecretService } from '../../../utilities/agent-secret-service.ts';
import type { BudgetContext, TurnUtility } from '../../../utilities/utility-orchestration-service/turn-state.ts';
import type {
  GatewayTurnHandle,
  UtilityOrchestrationService,
} from '../../../utilities/utility-orchestration-service/utility-orchestration-service.ts';
import type { UtilityRuntimeService } from '../../../utilities/utility-runtime-service.ts';
import type { ChatEngine } from '../chat-engine.ts';
import type { AuthoredWorkSession } from '../engine-services.ts';
import { EngineUnit } from '../engine-unit.ts';
import { turnAccess } from '../turns/turn-access.ts';
import { nativeCapabilitiesFor } from './native-utilities.ts';
import { recordReinjectedUtilityResult } from './tool-usage.ts';

/** The turn that is to get tools. */
export interface UtilityTurn {
  driver: AgentDriver;
  thread: Thread;
  sessionId: string;
  projectPath: string;
  settings: ThreadSettings;
  /** Capabilities that only this turn has. */
  turnUtilities?: readonly TurnUtility[];
  /** Its words are still being written. */
  isAhead?: boolean;
}

export interface UtilityTurnRecord extends UtilityTurn {
  gateway: GatewayTurnHandle;
  /** What the thread designs or films. */
  authoredWork: readonly AuthoredWorkSession[];
  runtime?: PreparedUtilityRuntime;
  /** The one cleanup of this record, which every caller waits for. */
  cleanupPromise?: Promise<void>;
}

export interface TurnUtilityServices {
  gateway: Pick<UtilityOrchestrationService, 'startTurn'>;
  runtimes: Pick<UtilityRuntimeService, 'prepare'>;
  secrets: Pick<AgentSecretService, 'materializeSecretFiles' | 'purgeSecretFiles' | 'scriptPath'>;
}

/** Of a turn for which no prompt was composed. */
function unknownBudget(sessionId: string): BudgetContext {
  return { selectedModelInputTokens: 0, composedTurnTokens: 0, parentTurnId: sessionId };
}

/** Binds one turn of the gateway to a harness's session, and ends it once. */
export class ChatEngineUtilities extends EngineUnit {
  readonly #services: TurnUtilityServices;
  /** By session. */
  readonly #turns = new Map<string, UtilityTurnRecord>();
  /** A session's next turn may begin while it is still prepared ahead. */
  readonly #preparing = new KeyedQueue();
  /** The files with a thread's secrets are written and deleted one after the other. */
  readonly #secretFiles = new KeyedQueue();
  readonly #managingThreads = new Set<string>();

  constructor(host: ChatEngine, services: TurnUtilityServices) {
    super(host);
    this.#services = services;
  }

  /** Of the turn that runs now, so that a later one's is never released in its place. */
  turnGatewayId(sessionId: string): string | undefined {
    const record = this.#turns.get(sessionId);
    return record?.isAhead ? undefined : record?.gateway.id;
  }

  /** Whether the session's turn was given the tool. */
  grantsTool(sessionId: string, name: string): boolean {
    return this.#turns.get(sessionId)?.gateway.directEndpoint.toolNames?.includes(name) ?? false;
  }

  /** Answers what the turn's system prompt says of its tools. After a failure the caller cleans up, as after the turn. */
  prepareTurnUtilities(turn: UtilityTurn, budgetContext: BudgetContext): Promise<string> {
    return this.#preparing.run(turn.sessionId, () => this.#prepare(turn, budgetContext));
  }

  /** For a process that waits for the words of its turn. Answers how to take the tools away, unless the turn has them by then. */
  prepareAhead(turn: UtilityTurn): Promise<(() => Promise<void>) | undefined> {
    const { sessionId } = turn;
    return this.#preparing.run(sessionId, async () => {
      const record = this.#turns.get(sessionId);
      // A turn is under way after all.
      if (record && !record.isAhead && !record.cleanupPromise) return undefined;
      await this.#prepare({ ...turn, isAhead: true }, unknownBudget(sessionId));
      const id = this.#turns.get(sessionId)?.gateway.id;
      // Taken away already, as from a deleted thread.
      if (id === undefined) return undefined;
      // A turn that is just being prepared takes over what is here.
      return () => this.#preparing.run(sessionId, () => this.cleanupTurnUtilities(sessionId, id));
    });
  }

  async #prepare(turn: UtilityTurn, budgetContext: BudgetContext): Promise<string> {
    const { driver, sessionId, projectPath } = turn;
    const earlier = this.#turns.get(sessionId);
    // What a waiting process was started with stays, should its turn get the same.
    const ahead = earlier?.isAhead && !earlier.cleanupPromise ? earlier : undefined;
    if (!ahead) await this.cleanupTurnUtilities(sessionId);
    const record = await this.#start(turn, budgetContext);
    const { gateway } = record;
    const callsDirectly = driver.publishUtilityGatewayEndpoint !== undefined;
    const resolvedUtilities = [...(callsDirectly ? [] : [gateway.server]), ...gateway.launchUtilities];
    const { projectId, id: threadId } = turn.thread;
    const commandEnvironment = await this.host.state.agentEnvironment?.({ projectId, threadId, directory: '' });
    const request = {
      projectPath,
      sessionId,
      resolvedUtilities,
      ...(commandEnvironment && { commandEnvironment }),
      secretsScript: this.#services.secrets.scriptPath(threadId),
    };
    const overlay = await driver.prepareUtilityRuntime(request);
    if (driver.applyPreparedUtilityRuntime && Object.keys(overlay).length > 0) {
      const runtime = await this.#services.runtimes.prepare(request, overlay, ahead?.runtime);
      record.runtime = runtime;
      // The turn was stopped meanwhile.
      if (record.cleanupPromise) await runtime.cleanup();
      else await driver.applyPreparedUtilityRuntime(projectPath, runtime, sessionId);
    }
    if (turn.isAhead) return '';
    const sessions = await Promise.all(record.authoredWork.map((session) => this.#instructionFor(session)));
    return [callsDirectly ? gateway.directInstructions : gateway.instructions, overlay.instructions, ...sessions]
      .filter(Boolean)
      .join('\n\n');
  }

  /** For words that join a turn. Only a harness that calls the gateway itself can be handed another one while it runs. */
  async rearmSteerUtilities(turn: UtilityTurn): Promise<void> {
    const { driver, sessionId, thread } = turn;
    if (!driver.publishUtilityGatewayEndpoint) return;
    await this.#turns.get(sessionId)?.cleanupPromise;
    const live = this.#turns.get(sessionId);
    if (live && (live.gateway.managementEnabled || !(await this.#grantsOf(thread, driver.id)).allowManagement)) return;
    // The harness keeps the files that it was launched with.
    await live?.gateway.cleanup();
    try {
      const utilities = live?.turnUtilities && { turnUtilities: live.turnUtilities };
      (await this.#start({ ...turn, ...utilities }, unknownBudget(sessionId))).runtime = live?.runtime;
    } catch (error) {
      await this.cleanupTurnUtilities(sessionId);
      this.host.log.error('Steer utility re-arm failed:', error);
      throw error;
    }
  }

  /** Never rejects. */
  async cleanupTurnUtilities(sessionId: string, expectedGatewayId?: string): Promise<void> {
    const record = this.#turns.get(sessionId);
    if (!record || (expectedGatewayId !== undefined && record.gateway.id !== expectedGatewayId)) return;
    await (record.cleanupPromise ??= this.#cleanup(record));
  }

  async #start(turn: UtilityTurn, budgetContext: BudgetContext): Promise<UtilityTurnRecord> {
    const { host } = this;
    const { driver, thread, sessionId, projectPath, settings, turnUtilities = [], isAhead } = turn;
    const { projectId, id: threadId } = thread;
    const access = turnAccess(projectId, settings);
    const [{ utilities, ...grants }, nativeCapabilities] = await Promise.all([
      this.#grantsOf(thread, driver.id),
      nativeCapabilitiesFor(driver, projectPath, host.log),
    ]);
    const gateway = await this.#services.gateway.startTurn({
      harnessId: driver.id,
      projectId,
      threadId,
      sessionId,
      projectPath,
      threadTitle: thread.title,
      scopeBucketId: thread.scopeBucketId,
      isAhead,
      permissionLevel: access.settings.permissionLevel ?? 'auto_review',
      ...grants,
      turnUtilities: [...turnUtilities, ...utilities],
      // A chat without a shell gets none by this way either.
      ...(access.allowedTools && { withheldTools: PROCESS_TOOL_NAMES }),
      nativeCapabilities,
      budgetContext,
      resolveExecutingModelVisionCapable: () =>
        host.units['runtime-agents'].executingModelVisionCapable(projectId, settings),
      attributeReinjectedResult: (attribution) =>
        recordReinjectedUtilityResult(host, threadId, settings, budgetContext, attribution),
    });
    const authoredWork = (['design', 'video'] as const).flatMap((kind) => {
      const state = grants[`${kind}Session`];
      return state === 'off' ? [] : [{ projectId, threadId, kind, state }];
    });
    const record: UtilityTurnRecord = { ...turn, gateway, authoredWork };
    this.#turns.set(sessionId, record);
    await Promise.all([
      driver.publishUtilityGatewayEndpoint?.(projectPath, sessionId, gateway.directEndpoint),
      !isAhead &&
        this.#secretFiles
          .run(threadId, () => this.#services.secrets.materializeSecretFiles(threadId))
          .catch((error: unknown) => host.log.dev('Agent secret files could not be written:', error)),
    ]);
    return record;
  }

  /**
   * What the user unlocked by a tag, and what an assistant has for its own work. An answer on a card repeats the agent's own
   * words, so only typed ones count; and what an agent has worded gives it no rights.
   */
  async #grantsOf(thread: Thread, harnessId: string) {
    const { projectId, id, assistantId } = thread;
    const authoring = this.host.units['assistant-authoring'];
    const assistant = assistantId ? await authoring?.assistantTurnTools(thread, harnessId) : undefined;
    const typed = (await this.host.threadManager.loadUserMessages(projectId, id)).filter(({ isAction }) => !isAction);
    const lastWith = (tag: string): number =>
      typed.findLastIndex(({ content, isComposed }) => !isComposed && hasTag(content, tag));
    if (lastWith(UTILITY_TAG) >= 0) this.#managingThreads.add(id);
    const called = lastWith(ORCHESTRATION_TAG);
    const sessionOf = (last: number, isRecorded: boolean): TagSession => {
      if (last >= 0 && last === typed.length - 1) return 'start';
      return last >= 0 || isRecorded ? 'continue' : 'off';
    };
    const opened = (tag: typeof DESIGN_TAG | typeof VIDEO_TAG): number =>
      typed.findLastIndex(({ content }) => opensSession(content, tag));
    return {
      allowManagement: this.#managingThreads.has(id),
      // A thread that works for another one plans nothing with the user.
      artifactTools: !usesThreadWorkspaceMount(projectId) && !isOrchestrationChildThread(thread),
      orchestrationSession: called < 0 ? 'off' : called === typed.length - 1 ? 'start' : 'continue',
      designSession: sessionOf(opened(DESIGN_TAG), thread.authoredWorkKind === 'design'),
      videoSession: sessionOf(opened(VIDEO_TAG), thread.authoredWorkKind === 'video'),
      ...assistant?.grants,
      utilities: assistant?.utilities ?? [],
    } as const;
  }

  /** A turn goes on without these words rather than not at all. */
  async #instructionFor(session: AuthoredWorkSession): Promise<string> {
    try {
      return (await this.host.state.authoredWorkInstruction?.(session)) ?? '';
    } catch (error) {
      this.host.log.error('A turn starts without word of its design session:', error);
      return '';
    }
  }

  /** The harness loses the endpoint before the turn behind it ends, so it is never offered a stale token. */
  async #cleanup(record: UtilityTurnRecord): Promise<void> {
    const { driver, thread, sessionId, projectPath, isAhead } = record;
    try {
      await driver.publishUtilityGatewayEndpoint?.(projectPath, sessionId, null);
      await driver.applyPreparedUtilityRuntime?.(projectPath, null, sessionId);
    } catch (error) {
      this.host.log.error('Harness utility runtime cleanup failed:', error);
    }
    await Promise.allSettled([
      record.runtime?.cleanup(),
      record.gateway.cleanup(),
      // It got none.
      !isAhead && this.#purgeSecretFiles(thread.id),
    ]);
    if (this.#turns.get(sessionId) === record) this.#turns.delete(sessionId);
  }

  /** Another agent may be at work in the thread by now. */
  #purgeSecretFiles(threadId: string): Promise<void> {
    return this.#secretFiles.run(threadId, async () => {
      const isNeeded = [...this.#turns.values()].some(
        ({ thread, isAhead, cleanupPromise }) => thread.id === threadId && !isAhead && !cleanupPromise,
      );
      if (!isNeeded) await this.#services.secrets.purgeSecretFiles(threadId);
    });
  }
}
