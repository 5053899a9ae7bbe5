/*
 * Keeps session records and transcripts for a coding harness, and leaves to subclasses how a
 * prompt is sent, aborted or copied natively. Records come from one store, are changed in memory
 * and last only once `persistSession` has run. Events from the harness pass through `emit`, which
 * holds back those of throwaway sessions and hands the others to a single listener. Small jobs
 * such as titles and pings run through `oneShotWithCandidates`, which uses the same create, send,
 * abort and delete methods as ordinary turns. Before a session is relied on for a turn, `#catchUp`
 * drops a record that is out of date.
 */
import { PermissionRequestGoneError, QuestionRequestGoneError } from '../../lib/driver-errors.ts';
import { messageId } from '../../lib/ids.ts';
import type { AgentEvent, QuestionRequest } from '../../lib/types/agent-event.ts';
import type { AgentMessage, AgentPart } from '../../lib/types/agent-message.ts';
import type {
  AgentDriver,
  CheapModelRequest,
  CheapModelResult,
  DriverCapabilities,
  ModelCandidate,
  ParkedSession,
  ProcessObserver,
  TitleAttempt,
  TitleRequest,
  TurnSendOptions,
} from '../../lib/types/driver.ts';
import type { PermissionAnswer } from '../../lib/types/permission.ts';
import type { ProviderCatalog } from '../../lib/types/provider-catalog.ts';
import type { ThreadSettings } from '../../lib/types/thread.ts';
import type { PreparedUtilityRuntime, UtilityRuntimeOverlay, UtilityRuntimeRequest } from '../../lib/types/utility.ts';
import { type Log, Logger } from '../base/logger.ts';
import { AuxiliaryVerdictStore } from './auxiliary-verdict-store.ts';
import {
  type CliSessionRecord,
  type EstimateModelCost,
  foldEventIntoMessages,
  hashProjectPath,
  mergeSessionMessages,
  subagentSessions,
  type TurnProvenance,
} from './cli-session.ts';
import { CliSessionStore, type DriverStorage } from './cli-session-store.ts';
import { withCommandVariables } from './command-variables.ts';
import type { HarnessProcess } from './harness-process.ts';
import type { HistoryCut } from './history-cut.ts';
import { resolveHarnessRuntime } from './harness-runtime.ts';
import {
  askCheapModel,
  type OneShotOptions,
  type OneShotOutcome,
  pingModel,
  runOneShotWithCandidates,
} from './one-shot-runs.ts';
import { sanitizeGeneratedTitle, titlePrompt } from './prompt-text.ts';
import { TITLE_GENERATION_TIMEOUT_MS, TitleTurnRegistry } from './title-turn-registry.ts';
import { UtilityRuntimes } from './utility-runtimes.ts';

/** A conversation of the harness that began as a copy. */
export interface NativeCopy {
  /**
   * Lands on the session record in place of the former id, because trimming and copying assign
   * this whole object onto it.
   */
  nativeSessionId: string;
  /** What the thread calls its messages, by what the harness calls them. */
  names: Record<string, string>;
}

export interface SessionDriverOptions {
  id: string;
  name: string;
  capabilities: DriverCapabilities;
  storage: DriverStorage;
  /** Prices turns whose harness reports no cost. */
  estimateCost: EstimateModelCost;
  /** Where the harness keeps its conversations, for a managed account. */
  accountFolder?: string | undefined;
  log?: Log;
}

/**
 * A driver that keeps the transcripts of its sessions itself, and runs small jobs in sessions that it throws away. How a
 * turn reaches the harness is up to the subclass.
 */
export abstract class SessionDriver implements AgentDriver {
  readonly id: string;
  readonly name: string;
  readonly capabilities: DriverCapabilities;
  /**
   * Overwritten by each title run that comes to an end, also by one that found no title. A run
   * that throws leaves the attempts of the run before.
   */
  lastTitleAttempts: readonly TitleAttempt[] = [];

  protected readonly log: Log;
  protected readonly storage: DriverStorage;
  protected readonly estimateCost: EstimateModelCost;
  /** The records of the sessions in use. */
  protected readonly sessionCache: Map<string, CliSessionRecord>;
  readonly #sessions: CliSessionStore;
  /**
   * By session id. An entry outlives its turn: it goes when it is replaced, or when the session is
   * deleted, released or disposed of.
   */
  readonly #turnProvenance = new Map<string, TurnProvenance>();
  readonly #utilityRuntimes = new UtilityRuntimes();
  readonly #titleTurns = new TitleTurnRegistry();
  readonly #auxiliaryVerdicts: AuxiliaryVerdictStore;
  #listener: ((event: AgentEvent) => void) | undefined;
  #processObserver: ProcessObserver | undefined;

  /**
   * Runs before the fields of a subclass are set, so nothing in here may read `program` or call a
   * method that depends on such fields.
   */
  constructor({ id, name, capabilities, storage, estimateCost, accountFolder, log = Logger }: SessionDriverOptions) {
    this.id = id;
    this.name = name;
    this.capabilities = capabilities;
    this.storage = storage;
    this.log = log;
    this.estimateCost = estimateCost;
    this.#sessions = new CliSessionStore(id, storage, accountFolder);
    // The store's own map of live records, under a name that subclasses can reach.
    // `releaseSessions` and `dispose` take entries out of it directly.
    this.sessionCache = this.#sessions.live;
    this.#auxiliaryVerdicts = new AuxiliaryVerdictStore({ filePath: storage.resolve('auxiliary/verdicts.json'), log });
  }

  // What a subclass supplies

  /** The program whose presence makes the harness ready. */
  protected abstract readonly program: string;

  abstract listProviders(projectPath: string): Promise<ProviderCatalog[]>;

  /**
   * Small jobs call this too, with sessions made for them alone, so an implementation can't assume
   * that a thread stands behind the session id.
   */
  abstract sendPrompt(projectPath: string, options: TurnSendOptions): Promise<void>;

  abstract abort(projectPath: string, sessionId: string): Promise<void>;

  /** Makes later turns run the harness as it is installed by then. */
  abstract restartRuntime(): Promise<void>;

  /** The harness's cheapest models for a thread with such settings, cheapest first; without any, small jobs use the thread's own. */
  protected async cheapCandidateModels(_projectPath: string, _settings: ThreadSettings): Promise<ModelCandidate[]> {
    // An empty list is a valid answer and not a failure: it is passed on as it is to the one-shot
    // run.
    return [];
  }

  /** For a harness that stays: its next turn reads the transcript of the session anew. */
  protected async unloadSession(_sessionId: string): Promise<void> {}

  /** With its sub-agents, but for those that the session's next record still speaks of. */
  protected async deleteNativeTranscript(
    _projectPath: string,
    _session: CliSessionRecord,
    _staying?: ReadonlySet<string>,
  ): Promise<void> {}

  /** Begins a conversation with what is kept of the session's, as the harness itself has it. Nothing where that can't be done. */
  protected async copyNativeHistory(_session: CliSessionRecord, _cut: HistoryCut): Promise<NativeCopy | undefined> {
    // Callers take undefined as "not possible": `trimSessionHistory` then returns false and
    // `copySession` undefined, both before they have changed or created a record.
    return undefined;
  }

  /** Whether a small job on behalf of a session may start now. */
  protected async auxiliaryTransportReady(_options: {
    settings: ThreadSettings;
    parentSessionId?: string;
  }): Promise<boolean> {
    // A subclass that answers false stops the job before any session is created; the outcome then
    // has `authFailed` set and no attempts.
    return true;
  }

  // Wiring

  setProcessObserver(observer: ProcessObserver): void {
    this.#processObserver = observer;
  }

  /**
   * There is room for one listener; a second call replaces the first.
   */
  onEvent(listener: (event: AgentEvent) => void): void {
    this.#listener = listener;
  }

  async ensureReady(_projectPath: string): Promise<void> {
    if ((await resolveHarnessRuntime(this.program)) === null) {
      throw new Error(`${this.name} is not installed. Install it under Settings, Harnesses, then retry.`);
    }
  }

  /** Hands an event to the engine, unless it belongs to one of the driver's disposable sessions. */
  protected emit(event: AgentEvent): void {
    // The title registry sees each event first, and what it claims goes no further. With no
    // listener set, before wiring or after `dispose`, an event is dropped.
    if (!this.#titleTurns.intercept(event, this.name)) this.#listener?.(event);
  }

  /** Reports a process; one that many sessions share has no session. */
  protected observeHarnessProcess(
    sessionId: string | undefined,
    child: Pick<HarnessProcess, 'pid' | 'once'>,
    command: string,
    cwd: string,
  ): void {
    // Reads the pid when it is called and not when it is made, so the same function works as the
    // `spawn` handler of a child that has no pid yet.
    const report = (): void => this.watchProcess(sessionId, child.pid, command, cwd);
    if (child.pid !== undefined) report();
    else child.once('spawn', report);
  }

  protected watchProcess(sessionId: string | undefined, pid: number | undefined, command: string, cwd: string): void {
    // Leaves out a missing pid and 0, which does not name a single process.
    if (pid !== undefined && pid > 0) this.#processObserver?.watchProcess(sessionId, pid, command, cwd);
  }

  // Sessions

  createSession(projectPath: string, title: string): Promise<string> {
    return this.#sessions.create(projectPath, title);
  }

  /** Binds a session that the engine named to the folder its turns run in. */
  async adoptSessionPath(projectPath: string, sessionId: string, title: string): Promise<void> {
    // Has to come first, so that an outdated record is forgotten before the session is bound to
    // its folder.
    await this.#catchUp(sessionId);
    await this.#sessions.adopt(projectPath, sessionId, title);
  }

  async tagSessionThread(projectPath: string, sessionId: string, threadId: string): Promise<void> {
    const session = await this.requireSession(projectPath, sessionId);
    session.threadId = threadId;
    await this.persistSession(session);
  }

  /** Lets the harness's own conversation with a sub-agent go on as a session. False for one that holds nothing. */
  protected async adoptNativeSession(
    projectPath: string,
    nativeSessionId: string,
    messages: AgentMessage[],
  ): Promise<boolean> {
    // Returns before anything is bound or saved, so a conversation without messages leaves no
    // session behind.
    if (messages.length === 0) return false;
    await this.adoptSessionPath(projectPath, nativeSessionId, 'Sub-agent');
    const session = await this.requireSession(projectPath, nativeSessionId);
    // Here the session goes by the same id in the driver and in the harness. The given messages
    // replace those on the record instead of being merged into them.
    Object.assign(session, { nativeSessionId, messages });
    await this.persistSession(session);
    return true;
  }

  /** Asked before each turn. */
  async holdsSession(projectPath: string, sessionId: string): Promise<boolean> {
    // Without this step the answer could rest on a record that another instance has since gone
    // past.
    await this.#catchUp(sessionId);
    return (await this.#sessions.find(projectPath, sessionId)) !== undefined;
  }

  /**
   * Deletes a session with all that hangs on it, and then its sub-agents by calling itself. An
   * unknown id is no error, which is also what ends the recursion: if A and B name each other,
   * deleting A removes A, goes on to B, and B's turn at A finds nothing.
   */
  async deleteSession(projectPath: string, sessionId: string): Promise<void> {
    const session = await this.#sessions.find(projectPath, sessionId);
    if (!session) return;
    // Stands before the awaits below, since a turn that is still finishing could otherwise save
    // the record again while it is being removed.
    this.#sessions.refuseWrites(sessionId);
    // Null takes the session's utility runtime away before the session itself goes.
    await this.applyPreparedUtilityRuntime(projectPath, null, sessionId);
    await this.deleteNativeTranscript(projectPath, session);
    await this.#sessions.remove(sessionId);
    this.#turnProvenance.delete(sessionId);
    // Last, for sub-agents that wrote to each other name each other.
    for (const id of subagentSessions(session)) await this.deleteSession(projectPath, id);
  }

  /**
   * Cuts a session down to the kept messages by moving it to a new native conversation under the
   * same session id. With m1, m2 and m3 on record and m1 and m2 kept, the record ends with m1 and
   * m2. `messages` is passed on to the native copy only, and is the same as `kept` unless given.
   * False means that no copy could be made and the record is as it was.
   */
  async trimSessionHistory(
    projectPath: string,
    sessionId: string,
    kept: readonly AgentMessage[],
    messages: readonly AgentMessage[] = kept,
  ): Promise<boolean> {
    const session = await this.requireSession(projectPath, sessionId);
    const left = new Set(kept.map(({ id }) => id));
    const copy = await this.copyNativeHistory(session, { messages, kept: left });
    if (!copy) return false;
    // Remembers the former native id, which the next line overwrites on the record; the old
    // transcript could not be found for deletion without it.
    const former = { ...session };
    Object.assign(session, copy, { messages: session.messages.filter(({ id }) => left.has(id)) });
    delete session.copiedFrom;
    // Saved before the old transcript is deleted, so a failed save does not leave a stored record
    // that points to a conversation already gone.
    await this.persistSession(session);
    // Sub-agents that the trimmed messages still mention are named as staying, so that deleting
    // the former transcript spares theirs.
    await this.deleteNativeTranscript(projectPath, former, new Set(subagentSessions(session)));
    return true;
  }

  /**
   * Gives a copy of the session an id of its own and leaves the source as it is. `copied` maps the
   * message ids of the source to those of the copy, and its keys decide what is kept.
   */
  async copySession(
    projectPath: string,
    sessionId: string,
    copied: ReadonlyMap<string, string>,
    messages: readonly AgentMessage[],
  ): Promise<string | undefined> {
    const session = await this.requireSession(projectPath, sessionId);
    const copy = await this.copyNativeHistory(session, { messages, kept: new Set(copied.keys()) });
    if (!copy) return undefined;
    // Created only once the native copy exists, so a harness that can't copy leaves no empty
    // session behind.
    const id = await this.createSession(projectPath, session.title);
    const own = await this.requireSession(projectPath, id);
    // Turns the names round to the copy's ids: with `{ h1: 'm1' }` and m1 copied as n1, the new
    // record holds `{ h1: 'n1' }`. An id missing from `copied` stays as it was.
    const names = Object.entries(copy.names).map(([name, old]) => [name, copied.get(old) ?? old]);
    // The messages themselves are not put on the new record; until the copy is gone on with,
    // `names` is what tells where it ends.
    Object.assign(own, copy, { names: Object.fromEntries(names) });
    await this.persistSession(own);
    return id;
  }

  async findThreadSession(projectPath: string, threadId: string): Promise<ParkedSession | null> {
    const session = await this.#sessions.latestOfThread(projectPath, threadId);
    if (!session) return null;
    await this.#catchUp(session.id);
    // One that was copied and not gone on with holds what it was copied with.
    const lastMessageId = session.messages.at(-1)?.id ?? Object.values(session.names ?? {}).at(-1);
    // `lastMessageId` is left out where the session has neither messages nor names. `native` says
    // whether the harness has a conversation of its own to go on with.
    return {
      sessionId: session.id,
      ...(lastMessageId !== undefined && { lastMessageId }),
      native: session.nativeSessionId !== undefined,
    };
  }

  /** Another instance may have gone on with the session since its last turn here. */
  async #catchUp(sessionId: string): Promise<void> {
    // Unloading follows only when a record was really forgotten, so a harness that stays does not
    // read its transcript anew before each turn.
    if (await this.#sessions.forgetOutdated(sessionId)) await this.unloadSession(sessionId);
  }

  /** Keeps the session of a thread that moved on, and only the newest one. */
  async parkThreadSession(projectPath: string, threadId: string, sessionId: string): Promise<void> {
    await this.applyPreparedUtilityRuntime(projectPath, null, sessionId);
    await this.tagSessionThread(projectPath, sessionId, threadId);
    // A failed deletion is swallowed so that one stubborn session neither keeps the other older
    // ones alive nor makes parking fail.
    for await (const older of this.#sessions.olderOfThread(threadId, sessionId))
      await this.deleteSession(projectPath, older).catch(() => undefined);
  }

  isAuxiliarySession(sessionId: string): boolean {
    return this.isTitleSession(sessionId);
  }

  protected isTitleSession(sessionId: string): boolean {
    return this.#titleTurns.isTitleSession(sessionId);
  }

  protected requireSession(projectPath: string, sessionId: string): Promise<CliSessionRecord> {
    return this.#sessions.require(projectPath, sessionId);
  }

  protected persistSession(session: CliSessionRecord): Promise<void> {
    return this.#sessions.save(session);
  }

  protected async nativeSessionId(projectPath: string, sessionId: string): Promise<string | undefined> {
    return (await this.requireSession(projectPath, sessionId)).nativeSessionId;
  }

  // Transcripts

  async loadMessages(projectPath: string, sessionId: string): Promise<AgentMessage[]> {
    // This is the array on the record and no copy, so later events of a turn may show in it;
    // callers should only read it.
    return (await this.requireSession(projectPath, sessionId)).messages;
  }

  async loadMessagesSince(projectPath: string, sessionId: string, firstId: string): Promise<AgentMessage[]> {
    const messages = await this.loadMessages(projectPath, sessionId);
    // Starts at the message named, which is included: of a, b and c, asking since b gives b and c.
    // An unknown id yields -1, which becomes 0 and so returns the whole transcript.
    return messages.slice(
      Math.max(
        0,
        messages.findLastIndex(({ id }) => id === firstId),
      ),
    );
  }

  /**
   * An undefined `writtenAt` falls through to the default of `userMessage`, the current time.
   */
  protected appendUserMessage(session: CliSessionRecord, options: TurnSendOptions, writtenAt?: number): void {
    this.mergeMessages(session, [userMessage(options, writtenAt)]);
  }

  /**
   * Changes the record in memory only, as `applyEventToSession` does; the caller has to follow up
   * with `persistSession`. Without provenance set for the session, undefined is passed on.
   */
  protected mergeMessages(session: CliSessionRecord, messages: readonly AgentMessage[]): void {
    mergeSessionMessages(session, messages, this.#turnProvenance.get(session.id), this.id);
  }

  protected applyEventToSession(session: CliSessionRecord, event: AgentEvent): void {
    foldEventIntoMessages(session.messages, event, this.estimateCost);
  }

  /** What the messages of the session's turn are said to come from, where they don't say it themselves. */
  protected setTurnProvenance(sessionId: string, providerId?: string, modelId?: string, thinkingLevel?: string): void {
    // Replaces the former entry as a whole: a field not given this time is absent and does not
    // carry over from the turn before.
    this.#turnProvenance.set(sessionId, {
      ...(providerId && { providerId }),
      ...(modelId && { modelId }),
      ...(thinkingLevel && { thinkingLevel }),
    });
  }

  // Utilities of a turn

  async prepareUtilityRuntime(request: UtilityRuntimeRequest): Promise<UtilityRuntimeOverlay> {
    // Adds nothing but the command variables; a subclass that needs more in the overlay overrides
    // this.
    return withCommandVariables({}, request);
  }

  applyPreparedUtilityRuntime(
    _projectPath: string,
    runtime: PreparedUtilityRuntime | null,
    sessionId: string,
  ): Promise<void> {
    return this.#utilityRuntimes.bind(sessionId, runtime);
  }

  protected utilityRuntime(sessionId: string): PreparedUtilityRuntime | undefined {
    return this.#utilityRuntimes.of(sessionId);
  }

  // Cards; a subclass whose harness asks takes these over

  async replyPermission(
    _projectPath: string,
    requestId: string,
    _reply: PermissionAnswer,
    _message?: string,
    sessionId = '',
  ): Promise<void> {
    // The base class never has a card open, so any reply is to one that is gone.
    // `listPendingQuestions` agrees by returning an empty list.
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

  async sendHeartbeatPing(
    projectPath: string,
    { settings }: { settings: ThreadSettings },
  ): Promise<OneShotOutcome<string>> {
    // No candidates are offered, so the ping goes to the model of the settings themselves. `run`
    // stands for the arguments from the prompt text onwards.
    return pingModel(this.name, (...run) =>
      this.oneShotWithCandidates(projectPath, { settings, keepsEffort: true }, [], ...run),
    );
  }

  async provideCheapModel(projectPath: string, request: CheapModelRequest): Promise<CheapModelResult> {
    const { settings, parentSessionId, signal } = request;
    // An empty list counts as no list here, and the driver's own cheap models are asked for.
    // `generateTitle` differs: its `??` keeps an empty list as the caller gave it.
    const candidates = request.candidates?.length
      ? request.candidates
      : await this.cheapCandidateModels(projectPath, settings);
    const options = { settings, ...(parentSessionId && { parentSessionId }), ...(signal && { signal }) };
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

  /**
   * The one way by which pings, cheap questions and titles reach the harness. `validate` turns the
   * raw answer into the wanted value, or into null when it is unusable.
   */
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
    // The arrow functions keep `this`, so the run uses whatever a subclass has overridden and
    // reaches the private registries without their being made public.
    const host = {
      driverName: this.name,
      titleTurns: this.#titleTurns,
      quotaBlocks: this.#auxiliaryVerdicts,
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

  // Teardown

  releaseProjectResources(projectPath: string): void {
    this.releaseSessions(projectPath, () => true);
  }

  /** Forgets the records of a folder's sessions until they are asked for again. */
  protected releaseSessions(projectPath: string, mayGo: (sessionId: string) => boolean): void {
    // Records carry the hash of their folder and not the path, so the path is hashed once and
    // compared. Only memory is cleared; nothing stored is deleted.
    const projectPathHash = hashProjectPath(projectPath);
    for (const [sessionId, session] of this.sessionCache) {
      // A session that `mayGo` turns down keeps both its record and its provenance, for instance
      // one that a subclass still has in use.
      if (session.projectPathHash !== projectPathHash || !mayGo(sessionId)) continue;
      this.sessionCache.delete(sessionId);
      this.#turnProvenance.delete(sessionId);
    }
  }

  /**
   * Failed cleanups go to the log, so they do not keep the remaining steps from running. The
   * listener goes last, after the waiting title turns have been rejected.
   */
  dispose(): void {
    this.#utilityRuntimes.cleanUpAll((error) => this.log.error(`${this.name} utility runtime cleanup failed:`, error));
    this.sessionCache.clear();
    this.#turnProvenance.clear();
    this.#titleTurns.rejectAll(this.name);
    this.#listener = undefined;
  }
}

/**
 * Builds part ids from the message id, so the same message always gets the same ones: u1 with two
 * files has `u1:text`, `u1:file:0` and `u1:file:1`. Both times are equal, as a user's message is
 * complete once written.
 */
function userMessage(options: TurnSendOptions, now = Date.now()): AgentMessage {
  const id = options.userMessageId ?? messageId();
  const files = options.attachments.map(({ mime, url, filename }, index): AgentPart => ({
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
    parts: [{ id: `${id}:text`, messageID: id, type: 'text', text: options.text }, ...files],
    createdAt: now,
    completedAt: now,
  };
}
