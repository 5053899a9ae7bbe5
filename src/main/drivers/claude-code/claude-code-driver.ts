/*
 * Runs the turns of Claude Code: composes the process and its opening input, reads the records it
 * prints, and writes answers and further messages into the input that stays open. startTurn puts
 * the base class's start under the sign-in gate. buildTurnCommand enters the turn in #live,
 * parseJsonLine passes each record to the helpers found there, and #settleExit closes what is open
 * once the process is gone. The stored native session id links one turn to the next: if its
 * transcript can be resumed, the conversation goes on there, otherwise the prompt carries a recap.
 */
import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import { formatHistoryRecap } from '../../../lib/conversation/history-recap.ts';
import { isOversizedRequestError } from '../../../lib/providers/provider-issue.ts';
import type { AccountUsageReading } from '../../../lib/types/providers/account-usage.ts';
import type { AgentEvent, QuestionRequest } from '../../../lib/types/agent-event.ts';
import type { AgentMessage, AgentPart } from '../../../lib/types/agent-message.ts';
import type {
  CliParseResult,
  CliTurnCommand,
  CommandTurnOptions,
  HarnessCommand,
  ModelCandidate,
  TurnSendOptions,
} from '../../../lib/types/driver.ts';
import type { HarnessAuthStatus } from '../../../lib/types/harness.ts';
import type { PermissionAnswer } from '../../../lib/types/permission.ts';
import type { ProviderCatalog } from '../../../lib/types/provider-catalog.ts';
import type { ThreadSettings } from '../../../lib/types/thread.ts';
import type { UtilityRuntimeOverlay, UtilityRuntimeRequest } from '../../../lib/types/utility.ts';
import { isRecord } from '../../../lib/validation.ts';
import type { CliParseContext } from '../cli-line-reader.ts';
import { requireAddedProvider } from '../added-provider.ts';
import { type CliSessionRecord, foldEventIntoMessages, goOnAs, hashProjectPath } from '../cli-session.ts';
import type { DriverOptions } from '../driver-table.ts';
import { runHarnessCommand } from '../harness-runtime.ts';
import type { HistoryCut } from '../history-cut.ts';
import type { NativeCopy } from '../session-driver.ts';
import { PersistentCliDriver, type TurnStart } from '../persistent-cli.ts';
import { secretInstructions } from '../project-program-search.ts';
import { ProjectPrograms } from '../project-programs.ts';
import { prependHistoryRecap, resolveFastModelId } from '../prompt-text.ts';
import { ClaudeAccount } from './claude-account.ts';
import { claudeArguments, mayBypassPermissions } from './claude-arguments.ts';
import { claudeAuthenticationResult, ClaudeSignInGate } from './claude-auth.ts';
import { ClaudeCommandHook, COMMAND_HOOKS } from './claude-command-hook.ts';
import { ClaudeCommands, commandPrompt } from './claude-commands.ts';
import { askProcess, controlErrorLine, controlRequestLine } from './claude-control.ts';
import { buildClaudeEnvironment, withCustomProvider } from './claude-environment.ts';
import { claudeStreamInput } from './claude-input.ts';
import { copyClaudeHistory } from './claude-history-copy.ts';
import { ClaudeInteractions } from './claude-interactions.ts';
import { CLAUDE_HARNESS_ID, settledParts, textField } from './claude-messages.ts';
import { customProviderCatalog, modelForWindow } from './claude-models.ts';
import { ClaudeTurn, mapClaudeCodeRecord, unreportedUsage } from './claude-stream.ts';
import { readsAtStart } from './claude-start-files.ts';
import { systemPromptArguments } from './claude-system-prompt.ts';
import { claudeUtilityOverlay } from './claude-tool-servers.ts';
import { ClaudeTranscripts } from './claude-transcripts.ts';
import { ClaudeTurnInput } from './claude-turn-input.ts';
import { ClaudeUsageProbes } from './claude-usage-probe.ts';
import { mapAccountUsage } from './claude-usage.ts';

/**
 * Used in two ways: #composeStart passes it with "off", and #canReplaceSystemPrompt looks for it
 * in the help text to learn whether the program takes a system prompt after its start.
 */
const SNAPSHOT_FLAG = '--system-prompt-snapshot';
/** Whoever goes on writing is announced again after this time. */
const ANNOUNCED_EVERY_MS = 20_000;
/** A program that takes longer to start helps nobody by waiting. */
const READY_TIMEOUT_MS = 10_000;
/** A process that has answered is gone by then, as a rule. */
const ANSWERED_MS = 3_000;

/** Whoever asked for a summary waits longer by themselves. */
const SUMMARY_MS = 10 * 60_000;

/** What is known of a session's running process. */
interface LiveTurn {
  /**
   * The same object is given to the input below, so both work on one state of the turn.
   */
  turn: ClaudeTurn;
  input: ClaudeTurnInput;
  /**
   * Sees each record before parseJsonLine refuses a control request that nobody serves.
   */
  commandHook: ClaudeCommandHook;
}

/** Without those that go on beside the turn, or run commands that nobody sees. */
const OWN_TOOLS = [
  'Read',
  'Glob',
  'Grep',
  'LS',
  'LSP',
  'NotebookRead',
  'WebFetch',
  'WebSearch',
  'ToolSearch',
  'ReportFindings',
  'Edit',
  'MultiEdit',
  'Write',
  'NotebookEdit',
  'Bash',
  'BashOutput',
  'KillShell',
  'TaskOutput',
  'TaskStop',
  'TodoWrite',
  'TaskCreate',
  'TaskGet',
  'TaskList',
  'TaskUpdate',
  'EnterPlanMode',
  'ExitPlanMode',
  'ListAgents',
];

/** Claude Code, one process per turn, whose input stays open for answers and further messages. */
export class ClaudeCodeDriver extends PersistentCliDriver {
  protected readonly program = 'claude';
  readonly #providers: DriverOptions['baseUrlProviders'];
  readonly #secrets: DriverOptions['secretVault'];
  readonly #accountEnvironment: Readonly<Record<string, string>>;
  readonly #gate: ClaudeSignInGate;
  readonly #account: ClaudeAccount;
  readonly #commands: ClaudeCommands;
  readonly #interactions: ClaudeInteractions;
  readonly #usageProbes: ClaudeUsageProbes;
  /**
   * By session, from buildTurnCommand until the process exits. Records of a session that is not in
   * here are dropped.
   */
  readonly #live = new Map<string, LiveTurn>();
  /** By session, what a turn had begun to say that failed. */
  readonly #abandoned = new Map<string, AgentPart[]>();
  /** By session, what became of its last one. */
  readonly #summaries = new Map<string, 'written' | { failure: string | undefined }>();
  readonly #transcripts: ClaudeTranscripts;
  readonly #projectPrograms: ProjectPrograms;
  #replacesSystemPrompt: Promise<boolean> | undefined;

  constructor({ storage, baseUrlProviders, secretVault, environment, estimateCost }: DriverOptions) {
    super({
      id: CLAUDE_HARNESS_ID,
      name: 'Claude Code',
      storage,
      estimateCost,
      accountFolder: environment['CLAUDE_CONFIG_DIR'],
      capabilities: {
        attachments: true,
        nativeResume: true,
        compaction: true,
        commands: true,
        interactivePermissions: true,
        structuredOutput: true,
        patientWords: true,
        waitsAlone: true,
        ownTools: OWN_TOOLS,
      },
    });
    this.#providers = baseUrlProviders;
    this.#secrets = secretVault;
    this.#accountEnvironment = environment;
    // Made before the gate, which looks for the stored credentials in its configFolder.
    this.#transcripts = new ClaudeTranscripts(environment);
    this.#projectPrograms = new ProjectPrograms(storage);
    this.#gate = new ClaudeSignInGate({
      root: storage.root,
      configFolder: this.#transcripts.configFolder,
      // A function, so that each check of the sign-in builds the environment anew.
      environment: () => buildClaudeEnvironment(environment),
      log: this.log,
    });
    this.#account = new ClaudeAccount({
      gate: this.#gate,
      environment,
      log: this.log,
      onStart: (child, projectPath) => this.observeHarnessProcess(undefined, child, this.program, projectPath),
    });
    // The permission goes in as a promise that the account awaits itself, so a check that fails
    // lists no skills instead of rejecting.
    this.#commands = new ClaudeCommands((projectPath) =>
      this.#account.skills(projectPath, this.#projectPrograms.mayLoad(this.id, projectPath)),
    );
    const write = (sessionId: string, line: string) => this.writeActiveInput(sessionId, line);
    this.#interactions = new ClaudeInteractions(
      { isActive: (sessionId) => this.activeSessionIds().includes(sessionId), write },
      this.name,
    );
    this.#usageProbes = new ClaudeUsageProbes(write);
  }

  // Turns

  /** First-party processes start one after the other, each once the one before has shown that it is signed in. */
  protected override async startTurn(projectPath: string, options: TurnSendOptions, start: TurnStart): Promise<void> {
    const { settings, sessionId } = options;
    // Another provider does not use the shared sign-in, so its turns need not wait for one
    // another.
    if (!isFirstParty(settings)) return super.startTurn(projectPath, options, start);
    // Small jobs on behalf of the turn may ask before its process is there.
    if (this.#isTracked(options)) this.#gate.beginAuthenticationReadiness(sessionId);
    // Unless the sign-in is sure to last, the slot is held past the start itself, until the
    // process has shown that it is signed in, has exited, or a minute has gone by. A second turn
    // begins its own check only then.
    await this.#gate.runAuthSerialized(async () => {
      this.#gate.expectConfirmation(sessionId);
      try {
        await super.startTurn(projectPath, options, start);
      } finally {
        // No process is running, so no record will come to settle these two. Without this the
        // small jobs would wait without end, since their wait has no time limit, and the next
        // start would wait out the full minute.
        if (!this.activeSessionIds().includes(sessionId)) {
          this.#gate.confirm(sessionId);
          this.#gate.settleAuthenticationReadiness(sessionId, false);
        }
        // Stands in the finally so that a failed start clears its confirmation, too; it was
        // resolved just above, so this takes no time then.
        await this.#gate.waitForAuthConfirmation(sessionId);
      }
    });
  }

  /** What is looked up before a process starts can be known by then. */
  async warmSession(projectPath: string, _sessionId: string): Promise<void> {
    // The sign-in has to stay known until the next announcement. The gate keeps an answer for 30 s
    // and 20 s of that must be left, so one that is 5 s old will do and one that is 12 s old is
    // asked for again. Rejects if the user is signed out.
    await Promise.all([
      this.#gate.runAuthSerialized(() => this.#account.requireSignIn(projectPath, ANNOUNCED_EVERY_MS)),
      this.#canReplaceSystemPrompt(),
    ]);
  }

  /**
   * Starts the process of the next turn while its prompt is still being written. Each early return
   * only gives up the head start; the turn can still be started through buildTurnCommand.
   */
  async startAheadOfPrompt(projectPath: string, options: TurnSendOptions): Promise<void> {
    const { sessionId, settings } = options;
    // Remembered to be compared by identity: if the session has another runtime later, or none,
    // this start is no longer wanted.
    const tools = this.utilityRuntime(sessionId);
    // Without them its turn has come and gone, or nobody writes any more, and nobody would end the process.
    const isWanted = () => tools !== undefined && this.utilityRuntime(sessionId) === tools;
    // One that is ended while it renews the sign-in would take it along.
    if (isFirstParty(settings) && !(await this.#gate.isSignInLasting())) return;
    // An older program hears of the turn's instructions only as it starts.
    if (!(await this.#canReplaceSystemPrompt())) return;
    // The start below is composed with loadsProject set to true, which fits only if nothing in the
    // project is left unallowed. Otherwise buildTurnCommand has to find out through mayLoad.
    if (await this.#projectPrograms.unallowed(this.id, projectPath)) return;
    const session = await this.requireSession(projectPath, sessionId);
    const command = await this.#composeStart(projectPath, session, options, true);
    const question = { requestId: 'ready', request: { subtype: 'mcp_status' }, timeoutMs: READY_TIMEOUT_MS };
    await this.startAhead(projectPath, sessionId, command, {
      isWanted,
      // What the answer says does not matter. That there is one shows that the program reads its
      // input.
      isReady: async (child) => (await askProcess(child, question)) !== undefined,
      cleanUp: ({ pid }) => this.#transcripts.forgetProcess(pid),
    });
  }

  /**
   * The order counts. What the last process left is dropped first, then the sign-in is checked,
   * then the start is composed, and only when nothing is left to wait for is the new turn entered
   * in #live. A failure on the way therefore leaves no entry for a process that never ran.
   */
  protected async buildTurnCommand(
    projectPath: string,
    session: CliSessionRecord,
    options: TurnSendOptions,
  ): Promise<CliTurnCommand> {
    const { settings, systemPrompt } = options;
    const isTracked = this.#isTracked(options);
    // Also stops the timers of the former process, which go by session and would otherwise strike
    // the new one.
    this.#forget(session.id);
    this.#interactions.forget(session.id);
    // Comes before #composeStart, which may leave something to be removed; a user who is signed
    // out is turned away with nothing to clean up.
    if (isTracked) await this.#account.requireSignIn(projectPath);
    const loadsProject = await this.#projectPrograms.mayLoad(this.id, projectPath, options);
    const start = await this.#composeStart(projectPath, session, options, loadsProject);
    let recap = options.historyRecap;
    // There is an id, but it cannot be resumed: the transcript is gone, or the last answer failed
    // because the request was too long. The id is dropped and the model is told the conversation
    // in words, unless the caller has brought a recap. For a new session both sides are undefined,
    // and nothing is done.
    if (session.nativeSessionId !== start.nativeSessionId) {
      goOnAs(session, undefined);
      // The last message is the one that is being sent.
      recap ||= formatHistoryRecap(session.messages.slice(0, -1));
    }
    const uuid = namePrompt(session, options);
    // Goes into the input ahead of the message. It registers the hooks, except where permissions
    // are bypassed, and brings the system prompt if the arguments have left it out.
    const opening = controlRequestLine('reroruv-turn', {
      subtype: 'initialize',
      ...(!mayBypassPermissions(settings) && { hooks: COMMAND_HOOKS }),
      ...(start.hearsPromptLater && { appendSystemPrompt: systemPrompt }),
    });
    const text = prependHistoryRecap(options.text, recap);
    const message = await claudeStreamInput(projectPath, text, options.attachments, { uuid }).catch(
      (error: unknown) => {
        // No process will start now, so onProcessExit cannot do this.
        start.remove?.();
        throw error;
      },
    );

    // Only an internal turn is given what a failed one had begun to say. The delete below uses the
    // entry up either way, so it cannot turn up in a later turn.
    const turn = new ClaudeTurn(!isFirstParty(settings), options.isInternal ? this.#abandoned.get(session.id) : []);
    this.#abandoned.delete(session.id);
    // The process may be gone by the time the hook answers. A write that fails is then of no
    // interest, but uncaught it would be an unhandled rejection.
    const commandHook = new ClaudeCommandHook((line) => {
      this.writeActiveInput(session.id, line).catch(() => undefined);
    });
    const turnInput = this.#inputOf(session.id, turn);
    // A resumed program may first have a result for what the turn before left running.
    turnInput.expectMessage(uuid);
    // Has to happen before the command is returned, since the first record already needs the
    // entry.
    this.#live.set(session.id, { turn, input: turnInput, commandHook });
    const provenanceModelId = resolveFastModelId(start.modelId, start.isFast ? 'fast' : 'normal');
    return {
      ...start,
      input: opening + message,
      keepInputOpen: true,
      ...(provenanceModelId && { provenanceModelId }),
      ...(isTracked && {
        // Here a no counts as well as a yes: small jobs that wait for this turn learn it at once.
        // Only the first verdict has an effect, as a promise settles once.
        onJsonRecord: (record: unknown) => {
          const verdict = claudeAuthenticationResult(record);
          if (verdict !== undefined) this.#gate.settleAuthenticationReadiness(session.id, verdict);
        },
      }),
      onProcessExit: () => {
        start.remove?.();
        this.#settleExit(projectPath, session, isTracked);
      },
    };
  }

  /** How the process of the session's next turn is started, whether its words are there or still being written. */
  async #composeStart(projectPath: string, session: CliSessionRecord, options: TurnSendOptions, loadsProject: boolean) {
    // Changes nothing in the session, for startAheadOfPrompt calls this for a turn that may never
    // come. It only reports which native session it would resume, and buildTurnCommand draws the
    // consequences. The caller has to see to it that remove is called, if there is one.
    const { settings, systemPrompt, minimalContext, repository } = options;
    const firstParty = isFirstParty(settings);
    const isFast = settings.inferenceMode === 'fast' && settings.providerId === 'anthropic';
    const modelId = firstParty ? modelForWindow(settings.modelId, settings.contextWindow) : settings.modelId;
    // The project's instructions run nothing, and still count where its settings are left out.
    const addsInstructions = !loadsProject && !minimalContext;
    // None of these needs another, so they run side by side. If one fails, the start ends before
    // systemPromptArguments has made anything that must be removed.
    const [env, nativeSessionId, hearsPromptLater, withheldInstructions, forbidden] = await Promise.all([
      this.#customProviderEnv(settings.providerId),
      this.#resumableSession(session),
      systemPrompt !== undefined && this.#canReplaceSystemPrompt(),
      addsInstructions ? secretInstructions(this.id, projectPath) : [],
      this.#projectPrograms.forbidden(this.id, projectPath),
    ]);
    // A window of 200_000 gives '1' and turns the long context off; any other chosen size, such as
    // 1_000_000, gives '0'. With no size chosen the variable stays as the environment has it.
    if (firstParty && settings.contextWindow)
      env['CLAUDE_CODE_DISABLE_1M_CONTEXT'] = settings.contextWindow === 200_000 ? '1' : '0';
    // Belongs to the --add-dir that claudeArguments passes under the same condition: the variable
    // has the program read the instructions of added folders, too.
    if (addsInstructions) env['CLAUDE_CODE_ADDITIONAL_DIRECTORIES_CLAUDE_MD'] = '1';
    // The system prompt goes one way only, in the initialize request or in the arguments. Both
    // tests hang on hearsPromptLater, so it is neither sent twice nor lost.
    const earlyPrompt = hearsPromptLater ? undefined : await systemPromptArguments(systemPrompt);
    const args = claudeArguments({
      options,
      modelId,
      isFast,
      nativeSessionId,
      loadsProject,
      addsInstructions,
      withheldInstructions,
      forbidden,
      // Otherwise a resumed conversation keeps the system prompt it began with.
      systemPromptArgs: earlyPrompt?.args ?? (nativeSessionId ? [SNAPSHOT_FLAG, 'off'] : []),
    });
    const { configFolder } = this.#transcripts;
    return {
      command: this.program,
      args,
      env,
      // A function, so that the files are looked up only if somebody asks for them.
      readsAtStart: () => readsAtStart({ projectPath, configFolder, nativeSessionId, repository }),
      modelId,
      isFast,
      nativeSessionId,
      hearsPromptLater,
      remove: earlyPrompt?.remove,
    };
  }

  /**
   * Shows each record to every helper that may need it and returns what the thread is to see. Most
   * helpers act on the side, so a record can have an effect even where undefined is returned.
   */
  protected parseJsonLine(value: unknown, context: CliParseContext): CliParseResult | undefined {
    const { session, sessionId } = context;
    const live = this.#live.get(sessionId);
    if (!live || !isRecord(value)) return undefined;
    const { turn } = live;
    // compactSession reads these outcomes after its turn has ended.
    if (value['subtype'] === 'compact_boundary') this.#summaries.set(sessionId, 'written');
    if (value['compact_result'] === 'failed')
      this.#summaries.set(sessionId, { failure: textField(value, 'compact_error') });
    // Only a yes lets the next process start. After a refused sign-in the others wait until this
    // process exits or the time limit passes.
    if (claudeAuthenticationResult(value) === true) this.#gate.confirm(sessionId);
    this.#usageProbes.capture(sessionId, value);
    // Both values are taken before the record is mapped, which may change the turn and the
    // session. Only so can a first message and a new native session be told from known ones.
    const hadMessage = turn.latestAssistant !== undefined;
    const before = session.nativeSessionId;
    const result = mapClaudeCodeRecord(value, { ...context, turn });
    // A repeated id causes no further save.
    if (result?.nativeSessionId && result.nativeSessionId !== before)
      this.#keepNativeSession(session, result.nativeSessionId);
    if (live.input.follow(value, result?.events ?? [])) this.#usageProbes.finish(sessionId);
    // Asked before the refusal on the next line, so that a request which the hook serves is not
    // turned down as well.
    const isHook = live.commandHook.follow(value);
    if (value['type'] === 'control_request' && !isHook) this.#refuseUnknownRequest(sessionId, value);
    // The program has taken a request back, so its card must not wait for an answer any longer.
    const withdrawn =
      value['type'] === 'control_cancel_request'
        ? this.#interactions.withdraw(sessionId, textField(value, 'request_id') ?? '')
        : [];
    // Stands before the check for an empty result, since the cards have to go even if the record
    // itself maps to nothing.
    if (withdrawn.length > 0) return { ...result, events: [...(result?.events ?? []), ...withdrawn] };
    if (!result) return undefined;
    return hadMessage ? result : withEarlyRateLimits(result, turn, sessionId);
  }

  /**
   * Cards become known to ClaudeInteractions here, in the form the base class gives them. Answers
   * and the list of pending questions rely on that.
   */
  protected override normalizeInteractionEvents(sessionId: string, events: readonly AgentEvent[]): AgentEvent[] {
    return this.#interactions.record(sessionId, super.normalizeInteractionEvents(sessionId, events));
  }

  /** The program reports one cost for all messages of a turn, so none of them is priced before its end. */
  protected override applyEventToSession(session: CliSessionRecord, event: AgentEvent): void {
    foldEventIntoMessages(session.messages, event, event.type === 'usage.updated' ? undefined : this.estimateCost);
  }

  /**
   * Puts a further message into the running process. If the input is closed, or closes while
   * attachments are read, it gives the turn up to 3 s to end and leaves the message to the base
   * class.
   */
  protected override async steer(projectPath: string, options: TurnSendOptions): Promise<void> {
    const session = await this.requireSession(projectPath, options.sessionId);
    const uuid = namePrompt(session, options);
    // Attachments are read only if the input is open. An impatient message is marked to be taken
    // up now, a patient one carries no priority.
    const line = this.activeInputOpen(session.id)
      ? await claudeStreamInput(projectPath, options.text, options.attachments, {
          ...(!options.isPatient && { priority: 'now' }),
          uuid,
        })
      : undefined;
    // The turn may have ended while files were read.
    if (line === undefined || !this.activeInputOpen(session.id)) {
      // Its process ends by itself. Asked to, it would stop the commands that it leaves running.
      await this.turnEndsWithin(session.id, ANSWERED_MS);
      return super.steer(projectPath, options);
    }
    const input = this.#live.get(session.id)?.input;
    // Announced before the write, because the program may react to the message before the write
    // resolves. If the write fails it is taken back, or the turn would count on a result that
    // never comes.
    input?.expectMessage(uuid);
    try {
      await this.writeActiveInput(session.id, line);
    } catch (error) {
      input?.forgetMessage(uuid);
      throw error;
    }
    // Only after the write, so that the thread does not show as delivered what the program never
    // got. The save also keeps the name that namePrompt gave the prompt.
    this.appendUserMessage(session, options);
    await this.#save(session);
  }

  override abort(
    projectPath: string,
    sessionId: string,
    _isolated?: unknown,
    options?: { reason?: string },
  ): Promise<void> {
    const live = this.#live.get(sessionId);
    // Set before the process is stopped, so that the records still to come are read with it. Any
    // other reason leaves the mark unset.
    if (live && options?.reason === 'user') live.turn.isStoppedByUser = true;
    return super.abort(projectPath, sessionId);
  }

  /**
   * Has the program sum the conversation up by sending /compact as a turn of its own, and resolves
   * when that turn has ended. It needs a native session that can be resumed, for without one there
   * is nothing to sum up.
   */
  async compactSession(projectPath: string, sessionId: string, settings: ThreadSettings): Promise<void> {
    if (!(await this.holdsNativeHistory(projectPath, sessionId)))
      throw new Error('No Claude Code session is available to compact yet');
    this.emit({ type: 'session.status', sessionId, status: { state: 'working' } });
    // Otherwise a 'written' left by an earlier summary would hide that this one failed.
    this.#summaries.delete(sessionId);
    try {
      await this.sendPrompt(projectPath, { sessionId, settings, text: '/compact', attachments: [] });
    } catch (error) {
      // No turn has begun whose end would take back the working status sent above.
      this.emit({ type: 'session.idle', sessionId });
      throw error;
    }
    // Its turn ends like any other, whatever became of the summary.
    const hasEnded = await this.turnEndsWithin(sessionId, SUMMARY_MS);
    const summary = this.#summaries.get(sessionId);
    // A turn that ended without any word of a summary counts as failed, just like one that
    // reported an error. If it still runs after ten minutes, this resolves without an error, since
    // the outcome is open.
    if (hasEnded && summary !== 'written') throw new Error(summary?.failure ?? 'Claude Code wrote no summary.');
  }

  listCommands(projectPath: string): Promise<HarnessCommand[]> {
    return this.#commands.list(projectPath);
  }

  async runCommand(
    projectPath: string,
    sessionId: string,
    command: HarnessCommand,
    args: string,
    settings: ThreadSettings,
    turn?: CommandTurnOptions,
  ): Promise<void> {
    // The order of the fields matters: the turn may replace the empty attachments, but not the
    // session, the settings or the text.
    await this.sendPrompt(projectPath, {
      attachments: [],
      ...turn,
      sessionId,
      settings,
      text: commandPrompt(command, args, this.name),
    });
  }

  override async prepareUtilityRuntime(request: UtilityRuntimeRequest): Promise<UtilityRuntimeOverlay> {
    return claudeUtilityOverlay(request);
  }

  // Cards

  override async replyPermission(
    _projectPath: string,
    requestId: string,
    reply: PermissionAnswer,
    message?: string,
    sessionId?: string,
  ): Promise<void> {
    await this.#interactions.replyPermission(requestId, reply, message, sessionId);
  }

  override async replyToQuestion(
    _projectPath: string,
    sessionId: string,
    requestId: string,
    answers: string[][],
  ): Promise<void> {
    await this.#interactions.replyToQuestion(sessionId, requestId, answers);
  }

  override async rejectQuestion(_projectPath: string, sessionId: string, requestId: string): Promise<void> {
    await this.#interactions.rejectQuestion(sessionId, requestId);
  }

  override async listPendingQuestions(projectPath: string): Promise<QuestionRequest[]> {
    const projectPathHash = hashProjectPath(projectPath);
    // The cards of all projects are in one list, so they are sorted out by the project of their
    // session. One whose session is not in the cache is left out.
    return this.#interactions
      .questions()
      .filter(({ sessionId }) => this.sessionCache.get(sessionId)?.projectPathHash === projectPathHash);
  }

  // Account and models

  getAuthStatus(projectPath: string): Promise<HarnessAuthStatus> {
    return this.#account.status(projectPath);
  }

  /**
   * Asks the conversation's own process first, if it runs, and that spares a new one. Without an
   * answer there it falls back to the account's reading, but only for Anthropic.
   */
  async readAccountUsage(
    projectPath: string,
    providerId: string,
    conversationSessionId?: string,
  ): Promise<AccountUsageReading | null> {
    if (
      conversationSessionId &&
      !this.isAuxiliarySession(conversationSessionId) &&
      this.activeSessionIds().includes(conversationSessionId)
    ) {
      const answer = await this.#usageProbes.read(conversationSessionId);
      if (answer) return mapAccountUsage(answer, { sessionId: conversationSessionId });
    }
    // The limits of the user's plan say nothing about another provider.
    return isFirstParty({ providerId }) ? this.#account.usage(projectPath) : null;
  }

  async listProviders(projectPath: string): Promise<ProviderCatalog[]> {
    const custom = await this.#providers.listEnabled(this.id);
    // The account answers with its fallback where discovery fails, so the added providers are
    // listed even then.
    return [await this.#account.models(projectPath), ...custom.map(customProviderCatalog)];
  }

  /** A small job must not leave the thread's provider for another. */
  protected override async cheapCandidateModels(
    _projectPath: string,
    settings: ThreadSettings,
  ): Promise<ModelCandidate[]> {
    return isFirstParty(settings) ? [{ providerId: 'anthropic', modelId: 'haiku' }] : [];
  }

  protected override async auxiliaryTransportReady({
    settings,
    parentSessionId,
  }: {
    settings: ThreadSettings;
    parentSessionId?: string;
  }): Promise<boolean> {
    // With another provider, or without a parent, there is no sign-in to wait for.
    if (!isFirstParty(settings) || parentSessionId === undefined) return true;
    // Waits until the parent's process has proved its sign-in or failed to. This wait ends because
    // both startTurn and #settleExit settle it when no process is left.
    if (await this.#gate.waitForParentAuthentication(parentSessionId)) return true;
    this.log.dev('Claude Code auxiliary transport gate: parent session not authenticated');
    return false;
  }

  /** The environment of a turn; the program serves one endpoint per process. */
  async #customProviderEnv(providerId: string | undefined): Promise<Record<string, string>> {
    // #composeStart writes variables of its own into the result, so two turns must not share one
    // object.
    const env = await buildClaudeEnvironment(this.#accountEnvironment);
    if (!providerId || providerId === 'anthropic') return env;
    const provider = await requireAddedProvider(this, this.#providers, providerId);
    // Looked up for each start, so a changed key holds from the next process on.
    const key = provider.apiKeyRef && (await this.#secrets.resolve(provider.apiKeyRef));
    return withCustomProvider(env, provider, key);
  }

  // Sessions

  async holdsNativeHistory(projectPath: string, sessionId: string): Promise<boolean> {
    return (await this.#resumableSession(await this.requireSession(projectPath, sessionId))) !== undefined;
  }

  async holdsPrompt(projectPath: string, sessionId: string, userMessageId: string): Promise<boolean> {
    const { nativeSessionId = '', names = {} } = await this.requireSession(projectPath, sessionId);
    const text = await this.#transcripts.read(nativeSessionId);
    // With names { a: 'm1', b: 'm1' }, for a message that was sent twice, asking for 'm1' succeeds
    // if either a or b occurs in the transcript. Where the transcript cannot be read, the answer
    // is yes.
    return text === undefined || Object.keys(names).some((id) => names[id] === userMessageId && text.includes(id));
  }

  async holdsAnswer(projectPath: string, sessionId: string, answer: AgentMessage): Promise<boolean> {
    const { nativeSessionId = '' } = await this.requireSession(projectPath, sessionId);
    return this.#transcripts.holdsAnswer(nativeSessionId, answer);
  }

  /**
   * Answers the stored id only if there is one, the last answer did not fail for its size, and the
   * transcript is still there. An earlier failure of that kind no longer counts once another
   * answer has followed it. Undefined makes buildTurnCommand begin a new native session with a
   * recap.
   */
  async #resumableSession({ nativeSessionId, messages }: CliSessionRecord): Promise<string | undefined> {
    const lastAnswer = messages.findLast(({ role }) => role === 'assistant');
    // What was too long for the model once would be sent again with every further message.
    if (nativeSessionId === undefined || isOversizedRequestError(lastAnswer?.error ?? '')) return undefined;
    return (await this.#transcripts.has(nativeSessionId)) ? nativeSessionId : undefined;
  }

  protected override async copyNativeHistory(
    session: CliSessionRecord,
    cut: HistoryCut,
  ): Promise<NativeCopy | undefined> {
    // A running process still adds to its transcript, so a copy made now could miss the end.
    // Undefined means that there is no native copy.
    return this.activeSessionIds().includes(session.id)
      ? undefined
      : copyClaudeHistory(this.#transcripts, session, cut);
  }

  protected override async deleteNativeTranscript(
    projectPath: string,
    { nativeSessionId = '', copiedFrom = [] }: CliSessionRecord,
  ): Promise<void> {
    for (const id of [nativeSessionId, ...copiedFrom])
      await this.#transcripts.remove(id, join(projectPath, '.tdl', 'tmp'));
  }

  override async restartRuntime(): Promise<void> {
    // The program may be another version after a restart, so its help text is read again.
    this.#replacesSystemPrompt = undefined;
    await super.restartRuntime();
  }

  override dispose(): void {
    // A Map may lose entries while its keys are walked; the rest are still visited.
    for (const sessionId of this.#live.keys()) this.#forget(sessionId);
    this.#usageProbes.finishAll();
    // Releases everyone who waits at the gate: turns go on, and small jobs learn that their parent
    // is not signed in.
    this.#gate.dispose();
    this.#interactions.clear();
    super.dispose();
  }

  /** A turn of the user's, under their own sign-in. */
  #isTracked({ settings, sessionId }: TurnSendOptions): boolean {
    // A title session has no readiness for others to wait for, and starts without the check of the
    // sign-in.
    return isFirstParty(settings) && !this.isTitleSession(sessionId);
  }

  /** Older versions refuse the option, and need none. */
  #canReplaceSystemPrompt(): Promise<boolean> {
    // The promise is kept rather than its result, so callers who ask at the same time share one
    // run of the program. A run that fails counts as no, and this answer stays until
    // restartRuntime.
    return (this.#replacesSystemPrompt ??= buildClaudeEnvironment(this.#accountEnvironment)
      .then((env) => runHarnessCommand(this.program, ['--help'], { env }))
      .then(
        ({ stdout }) => stdout.includes(SNAPSHOT_FLAG),
        () => false,
      ));
  }

  /** Kept at once: after a crash the conversation is resumed by it. */
  #keepNativeSession(session: CliSessionRecord, nativeSessionId: string): void {
    goOnAs(session, nativeSessionId);
    void this.#save(session);
  }

  /** For what the program has already: where the disk has no room for it, the next save holds it, too. Never rejects. */
  #save(session: CliSessionRecord): Promise<void> {
    return this.persistSession(session).catch((error: unknown) =>
      this.log.error(`${this.name} session could not be saved:`, error),
    );
  }

  #inputOf(sessionId: string, turn: ClaudeTurn): ClaudeTurnInput {
    // The callbacks find the process by its session when they are called. hasOpenCards tells the
    // input that an answer may still have to be written, for which it must be open.
    return new ClaudeTurnInput(turn, {
      closeInput: () => this.closeActiveInput(sessionId),
      kill: () => this.killActiveProcess(sessionId),
      hasOpenCards: () => this.#interactions.hasPending(sessionId),
    });
  }

  #refuseUnknownRequest(sessionId: string, record: Record<string, unknown>): void {
    // Requests to use a tool are left to the cards, except in a title session. Every other request
    // with an id gets an error in reply, so that the program does not wait for an answer that
    // nobody will give.
    const requestId = textField(record, 'request_id');
    const subtype = isRecord(record['request']) ? record['request']['subtype'] : undefined;
    // Nobody sees the cards of a disposable session.
    if (requestId === undefined || (subtype === 'can_use_tool' && !this.isTitleSession(sessionId))) return;
    this.writeActiveInput(sessionId, controlErrorLine(requestId, 'The app does not serve this request here.')).catch(
      () => undefined,
    );
  }

  /** What can no longer report itself finished must not look as if it ran for ever. */
  #settleExit(projectPath: string, session: CliSessionRecord, isTracked: boolean): void {
    // Runs after the process is gone, however it ended. Whoever waits is released first; then open
    // parts are settled and missing figures added while the turn is still at hand, and only at the
    // end is the turn forgotten.
    const sessionId = session.id;
    const live = this.#live.get(sessionId);
    // Has no effect if the turn was confirmed long ago. If it ended without proof, this lets the
    // next process start without waiting out the time limit.
    this.#gate.confirm(sessionId);
    if (isTracked) this.#gate.settleAuthenticationReadiness(sessionId, false);
    this.#usageProbes.finish(sessionId);
    const events = settledParts(session.messages, live?.turn.shellFolders).map((part): AgentEvent => ({
      type: 'message.part.updated',
      sessionId,
      part,
    }));
    // Covers a process that ended before it reported its usage. Without a live entry there is no
    // turn to take figures from, and only the settled parts are applied.
    const figures = live && unreportedUsage({ session, sessionId, projectPath, turn: live.turn });
    this.applyParseResult({ events: [...events, ...(figures?.events ?? [])] }, session);
    // Kept for an internal turn that may follow; buildTurnCommand hands it over or throws it away.
    if (live?.turn.abandoned.length) this.#abandoned.set(sessionId, live.turn.abandoned);
    this.#forget(sessionId);
  }

  #forget(sessionId: string): void {
    // The timers must stop before the entry goes. Their callbacks close or kill by session id, so
    // one that fires late would hit the process of the session's next turn.
    this.#live.get(sessionId)?.input.stopTimers();
    this.#live.delete(sessionId);
  }
}

/** Anthropic's own service, under the user's sign-in. */
function isFirstParty({ providerId }: Pick<ThreadSettings, 'providerId'>): boolean {
  // Settings that name no provider count as Anthropic, too.
  return !providerId || providerId === 'anthropic';
}

/** Plan windows that came before the turn's first message are shown with it. */
function withEarlyRateLimits(result: CliParseResult, { rateLimits }: ClaudeTurn, sessionId: string): CliParseResult {
  // Called for results that arrive while the turn has no answer yet. The windows go into a copy of
  // the first assistant message and into an event after the others, for those who hold the message
  // already. The result passed in stays unchanged.
  const message = result.messages?.find(({ role }) => role === 'assistant');
  if (!message || rateLimits.length === 0) return result;
  return {
    ...result,
    messages: result.messages?.map((each) => (each === message ? { ...each, rateLimits } : each)) ?? [],
    events: [...(result.events ?? []), { type: 'usage.updated', sessionId, messageId: message.id, rateLimits }],
  };
}

/** The program's transcript has the prompt under this id, and nothing else says which message of the thread it is. */
function namePrompt(session: CliSessionRecord, { userMessageId }: TurnSendOptions): string {
  const uuid = randomUUID();
  // One message can get several names, as it gets a new one each time it is sent. Without a
  // userMessageId nothing is noted, and holdsPrompt cannot find the prompt by a message.
  if (userMessageId !== undefined) session.names = { ...session.names, [uuid]: userMessageId };
  return uuid;
}
