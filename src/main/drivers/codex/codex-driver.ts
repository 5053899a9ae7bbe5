/*
 * Connects the app's driver interface to the Codex CLI, mostly by handing calls to a set of units
 * built in the constructor. A turn takes one of two paths: a small job becomes a `codex exec`
 * process whose arguments are built here and whose JSON lines are parsed here, while other turns
 * go to a turn starter. The units share the driver's public tables and reach inherited behavior
 * through a host object of closures, which must exist before they are built. Looking up Codex's
 * own conversation records on disk, and deciding whether they are usable, is also done here.
 */
import { createReadStream } from 'node:fs';
import { glob, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { homedir } from 'node:os';
import { text as textIn } from 'node:stream/consumers';
import { isUnrestrictedLevel } from '../../../lib/permission-level.ts';
import { tomlValue } from '../../../lib/formats/toml-value.ts';
import type { AccountUsageReading } from '../../../lib/types/providers/account-usage.ts';
import type { AgentEvent, QuestionRequest } from '../../../lib/types/agent-event.ts';
import type { AgentMessage } from '../../../lib/types/agent-message.ts';
import type {
  CliParseResult,
  CliTurnCommand,
  CommandTurnOptions,
  HarnessCommand,
  ModelCandidate,
  ModelContext,
  TitleRequest,
  TurnSendOptions,
} from '../../../lib/types/driver.ts';
import type { HarnessAuthStatus } from '../../../lib/types/harness.ts';
import type { PermissionAnswer } from '../../../lib/types/permission.ts';
import type { ProviderCatalog } from '../../../lib/types/provider-catalog.ts';
import type { ThreadSettings } from '../../../lib/types/thread.ts';
import type {
  UtilityGatewayEndpoint,
  UtilityRuntimeOverlay,
  UtilityRuntimeRequest,
} from '../../../lib/types/utility.ts';
import { isRecord } from '../../../lib/validation.ts';
import type { CliParseContext } from '../cli-line-reader.ts';
import { requireAddedProvider } from '../added-provider.ts';
import { type CliSessionRecord, hashProjectPath } from '../cli-session.ts';
import type { DriverOptions } from '../driver-table.ts';
import { CODEX_HARNESS_ID } from './codex-errors.ts';
import type { CodexWindowCatalog } from './codex-models.ts';
import {
  CODEX_AUTO_REVIEW_APPROVAL_INSTRUCTION,
  codexAuxiliaryConfig,
  codexSandboxConfigArgs,
  localAttachmentPath,
  sandboxFor,
} from './codex-prompts.ts';
import { withoutProjectSettings } from './codex-project-trust.ts';
import { CODEX_COMPACT_LINE_SHARE, customProviderId, nativeModelId, serviceTierFor } from './codex-settings.ts';
import { CODEX_TOOL_OUTPUT_TOKEN_LIMIT, parseCodexJsonLine } from './codex-stream-fold.ts';
import { runHarnessCommand } from '../harness-runtime.ts';
import type { HistoryCut } from '../history-cut.ts';
import type { NativeCopy } from '../session-driver.ts';
import { PersistentCliDriver, type TurnStart } from '../persistent-cli.ts';
import { buildProcessEnvironmentAsync } from '../../base/process-environment.ts';
import { ProjectPrograms } from '../project-programs.ts';
import { composePrompt, prependHistoryRecap, resolveFastModelId } from '../prompt-text.ts';
import type {
  ActiveAppServerTurn,
  AppServerHost,
  CodexServerRequest,
  CompactionWaiter,
  ContextUsageWaiter,
  ThreadSessionBinding,
} from './codex-app-server.ts';
import type { CodexBaseHost } from './codex-base-host.ts';
import type { CodexToolServer } from './codex-driver-tools.ts';
import { buildCodexDriverUnits, type CodexDriverUnits } from './codex-driver-units.ts';
import { copyCodexHistory } from './codex-history-copy.ts';
import { CodexTurnStarter } from './codex-turn-start.ts';

/**
 * Bounds the `--version` probe, so a hanging program makes readiness fail after ten seconds
 * instead of blocking it.
 */
const VERSION_TIMEOUT_MS = 10_000;
/** Linux takes no longer argument, its end included. */
const MAX_ARGUMENT_BYTES = 131_071;

/**
 * Codex. Conversations run on one app server for each project, which all its sessions share; small jobs run as processes of
 * their own.
 */
export class CodexDriver extends PersistentCliDriver {
  /**
   * Set only after `super()` returns, as with any subclass field, so the parent's constructor
   * can't read it. Both the version probe and the turn command start this program.
   */
  protected readonly program = 'codex';
  readonly baseUrlProviders: DriverOptions['baseUrlProviders'];
  readonly secretVault: DriverOptions['secretVault'];
  /**
   * Laid over `process.env` in `processEnvironment` and in `codexHomeKey`. The two must merge in
   * the same order, or the key would name another home than the one the processes use.
   */
  readonly #accountEnvironment: Readonly<Record<string, string>>;
  readonly #projectPrograms: ProjectPrograms;

  // Shared by the units; each table belongs to one of them.
  readonly activeTurns = new Map<string, ActiveAppServerTurn>();
  readonly hostsByProjectPath = new Map<string, AppServerHost>();
  /**
   * Holds the promise of a host, where the table above holds the host itself. Both are keyed by
   * project path.
   */
  readonly hostsStartingByProjectPath = new Map<string, Promise<AppServerHost>>();
  readonly appServerHosts = new Set<AppServerHost>();
  appServerGeneration = 0;
  readonly appServerRecoveriesBySessionId = new Map<string, number>();
  readonly threadSessionsByNativeId = new Map<string, ThreadSessionBinding>();
  readonly compactionsByThreadId = new Map<string, CompactionWaiter>();
  readonly contextUsageByThreadId = new Map<string, ContextUsageWaiter>();
  readonly serverRequests = new Map<string, CodexServerRequest>();
  readonly utilityEndpoints = new Map<string, UtilityGatewayEndpoint>();
  /** The tool servers of a session's turn. */
  readonly utilityServers = new Map<string, Record<string, CodexToolServer>>();
  /** By session, as above. */
  readonly commandEnvironments = new Map<string, Readonly<Record<string, string>>>();
  readonly codexWindowsByHome = new Map<string, { catalog: CodexWindowCatalog; readAt: number }>();
  computerUseLogged: boolean | undefined;

  readonly base: CodexBaseHost;
  readonly units: CodexDriverUnits;
  readonly #turnStarter: CodexTurnStarter;

  /**
   * The order of the steps matters. The units receive the driver while it is still being
   * constructed, so the providers, vault, environment and question cap are set first, then the
   * base host, then the units. The turn starter comes last and is not there yet while the units
   * are being built.
   */
  constructor({ storage, baseUrlProviders, secretVault, environment, estimateCost }: DriverOptions) {
    super({
      id: CODEX_HARNESS_ID,
      name: 'Codex',
      storage,
      estimateCost,
      accountFolder: environment['CODEX_HOME'],
      capabilities: {
        attachments: true,
        nativeResume: true,
        compaction: true,
        commands: true,
        interactivePermissions: true,
        structuredOutput: true,
        ownTools: ['command_execution', 'file_change', 'plan_update', 'todo_list', 'plan'],
      },
    });
    this.baseUrlProviders = baseUrlProviders;
    this.secretVault = secretVault;
    this.#accountEnvironment = environment;
    this.#projectPrograms = new ProjectPrograms(storage);
    // Asks the storage at each call instead of keeping the number found at construction, so a
    // changed setting needs no new driver.
    this.questionCap = async () => (await storage.getConfig()).agentQuestionCap;
    this.base = this.#buildBaseHost();
    this.units = buildCodexDriverUnits(this, this.base);
    this.#turnStarter = new CodexTurnStarter(this, this.base);
  }

  /** How many questions the user wants at once. */
  readonly questionCap: () => Promise<number>;

  // Readiness and environment

  override async ensureReady(projectPath: string): Promise<void> {
    // The inherited check goes first; if it rejects, no Codex process is started for the probe.
    await super.ensureReady(projectPath);
    await this.#ensureCliReady();
  }

  /**
   * Proves that the program can be started by running it with `--version` in the same environment
   * that turns get. A failure becomes one readable message with the original error as its cause; a
   * thrown value that is no Error, or an Error with an empty message, reads "unknown error".
   */
  async #ensureCliReady(): Promise<void> {
    try {
      await runHarnessCommand(this.program, ['--version'], {
        env: await this.processEnvironment(),
        timeoutMs: VERSION_TIMEOUT_MS,
      });
    } catch (error) {
      throw new Error(`Codex CLI is unavailable: ${(error instanceof Error && error.message) || 'unknown error'}`, {
        cause: error,
      });
    }
    // Not awaited, and a rejection is dropped: readiness depends on the version probe alone, and
    // this refresh may finish after `ensureReady` has returned.
    this.units.panels.refreshComputerUse(this.codexHomeKey()).catch(() => undefined);
  }

  /** The environment of every Codex process of the account. */
  processEnvironment(): Promise<Record<string, string>> {
    // The later spread wins, so a variable set for the account replaces one of the same name from
    // the app's own process.
    return buildProcessEnvironmentAsync({ base: { ...process.env, ...this.#accountEnvironment } });
  }

  /** Whether the project's own settings and tool servers apply. */
  mayLoadProject(projectPath: string, turn?: TurnSendOptions): Promise<boolean> {
    return this.#projectPrograms.mayLoad(this.id, projectPath, turn);
  }

  /** Equal for drivers that use the same credentials. */
  codexHomeKey(): string {
    const { CODEX_HOME, HOME } = { ...process.env, ...this.#accountEnvironment };
    // A `CODEX_HOME` that is missing, empty or only spaces falls through to `.codex` under `HOME`,
    // and an empty `HOME` falls through to the system's home folder. With `CODEX_HOME` set to two
    // spaces and `HOME` to `/home/u`, the result is `/home/u/.codex`.
    return CODEX_HOME?.trim() || join(HOME || homedir(), '.codex');
  }

  async isCustomProvider(providerId: string | undefined): Promise<boolean> {
    // Only providers in the enabled list count. An undefined id matches none of them, so a turn
    // without a provider of its own is not custom.
    return (await this.baseUrlProviders.listEnabled(this.id)).some(({ id }) => id === providerId);
  }

  // Turns

  /** A small job has a process of its own, whose end is the job's. */
  protected override startTurn(projectPath: string, options: TurnSendOptions, start: TurnStart): Promise<void> {
    // Either mark is enough: the caller asked for minimal context, or the session is one made for
    // a title. The inherited path leads to `buildTurnCommand` and `parseJsonLine`; the other path
    // uses neither the arguments nor the prompt built here.
    const isSmallJob = options.minimalContext === true || this.isTitleSession(options.sessionId);
    return isSmallJob
      ? super.startTurn(projectPath, options, start)
      : this.#turnStarter.start(projectPath, options, start);
  }

  /**
   * Builds the whole `codex exec` call for a small job: settings are first resolved to single
   * values, then laid out as arguments, and last the prompt is placed either on the command line
   * or on standard input. A rejection in any awaited step means that no command is returned.
   */
  protected async buildTurnCommand(
    projectPath: string,
    session: CliSessionRecord,
    options: TurnSendOptions,
  ): Promise<CliTurnCommand> {
    const { settings, readOnly = false, minimalContext } = options;
    const { units } = this;
    // An unset level counts as `auto_review` for the sandbox and the approval arguments below.
    const permissionLevel = settings.permissionLevel ?? 'auto_review';
    const native = session.nativeSessionId;
    const sandbox = sandboxFor(readOnly, permissionLevel);
    const tier = serviceTierFor(settings);
    const window = units.prompting.codexContextWindowOverride(settings);
    const custom = customProviderId(settings);
    // Stands before the overlay, so a custom provider that is refused here gets no arguments or
    // environment prepared.
    if (custom !== undefined) await requireAddedProvider(this, this.baseUrlProviders, custom);
    const overlay = await units.catalog.customProviderOverlay(custom);
    // Depends on `minimalContext` alone. A title session started without it takes this path too,
    // but gets no auxiliary settings and is not made ephemeral.
    const auxiliary = minimalContext ? await codexAuxiliaryConfig(projectPath) : {};
    const { images, prompt } = await this.#oneShotPrompt(options);
    // The bypass flag belongs to the program and so stands before `exec`; a read-only turn doesn't
    // get it, even at an unrestricted level. `resume` and the id must directly follow `exec`. For
    // a native id `abc` the list begins `exec resume abc --json -c sandbox_mode=…`, without one
    // `exec --json --sandbox …`. Fast mode is on for each tier but `default`. The compaction limit
    // is a share of the window, rounded down to stay a whole number, and both are left out
    // together when no window is set.
    const args = [
      ...(isUnrestrictedLevel(permissionLevel) && !readOnly ? ['--dangerously-bypass-approvals-and-sandbox'] : []),
      'exec',
      ...(native ? ['resume', native] : []),
      '--json',
      ...(native ? ['-c', `sandbox_mode=${tomlValue(sandbox)}`] : ['--sandbox', sandbox]),
      ...(await codexSandboxConfigArgs(projectPath, readOnly, permissionLevel)),
      ...(settings.modelId ? ['--model', nativeModelId(settings)] : []),
      ...(custom === undefined ? [] : ['-c', `model_provider=${tomlValue(custom)}`]),
      '-c',
      `service_tier=${tier}`,
      '-c',
      `features.fast_mode=${tier !== 'default'}`,
      ...(window === undefined
        ? []
        : [
            '-c',
            `model_context_window=${window}`,
            '-c',
            `model_auto_compact_token_limit=${Math.floor(window * CODEX_COMPACT_LINE_SHARE)}`,
          ]),
      ...overlay.args,
      ...(await units.panels.computerUseConfigArgs()),
      '-c',
      `tool_output_token_limit=${CODEX_TOOL_OUTPUT_TOKEN_LIMIT}`,
      ...Object.entries(auxiliary).flatMap(([key, value]) => ['-c', `${key}=${JSON.stringify(value)}`]),
      ...((await this.mayLoadProject(projectPath, options)) ? [] : await withoutProjectSettings(projectPath)),
      // Projects need no repository, and a small job leaves no conversation behind.
      '--skip-git-repo-check',
      ...(minimalContext && !native ? ['--ephemeral'] : []),
      ...images.flatMap((path) => ['--image', path]),
    ];
    // Counts bytes, not characters, since the system's limit is in bytes: an `é` takes two. A
    // prompt of 131,070 bytes is still passed as an argument; from 131,071 on, the argument is
    // `-`, which makes Codex read the prompt from standard input, and the text travels as `input`.
    const isTooLong = Buffer.byteLength(prompt) >= MAX_ARGUMENT_BYTES;
    // Only the tier `fast` maps to the fast variant; other tiers are recorded as normal, although
    // `features.fast_mode` is on for each tier but `default`.
    const provenanceModelId = resolveFastModelId(settings.modelId, tier === 'fast' ? 'fast' : 'normal');
    // Variables of the provider overlay replace those of the account and the process. `input` and
    // `provenanceModelId` are absent as keys, not undefined, when they don't apply.
    return {
      command: this.program,
      // Behind the dashes no prompt is taken for an option, a command or one more image.
      args: [...args, '--', isTooLong ? '-' : prompt],
      ...(isTooLong && { input: prompt }),
      env: { ...(await this.processEnvironment()), ...overlay.env },
      ...(provenanceModelId && { provenanceModelId }),
    };
  }

  protected parseJsonLine(value: unknown, context: CliParseContext): CliParseResult | undefined {
    const { prompting, usage } = this.units;
    // Only small jobs run so, and Codex does not keep their conversations.
    if (isRecord(value) && value['type'] === 'thread.started') return undefined;
    // Nobody looks at the quota beside them.
    if (this.isTitleSession(context.sessionId)) {
      // The project path is taken out of the context and both refreshers do nothing, so parsing a
      // title's output starts no reading of context usage or rate limits.
      const { projectPath: _, ...rest } = context;
      return parseCodexJsonLine(value, rest, {
        refreshContextUsage: async () => {},
        refreshRateLimits: async () => {},
      });
    }
    // Other small jobs keep the full context, and the figures found in their output are passed on
    // to the units that track them.
    return parseCodexJsonLine(value, context, {
      refreshContextUsage: (...figures) => prompting.refreshContextUsage(...figures),
      refreshRateLimits: (...figures) => usage.refreshRateLimits(...figures),
    });
  }

  /** Codex asks with requests of its own; its tool calls are no second question. */
  protected override normalizeInteractionEvents(_sessionId: string, events: readonly AgentEvent[]): AgentEvent[] {
    // Replaces the inherited step and leaves the events as they are. The copy is needed because
    // the input is read-only and the result is not.
    return [...events];
  }

  override async steerPrompt(projectPath: string, options: TurnSendOptions): Promise<void> {
    // While the inherited list of active sessions names this one, the inherited steering handles
    // it; otherwise the prompt goes to the prompting unit. The units' own calls through the base
    // host pass this choice as well.
    if (this.activeSessionIds().includes(options.sessionId)) return super.steerPrompt(projectPath, options);
    return this.units.prompting.steerPrompt(projectPath, options);
  }

  async adoptSubagent(projectPath: string, childId: string): Promise<boolean> {
    // The messages are loaded before the adoption starts, so a failed load leaves the child
    // unadopted.
    return this.adoptNativeSession(projectPath, childId, await this.loadMessages(projectPath, childId));
  }

  hasActiveTurn(sessionId: string): boolean {
    // Asks the turns unit alone, not the inherited record of active sessions. `copyNativeHistory`
    // relies on this answer to leave a conversation alone while a turn is running in it.
    return this.units.turns.hasActiveTurn(sessionId);
  }

  override async abort(projectPath: string, sessionId: string): Promise<void> {
    // A session may be running on either path, so both are told to stop, the inherited one first.
    // The caller needn't know which kind of turn it was.
    await super.abort(projectPath, sessionId);
    await this.units.turns.abort(projectPath, sessionId);
  }

  override async isSessionBusy(projectPath: string, sessionId: string): Promise<boolean> {
    // Busy on either path is busy. The sessions unit is asked only when the inherited check says
    // no.
    return (
      (await super.isSessionBusy(projectPath, sessionId)) || this.units.sessions.isSessionBusy(projectPath, sessionId)
    );
  }

  async listCommands(): Promise<HarnessCommand[]> {
    return this.units.commands.list();
  }

  runCommand(
    projectPath: string,
    sessionId: string,
    command: HarnessCommand,
    args: string,
    settings: ThreadSettings,
    turn?: CommandTurnOptions,
  ): Promise<void> {
    // The order of the keys decides who wins. The empty attachment list is a default that `turn`
    // may replace; session, settings and text come after the spread, so `turn` can't change them.
    // The command's arguments become the text of the turn.
    return this.units.commands.run(projectPath, command, {
      attachments: [],
      ...turn,
      sessionId,
      settings,
      text: args,
    });
  }

  compactSession(projectPath: string, sessionId: string, settings: ThreadSettings): Promise<void> {
    return this.units.sessions.compactSession(projectPath, sessionId, settings);
  }

  // Cards

  override replyPermission(
    projectPath: string,
    requestId: string,
    reply: PermissionAnswer,
    message?: string,
    sessionId?: string,
  ): Promise<void> {
    return this.units.approvals.replyPermission(projectPath, requestId, reply, message, sessionId);
  }

  override replyToQuestion(
    projectPath: string,
    sessionId: string,
    requestId: string,
    answers: string[][],
  ): Promise<void> {
    return this.units.questions.replyToQuestion(projectPath, sessionId, requestId, answers);
  }

  override rejectQuestion(projectPath: string, sessionId: string, requestId: string): Promise<void> {
    return this.units.questions.rejectQuestion(projectPath, sessionId, requestId);
  }

  override async listPendingQuestions(projectPath: string): Promise<QuestionRequest[]> {
    const projectPathHash = hashProjectPath(projectPath);
    // The unit gets a test instead of a list of sessions. A session that is not in the cache has
    // no hash to compare, so its questions are left out, as are those of other projects.
    return this.units.questions.listPendingQuestions(
      (sessionId) => this.sessionCache.get(sessionId)?.projectPathHash === projectPathHash,
    );
  }

  // Utilities

  publishUtilityGatewayEndpoint(
    projectPath: string,
    sessionId: string,
    endpoint: UtilityGatewayEndpoint | null,
  ): Promise<void> {
    return this.units.tools.publishUtilityGatewayEndpoint(projectPath, sessionId, endpoint);
  }

  override prepareUtilityRuntime(request: UtilityRuntimeRequest): Promise<UtilityRuntimeOverlay> {
    return this.units.tools.prepareUtilityRuntime(request);
  }

  // Account and models

  listProviders(projectPath: string): Promise<ProviderCatalog[]> {
    return this.units.catalog.listProviders(projectPath);
  }

  modelContext(projectPath: string, modelId: string): Promise<ModelContext | null> {
    return this.units.prompting.modelContext(projectPath, modelId);
  }

  getAuthStatus(projectPath: string): Promise<HarnessAuthStatus> {
    return this.units.usage.getAuthStatus(projectPath);
  }

  async readAccountUsage(projectPath: string, providerId?: string): Promise<AccountUsageReading | null> {
    // The limits of the user's plan say nothing of a provider they added.
    if (await this.isCustomProvider(providerId)) return null;
    // Reached also when no provider id is given, since an undefined id is never custom.
    return this.units.usage.readAccountUsage(projectPath);
  }

  activateBankedReset(projectPath: string): Promise<AccountUsageReading | null> {
    return this.units.usage.activateBankedReset(projectPath);
  }

  override generateTitle(projectPath: string, request: TitleRequest): Promise<string | null> {
    return this.units.usage.generateTitle(projectPath, request);
  }

  /** A small job must not leave the thread's provider for another. */
  async smallModels(projectPath: string, settings: ThreadSettings): Promise<ModelCandidate[]> {
    // An empty list offers the caller no candidate at all, which is how a thread on an added
    // provider keeps its small jobs from going to another one.
    return customProviderId(settings) === undefined ? this.units.title.cheapestCandidate(projectPath) : [];
  }

  protected override cheapCandidateModels(projectPath: string, settings: ThreadSettings): Promise<ModelCandidate[]> {
    // Keeps the protected hook of the parent and the public `smallModels` on one rule; change the
    // rule there and both follow.
    return this.smallModels(projectPath, settings);
  }

  // Sessions

  async holdsNativeHistory(projectPath: string, sessionId: string): Promise<boolean> {
    const native = await this.nativeSessionId(projectPath, sessionId);
    // Behind a Linux distribution on Windows the files can't be seen.
    if (native === undefined || process.platform === 'win32') return native !== undefined;
    // Elsewhere an id is not enough: the record must be found and pass the check of its beginning.
    return (await this.#recordOf(native)) !== undefined;
  }

  /** Where Codex has written a conversation down. It can't go on with a record whose beginning a power failure took. */
  async #recordOf(nativeSessionId: string): Promise<string | undefined> {
    // Looks three folders deep under `sessions` for a file whose name holds the id, and takes the
    // first match that `glob` yields. No match gives undefined without opening a file.
    const home = this.codexHomeKey();
    const [name] = await Array.fromAsync(glob(`sessions/*/*/*/rollout-*${nativeSessionId}*`, { cwd: home }));
    const path = name && join(home, name);
    // `end` is inclusive, so exactly one byte is read however long the record is. A record is made
    // of JSON lines and must begin with `{`; an empty file yields an empty text and is turned down
    // like one that starts with another byte.
    return path && (await textIn(createReadStream(path, { end: 0 }))) === '{' ? path : undefined;
  }

  async holdsPrompt(projectPath: string, sessionId: string, userMessageId: string): Promise<boolean> {
    const { nativeSessionId } = await this.requireSession(projectPath, sessionId);
    const record = nativeSessionId && (await this.#recordOf(nativeSessionId));
    // Answers no only on evidence: the record is readable and the message id occurs nowhere in its
    // text. Without a usable record it answers yes, so a true result doesn't prove that the prompt
    // was written down.
    return !record || (await readFile(record, 'utf8')).includes(userMessageId);
  }

  protected override async copyNativeHistory(
    session: CliSessionRecord,
    cut: HistoryCut,
  ): Promise<NativeCopy | undefined> {
    const record = session.nativeSessionId && (await this.#recordOf(session.nativeSessionId));
    // The active turn is checked after the search of the disk, right before the copy, so a turn
    // that began during the search still prevents it. Undefined tells the caller that no native
    // copy was made.
    return record && !this.hasActiveTurn(session.id) ? copyCodexHistory(record, session, cut) : undefined;
  }

  protected override deleteNativeTranscript(
    projectPath: string,
    session: CliSessionRecord,
    staying: ReadonlySet<string> = new Set(),
  ): Promise<void> {
    return this.units.sessions.deleteNativeTranscript(projectPath, session, staying);
  }

  override deleteSession(projectPath: string, sessionId: string): Promise<void> {
    // The unit takes over the whole deletion and can reach the inherited part through
    // `superDeleteSession`.
    return this.units.sessions.deleteSession(projectPath, sessionId);
  }

  override loadMessages(projectPath: string, sessionId: string): Promise<AgentMessage[]> {
    return this.units.messages.loadMessages(projectPath, sessionId);
  }

  override loadMessagesSince(projectPath: string, sessionId: string, messageId: string): Promise<AgentMessage[]> {
    return this.units.messages.loadMessagesSince(projectPath, sessionId, messageId);
  }

  canHandOffIdleSession(projectPath: string, sessionId: string): Promise<{ blocked: boolean; reason?: string }> {
    return this.units.sessions.canHandOffIdleSession(projectPath, sessionId);
  }

  releaseIdleSessionForTransfer(
    projectPath: string,
    sessionId: string,
  ): Promise<{ owner: boolean; released: boolean; reason?: string }> {
    return this.units.sessions.releaseIdleSessionForTransfer(projectPath, sessionId);
  }

  // Teardown

  /** While the user types: the project's server is up by Enter. */
  async warmSession(projectPath: string): Promise<void> {
    // Waits for the host but doesn't return it. A failed start rejects here, and the caller has to
    // deal with it.
    await this.units.runtime.ensureAppServerHost(projectPath);
  }

  override releaseProjectResources(projectPath: string): void {
    // The method returns before the host is released. The inherited release runs afterwards, and
    // only if the unit reports the host as gone; otherwise the project's inherited resources stay
    // in place.
    void this.units.runtime.releaseResidentHost(projectPath).then((isGone) => {
      if (isGone) super.releaseProjectResources(projectPath);
    });
  }

  override restartRuntime(): Promise<void> {
    return this.units.runtime.restartRuntime();
  }

  prepareForProcessCleanup(): void {
    this.units.runtime.prepareForProcessCleanup();
  }

  override dispose(): void {
    // The inherited `dispose` is not called here; the runtime unit can reach it as `superDispose`,
    // which leaves the order of the teardown to that unit.
    this.units.runtime.dispose();
  }

  /** Through it the units reach what the driver inherits. */
  #buildBaseHost(): CodexBaseHost {
    // These are plain references taken once, so `sessionCache` is the same object the driver uses
    // and changes show on both sides. `super()` must have run before, as they come from the
    // parent.
    const { id, name, capabilities, storage, log, sessionCache } = this;
    return {
      id,
      name,
      capabilities,
      storage,
      log,
      sessionCache,
      // Methods are wrapped in arrow functions, which keep `this` and give the units access to
      // protected members that they couldn't call from outside the class.
      appendUserMessage: (session, options) => this.appendUserMessage(session, options),
      applyEventToSession: (session, event) => this.applyEventToSession(session, event),
      emit: (event) => this.emit(event),
      generateTitleWithCandidates: (projectPath, options, candidates) =>
        this.generateTitleWithCandidates(projectPath, options, candidates),
      mergeMessages: (session, messages) => this.mergeMessages(session, messages),
      nativeSessionId: (projectPath, sessionId) => this.nativeSessionId(projectPath, sessionId),
      observeHarnessProcess: (sessionId, child, command, cwd) =>
        this.observeHarnessProcess(sessionId, child, command, cwd),
      persistSession: (session) => this.persistSession(session),
      requireSession: (projectPath, sessionId) => this.requireSession(projectPath, sessionId),
      sendPrompt: (projectPath, options) => this.sendPrompt(projectPath, options),
      steerPrompt: (projectPath, options) => this.steerPrompt(projectPath, options),
      setTurnProvenance: (...provenance) => this.setTurnProvenance(...provenance),
      utilityRuntime: (sessionId) => this.utilityRuntime(sessionId),
      // The `super…` entries skip the overrides of this class, which hand over to the units. If a
      // unit called the driver's own `deleteSession` instead, the call would come straight back to
      // it and never end.
      superDeleteSession: (projectPath, sessionId) => super.deleteSession(projectPath, sessionId),
      superDispose: () => super.dispose(),
      superLoadMessages: (projectPath, sessionId) => super.loadMessages(projectPath, sessionId),
      superLoadMessagesSince: (projectPath, sessionId, messageId) =>
        super.loadMessagesSince(projectPath, sessionId, messageId),
      superReleaseProjectResources: (projectPath) => super.releaseProjectResources(projectPath),
      superRestartRuntime: () => super.restartRuntime(),
    };
  }

  /**
   * Joins everything Codex should read into one text and returns the image files separately, since
   * those become `--image` arguments.
   */
  async #oneShotPrompt(options: TurnSendOptions): Promise<{ images: string[]; prompt: string }> {
    const { attachments, sessionId, systemPrompt, text, historyRecap, settings } = options;
    // This `driver` is one of the units, not the class itself; it sorts the attachments and
    // provides local files for the images.
    const { driver } = this.units;
    const { texts, images } = await driver.sortAttachments(attachments, sessionId);
    // The order is that of the final prompt: attached texts, then the system prompt with recap and
    // user text, then the approval instruction. Empty pieces are dropped before joining, so no
    // stray blank lines arise. Pieces `A`, `B` and an empty one give `A`, a blank line and `B`.
    const pieces = [
      ...texts,
      composePrompt(systemPrompt, prependHistoryRecap(text, historyRecap)),
      settings.permissionLevel === 'auto_review' ? CODEX_AUTO_REVIEW_APPROVAL_INSTRUCTION : '',
    ];
    // The images are prepared side by side, yet `Promise.all` keeps their order. If one of them
    // fails, the whole prompt fails and no turn starts with an image missing.
    const paths = images.map(async (image) => localAttachmentPath(await driver.localAttachment(image, sessionId)));
    return { images: await Promise.all(paths), prompt: pieces.filter(Boolean).join('\n\n') };
  }
}
