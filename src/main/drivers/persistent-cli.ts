import { PermissionRequestGoneError, QuestionRequestGoneError } from '../../lib/driver-errors.ts';
import { generateId, messageId } from '../../lib/ids.ts';
import { KeyedQueue } from '../../lib/async/keyed-queue.ts';
import { redact } from '../../lib/redaction.ts';
import type { AgentEvent, QuestionRequest } from '../../lib/types/agent-event.ts';
import type { AgentMessage, AgentPart } from '../../lib/types/agent-message.ts';
import type {
  AgentDriver,
  CheapModelRequest,
  CheapModelResult,
  CliParseResult,
  CliTurnCommand,
  DriverCapabilities,
  ModelCandidate,
  ParkedSession,
  ProcessObserver,
  TitleAttempt,
  TitleRequest,
  TurnSendOptions,
} from '../../lib/types/driver.ts';
import type { PermissionReply } from '../../lib/types/permission.ts';
import type { ProviderCatalog } from '../../lib/types/provider-catalog.ts';
import type { ThreadSettings } from '../../lib/types/thread.ts';
import type { PreparedUtilityRuntime, UtilityRuntimeOverlay, UtilityRuntimeRequest } from '../../lib/types/utility.ts';
import { isRecord } from '../../lib/validation.ts';
import { type Log, Logger } from '../base/logger.ts';
import { OWNED_SESSION_MARKER } from '../base/process-ownership.ts';
import { AuxiliaryVerdictStore } from './auxiliary-verdict-store.ts';
import { normalizeCliInteractionEvents } from './cli-interactions.ts';
import { type CliParseContext, PersistentCliLineReader } from './cli-line-reader.ts';
import {
  type CliSessionRecord,
  cliSessionPath,
  cliSessionsFolder,
  type EstimateModelCost,
  findLatestThreadCliSession,
  foldEventIntoMessages,
  hashProjectPath,
  mergeSessionMessages,
  requireCliSession,
  type SessionFiles,
  type TurnProvenance,
} from './cli-session.ts';
import { withCommandVariables } from './command-variables.ts';
import { type HarnessProcess, INSTALL_ADVICE, startHarnessProcess } from './harness-process.ts';
import { describeHarnessExit, prepareHarnessInvocation, resolveHarnessRuntime } from './harness-runtime.ts';
import {
  askCheapModel,
  pingModel,
  type OneShotOptions,
  type OneShotOutcome,
  runOneShotWithCandidates,
} from './one-shot-runs.ts';
import { CliTurnProcess, type TurnProcessExit, waitForProcessExit } from './persistent-cli-process.ts';
import { type OutboundMessage, restartedPrompt } from './persistent-cli-text.ts';
import { sanitizeGeneratedTitle, titlePrompt } from './prompt-text.ts';
import { TITLE_GENERATION_TIMEOUT_MS, TitleTurnRegistry } from './title-turn-registry.ts';
import { maskMessages } from '../base/secret-masks.ts';

/** A harness stops its running tools first. */
const ABORT_TERM_GRACE_MS = 3_000;
const ABORT_KILL_GRACE_MS = 2_000;
/** How programs refuse an argument that only their later releases know. */
const UNKNOWN_ARGUMENT = /\b(?:unknown|unrecogni[sz]ed|unexpected) (?:option|argument|subcommand|command)\b/i;
const SETTLE_TIMEOUT_MS = 10_000;
const MISSING_SESSION = 'CLI session is unavailable:';

/** The configuration store, as far as drivers use it. */
export interface DriverStorage extends SessionFiles {
  readonly root: string;
  resolve(relativePath: string): string;
  write(relativePath: string, value: unknown): Promise<void>;
  remove(relativePath: string): Promise<void>;
}

export interface PersistentCliOptions {
  id: string;
  name: string;
  capabilities: DriverCapabilities;
  storage: DriverStorage;
  /** Prices turns whose harness reports no cost. */
  estimateCost?: EstimateModelCost;
  log?: Log;
}

/** A turn on its way to a process of its own. */
export interface TurnStart {
  /** The user stopped it before there was one. */
  stopped: boolean;
}

/**
 * A harness that runs one process per turn and reports its work as JSON lines. A subclass says how its harness is
 * started and what its records mean.
 */
export abstract class PersistentCliDriver implements AgentDriver {
  readonly id: string;
  readonly name: string;
  readonly capabilities: DriverCapabilities;
  lastTitleAttempts: readonly TitleAttempt[] = [];

  protected readonly storage: DriverStorage;
  protected readonly log: Log;
  protected readonly estimateCost: EstimateModelCost | undefined;
  protected readonly titleTurns = new TitleTurnRegistry();
  protected readonly auxiliaryVerdicts: AuxiliaryVerdictStore;
  protected readonly sessionCache = new Map<string, CliSessionRecord>();
  /** The models this driver itself chose for small jobs. */
  protected auxiliaryRoute: readonly ModelCandidate[] = [];
  readonly #turnProvenance = new Map<string, TurnProvenance>();
  readonly #activeProcesses = new Map<string, CliTurnProcess>();
  readonly #activeTurnOptions = new Map<string, TurnSendOptions>();
  /** Turns whose process is still being prepared. */
  readonly #startingTurns = new Map<string, TurnStart>();
  readonly #steeringSessions = new Set<string>();
  /** What the stored message of a turn shows when the harness is sent another text. */
  readonly #outboundMessageOverrides = new Map<string, OutboundMessage>();
  readonly #utilityRuntimes = new Map<string, PreparedUtilityRuntime>();
  readonly #deletedSessions = new Set<string>();
  readonly #writes = new KeyedQueue();
  /** Their running process has reported a failure or a wait by itself. */
  readonly #structuredProcessIssues = new Set<string>();
  readonly #seenInteractions = new Set<string>();
  #isDisposed = false;
  #listener: ((event: AgentEvent) => void) | undefined;
  #processObserver: ProcessObserver | undefined;

  constructor({ id, name, capabilities, storage, estimateCost, log = Logger }: PersistentCliOptions) {
    this.id = id;
    this.name = name;
    this.capabilities = capabilities;
    this.storage = storage;
    this.log = log;
    this.estimateCost = estimateCost;
    this.auxiliaryVerdicts = new AuxiliaryVerdictStore({ filePath: storage.resolve('auxiliary/verdicts.json'), log });
  }

  // What a subclass supplies

  protected abstract buildTurnCommand(
    projectPath: string,
    session: CliSessionRecord,
    options: TurnSendOptions,
  ): Promise<CliTurnCommand>;

  protected abstract parseJsonLine(value: unknown, context: CliParseContext): CliParseResult | undefined;

  abstract listProviders(projectPath: string): Promise<ProviderCatalog[]>;

  /** The harness's cheapest models for a thread with such settings, cheapest first; without any, small jobs use the thread's own. */
  protected async cheapCandidateModels(_projectPath: string, _settings: ThreadSettings): Promise<ModelCandidate[]> {
    return [];
  }

  protected async deleteNativeTranscript(_projectPath: string, _session: CliSessionRecord): Promise<void> {}

  /** Whether a small job on behalf of a session may start now. */
  protected async auxiliaryTransportReady(_options: {
    settings: ThreadSettings;
    parentSessionId?: string;
  }): Promise<boolean> {
    return true;
  }

  protected normalizeInteractionEvents(sessionId: string, events: readonly AgentEvent[]): AgentEvent[] {
    return normalizeCliInteractionEvents(this.id, this.#seenInteractions, sessionId, events);
  }

  /** The program whose presence makes the harness ready. */
  protected abstract readonly program: string;

  // Wiring

  setProcessObserver(observer: ProcessObserver): void {
    this.#processObserver = observer;
  }

  onEvent(listener: (event: AgentEvent) => void): void {
    this.#listener = listener;
  }

  async ensureReady(_projectPath: string): Promise<void> {
    if ((await resolveHarnessRuntime(this.program)) === null) {
      throw new Error(`${this.name} is not installed. Install it under Settings, Harnesses, then retry.`);
    }
  }

  async sendHeartbeatPing(
    projectPath: string,
    { settings }: { settings: ThreadSettings },
  ): Promise<OneShotOutcome<string>> {
    return pingModel(this.name, (...run) =>
      this.oneShotWithCandidates(projectPath, { settings, keepsEffort: true }, [], ...run),
    );
  }

  // Sessions

  async createSession(projectPath: string, title: string): Promise<string> {
    const id = generateId();
    await this.#keepSession({
      id,
      title,
      projectPathHash: hashProjectPath(projectPath),
      messages: [],
      createdAt: Date.now(),
      updatedAt: Date.now(),
    });
    return id;
  }

  /** Binds a session that the engine named to the folder its turns run in. */
  async adoptSessionPath(projectPath: string, sessionId: string, title: string): Promise<void> {
    const known =
      this.sessionCache.get(sessionId) ?? (await this.storage.read(this.sessionPath(sessionId)).catch(() => null));
    const projectPathHash = hashProjectPath(projectPath);
    const updatedAt = Date.now();
    await this.#keepSession(
      isSessionRecord(known)
        ? Object.assign(known, { projectPathHash, updatedAt })
        : { id: sessionId, title, projectPathHash, messages: [], createdAt: updatedAt, updatedAt },
    );
  }

  async tagSessionThread(projectPath: string, sessionId: string, threadId: string): Promise<void> {
    const session = await this.requireSession(projectPath, sessionId);
    session.threadId = threadId;
    await this.persistSession(session);
  }

  async holdsSession(projectPath: string, sessionId: string): Promise<boolean> {
    return (await this.#findSession(projectPath, sessionId)) !== undefined;
  }

  async deleteSession(projectPath: string, sessionId: string): Promise<void> {
    const session = await this.#findSession(projectPath, sessionId);
    if (!session) return;
    this.#deletedSessions.add(sessionId);
    await this.applyPreparedUtilityRuntime(projectPath, null, sessionId);
    await this.deleteNativeTranscript(projectPath, session);
    await this.#writes.run(sessionId, () => this.storage.remove(this.sessionPath(sessionId)));
    this.sessionCache.delete(sessionId);
    this.#turnProvenance.delete(sessionId);
  }

  async findThreadSession(projectPath: string, threadId: string): Promise<ParkedSession | null> {
    const session = await this.findLatestThreadSession(projectPath, threadId);
    if (!session) return null;
    const lastMessageId = session.messages.at(-1)?.id;
    return {
      sessionId: session.id,
      ...(lastMessageId !== undefined && { lastMessageId }),
      native: session.nativeSessionId !== undefined,
    };
  }

  /** Keeps the session of a thread that moved on, and only the newest one. */
  async parkThreadSession(projectPath: string, threadId: string, sessionId: string): Promise<void> {
    await this.applyPreparedUtilityRuntime(projectPath, null, sessionId);
    await this.tagSessionThread(projectPath, sessionId, threadId);
    const parked = await this.storage.read(this.sessionPath(sessionId));
    if (!isSessionRecord(parked)) return;
    const folder = cliSessionsFolder(this.id);
    for (const name of await this.storage.list(folder).catch(() => [])) {
      if (!name.endsWith('.json') || name === `${sessionId}.json`) continue;
      const other = await this.storage.read(`${folder}/${name}`).catch(() => null);
      // One that is as new belongs to another instance on the same configuration root.
      const isOlder =
        isSessionRecord(other) &&
        other.projectPathHash === parked.projectPathHash &&
        other.threadId === threadId &&
        other.updatedAt < parked.updatedAt;
      if (isOlder) await this.deleteSession(projectPath, other.id).catch(() => undefined);
    }
  }

  isAuxiliarySession(sessionId: string): boolean {
    return this.isTitleSession(sessionId);
  }

  async loadMessages(projectPath: string, sessionId: string): Promise<AgentMessage[]> {
    return (await this.requireSession(projectPath, sessionId)).messages;
  }

  async loadMessagesSince(projectPath: string, sessionId: string, firstId: string): Promise<AgentMessage[]> {
    const messages = await this.loadMessages(projectPath, sessionId);
    return messages.slice(
      Math.max(
        0,
        messages.findLastIndex(({ id }) => id === firstId),
      ),
    );
  }

  // Utilities of a turn

  async prepareUtilityRuntime({ commandEnvironment }: UtilityRuntimeRequest): Promise<UtilityRuntimeOverlay> {
    return withCommandVariables({}, commandEnvironment);
  }

  async applyPreparedUtilityRuntime(
    _projectPath: string,
    runtime: PreparedUtilityRuntime | null,
    sessionId: string,
  ): Promise<void> {
    const bound = this.#utilityRuntimes.get(sessionId);
    if (bound?.id === runtime?.id) return;
    if (runtime) this.#utilityRuntimes.set(sessionId, runtime);
    else this.#utilityRuntimes.delete(sessionId);
    await bound?.cleanup();
  }

  // Turns

  async sendPrompt(projectPath: string, options: TurnSendOptions): Promise<void> {
    const { sessionId } = options;
    // Work that was under way may want to go on, and nobody would end its process.
    if (this.#isDisposed) throw new Error(`${this.name} is shutting down`);
    await this.requireSession(projectPath, sessionId);
    // Left over when the engine gave a silent turn up.
    if (this.#activeProcesses.has(sessionId)) await this.settleActiveProcess(sessionId);
    const start = { stopped: false };
    this.#startingTurns.set(sessionId, start);
    try {
      await this.startTurn(projectPath, options, start);
    } finally {
      if (this.#startingTurns.get(sessionId) === start) this.#startingTurns.delete(sessionId);
    }
  }

  /** Starts the turn's process; a subclass whose harness must wait for something first does that around it. */
  protected async startTurn(projectPath: string, options: TurnSendOptions, start: TurnStart): Promise<void> {
    const { sessionId, settings } = options;
    const session = await this.requireSession(projectPath, sessionId);
    this.#activeTurnOptions.set(sessionId, options);
    this.setTurnProvenance(sessionId, settings.providerId, settings.modelId, settings.thinkingLevel);
    this.appendUserMessage(session, options);
    let command: CliTurnCommand | undefined;
    let child: HarnessProcess | undefined;
    try {
      if (!start.stopped) command = await this.buildTurnCommand(projectPath, session, options);
      if (command?.provenanceModelId)
        this.setTurnProvenance(sessionId, settings.providerId, command.provenanceModelId, settings.thinkingLevel);
      if (command && !start.stopped) child = await this.#launch(projectPath, sessionId, command);
    } catch (error) {
      command?.onProcessExit?.();
      this.#activeTurnOptions.delete(sessionId);
      throw error;
    }
    if (command && child && !start.stopped) {
      this.#run(projectPath, session, command, child);
      return;
    }
    child?.kill();
    command?.onProcessExit?.();
    this.#activeTurnOptions.delete(sessionId);
    this.emit({ type: 'session.idle', sessionId });
  }

  /** For a harness that takes no input once started: its turn is stopped and resumed with the new text. */
  async steerPrompt(projectPath: string, options: TurnSendOptions): Promise<void> {
    const { sessionId } = options;
    await this.requireSession(projectPath, sessionId);
    const previous = this.#activeTurnOptions.get(sessionId);
    const turn = this.#activeProcesses.get(sessionId);
    const isStateless = this.capabilities.nativeResume === false;
    if (!previous || this.#startingTurns.has(sessionId) || (!isStateless && !(turn?.running && !turn.stopRequested))) {
      throw new Error(`No active ${this.name} turn is available to steer for session ${sessionId}`);
    }
    const shown = { text: options.text, attachments: options.attachments };
    const sent = isStateless ? restartedPrompt(previous, shown) : shown;
    this.#steeringSessions.add(sessionId);
    try {
      turn?.stop();
      await turn?.settled;
      // The user stopped the turn after all.
      if (!this.#steeringSessions.has(sessionId)) return;
      if (isStateless && options.userMessageId) this.#outboundMessageOverrides.set(options.userMessageId, shown);
      const { userMessageId: _, ...turnOptions } = previous;
      await this.sendPrompt(projectPath, {
        ...turnOptions,
        ...sent,
        ...(options.userMessageId && { userMessageId: options.userMessageId }),
      });
    } catch (error) {
      // The stopped turn's idle was held back for this one.
      this.emit({ type: 'session.idle', sessionId });
      throw error;
    } finally {
      if (options.userMessageId) this.#outboundMessageOverrides.delete(options.userMessageId);
      this.#steeringSessions.delete(sessionId);
    }
  }

  async abort(projectPath: string, sessionId: string): Promise<void> {
    await this.requireSession(projectPath, sessionId);
    const start = this.#startingTurns.get(sessionId);
    if (start) start.stopped = true;
    this.#steeringSessions.delete(sessionId);
    const turn = this.#activeProcesses.get(sessionId);
    if (!turn) return;
    turn.stop();
    if (!(await waitForProcessExit(turn.child, ABORT_TERM_GRACE_MS))) {
      turn.killGroup('SIGKILL');
      await waitForProcessExit(turn.child, ABORT_KILL_GRACE_MS);
    }
    await settledWithin(turn.settled, ABORT_KILL_GRACE_MS);
  }

  async isSessionBusy(_projectPath: string, sessionId: string): Promise<boolean> {
    return this.#startingTurns.has(sessionId) || this.#activeProcesses.has(sessionId);
  }

  // Cards; a subclass whose harness asks takes these over

  async replyPermission(
    _projectPath: string,
    requestId: string,
    _reply: PermissionReply,
    _message?: string,
    sessionId = '',
  ): Promise<void> {
    throw new PermissionRequestGoneError(sessionId, requestId, this.name);
  }

  async replyToQuestion(
    _projectPath: string,
    sessionId: string,
    requestId: string,
    _answers: string[][],
  ): Promise<void> {
    throw new QuestionRequestGoneError(sessionId, requestId, this.name);
  }

  async rejectQuestion(_projectPath: string, sessionId: string, requestId: string): Promise<void> {
    throw new QuestionRequestGoneError(sessionId, requestId, this.name);
  }

  async listPendingQuestions(_projectPath: string): Promise<QuestionRequest[]> {
    return [];
  }

  // Small jobs

  async provideCheapModel(projectPath: string, request: CheapModelRequest): Promise<CheapModelResult> {
    const { settings, parentSessionId } = request;
    const candidates = request.candidates?.length
      ? request.candidates
      : await this.cheapCandidateModels(projectPath, settings);
    if (!request.candidates?.length) this.recordAuxiliaryRoute(candidates);
    const options = { settings, ...(parentSessionId && { parentSessionId }) };
    return askCheapModel(request, (...run) => this.oneShotWithCandidates(projectPath, options, candidates, ...run));
  }

  async generateTitle(projectPath: string, request: TitleRequest): Promise<string | null> {
    return this.generateTitleWithCandidates(
      projectPath,
      request,
      request.candidates ?? (await this.cheapCandidateModels(projectPath, request.settings)),
    );
  }

  protected async generateTitleWithCandidates(
    projectPath: string,
    request: TitleRequest,
    candidates: readonly ModelCandidate[],
  ): Promise<string | null> {
    if (!request.candidates?.length) this.recordAuxiliaryRoute(candidates);
    const { value, attempts } = await this.oneShotWithCandidates(
      projectPath,
      request,
      candidates,
      titlePrompt(request.message),
      sanitizeGeneratedTitle,
    );
    this.lastTitleAttempts = attempts;
    return value;
  }

  protected async oneShotWithCandidates<T>(
    projectPath: string,
    options: OneShotOptions & { parentSessionId?: string },
    candidates: readonly ModelCandidate[],
    promptText: string,
    validate: (text: string) => T | null,
    timeoutMs = TITLE_GENERATION_TIMEOUT_MS,
    preparePrompt?: (candidate: ModelCandidate) => string,
  ): Promise<OneShotOutcome<T>> {
    if (!(await this.auxiliaryTransportReady(options))) return { value: null, authFailed: true, attempts: [] };
    const host = {
      driverName: this.name,
      titleTurns: this.titleTurns,
      quotaBlocks: this.auxiliaryVerdicts,
      log: this.log,
      createSession: (path: string, title: string) => this.createSession(path, title),
      sendPrompt: (path: string, turn: TurnSendOptions) => this.sendPrompt(path, turn),
      requireSession: (path: string, sessionId: string) => this.requireSession(path, sessionId),
      abort: (path: string, sessionId: string) => this.abort(path, sessionId),
      deleteSession: (path: string, sessionId: string) => this.deleteSession(path, sessionId),
    };
    return runOneShotWithCandidates(
      host,
      projectPath,
      options,
      candidates,
      promptText,
      validate,
      timeoutMs,
      preparePrompt,
    );
  }

  protected recordAuxiliaryRoute(candidates: readonly ModelCandidate[]): void {
    this.auxiliaryRoute = [...candidates];
  }

  // Teardown

  releaseProjectResources(projectPath: string): void {
    const projectPathHash = hashProjectPath(projectPath);
    for (const [sessionId, session] of this.sessionCache) {
      if (
        session.projectPathHash !== projectPathHash ||
        this.#activeProcesses.has(sessionId) ||
        this.#startingTurns.has(sessionId)
      )
        continue;
      this.sessionCache.delete(sessionId);
      this.#turnProvenance.delete(sessionId);
    }
  }

  /** Every turn has a process of its own, so the next one runs the updated harness. */
  async restartRuntime(): Promise<void> {}

  dispose(): void {
    this.#isDisposed = true;
    for (const start of this.#startingTurns.values()) start.stopped = true;
    const turns = [...this.#activeProcesses.values()];
    this.#activeProcesses.clear();
    this.#activeTurnOptions.clear();
    for (const turn of turns) {
      turn.killGroup('SIGTERM');
      turn.settle();
    }
    this.#steeringSessions.clear();
    this.#outboundMessageOverrides.clear();
    for (const runtime of this.#utilityRuntimes.values()) {
      runtime
        .cleanup()
        .catch((error: unknown) => this.log.error(`${this.name} utility runtime cleanup failed:`, error));
    }
    this.#utilityRuntimes.clear();
    this.sessionCache.clear();
    this.#turnProvenance.clear();
    this.titleTurns.rejectAll(this.name);
    this.#seenInteractions.clear();
    this.#listener = undefined;
  }

  // What subclasses use

  protected requireSession(projectPath: string, sessionId: string): Promise<CliSessionRecord> {
    return requireCliSession(this.storage, this.id, this.sessionCache, projectPath, sessionId);
  }

  protected persistSession(session: CliSessionRecord): Promise<void> {
    return this.#writes.run(session.id, async () => {
      if (this.#deletedSessions.has(session.id)) return;
      const messages = maskMessages(session.threadId, session.messages);
      await this.storage.write(this.sessionPath(session.id), { ...session, messages });
    });
  }

  protected sessionPath(sessionId: string): string {
    return cliSessionPath(this.id, sessionId);
  }

  protected findLatestThreadSession(projectPath: string, threadId: string): Promise<CliSessionRecord | null> {
    return findLatestThreadCliSession(this.storage, this.id, projectPath, threadId);
  }

  protected mergeMessages(session: CliSessionRecord, messages: readonly AgentMessage[]): void {
    mergeSessionMessages(session, messages, this.#turnProvenance.get(session.id), this.id);
  }

  protected applyEventToSession(session: CliSessionRecord, event: AgentEvent): void {
    foldEventIntoMessages(session.messages, event, this.estimateCost);
  }

  protected appendUserMessage(session: CliSessionRecord, options: TurnSendOptions): void {
    this.mergeMessages(session, [this.buildUserMessage(options)]);
  }

  protected buildUserMessage(options: TurnSendOptions): AgentMessage {
    const id = options.userMessageId ?? messageId();
    const { text, attachments } = this.#outboundMessageOverrides.get(id) ?? options;
    this.#outboundMessageOverrides.delete(id);
    const now = Date.now();
    const files = attachments.map(({ mime, url, filename }, index): AgentPart => ({
      id: `${id}:file:${index}`,
      messageID: id,
      type: 'file',
      mime,
      url,
      ...(filename !== undefined && { filename }),
    }));
    return {
      id,
      role: 'user',
      parts: [{ id: `${id}:text`, messageID: id, type: 'text', text }, ...files],
      createdAt: now,
      completedAt: now,
    };
  }

  protected setTurnProvenance(sessionId: string, providerId?: string, modelId?: string, thinkingLevel?: string): void {
    this.#turnProvenance.set(sessionId, {
      ...(providerId && { providerId }),
      ...(modelId && { modelId }),
      ...(thinkingLevel && { thinkingLevel }),
    });
  }

  /** Hands an event to the engine, unless it belongs to one of the driver's disposable sessions. */
  protected emit(event: AgentEvent): void {
    if (!this.titleTurns.intercept(event, this.name)) this.#listener?.(event);
  }

  /** Takes in what a record means: into the transcript first, then out to the engine. */
  protected applyParseResult(result: CliParseResult, session: CliSessionRecord, { trackIssues = false } = {}): void {
    if (result.nativeSessionId) session.nativeSessionId = result.nativeSessionId;
    if (result.messages) this.mergeMessages(session, result.messages);
    for (const event of this.normalizeInteractionEvents(session.id, result.events ?? [])) {
      if (trackIssues) this.#trackIssue(session.id, event);
      this.applyEventToSession(session, event);
      this.emit('sessionId' in event ? { ...event, sessionId: session.id } : event);
    }
    session.updatedAt = Date.now();
  }

  protected async nativeSessionId(projectPath: string, sessionId: string): Promise<string | undefined> {
    return (await this.requireSession(projectPath, sessionId)).nativeSessionId;
  }

  protected utilityRuntime(sessionId: string): PreparedUtilityRuntime | undefined {
    return this.#utilityRuntimes.get(sessionId);
  }

  protected resolveRuntimePlaceholders(value: string, runtime: PreparedUtilityRuntime): string {
    return value
      .replaceAll('{{runtime-directory}}', () => runtime.directory)
      .replace(/\{\{config:([^}]*)\}\}/g, (_, id: string) => {
        const path = runtime.configPaths[id];
        if (path === undefined) throw new Error(`Utility runtime config is unavailable: ${id}`);
        return path;
      });
  }

  /** Reports a process; one that many sessions share has no session. */
  protected observeHarnessProcess(
    sessionId: string | undefined,
    child: Pick<HarnessProcess, 'pid' | 'once'>,
    command: string,
    cwd: string,
  ): void {
    const report = (): void => this.watchProcess(sessionId, child.pid, command, cwd);
    if (child.pid !== undefined) report();
    else child.once('spawn', report);
  }

  protected watchProcess(sessionId: string | undefined, pid: number | undefined, command: string, cwd: string): void {
    if (pid !== undefined && pid > 0) this.#processObserver?.watchProcess(sessionId, pid, command, cwd);
  }

  protected activeSessionIds(): string[] {
    return [...this.#activeProcesses.keys()];
  }

  protected activeInputOpen(sessionId: string): boolean {
    return this.#activeProcesses.get(sessionId)?.inputOpen ?? false;
  }

  protected async writeActiveInput(sessionId: string, text: string): Promise<void> {
    const turn = this.#activeProcesses.get(sessionId);
    if (!turn?.inputOpen) throw new Error(`${this.name} takes no more input for session ${sessionId}`);
    await new Promise<void>((resolve, reject) => {
      turn.child.stdin.write(text, (error) => (error ? reject(error) : resolve()));
    });
  }

  protected closeActiveInput(sessionId: string): void {
    this.#activeProcesses.get(sessionId)?.closeInput();
  }

  protected stopActiveProcess(sessionId: string): void {
    this.#activeProcesses.get(sessionId)?.stop();
  }

  /** Gives the harness no chance to stop what it started in groups of their own. */
  protected killActiveProcess(sessionId: string): void {
    this.#activeProcesses.get(sessionId)?.killGroup('SIGKILL');
  }

  /** Ends the session's process, so that another can go on with the conversation. */
  protected async settleActiveProcess(sessionId: string, timeoutMs = SETTLE_TIMEOUT_MS): Promise<void> {
    const turn = this.#activeProcesses.get(sessionId);
    if (!turn) return;
    turn.stop();
    if (await settledWithin(turn.settled, timeoutMs)) return;
    turn.killGroup('SIGKILL');
    await settledWithin(turn.settled, timeoutMs);
  }

  protected isTitleSession(sessionId: string): boolean {
    return this.titleTurns.isTitleSession(sessionId);
  }

  protected describeTurnExit(
    code: number | null,
    signal: NodeJS.Signals | null,
    producedOutput: boolean,
    requestedStop: boolean,
  ): string {
    const description = describeHarnessExit('Harness process', code, signal);
    if (signal === null || producedOutput || requestedStop) return description;
    return (
      `${description} before it produced any output, so ${this.name} could not start on this machine. Its install is the likeliest cause: ` +
      'uninstall it under Settings, Harnesses, then install it again — or pick a different harness and retry.'
    );
  }

  #findSession(projectPath: string, sessionId: string): Promise<CliSessionRecord | undefined> {
    return this.requireSession(projectPath, sessionId).catch((error: unknown) => {
      if (error instanceof Error && error.message.startsWith(MISSING_SESSION)) return undefined;
      throw error;
    });
  }

  // One turn

  async #keepSession(session: CliSessionRecord): Promise<void> {
    this.#deletedSessions.delete(session.id);
    await this.persistSession(session);
    this.sessionCache.set(session.id, session);
  }

  async #launch(projectPath: string, sessionId: string, command: CliTurnCommand): Promise<HarnessProcess> {
    const runtime = this.utilityRuntime(sessionId);
    const resolve = (value: string) => (runtime ? this.resolveRuntimePlaceholders(value, runtime) : value);
    const env = { ...command.env, ...runtime?.env };
    for (const [name, value] of Object.entries(env)) env[name] = resolve(value);
    env[OWNED_SESSION_MARKER] = sessionId;
    const args = [...command.args, ...(runtime?.args ?? [])].map(resolve);
    const child = await startHarnessProcess(
      await prepareHarnessInvocation(command.command, args, { cwd: projectPath, env }),
      this.name,
    );
    this.observeHarnessProcess(sessionId, child, command.command, projectPath);
    return child;
  }

  #run(projectPath: string, session: CliSessionRecord, command: CliTurnCommand, child: HarnessProcess): void {
    const reader = new PersistentCliLineReader({
      driverId: this.id,
      parse: (value, context) => this.parseJsonLine(value, context),
      apply: (result) => {
        turn.isUnderstood = true;
        this.applyParseResult(result, session, { trackIssues: true });
      },
      log: this.log,
    });
    // One record that cannot be taken in must not end the turn, or the app.
    const guarded =
      (read: (line: string) => void) =>
      (line: string): void => {
        try {
          read(line);
        } catch (error) {
          this.log.error(`${this.name} record could not be applied:`, error);
        }
      };
    const turn = new CliTurnProcess(child, command, {
      onLine: guarded((line) => reader.consumeLine(line, session, projectPath, command)),
      ...(command.parseStderrJson && {
        onErrorLine: guarded((line) => reader.consumeLineIfPresent(line, session, projectPath, command)),
      }),
    });
    this.#activeProcesses.set(session.id, turn);
    void turn.exited.then((exit) => this.#finish(session, turn, exit));
  }

  async #finish(session: CliSessionRecord, turn: CliTurnProcess, { code, signal }: TurnProcessExit): Promise<void> {
    const { command } = turn;
    const sessionId = session.id;
    try {
      command.onProcessExit?.();
      const isWanted = turn.stopRequested || command.isExpectedExit?.() === true;
      if (!isWanted && !this.#structuredProcessIssues.has(sessionId)) {
        if (code !== 0)
          this.emit({ type: 'session.error', sessionId, error: this.#describeFailure(turn, code, signal) });
        else if (!turn.isUnderstood)
          this.emit({
            type: 'session.error',
            sessionId,
            error: `${this.name} ended without an answer that could be read. ${INSTALL_ADVICE}`,
          });
      }
      await this.persistSession(session);
    } catch (error) {
      this.log.error(`${this.name} turn could not be closed cleanly:`, error);
    }
    this.#structuredProcessIssues.delete(sessionId);
    // Gone already when the driver was disposed of.
    if (this.#activeProcesses.get(sessionId) === turn) {
      this.#activeProcesses.delete(sessionId);
      const isContinued = this.#steeringSessions.has(sessionId) || command.suppressIdle?.() === true;
      if (!isContinued) {
        this.#activeTurnOptions.delete(sessionId);
        this.emit({ type: 'session.idle', sessionId });
      }
    }
    turn.settle();
  }

  #describeFailure(turn: CliTurnProcess, code: number | null, signal: NodeJS.Signals | null): string {
    const description = this.describeTurnExit(code, signal, turn.producedOutput, false);
    const detail = turn.lastErrorLine;
    if (detail === undefined)
      return turn.producedOutput ? `${description}. Try again, or pick a different harness.` : description;
    return `${description}: ${redact(detail)}${UNKNOWN_ARGUMENT.test(detail) ? `. This release of ${this.name} may be too old. ${INSTALL_ADVICE}` : ''}`;
  }

  #trackIssue(sessionId: string, event: AgentEvent): void {
    if (event.type === 'session.error' || (event.type === 'message.completed' && event.issue))
      this.#structuredProcessIssues.add(sessionId);
    if (event.type !== 'session.status') return;
    if (event.status.state === 'waiting' || event.status.state === 'error')
      this.#structuredProcessIssues.add(sessionId);
    else this.#structuredProcessIssues.delete(sessionId);
  }
}

function isSessionRecord(value: unknown): value is CliSessionRecord {
  return isRecord(value) && typeof value['id'] === 'string' && Array.isArray(value['messages']);
}

/** Whether the work settled within the time. */
async function settledWithin(work: Promise<void>, timeoutMs: number): Promise<boolean> {
  let timer: NodeJS.Timeout | undefined;
  const limit = new Promise<false>((resolve) => {
    timer = setTimeout(() => resolve(false), timeoutMs);
  });
  const settled = await Promise.race([
    work.then(
      () => true,
      () => true,
    ),
    limit,
  ]);
  clearTimeout(timer);
  return settled;
}
