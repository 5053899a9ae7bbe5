/*
 * Drives threads on Pi: it decides whether a message opens a turn, joins a running one or waits in
 * its queue, and leaves the work to units that share one host object. Opening a turn readies a
 * client, composes the attachments and publishes the turn's files before Pi gets the message.
 * Nearly every step awaits something, so the code asks again afterwards whether the turn is still
 * wanted. Session records change in memory first and are then persisted, while Pi keeps a
 * transcript of its own, which trimming, copying and deleting must keep in step with the record.
 */
import { KeyedQueue } from '../../../lib/async/keyed-queue.ts';
import { formatHistoryRecap } from '../../../lib/conversation/history-recap.ts';
import type { AccountUsageReading } from '../../../lib/types/providers/account-usage.ts';
import type { QuestionRequest } from '../../../lib/types/agent-event.ts';
import type { AgentMessage, AgentPart, SubagentPart } from '../../../lib/types/agent-message.ts';
import type {
  CommandTurnOptions,
  CompactionContext,
  HarnessCommand,
  IsolatedSession,
  ModelCandidate,
  TurnSendOptions,
} from '../../../lib/types/driver.ts';
import type { PermissionAnswer } from '../../../lib/types/permission.ts';
import type { ProviderCatalog } from '../../../lib/types/provider-catalog.ts';
import type { ResumableWorker } from '../../../lib/types/thread-transfer.ts';
import type { ThreadSettings } from '../../../lib/types/thread.ts';
import type { UtilityGatewayEndpoint } from '../../../lib/types/utility.ts';
import type { Log } from '../../base/logger.ts';
import { type CliSessionRecord, foldEventIntoMessages, subagentSessions } from '../cli-session.ts';
import type { DriverOptions } from '../driver-table.ts';
import { resolveHarnessRuntime } from '../harness-runtime.ts';
import { canBeCut } from '../history-cut.ts';
import { SessionDriver } from '../session-driver.ts';
import { ProjectPrograms } from '../project-programs.ts';
import { DevStepClock } from './dev-step-clock.ts';
import { AGENT_DIR_VARIABLE, piAgentDirectory } from './pi-agent-files.ts';
import { composePiPrompt } from './pi-attachments.ts';
import type { PiClient, PiPrompt } from './pi-client.ts';
import type { PiElsewhere } from './pi-elsewhere.ts';
import { compactManually, settleCompaction } from './pi-continuations.ts';
import { TODO_TOOL, WORKER_OUTPUT_TOOL, WORKER_STATUS_TOOL } from './pi-markers.ts';
import { latestPiTurnIndex } from './pi-messages.ts';
import { PiModelCatalog } from './pi-model-catalog.ts';
import { PiRpcSessions } from './pi-rpc-sessions.ts';
import { PiTdlRuntimeFiles } from './pi-runtime-files.ts';
import { stopSession, stopSubagent } from './pi-session-stop.ts';
import { PiSubagentStreams } from './pi-subagent-streams.ts';
import { PiTurnLifecycle } from './pi-turn-lifecycle.ts';
import type { PiTurn } from './pi-turn.ts';
import { PiUiRequestBoard } from './pi-ui-requests.ts';
import { PI_ID, PI_NAME, type PiUnitHost, type PiUnits } from './pi-units.ts';
import { PiUsageTracker } from './pi-usage-tracker.ts';
import { PiNativeSessions } from './transcripts/pi-native-sessions.ts';

const OWN_TOOLS = [
  'read',
  'grep',
  'find',
  'ls',
  'edit',
  'write',
  'bash',
  'powershell',
  TODO_TOOL,
  WORKER_STATUS_TOOL,
  WORKER_OUTPUT_TOOL,
];

/** More than a turn gives. */
const LOST_ANSWERS = 10_000;
/**
 * Tested against the message of a refused prompt in #promptIntoSession; a refusal that does not
 * match is passed on to the caller.
 */
const BUSY_REFUSAL = /already processing|compaction is in progress/i;

export interface PiDriverOptions
  extends
    Pick<DriverOptions, 'storage' | 'baseUrlProviders' | 'secretVault' | 'estimateCost'>,
    Partial<Pick<DriverOptions, 'environment' | 'readPressure'>> {
  /**
   * Where this is set, ensureReady looks for no installation, and local attachments are placed
   * through it instead of being staged in the project folder.
   */
  elsewhere?: PiElsewhere;
  log?: Log;
}

/** Pi, which ships with the app. A session lives on between turns, inside a shared host or in a process of its own. */
export class PiDriver extends SessionDriver {
  protected readonly program = 'pi';
  readonly #host: PiUnitHost;
  readonly #units: PiUnits;
  /** By session. */
  readonly #queues = new KeyedQueue();

  constructor(options: PiDriverOptions) {
    const { storage, environment = {}, estimateCost, log } = options;
    const capabilities = {
      attachments: true,
      nativeResume: true,
      compaction: true,
      commands: true,
      interactivePermissions: true,
      codeMode: true,
      ownTools: OWN_TOOLS,
    };
    super({
      id: PI_ID,
      name: PI_NAME,
      capabilities,
      storage,
      estimateCost,
      accountFolder: environment[AGENT_DIR_VARIABLE],
      log,
    });
    // Host and units need each other: the units are built from the host, and the host hands out
    // the units. The getter reads the field when asked, so a unit must not use host.units in its
    // constructor, where the field is still undefined.
    const units = () => this.#units;
    const host: PiUnitHost = {
      get units() {
        return units();
      },
      log: this.log,
      storage,
      projectPrograms: new ProjectPrograms(storage),
      accountEnvironment: environment,
      agentDirectory: piAgentDirectory(environment),
      baseUrlProviders: options.baseUrlProviders,
      secretVault: options.secretVault,
      readPressure: options.readPressure,
      elsewhere: options.elsewhere,
      cachedSession: (sessionId) => this.sessionCache.get(sessionId),
      persistSession: (session) => this.persistSession(session),
      mergeMessages: (session, messages) => this.mergeMessages(session, messages),
      // Folds the event into the messages before emitting it, so a listener that reads them finds
      // the event already there. emitEvent below leaves the messages alone.
      publish: (messages, event) => {
        foldEventIntoMessages(messages, event, estimateCost);
        this.emit(event);
      },
      emitEvent: (event) => this.emit(event),
      isTitleSession: (sessionId) => this.isTitleSession(sessionId),
      observeProcess: (sessionId, pid, cwd) => this.watchProcess(sessionId, pid, this.program, cwd),
    };
    this.#host = host;
    this.#units = {
      rpcSessions: new PiRpcSessions(host),
      turns: new PiTurnLifecycle(host),
      tdlFiles: new PiTdlRuntimeFiles(host),
      uiRequests: new PiUiRequestBoard(host),
      subagentStreams: new PiSubagentStreams(host),
      nativeSessions: new PiNativeSessions(host),
      catalog: new PiModelCatalog(host),
      usage: new PiUsageTracker(host),
    };
  }

  override async ensureReady(projectPath: string): Promise<void> {
    if (this.#host.elsewhere || (await resolveHarnessRuntime(this.program, projectPath))) return;
    throw new Error(
      'Pi is not installed. Install the Pi CLI globally, then retry. (npm i -g @earendil-works/pi-coding-agent)',
    );
  }

  // Catalog and usage

  listProviders(projectPath: string): Promise<ProviderCatalog[]> {
    return this.#units.catalog.listProviders(projectPath);
  }

  providerCatalogFingerprint(): Promise<string | null> {
    return this.#units.catalog.providerCatalogFingerprint();
  }

  refreshModelCatalog(): Promise<void> {
    return this.#units.catalog.refreshModelCatalog();
  }

  listCommands(projectPath: string): Promise<HarnessCommand[]> {
    return this.#units.catalog.listCommands(projectPath);
  }

  protected override cheapCandidateModels(projectPath: string, settings: ThreadSettings): Promise<ModelCandidate[]> {
    return this.#units.catalog.cheapCandidateModels(projectPath, settings.providerId);
  }

  readAccountUsage(projectPath: string, providerId: string, sessionId?: string): Promise<AccountUsageReading | null> {
    const { usage, rpcSessions } = this.#units;
    // Without a session id, the last session listed for the project stands in; with none listed,
    // the tracker gets undefined.
    return usage.readAccountUsage(providerId, sessionId ?? rpcSessions.sessionsIn(projectPath).at(-1));
  }

  // Turns

  override async sendPrompt(projectPath: string, options: TurnSendOptions): Promise<void> {
    const { turns, rpcSessions, tdlFiles, nativeSessions } = this.#units;
    const { sessionId, settings } = options;
    const session = await this.requireSession(projectPath, sessionId);
    await turns.finished(sessionId);
    // Asked after the wait above, so that a turn which is merely finishing is not taken for one
    // that was lost. The flag is set below before a turn begins; finding it without an active turn
    // means that nobody is working on that answer any more.
    if (session.isAtWork && !turns.activeTurn(sessionId)) await this.#passLostAnswers(projectPath, session);
    // Asked anew after every wait, in which another prompt may have begun a turn.
    for (let running; (running = turns.activeTurn(sessionId)); await turns.finished(sessionId)) {
      // isWanted is read again after each wait, because a stop can arrive while the turn opens or
      // while the settings are applied. A turn that is still wanted at the end is steered; one
      // that is not is brought to its end, and the loop asks again.
      if (running.isWanted) await running.opening;
      if (running.isWanted) {
        // A change of settings that fails does not keep the words from the run.
        await rpcSessions.applySettings(sessionId, settings).catch(() => undefined);
        this.#noteProvenance(sessionId, settings);
      }
      if (running.isWanted) return this.#steer(running, options);
      // A stop that is still under way must end its own turn, not the next.
      if (!running.isOver) await stopSession(this.#host, sessionId, running.stopReason ?? 'user');
    }
    session.isAtWork = true;
    const steps = new DevStepClock();
    await turns.begin(session, projectPath, async (turn) => {
      // The three run side by side, and Pi gets the prompt when all of them are done. The failure
      // of one fails the opening of the turn.
      const [client, prompt] = await Promise.all([
        steps.step('client', this.#readyClient(turn, settings, options)),
        steps.step('attachments', composePiPrompt(options, projectPath, this.#host.elsewhere)),
        steps.step('handoffFiles', tdlFiles.publishTurn(options)),
      ]);
      // A recap that the caller supplied wins. Otherwise one is made from the record, before the
      // new message is appended to it, so the recap does not repeat the prompt that follows.
      if (nativeSessions.forgotten.has(sessionId) && !options.historyRecap)
        await tdlFiles.publishTurn({ ...options, historyRecap: formatHistoryRecap(session.messages) });
      // A turn stopped during the waits ends here, with the prompt neither in the record nor sent
      // to Pi. holdsPrompt relies on that to tell the two cases apart.
      if (!turn.isWanted) return;
      this.appendUserMessage(session, options);
      await steps.step('promptAccepted', this.#promptIntoSession(turn, client, prompt));
      // Cleared once Pi has accepted the prompt: after a failure the next attempt still brings the
      // recap.
      nativeSessions.forgotten.delete(sessionId);
    });
    // After a crash the record must still know the prompt that the transcript holds.
    this.persistSession(session).catch((error: unknown) => this.log.error('Pi session persistence failed:', error));
    this.log.dev('Pi dispatch phases', { sessionId, totalMs: steps.elapsedMs, steps: steps.records() });
  }

  /** The app ended in the middle of an answer. Pages still hold it, so no other may get its number. */
  async #passLostAnswers(projectPath: string, session: CliSessionRecord): Promise<void> {
    delete session.isAtWork;
    await this.#units.nativeSessions.loadMessages(projectPath, session);
    // The record's mark can be higher than its messages show, since trimming keeps the numbers of
    // what it removes, so the higher of the two counts. With a mark of 12 and a latest index of
    // 15, the new mark is 10,015.
    const latest = Math.max(session.numbersTaken ?? 0, latestPiTurnIndex(session.messages, session.id));
    session.numbersTaken = latest + LOST_ANSWERS;
  }

  async steerPrompt(_projectPath: string, options: TurnSendOptions): Promise<void> {
    const turn = this.#units.turns.activeTurn(options.sessionId);
    // Unlike sendPrompt, this opens no turn when there is none to join: it throws, and the caller
    // has to send the words another way.
    if (!turn?.isWanted) throw noTurnToSteer(options.sessionId);
    await this.#steer(turn, options);
  }

  /**
   * Answers true when the words are settled as read, and false when there is no turn or client,
   * when Pi refuses them or when they are taken back. The change to the queue is over as soon as
   * Pi has accepted the words, while the returned promise stays open until they are settled. Later
   * changes can therefore go ahead in between, and takeBackWords depends on that.
   */
  async queueWords(_projectPath: string, options: TurnSendOptions): Promise<boolean> {
    const { turns, rpcSessions } = this.#units;
    const turn = turns.activeTurn(options.sessionId);
    if (!turn) return false;
    const { promise: isRead, resolve } = Promise.withResolvers<boolean>();
    // Taken before the first wait, so that the message carries the time at which it was queued and
    // not the time at which Pi read it.
    const writtenAt = Date.now();
    await this.#changeQueue(turn, async () => {
      const prompt = await composePiPrompt(options, turn.projectPath, this.#host.elsewhere);
      const client = await rpcSessions.settledClient(turn.session.id);
      if (!client || !turn.isWanted) return resolve(false);
      const settle = (read: boolean): void => {
        // The answer to them may have begun before this is heard.
        if (read) this.appendUserMessage(turn.session, options, writtenAt);
        resolve(read);
      };
      const words = { userMessageId: options.userMessageId, prompt, settle };
      // Enters the queue before Pi is asked, so that news of the reading can find the entry even
      // if it arrives before the prompt call returns.
      turn.queue.push(words);
      await this.#promptIntoSession(turn, client, prompt).catch((error: unknown) => {
        this.log.dev('Pi took no words into its queue:', error);
        turn.settleQueued([words], false);
      });
    });
    return isRead;
  }

  async takeBackWords(sessionId: string, userMessageId: string): Promise<boolean> {
    const turn = this.#units.turns.activeTurn(sessionId);
    if (!turn) return false;
    let isTakenBack = false;
    // Taking back B from a queue of A, B and C clears all three in Pi, settles B as unread and
    // sends A and C again in their old order. It relies on settleQueued removing B from
    // turn.queue, or the loop at the end would send B once more.
    await this.#changeQueue(turn, async () => {
      const client = this.#units.rpcSessions.client(sessionId);
      const isQueued = (): boolean => turn.queue.some((words) => words.userMessageId === userMessageId);
      if (!client || !isQueued()) return;
      // Pi gives back all or nothing. What it has read by then, it has told.
      await client.clearQueue();
      // Asked a second time, because Pi may have read the words while the clearing was under way.
      // They are then no longer in the queue, and the answer is false.
      isTakenBack = isQueued();
      turn.settleQueued(
        turn.queue.filter((words) => words.userMessageId === userMessageId),
        false,
      );
      for (const { prompt } of turn.queue) await turn.prompt(client, prompt);
    });
    return isTakenBack;
  }

  /** One change after the other: what is on its way to the queue is in it before that is cleared. */
  #changeQueue(turn: PiTurn, step: () => Promise<void>): Promise<void> {
    // The hold is taken outside the queue, so the turn is already held while this step waits for
    // earlier changes to finish.
    return this.#units.turns.hold(turn, () => this.#queues.run(turn.session.id, step));
  }

  async runCommand(
    projectPath: string,
    sessionId: string,
    command: HarnessCommand,
    args: string,
    settings: ThreadSettings,
    turn?: CommandTurnOptions,
  ): Promise<void> {
    const { turns, tdlFiles } = this.#units;
    const session = await this.requireSession(projectPath, sessionId);
    await turns.finished(sessionId);
    // A command does not join a running turn as a prompt does; the caller gets an error.
    if (turns.hasActiveTurn(sessionId)) throw new Error(`A turn is already active for session ${sessionId}`);
    // Pi lists its commands without the slash, and knows them only with it.
    const message = `/${command.name.replace(/^\//, '')} ${args}`.trim();
    // The order of the spread matters: the caller's turn options may replace the empty
    // attachments, but not the session, the settings or the text.
    const options = { attachments: [], ...turn, sessionId, settings, text: message };
    await turns.begin(session, projectPath, async (turn) => {
      const [client, files] = await Promise.all([
        this.#readyClient(turn, settings),
        composePiPrompt({ ...options, text: '' }, projectPath, this.#host.elsewhere),
        tdlFiles.publishTurn(options),
      ]);
      this.appendUserMessage(session, options);
      // composePiPrompt puts attachments before the text, which would move the command away from
      // the start. It is therefore given no text, and the command is set in front here. The
      // command "review" with "src" and one file gives "/review src", a blank line, then "Attached
      // file: " and the path.
      const said = [message, files.message].filter(Boolean).join('\n\n');
      await this.#promptIntoSession(turn, client, { ...files, message: said });
    });
  }

  async compactSession(projectPath: string, sessionId: string, settings: ThreadSettings): Promise<void> {
    const { turns, nativeSessions } = this.#units;
    const session = await this.requireSession(projectPath, sessionId);
    if (!(await nativeSessions.holdsNativeHistory(projectPath, session)))
      throw new Error('No Pi session is available to compact yet');
    await turns.finished(sessionId);
    const running = turns.activeTurn(sessionId);
    if (running?.compaction) throw new Error('Pi is compacting this session already');
    // A running turn is held and compacted in place, and compactManually then takes its run up
    // again. Without one, a turn is opened below for the compaction alone.
    if (running) return turns.hold(running, () => compactManually(this.#host, running));
    await turns.begin(session, projectPath, async (turn) => {
      // With the model that has read the conversation so far, where that is still to be had.
      const { providerId = settings.providerId, modelId = settings.modelId } = lastAnswerOf(session) ?? {};
      await this.#readyClient(turn, { ...settings, providerId, modelId }).catch(() =>
        this.#readyClient(turn, settings),
      );
      await compactManually(this.#host, turn);
    });
    await turns.finished(sessionId);
  }

  override abort(
    _projectPath: string,
    sessionId: string,
    _isolated?: IsolatedSession,
    options?: { reason?: 'transfer'; untold?: boolean },
  ): Promise<void> {
    const turn = this.#units.turns.activeTurn(sessionId);
    // Written on every abort that finds a turn, so a plain abort also resets what an earlier one
    // set, and written before the stop begins.
    if (turn) turn.goesOnThere = options?.untold === true;
    return stopSession(this.#host, sessionId, options?.reason ?? 'user');
  }

  abortSubagent(_projectPath: string, parentSessionId: string, childSessionId: string): Promise<void> {
    return stopSubagent(this.#host, parentSessionId, childSessionId);
  }

  async adoptSubagent(projectPath: string, childId: string): Promise<boolean> {
    // The false means that the transcript is read as it stands, without waiting for it to be
    // flushed.
    const messages = await this.#units.nativeSessions.loadSubagentMessages(projectPath, childId, false);
    return this.adoptNativeSession(projectPath, childId, messages);
  }

  hasActiveTurn(sessionId: string): boolean {
    return this.#units.turns.hasActiveTurn(sessionId);
  }

  /** Asks Pi itself, so that one which is dead or wedged does not count as busy for ever. */
  async isSessionBusy(_projectPath: string, sessionId: string): Promise<boolean> {
    const turn = this.#units.turns.activeTurn(sessionId);
    // A held turn is busy even between two of Pi's runs, when a probe would find Pi idle, for
    // instance while a continuation is being prepared.
    if (turn && turn.holds > 0) return true;
    try {
      const state = await this.#units.rpcSessions.client(sessionId)?.getState();
      // Without a client there is no state, and the session counts as idle. A retry that waits for
      // the provider counts as busy, although Pi then need not be streaming or compacting.
      return state !== undefined && (state.isStreaming || state.isCompacting || turn?.fold.providerRetry === true);
    } catch (error) {
      this.log.dev('Pi live-run probe failed:', error);
      // Elsewhere it is the connection that fails, and the end of the process is told.
      return this.#host.elsewhere !== undefined && turn !== undefined;
    }
  }

  // Cards

  override replyPermission(
    _projectPath: string,
    requestId: string,
    reply: PermissionAnswer,
    message?: string,
    sessionId?: string,
  ): Promise<void> {
    return this.#units.uiRequests.replyPermission(requestId, reply, message, sessionId);
  }

  override async replyToQuestion(
    _path: string,
    sessionId: string,
    requestId: string,
    answers: string[][],
  ): Promise<void> {
    this.#units.uiRequests.replyToQuestion(sessionId, requestId, answers);
  }

  override async rejectQuestion(_projectPath: string, sessionId: string, requestId: string): Promise<void> {
    this.#units.uiRequests.rejectQuestion(sessionId, requestId);
  }

  override async listPendingQuestions(projectPath: string): Promise<QuestionRequest[]> {
    const sessions = this.#units.rpcSessions.sessionsIn(projectPath);
    // The board holds questions of other projects too, so they are narrowed to the sessions that
    // rpcSessions lists for this one.
    return this.#units.uiRequests.pendingQuestions().filter(({ sessionId }) => sessions.includes(sessionId));
  }

  // What the extension is handed

  publishUtilityGatewayEndpoint(
    _path: string,
    sessionId: string,
    endpoint: UtilityGatewayEndpoint | null,
  ): Promise<void> {
    return this.#units.tdlFiles.publishUtilityGatewayEndpoint(sessionId, endpoint);
  }

  publishCompactionContext(_projectPath: string, sessionId: string, plan: CompactionContext): Promise<void> {
    return this.#units.tdlFiles.publishCompactionContext(sessionId, plan);
  }

  resumeHandedOffWorkers(_projectPath: string, sessionId: string, workers: ResumableWorker[]): Promise<void> {
    return this.#units.tdlFiles.publishHandoffWorkers(sessionId, workers);
  }

  prefillSubagentCards(_projectPath: string, _sessionId: string, cards: SubagentPart[]): void {
    this.#units.subagentStreams.registerCardParts(cards);
  }

  // Sessions

  async warmSession(projectPath: string, sessionId: string): Promise<void> {
    await this.#units.rpcSessions.ensureClient(projectPath, await this.requireSession(projectPath, sessionId));
  }

  async holdsNativeHistory(projectPath: string, sessionId: string): Promise<boolean> {
    const session = await this.requireSession(projectPath, sessionId);
    return this.#units.nativeSessions.holdsNativeHistory(projectPath, session);
  }

  /** What was stopped on its way to Pi is not in the record. */
  async holdsPrompt(projectPath: string, sessionId: string, userMessageId: string): Promise<boolean> {
    const { messages } = await this.requireSession(projectPath, sessionId);
    return messages.some(({ id }) => id === userMessageId);
  }

  override async loadMessages(projectPath: string, sessionId: string): Promise<AgentMessage[]> {
    const { rpcSessions, turns, nativeSessions } = this.#units;
    const session = await this.requireSession(projectPath, sessionId);
    // With a client or a turn present, events are still being folded into the record, so the
    // record in memory is the answer. Otherwise the messages come by way of the transcript.
    const isLive = rpcSessions.client(sessionId) !== undefined || turns.hasActiveTurn(sessionId);
    return isLive ? session.messages : nativeSessions.loadMessages(projectPath, session);
  }

  async loadSubagentMessages(
    projectPath: string,
    sessionId: string,
    { waitForFlush }: { waitForFlush: boolean },
  ): Promise<AgentMessage[]> {
    const { subagentStreams, nativeSessions } = this.#units;
    // The order matters: a worker that was adopted is a session of its own and is read as such,
    // then comes a stream that can be watched, and last the worker's transcript.
    if (await this.holdsSession(projectPath, sessionId)) return this.loadMessages(projectPath, sessionId);
    return (
      subagentStreams.watchSubagentSession(sessionId) ??
      nativeSessions.loadSubagentMessages(projectPath, sessionId, waitForFlush)
    );
  }

  override async copySession(
    projectPath: string,
    sessionId: string,
    copied: ReadonlyMap<string, string>,
    messages: readonly AgentMessage[],
  ): Promise<string | undefined> {
    const { nativeSessions, turns } = this.#units;
    const session = await this.requireSession(projectPath, sessionId);
    const known = new Set(session.messages.map(({ id }) => id));
    // An active turn could still add to the transcript while it is copied, so the copy is declined
    // with undefined, as it is for a cut that canBeCut rejects.
    if (turns.hasActiveTurn(sessionId) || !canBeCut(known, { messages, kept: new Set(copied.keys()) }))
      return undefined;
    const removed = new Set([...known].filter((id) => !copied.has(id)));
    const nativeSessionId = await nativeSessions.copyTranscript(projectPath, session, removed);
    if (!nativeSessionId) return undefined;
    // The new session is created after the transcript has been copied, so a copy that fails leaves
    // no empty session behind.
    const own = await this.requireSession(projectPath, await this.createSession(projectPath, session.title));
    own.nativeSessionId = nativeSessionId;
    // Messages without an entry in the map are dropped, the others take their new id, and so do
    // their parts. With a mapped to x and b not mapped, the copy holds x alone, and its parts name
    // x as their message.
    own.messages = session.messages.flatMap((message) => {
      const id = copied.get(message.id);
      return id === undefined
        ? []
        : [{ ...message, id, parts: message.parts.map((part) => ({ ...withoutSession(part), messageID: id })) }];
    });
    await this.persistSession(own);
    return own.id;
  }

  override async trimSessionHistory(
    projectPath: string,
    sessionId: string,
    kept: AgentMessage[],
    messages = kept,
  ): Promise<boolean> {
    const { nativeSessions, rpcSessions, turns } = this.#units;
    try {
      const session = await this.requireSession(projectPath, sessionId);
      const known = new Set(session.messages.map(({ id }) => id));
      const left = new Set(kept.map(({ id }) => id));
      if (!canBeCut(known, { messages, kept: left })) return false;
      // With a, b and c known and a kept, b and c are removed. Where nothing is left to remove,
      // the next line answers true even during a turn, since no file is touched.
      const removed = known.difference(left);
      if (removed.size === 0) return true;
      if (turns.hasActiveTurn(sessionId)) return false;
      const trimmed = await nativeSessions.trimTranscript(projectPath, session, removed);
      // A live Pi would go on with the history it has loaded, so it either reloads the trimmed
      // file or is ended before the transcript is replaced.
      if (trimmed) await rpcSessions.reload(sessionId, trimmed.path);
      else await rpcSessions.disposeClient(sessionId);
      const isWhole = trimmed || (await nativeSessions.replaceTranscript(projectPath, session, removed));
      // The last resort fills a native session from the kept messages. If that fails as well, the
      // method answers false before the record has been changed.
      if (!isWhole && !(await nativeSessions.prefillNativeSession(projectPath, session, kept))) return false;
      // Where the message that was to take their place is refused, they come back with their numbers.
      session.numbersTaken = Math.max(session.numbersTaken ?? 0, latestPiTurnIndex(session.messages, session.id));
      // The record follows once the transcript side has succeeded, so a refusal further up leaves
      // its messages whole.
      session.messages = session.messages.filter(({ id }) => !removed.has(id));
      session.updatedAt = Date.now();
      await this.persistSession(session);
      this.log.info('Pi history trimmed natively', { sessionId, edited: trimmed?.edited, removed: removed.size });
      return true;
    } catch (error) {
      this.log.dev('Pi native history trim failed:', error);
      return false;
    }
  }

  async moveSessionToHost(
    projectPath: string,
    sessionId: string,
  ): Promise<{ hostPid: number; nativeSessionId: string }> {
    return this.#units.rpcSessions.moveToNewHost(await this.requireSession(projectPath, sessionId));
  }

  protected override unloadSession(sessionId: string): Promise<void> {
    return this.#units.rpcSessions.disposeClient(sessionId);
  }

  protected override async deleteNativeTranscript(projectPath: string, session: CliSessionRecord): Promise<void> {
    const { rpcSessions, nativeSessions, tdlFiles } = this.#units;
    // A process that still runs could write the transcript anew, so the stop and the disposal come
    // before the deletion. The transcripts of the session's workers go with its own.
    await stopSession(this.#host, session.id, 'user');
    await rpcSessions.settledClient(session.id);
    await rpcSessions.disposeClient(session.id);
    await nativeSessions.deleteNativeTranscripts(projectPath, session, [
      session.nativeSessionId,
      ...subagentSessions(session),
    ]);
    await tdlFiles.removeSession(session.id);
  }

  /** The records of a project stay in memory as long as a process there writes to one. */
  override releaseProjectResources(projectPath: string): void {
    // A turn can be active before its process exists, and releaseProject alone might not notice
    // it. The check covers the whole session cache, so one active turn there keeps the records.
    // releaseProject is called in either case.
    const isStarting = [...this.sessionCache.keys()].some((sessionId) => this.hasActiveTurn(sessionId));
    if (this.#units.rpcSessions.releaseProject(projectPath) && !isStarting) super.releaseProjectResources(projectPath);
  }

  override restartRuntime(): Promise<void> {
    return this.#units.rpcSessions.restartAll();
  }

  /** Ends the processes of sessions that wait for their user. Answers whether there was one. */
  releaseIdleSessions(sessionIds: readonly string[]): Promise<boolean> {
    return this.#units.rpcSessions.releaseIdle(sessionIds);
  }

  override dispose(): void {
    super.dispose();
    this.#units.rpcSessions.dispose();
  }

  /** The session's Pi with the turn's model, and with nothing left of an earlier stop. */
  async #readyClient(turn: PiTurn, settings: ThreadSettings, options?: TurnSendOptions): Promise<PiClient> {
    const { rpcSessions, tdlFiles } = this.#units;
    const { session, projectPath } = turn;
    const client = await rpcSessions.ensureClient(projectPath, session, options);
    // A turn stopped while its client was starting marks the client as not busy and gets it back
    // without settings; callers have to check isWanted themselves before they prompt.
    client.setBusy(turn.isWanted);
    if (!turn.isWanted) return client;
    // Not awaited: a failure is logged and does not hold up the turn. For a client that does not
    // override the method, the call does nothing.
    client.setAutoRetry(true).catch((error: unknown) => this.log.dev('Pi auto-retry re-arm failed:', error));
    await Promise.all([tdlFiles.clearStopRequest(session.id), rpcSessions.applySettings(session.id, settings)]);
    // Noted once Pi has taken the settings. A continuation that has to start a fresh process
    // applies them again from here.
    turn.settings = settings;
    this.#noteProvenance(session.id, settings);
    return client;
  }

  async #steer(turn: PiTurn, options: TurnSendOptions): Promise<void> {
    const { turns, rpcSessions } = this.#units;
    await turns.hold(turn, async () => {
      // Waiting for the opening puts the turn's first prompt ahead of this one. If the opening
      // fails, the steering fails with it.
      const [prompt] = await Promise.all([
        composePiPrompt(options, turn.projectPath, this.#host.elsewhere),
        turn.opening,
      ]);
      const client = await rpcSessions.settledClient(turn.session.id);
      // Both waits above leave room for a stop. Throwing before the message is appended keeps
      // words that never reached Pi out of the record.
      if (!client || !turn.isWanted) throw noTurnToSteer(turn.session.id);
      this.appendUserMessage(turn.session, options);
      await this.#promptIntoSession(turn, client, prompt);
    });
  }

  async #promptIntoSession(turn: PiTurn, client: PiClient, prompt: PiPrompt): Promise<void> {
    try {
      await turn.prompt(client, prompt);
    } catch (error) {
      // A refusal for being busy is tried once more after the wait; a second refusal goes to the
      // caller. That wait polls every 250 ms and gives up with an error after 600,000 ms of
      // sleeping, which is 2,400 polls.
      if (!(error instanceof Error && BUSY_REFUSAL.test(error.message))) throw error;
      // Pi takes no prompt while it compacts.
      await settleCompaction(this.#host, turn, client);
      await turn.prompt(client, prompt);
      this.log.dev('Pi prompt joined the run already in flight:', { sessionId: turn.session.id });
    }
  }

  #noteProvenance(sessionId: string, { providerId, modelId, thinkingLevel }: ThreadSettings): void {
    this.setTurnProvenance(sessionId, providerId, modelId, thinkingLevel);
  }
}

function noTurnToSteer(sessionId: string): Error {
  return new Error(`No active Pi turn is available to steer for session ${sessionId}`);
}

/** A worker's own conversation stays with the thread that it works for, and goes with no other. */
function withoutSession(part: AgentPart): AgentPart {
  return part.type === 'subagent' ? { ...part, activity: { ...part.activity, childSessionId: undefined } } : part;
}

/**
 * Summaries of a compaction are passed over, since they are not answers of the conversation.
 * Undefined for a session without an answer, where compactSession falls back on the thread's
 * settings.
 */
function lastAnswerOf({ messages }: CliSessionRecord): AgentMessage | undefined {
  return messages.findLast(({ role, origin }) => role === 'assistant' && origin !== 'compaction');
}
