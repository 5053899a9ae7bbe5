import type { AgentEvent } from '../../../../lib/types/agent-event.ts';
import type { AgentMessage, SubagentPart } from '../../../../lib/types/agent-message.ts';
import type { AgentDriver, ModelCandidate } from '../../../../lib/types/driver.ts';
import type { ProviderCatalog } from '../../../../lib/types/provider-catalog.ts';
import type { SessionRecord } from '../../../../lib/types/session.ts';
import { accountOfThread } from '../../../../lib/workspace/thread-account.ts';
import { settingsNow } from '../../../../lib/workspace/turn-model.ts';
import { drivesPiOnVantle } from '../../../../lib/vantles/vantle.ts';
import { PI_AGENT_ID } from '../../../../lib/agents.ts';
import type { ChatEngine } from '../chat-engine.ts';
import { continuationRequestPrompt, requestToContinue } from '../prompts/continuation-request.ts';
import type { ContinuationRequest } from '../prompts/continuation-request.ts';
import { forgetOpenTools, isOver, keepStreamEvent } from '../events/driver-event-parts.ts';
import { handleDriverEvent } from '../events/driver-events.ts';
import { forget } from '../engine-state.ts';
import { EngineUnit } from '../engine-unit.ts';
import { IdleSignalParking } from './parked-idles.ts';
import type { ParkedIdle } from './parked-idles.ts';
import { rootRecordOf } from '../sessions/root-record.ts';
import { StreamedDeltas } from '../events/streamed-deltas.ts';
import { resolveProjectPath } from '../changes/turn-paths.ts';
import { lastStop } from './stops.ts';
import type { TurnSignals } from './turn-signals.ts';
import { resolveThreadPath } from '../threads/thread-paths.ts';
import { driverForRuntime } from './chat-engine-turns-dispatch.ts';
import { endTurn, keepSaidBetweenTurns } from './turn-end.ts';
import { storeOnceThereIsRoom } from './unsaved-answers.ts';
import { reviewOnceAwake } from './work-end.ts';

export interface ResolvedDriver {
  driver: AgentDriver;
  /** Where the turn works. */
  projectPath: string;
}

type SubagentOwner = Pick<SessionRecord, 'sessionId' | 'projectId' | 'threadId'>;

/** The driver and folder of a turn, and what drivers report. */
export class ChatEngineTurns extends EngineUnit {
  readonly #signals: TurnSignals;

  constructor(host: ChatEngine) {
    super(host);
    this.#signals = {
      parkedIdles: new IdleSignalParking(
        {
          driverHoldsTurn: ({ sessionId, driverId, sourceDriver }) =>
            this.driverHoldsTurn(sessionId, driverId, sourceDriver),
          harnessBusy: (sessionId, idle) => this.#sessionStillBusy(sessionId, idle),
          settle: ({ event, driverId, sourceDriver }) => {
            this.#signals.settledIdles.add(event);
            this.handleDriverEvent(driverId, event, sourceDriver);
          },
        },
        host.log,
      ),
      settledIdles: new WeakSet(),
      failures: new Map(),
      seenTurns: new Map(),
      turnStarts: new Map(),
      emitters: new Map(),
      streamedDeltas: new StreamedDeltas((record, event) => keepStreamEvent(host, record, event)),
      reportedWaits: new WeakSet(),
    };
  }

  handleDriverEvent(driverId: string, event: AgentEvent, driver?: AgentDriver): void {
    handleDriverEvent(this.host, this.#signals, driverId, event, driver);
  }

  /** Hands the words that are still being joined to their logs. */
  writeStreamedWords(): void {
    this.#signals.streamedDeltas.flushAll();
  }

  /** A new turn starts without the stop, the failure, the parked idle and the open calls of the one before it. */
  beginTurn(sessionId: string, driver?: AgentDriver): void {
    forget(this.host.state, sessionId, 'turn');
    this.#signals.parkedIdles.cancel(sessionId);
    this.#signals.failures.delete(sessionId);
    forgetOpenTools(this.host, sessionId);
    if (driver) this.#signals.emitters.set(sessionId, driver);
    else this.#signals.emitters.delete(sessionId);
  }

  /** Settles at the first sign of the session's new turn. */
  turnStarted(sessionId: string): Promise<void> {
    return new Promise((resolve) => this.#signals.turnStarts.set(sessionId, resolve));
  }

  /** Nobody waits any longer for a turn that is over. */
  releaseTurnStart(sessionId: string): void {
    this.#signals.turnStarts.get(sessionId)?.();
    this.#signals.turnStarts.delete(sessionId);
  }

  /** Everything that follows the end of a turn. Some of it begins turns, and so waits for their ends. */
  async onSessionIdle(sessionId: string): Promise<void> {
    const record = this.host.sessionRegistry.get(sessionId);
    if (record && !record.ephemeral) await endTurn(this.host, record);
  }

  /** The next turn may be on its way already. */
  async keepSaidBetweenTurns(sessionId: string): Promise<void> {
    const record = this.host.sessionRegistry.get(sessionId);
    if (record && !record.ephemeral) await keepSaidBetweenTurns(this.host, record);
  }

  /** Settles when the failure that the session's driver reported is shown on its thread. */
  async failureSettled(sessionId: string): Promise<void> {
    await this.#signals.failures.get(sessionId)?.settled;
  }

  forgetSession(sessionId: string): void {
    this.#signals.parkedIdles.cancel(sessionId);
    this.#signals.failures.delete(sessionId);
    this.#signals.seenTurns.delete(sessionId);
    this.releaseTurnStart(sessionId);
    this.#signals.emitters.delete(sessionId);
  }

  /** The harness has said that the turn is over, and its driver still holds it. */
  hasParkedIdle(sessionId: string): boolean {
    return this.#signals.parkedIdles.has(sessionId);
  }

  /** At the end of the engine. */
  cancelParkedIdles(): void {
    this.#signals.parkedIdles.cancelAll();
  }

  /** Without an account it is the thread's. */
  async resolve(projectId: string, driverId: string, threadId?: string, accountId?: string): Promise<ResolvedDriver> {
    const remote = threadId !== undefined && driverId === PI_AGENT_ID && (await this.#piOnVantle(projectId, threadId));
    if (remote) return remote;
    const projectPath =
      threadId === undefined
        ? await resolveProjectPath(this.host, projectId)
        : await resolveThreadPath(this.host, projectId, threadId);
    const thread = threadId === undefined ? undefined : this.host.threadManager.findThread(threadId);
    const account = accountOfThread(thread, { harnessId: driverId, accountId });
    const driver = await this.host.units['providers-accounts'].driverForAccount(driverId, account);
    this.host.state.harnessIdle.notePath(projectId, driverId, projectPath);
    return { driver, projectPath };
  }

  /** Its folder is the checkout there, which the first turn finds. */
  async #piOnVantle(projectId: string, threadId: string): Promise<ResolvedDriver | undefined> {
    const { vantlePiRuntime } = this.host.state;
    const thread = vantlePiRuntime && (await this.host.threadManager.getThread(projectId, threadId));
    const settings = thread && settingsNow(thread);
    return settings && drivesPiOnVantle(settings)
      ? { driver: await vantlePiRuntime.driver(), projectPath: settings.vantlePath ?? '' }
      : undefined;
  }

  /** A model to ask a harness about its tools with. Known lists answer without starting it. */
  async resolveDriverDefaultModel(
    driverId: string,
    projectPath: string,
    projectId: string,
    force = false,
  ): Promise<Partial<ModelCandidate>> {
    const { state, units } = this.host;
    const known = force
      ? []
      : (state.sharedProviderCatalog?.catalogs ?? (await units['providers-catalog'].listProviderSnapshot(projectId)));
    const usable = (catalogs: readonly ProviderCatalog[]) => catalogs.find(({ models }) => models.length > 0);
    const catalog =
      usable(known.filter(({ harnessId }) => harnessId === driverId)) ??
      usable((await (await this.host.sharedDriver(driverId))?.listProviders(projectPath)) ?? []);
    return { providerId: catalog?.id, modelId: catalog?.models[0]?.id };
  }

  /** Every driver the engine holds. */
  allDrivers(): AgentDriver[] {
    return [...new Set([...this.host.drivers.values(), ...this.host.state.accountDrivers.values()])];
  }

  /** The driver that runs the session, which may be another than its harness and account name. */
  sessionDriver(sessionId: string): AgentDriver | undefined {
    const record = rootRecordOf(this.host, sessionId);
    return (
      this.#signals.emitters.get(sessionId) ??
      (record && driverForRuntime(this.host, record.driverId, record.accountId))
    );
  }

  /** Whether something can still resume the session's turn. */
  driverHoldsTurn(sessionId: string, driverId: string, emitter?: AgentDriver): boolean {
    try {
      const driver = emitter ?? this.sessionDriver(sessionId) ?? this.host.drivers.get(driverId);
      return driver?.hasActiveTurn?.(sessionId) ?? false;
    } catch (error) {
      this.host.log.dev('Driver active-turn probe failed:', error);
      return false;
    }
  }

  async #sessionStillBusy(sessionId: string, { sourceDriver }: Pick<ParkedIdle, 'sourceDriver'>): Promise<boolean> {
    const record = this.host.sessionRegistry.get(sessionId);
    if (!record) return false;
    const driver = sourceDriver ?? this.sessionDriver(sessionId);
    return (await driver?.isSessionBusy?.(record.projectPath, sessionId).catch(() => false)) ?? false;
  }

  /** Tells the other instances when the set of threads that work here has changed; each of them reads the database for it. */
  announceTurnActivityChange(): void {
    const { sessionStatuses, sessionRegistry, state } = this.host;
    const running = new Set<string>();
    for (const [sessionId, status] of sessionStatuses) {
      const record = status.state === 'working' ? sessionRegistry.get(sessionId) : undefined;
      if (record && !record.ephemeral) running.add(`${record.projectId}:${record.threadId}`);
    }
    const signature = [...running].sort().join(',');
    if (signature === state.localRunSignature) return;
    state.localRunSignature = signature;
    state.instances.publishTurnActivity();
  }

  /** The end of a sub-agent whose card is stored already. The thread would wait for it for good. */
  async persistSettledSubagentCard(owner: SubagentOwner, card: SubagentPart): Promise<void> {
    const root = rootRecordOf(this.host, owner.sessionId);
    try {
      await storeOnceThereIsRoom(this.host, root?.sessionId ?? '', () => this.#storeSettledCard(owner, card));
    } catch (error) {
      this.host.log.dev('Settled sub-agent card persistence failed:', { threadId: owner.threadId }, error);
    }
  }

  async #storeSettledCard({ projectId, threadId }: SubagentOwner, card: SubagentPart): Promise<void> {
    const messages = await this.host.threadManager.loadMessageRecords(projectId, threadId);
    const message = messages.find(({ parts }) => parts.some(({ id }) => id === card.id));
    const stored = message?.parts.find(({ id }) => id === card.id);
    if (!message || stored?.type !== 'subagent') return;
    const isRetried = card.activity.retriedAt !== undefined;
    if (isOver(stored.activity.status) && !isRetried) return;
    const settled = isRetried ? card : { ...stored, activity: { ...stored.activity, ...card.activity } };
    await this.host.threadManager.upsertMessages(projectId, threadId, [
      { ...message, parts: message.parts.map((part) => (part === stored ? settled : part)) },
    ]);
    if (settled.activity.background) reviewOnceAwake(this.host, threadId);
  }

  /**
   * The nudge with everything that was asked since the last answer: the session may not hold it any more. What waited for the
   * agent until now is part of it.
   */
  async continuationTurnRequest(
    projectId: string,
    threadId: string,
    nudge: string,
    waiting: readonly AgentMessage[],
  ): Promise<ContinuationRequest> {
    try {
      const records = await this.host.threadManager.loadMessageRecords(projectId, threadId);
      const told = new Set(waiting.map(({ id }) => id));
      const others = records.filter(({ id }) => !told.has(id));
      // An answer may have ended after they were said. They stand below it from now on.
      const added = waiting.map(({ unread: _unread, ...message }) => message);
      const request = requestToContinue([...others, ...added], lastStop(this.host, threadId));
      if (request) return { ...request, text: continuationRequestPrompt(request, nudge) };
    } catch (error) {
      this.host.log.dev('Continuation request relay skipped:', { projectId, threadId }, error);
    }
    return { text: nudge, attachments: [] };
  }
}
