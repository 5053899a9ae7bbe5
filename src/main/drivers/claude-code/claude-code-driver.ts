import { randomUUID } from 'node:crypto';
import { formatHistoryRecap } from '../../../lib/conversation/history-recap.ts';
import { isUnrestrictedLevel } from '../../../lib/permission-level.ts';
import type { AccountUsageReading } from '../../../lib/types/providers/account-usage.ts';
import type { AgentEvent, QuestionRequest } from '../../../lib/types/agent-event.ts';
import type { AgentPart } from '../../../lib/types/agent-message.ts';
import type {
  CliParseResult,
  CliTurnCommand,
  HarnessCommand,
  ModelCandidate,
  TurnRights,
  TurnSendOptions,
} from '../../../lib/types/driver.ts';
import type { BaseUrlProvider } from '../../../lib/types/providers/base-url-provider.ts';
import type { HarnessAuthStatus } from '../../../lib/types/harness.ts';
import type { PermissionReply } from '../../../lib/types/permission.ts';
import type { ProviderCatalog } from '../../../lib/types/provider-catalog.ts';
import type { ThreadSettings } from '../../../lib/types/thread.ts';
import type { UtilityRuntimeOverlay, UtilityRuntimeRequest } from '../../../lib/types/utility.ts';
import { freeUtilityKey, utilityKey } from '../../../lib/utility-key.ts';
import { isRecord } from '../../../lib/validation.ts';
import type { CliParseContext } from '../cli-line-reader.ts';
import {
  type CliSessionRecord,
  type EstimateModelCost,
  foldEventIntoMessages,
  hashProjectPath,
} from '../cli-session.ts';
import { runHarnessCommand } from '../harness-runtime.ts';
import type { DriverStorage } from '../cli-session-store.ts';
import { PersistentCliDriver, type TurnStart } from '../persistent-cli.ts';
import { OneShotSpawnGate } from '../persistent-cli-process.ts';
import { ProjectPrograms } from '../project-programs.ts';
import { prependHistoryRecap, resolveFastModelId } from '../prompt-text.ts';
import { claudeAuthenticationResult, ClaudeSignInGate } from './claude-auth.ts';
import { askClaudeProcess, controlErrorLine, PROTECTED_READS, WITHOUT_PROJECT_FILES } from './claude-control.ts';
import { buildClaudeEnvironment, commandVariables, withCustomProvider } from './claude-environment.ts';
import { claudeStreamInput } from './claude-input.ts';
import { ClaudeInteractions } from './claude-interactions.ts';
import { CLAUDE_HARNESS_ID, textField } from './claude-messages.ts';
import {
  anthropicCatalog,
  claudeEffort,
  customProviderCatalog,
  discoverClaudeModels,
  fallbackCatalog,
} from './claude-models.ts';
import { discoverClaudeSkills } from './claude-skills.ts';
import { ClaudeTurn, mapClaudeCodeRecord, unreportedUsage } from './claude-stream.ts';
import { systemPromptArguments } from './claude-system-prompt.ts';
import { ClaudeTranscripts } from './claude-transcripts.ts';
import { CLAUDE_USAGE_TIMEOUT_MS, ClaudeUsageProbes, planAnswer } from './claude-usage-probe.ts';
import { mapAccountUsage } from './claude-usage.ts';

/** A sub-agent may run a long test without a word. */
const CLAUDE_ASYNC_AGENT_CLOSE_GRACE_MS = 15 * 60_000;
const CLAUDE_ASYNC_AGENT_MAX_HOLD_MS = 30 * 60_000;
/** Time for the program to write its transcript, or to take up a notice that was waiting. */
const LEAVE_COMMANDS_MS = 750;
/** The composer asks for the commands at every key. */
const SKILLS_KEPT_MS = 30_000;
const PROBE_SLOTS = 2;
const READ_ONLY_TOOLS = 'Read,Glob,Grep,WebFetch,WebSearch';
const SNAPSHOT_FLAG = '--system-prompt-snapshot';
const CLAUDE_COMMANDS_REQUIRING_ARGUMENTS: ReadonlySet<string> = new Set(['config', 'settings']);
const COMMANDS: readonly HarnessCommand[] = [
  { name: 'config', description: 'Change a setting of Claude Code: name=value' },
  { name: 'settings', description: 'Change a setting of Claude Code: name=value' },
  { name: 'usage-credits', description: 'Manage usage beyond the plan' },
];
/** The shared names of tools as the program calls them. */
const CLAUDE_TOOL_NAMES: Readonly<Record<string, string>> = {
  read: 'Read',
  write: 'Write',
  edit: 'Edit',
  glob: 'Glob',
  grep: 'Grep',
  list: 'Glob',
  bash: 'Bash',
  shell: 'Bash',
  task: 'Task',
  agent: 'Task',
  webfetch: 'WebFetch',
  web_fetch: 'WebFetch',
  websearch: 'WebSearch',
  web_search: 'WebSearch',
  skill: 'Skill',
  question: 'AskUserQuestion',
};

/** The user's own providers, as far as the driver asks for them. */
export interface ClaudeProviders {
  listEnabled(harnessId: string): readonly BaseUrlProvider[] | Promise<readonly BaseUrlProvider[]>;
  getProvider(
    harnessId: string,
    providerId: string,
  ): BaseUrlProvider | null | undefined | Promise<BaseUrlProvider | null | undefined>;
}

export interface ClaudeSecrets {
  resolve(reference: string): Promise<string | null | undefined>;
}

export interface ClaudeDriverOptions {
  storage: DriverStorage;
  baseUrlProviders?: ClaudeProviders | undefined;
  secretVault?: ClaudeSecrets | undefined;
  environment?: Readonly<Record<string, string>>;
  estimateCost?: EstimateModelCost;
}

/** What is known of a session's running process. */
interface LiveTurn {
  turn: ClaudeTurn;
  /** Sub-agents that run on after the turn's result. */
  liveBackgroundAgents: Set<string>;
  /** Messages written into the turn that the program has not taken up. */
  waitingMessages: Set<string>;
  /** The program tells when it takes a message up. */
  reportsMessages: boolean;
  /** Closes the input once nothing was heard for long. */
  closeTimers: NodeJS.Timeout[];
  /** All that it has running in the background are shell commands, such as a server. */
  runsOnlyCommands: boolean;
  /** Ends a process that has answered and only waits for such commands. */
  leaveTimer?: NodeJS.Timeout;
}

/** Claude Code, one process per turn, whose input stays open for answers and further messages. */
export class ClaudeCodeDriver extends PersistentCliDriver {
  protected readonly program = 'claude';
  readonly #providers: ClaudeProviders | undefined;
  readonly #secrets: ClaudeSecrets | undefined;
  readonly #accountEnvironment: Readonly<Record<string, string>>;
  readonly #gate: ClaudeSignInGate;
  readonly #interactions: ClaudeInteractions;
  readonly #usageProbes: ClaudeUsageProbes;
  readonly #spawnGate = new OneShotSpawnGate(PROBE_SLOTS);
  readonly #live = new Map<string, LiveTurn>();
  readonly #transcripts: ClaudeTranscripts;
  readonly #projectPrograms: ProjectPrograms;
  readonly #skills = new Map<string, Promise<HarnessCommand[]>>();
  #replacesSystemPrompt: Promise<boolean> | undefined;

  constructor({ storage, baseUrlProviders, secretVault, environment = {}, estimateCost }: ClaudeDriverOptions) {
    super({
      id: CLAUDE_HARNESS_ID,
      name: 'Claude Code',
      storage,
      ...(estimateCost && { estimateCost }),
      capabilities: {
        attachments: true,
        nativeResume: true,
        compaction: true,
        commands: true,
        interactivePermissions: true,
        structuredOutput: true,
      },
    });
    this.#providers = baseUrlProviders;
    this.#secrets = secretVault;
    this.#accountEnvironment = environment;
    this.#transcripts = new ClaudeTranscripts(environment);
    this.#projectPrograms = new ProjectPrograms(storage);
    this.#gate = new ClaudeSignInGate({
      root: storage.root,
      environment: () => buildClaudeEnvironment(environment),
      log: this.log,
    });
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
    if (!isFirstParty(settings)) return super.startTurn(projectPath, options, start);
    // Small jobs on behalf of the turn may ask before its process is there.
    if (this.#isTracked(options)) this.#gate.beginAuthenticationReadiness(sessionId);
    await this.#gate.runAuthSerialized(async () => {
      this.#gate.expectConfirmation(sessionId);
      try {
        await super.startTurn(projectPath, options, start);
      } finally {
        if (!this.activeSessionIds().includes(sessionId)) {
          this.#gate.confirm(sessionId);
          this.#gate.settleAuthenticationReadiness(sessionId, false);
        }
        await this.#gate.waitForAuthConfirmation(sessionId);
      }
    });
  }

  /** Its process can't wait for a prompt; what is looked up before it starts can be known by then. */
  async warmSession(projectPath: string, _sessionId: string): Promise<void> {
    await Promise.all([
      this.#gate.runAuthSerialized(() => this.#requireSignIn(projectPath)),
      this.#canReplaceSystemPrompt(),
    ]);
  }

  protected async buildTurnCommand(
    projectPath: string,
    session: CliSessionRecord,
    options: TurnSendOptions,
  ): Promise<CliTurnCommand> {
    const { settings, structuredOutput } = options;
    const firstParty = isFirstParty(settings);
    const isTracked = this.#isTracked(options);
    this.#forget(session.id);
    this.#interactions.forget(session.id);
    if (isTracked) await this.#requireSignIn(projectPath);

    const isFast = settings.inferenceMode === 'fast' && settings.providerId === 'anthropic';
    const modelId = firstParty ? modelForWindow(settings.modelId, settings.contextWindow) : settings.modelId;
    const env = await this.customProviderEnv(settings.providerId);
    if (firstParty && settings.contextWindow)
      env['CLAUDE_CODE_DISABLE_1M_CONTEXT'] = settings.contextWindow === 200_000 ? '1' : '0';
    let recap = options.historyRecap;
    if (session.nativeSessionId && !(await this.#transcripts.has(session.nativeSessionId))) {
      session.nativeSessionId = undefined;
      // The last message is the one that is being sent.
      recap ||= formatHistoryRecap(session.messages.slice(0, -1));
    }
    const input = await claudeStreamInput(prependHistoryRecap(options.text, recap), options.attachments, {
      uuid: randomUUID(),
    });
    const systemPrompt = await systemPromptArguments(options.systemPrompt);
    const loadsProject = await this.#projectPrograms.mayLoad(this.id, projectPath, options);
    // The project's instructions run nothing, and still count where its settings are left out.
    const addsInstructions = !loadsProject && !options.minimalContext;
    if (addsInstructions) env['CLAUDE_CODE_ADDITIONAL_DIRECTORIES_CLAUDE_MD'] = '1';
    const bypasses = mayBypassPermissions(settings);
    const args = [
      '-p',
      ...(loadsProject ? [] : WITHOUT_PROJECT_FILES),
      ...(addsInstructions ? ['--add-dir', '.'] : []),
      '--output-format',
      'stream-json',
      '--input-format',
      'stream-json',
      '--permission-prompt-tool',
      'stdio',
      '--verbose',
      '--include-partial-messages',
      '--forward-subagent-text',
      '--thinking-display',
      'summarized',
      ...(session.nativeSessionId ? ['--resume', session.nativeSessionId] : []),
      ...(modelId ? ['--model', modelId] : []),
      '--effort',
      claudeEffort(settings.thinkingLevel),
      // While it plans, the program would otherwise judge its commands by itself and not ask.
      '--settings',
      JSON.stringify({
        showThinkingSummaries: true,
        fastMode: isFast,
        useAutoModeDuringPlan: false,
        ...(!bypasses && { permissions: { ask: PROTECTED_READS } }),
      }),
      ...systemPrompt.args,
      // Otherwise a resumed conversation keeps the system prompt it began with.
      ...(systemPrompt.args.length > 0 && session.nativeSessionId && (await this.#canReplaceSystemPrompt())
        ? [SNAPSHOT_FLAG, 'off']
        : []),
      ...toolArguments(options),
      ...(structuredOutput ? ['--json-schema', JSON.stringify(structuredOutput.schema)] : []),
      '--permission-mode',
      bypasses ? 'bypassPermissions' : 'manual',
      // A small job needs none of the user's tool servers.
      ...(options.minimalContext ? ['--strict-mcp-config'] : []),
    ];

    this.#live.set(session.id, {
      turn: new ClaudeTurn(!firstParty),
      liveBackgroundAgents: new Set(),
      waitingMessages: new Set(),
      reportsMessages: false,
      closeTimers: [],
      runsOnlyCommands: false,
    });
    const provenanceModelId = resolveFastModelId(modelId, isFast ? 'fast' : 'normal');
    return {
      command: this.program,
      args,
      env,
      input,
      keepInputOpen: true,
      ...(provenanceModelId && { provenanceModelId }),
      ...(isTracked && {
        onJsonRecord: (record: unknown) => {
          const verdict = claudeAuthenticationResult(record);
          if (verdict !== undefined) this.#gate.settleAuthenticationReadiness(session.id, verdict);
        },
      }),
      onProcessExit: () => {
        systemPrompt.remove();
        this.#settleExit(projectPath, session, isTracked);
      },
    };
  }

  protected parseJsonLine(value: unknown, context: CliParseContext): CliParseResult | undefined {
    const { session, sessionId } = context;
    const live = this.#live.get(sessionId);
    if (!live || !isRecord(value)) return undefined;
    const { turn } = live;
    if (claudeAuthenticationResult(value) === true) this.#gate.confirm(sessionId);
    this.#usageProbes.capture(sessionId, value);
    const hadMessage = turn.latestAssistant !== undefined;
    const before = session.nativeSessionId;
    const result = mapClaudeCodeRecord(value, { ...context, turn });
    if (result?.nativeSessionId && result.nativeSessionId !== before)
      this.#keepNativeSession(session, result.nativeSessionId);
    if (result) this.#trackLiveBackgroundAgents(live, result.events ?? []);

    this.#trackBackgroundCommands(live, value);
    if (value['type'] === 'result') this.#afterResult(sessionId, live);
    else if (live.closeTimers.length > 0) this.#holdInput(sessionId, live);
    if (value['type'] === 'command_lifecycle') this.#noteMessage(sessionId, live, value);
    if (value['type'] === 'control_request') this.#refuseUnknownRequest(sessionId, value);
    const withdrawn =
      value['type'] === 'control_cancel_request'
        ? this.#interactions.withdraw(sessionId, textField(value, 'request_id') ?? '')
        : [];
    if (withdrawn.length > 0) return { ...result, events: [...(result?.events ?? []), ...withdrawn] };
    return result ? withEarlyRateLimits(result, turn, hadMessage, sessionId) : undefined;
  }

  protected override normalizeInteractionEvents(sessionId: string, events: readonly AgentEvent[]): AgentEvent[] {
    return this.#interactions.record(sessionId, super.normalizeInteractionEvents(sessionId, events));
  }

  /** The program reports one cost for all messages of a turn, so none of them is priced before its end. */
  protected override applyEventToSession(session: CliSessionRecord, event: AgentEvent): void {
    foldEventIntoMessages(session.messages, event, event.type === 'usage.updated' ? undefined : this.estimateCost);
  }

  override async steerPrompt(projectPath: string, options: TurnSendOptions): Promise<void> {
    const session = await this.requireSession(projectPath, options.sessionId);
    const uuid = randomUUID();
    const line = this.activeInputOpen(session.id)
      ? await claudeStreamInput(options.text, options.attachments, { priority: 'now', uuid })
      : undefined;
    // The turn may have ended while files were read.
    if (line === undefined || !this.activeInputOpen(session.id)) return super.steerPrompt(projectPath, options);
    const waiting = this.#live.get(session.id)?.waitingMessages;
    waiting?.add(uuid);
    try {
      await this.writeActiveInput(session.id, line);
    } catch (error) {
      waiting?.delete(uuid);
      throw error;
    }
    this.appendUserMessage(session, options);
    await this.persistSession(session);
  }

  override abort(
    projectPath: string,
    sessionId: string,
    _isolated?: unknown,
    options?: { reason?: string },
  ): Promise<void> {
    const live = this.#live.get(sessionId);
    if (live && options?.reason === 'user') live.turn.isStoppedByUser = true;
    return super.abort(projectPath, sessionId);
  }

  async compactSession(projectPath: string, sessionId: string, settings: ThreadSettings): Promise<void> {
    if (!(await this.holdsNativeHistory(projectPath, sessionId)))
      throw new Error('No Claude Code session is available to compact yet');
    this.emit({ type: 'session.status', sessionId, status: { state: 'working' } });
    try {
      await this.sendPrompt(projectPath, { sessionId, settings, text: '/compact', attachments: [] });
    } catch (error) {
      this.emit({ type: 'session.idle', sessionId });
      throw error;
    }
  }

  async listCommands(projectPath: string): Promise<HarnessCommand[]> {
    let skills = this.#skills.get(projectPath);
    if (!skills) {
      skills = this.#discoverSkills(projectPath);
      this.#skills.set(projectPath, skills);
      setTimeout(() => this.#skills.delete(projectPath), SKILLS_KEPT_MS).unref();
    }
    return [...COMMANDS, ...(await skills)];
  }

  async runCommand(
    projectPath: string,
    sessionId: string,
    { name, source }: HarnessCommand,
    args: string,
    settings: ThreadSettings,
    rights?: TurnRights,
  ): Promise<void> {
    const given = args.trim();
    if (source !== 'skill' && given === '' && CLAUDE_COMMANDS_REQUIRING_ARGUMENTS.has(name)) {
      throw new Error(`/${name} requires arguments in ${this.name}`);
    }
    await this.sendPrompt(projectPath, {
      ...rights,
      sessionId,
      settings,
      text: given === '' ? `/${name}` : `/${name} ${given}`,
      attachments: [],
    });
  }

  /** The turn's tool servers and the variables of its commands, as files of their own. */
  override async prepareUtilityRuntime({
    resolvedUtilities,
    commandEnvironment = {},
  }: UtilityRuntimeRequest): Promise<UtilityRuntimeOverlay> {
    const variables = commandVariables(commandEnvironment);
    const servers = new Map<string, object>();
    for (const { utility, binding } of resolvedUtilities) {
      if (utility.kind !== 'mcp') continue;
      const { transport, command, args = [], environment = {}, url } = utility.config;
      const key = freeUtilityKey(utilityKey(binding.transportName ?? utility.name), servers);
      if (transport === 'stdio') {
        if (!command) throw new TypeError(`Claude MCP utility "${utility.name}" requires a command`);
        servers.set(key, { type: 'stdio', command, args: [...args], env: { ...environment } });
      } else {
        if (!url) throw new TypeError(`Claude MCP utility "${utility.name}" requires a URL`);
        servers.set(key, { type: transport, url });
      }
    }
    if (servers.size === 0) return variables;
    const content = JSON.stringify({ mcpServers: Object.fromEntries(servers) }, null, 2);
    return {
      ...variables,
      args: ['--mcp-config', '{{config:claude-mcp}}', '--strict-mcp-config'],
      configFiles: [...(variables.configFiles ?? []), { id: 'claude-mcp', relativePath: 'claude/mcp.json', content }],
    };
  }

  // Cards

  override async replyPermission(
    _projectPath: string,
    requestId: string,
    reply: PermissionReply,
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
    return this.#interactions
      .questions()
      .filter(({ sessionId }) => this.sessionCache.get(sessionId)?.projectPathHash === projectPathHash);
  }

  // Account and models

  async getAuthStatus(projectPath: string): Promise<HarnessAuthStatus> {
    const authenticated = await this.#gate.runAuthSerialized(() =>
      this.#gate.probeFirstPartyAuthentication(projectPath),
    );
    return authenticated
      ? {
          state: 'authenticated',
          accounts: [{ id: 'anthropic', providerId: 'anthropic', label: 'Anthropic', method: 'oauth', active: true }],
        }
      : {
          state: 'unauthenticated',
          accounts: [],
          detail: 'Claude Code could not authenticate with the stored credential.',
        };
  }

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
    if (!isFirstParty({ providerId })) return null;
    try {
      const env = await buildClaudeEnvironment(this.#accountEnvironment);
      const answer = await this.#gate.runAuthSerialized(() =>
        askClaudeProcess({
          projectPath,
          env,
          requestId: 'usage',
          request: { subtype: 'get_usage' },
          timeoutMs: CLAUDE_USAGE_TIMEOUT_MS,
          onStart: (child) => this.observeHarnessProcess(undefined, child, this.program, projectPath),
        }),
      );
      return mapAccountUsage(answer === undefined ? null : { rateLimits: planAnswer(answer), context: null }, null);
    } catch (error) {
      this.log.dev('Claude on-demand account usage refresh unavailable:', error);
      return null;
    }
  }

  async listProviders(projectPath: string): Promise<ProviderCatalog[]> {
    const custom = (await this.#providers?.listEnabled(this.id)) ?? [];
    return [await this.#anthropicProvider(projectPath), ...custom.map(customProviderCatalog)];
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
    if (!isFirstParty(settings) || parentSessionId === undefined) return true;
    if (await this.#gate.waitForParentAuthentication(parentSessionId)) return true;
    this.log.dev('Claude Code auxiliary transport gate: parent session not authenticated');
    return false;
  }

  /** The environment of a turn; the program serves one endpoint per process. */
  async customProviderEnv(providerId: string | undefined): Promise<Record<string, string>> {
    const env = await buildClaudeEnvironment(this.#accountEnvironment);
    if (!this.#providers || !providerId || providerId === 'anthropic') return env;
    const provider = await this.#providers.getProvider(this.id, providerId);
    // Without its endpoint the prompt would go to Anthropic, under the user's own account.
    if (!provider?.enabled || provider.harnessId !== this.id) {
      throw new Error(
        `The provider "${provider?.name ?? providerId}" is not available for ${this.name}. Enable it in the settings or choose another one.`,
      );
    }
    const key = provider.apiKeyRef && (await this.#secrets?.resolve(provider.apiKeyRef));
    return withCustomProvider(env, provider, key);
  }

  // Sessions

  async holdsNativeHistory(projectPath: string, sessionId: string): Promise<boolean> {
    const id = await this.nativeSessionId(projectPath, sessionId);
    return id !== undefined && this.#transcripts.has(id);
  }

  protected override async deleteNativeTranscript(
    _projectPath: string,
    { nativeSessionId }: CliSessionRecord,
  ): Promise<void> {
    if (nativeSessionId) await this.#transcripts.remove(nativeSessionId);
  }

  override async restartRuntime(): Promise<void> {
    this.#replacesSystemPrompt = undefined;
  }

  override dispose(): void {
    for (const sessionId of this.#live.keys()) this.#forget(sessionId);
    this.#usageProbes.finishAll();
    this.#gate.dispose();
    this.#interactions.clear();
    super.dispose();
  }

  /** A turn of the user's, under their own sign-in. */
  #isTracked({ settings, sessionId }: TurnSendOptions): boolean {
    return isFirstParty(settings) && !this.isTitleSession(sessionId);
  }

  async #requireSignIn(projectPath: string): Promise<void> {
    const release = await this.#spawnGate.acquire();
    try {
      if (!(await this.#gate.probeFirstPartyAuthentication(projectPath)))
        throw new Error('Claude Code sign-in required. Sign in, then retry this message.');
    } finally {
      release();
    }
  }

  async #anthropicProvider(projectPath: string): Promise<ProviderCatalog> {
    try {
      const models = await this.#gate.runAuthSerialized(() =>
        discoverClaudeModels(projectPath, this.#accountEnvironment, (child) =>
          this.observeHarnessProcess(undefined, child, this.program, projectPath),
        ),
      );
      if (models.length === 0) throw new Error('Claude Code returned no account-selectable models');
      return anthropicCatalog(models);
    } catch (error) {
      this.log.info(
        'Claude Code model discovery fell back to the account default',
        error instanceof Error ? error.message : error,
      );
      return fallbackCatalog();
    }
  }

  async #discoverSkills(projectPath: string): Promise<HarnessCommand[]> {
    try {
      const loadsProject = await this.#projectPrograms.mayLoad(this.id, projectPath);
      return await this.#gate.runAuthSerialized(() =>
        discoverClaudeSkills(projectPath, this.#accountEnvironment, loadsProject, (child) =>
          this.observeHarnessProcess(undefined, child, this.program, projectPath),
        ),
      );
    } catch (error) {
      this.log.dev('Claude Code skills could not be listed:', error);
      return [];
    }
  }

  /** Older versions refuse the option, and need none. */
  #canReplaceSystemPrompt(): Promise<boolean> {
    return (this.#replacesSystemPrompt ??= buildClaudeEnvironment(this.#accountEnvironment)
      .then((env) => runHarnessCommand(this.program, ['--help'], { env }))
      .then(
        ({ stdout }) => stdout.includes(SNAPSHOT_FLAG),
        () => false,
      ));
  }

  /** Kept at once: after a crash the conversation is resumed by it. */
  #keepNativeSession(session: CliSessionRecord, nativeSessionId: string): void {
    session.nativeSessionId = nativeSessionId;
    this.persistSession(session).catch((error: unknown) =>
      this.log.error(`${this.name} session could not be saved:`, error),
    );
  }

  // The process's input, whose end lets it finish

  #afterResult(sessionId: string, live: LiveTurn): void {
    this.#usageProbes.finish(sessionId);
    if (live.liveBackgroundAgents.size > 0) this.#holdInput(sessionId, live);
    else if (!this.#interactions.hasPending(sessionId) && !(live.reportsMessages && live.waitingMessages.size > 0))
      this.#endInput(sessionId, live);
  }

  /**
   * The program does not end while a command runs in its background, and asked to end it stops the command.
   * Killed, it leaves the command running, to be found again by the marks in its environment.
   */
  #endInput(sessionId: string, live: LiveTurn): void {
    this.closeActiveInput(sessionId);
    clearTimeout(live.leaveTimer);
    if (live.runsOnlyCommands)
      live.leaveTimer = setTimeout(() => this.killActiveProcess(sessionId), LEAVE_COMMANDS_MS).unref();
  }

  #trackBackgroundCommands(live: LiveTurn, { type, subtype, tasks }: Record<string, unknown>): void {
    // A command that ended in time puts the model back to work, and its next result decides again.
    if (subtype === 'init' || type === 'stream_event' || type === 'assistant') clearTimeout(live.leaveTimer);
    if (subtype !== 'background_tasks_changed' || !Array.isArray(tasks)) return;
    live.runsOnlyCommands =
      tasks.length > 0 && tasks.every((task) => isRecord(task) && task['task_type'] === 'local_bash');
    if (!live.runsOnlyCommands) clearTimeout(live.leaveTimer);
  }

  /** Sub-agents report to their process, so it lives on until they fall silent. */
  #holdInput(sessionId: string, live: LiveTurn): void {
    for (const timer of live.closeTimers) clearTimeout(timer);
    live.closeTimers = [CLAUDE_ASYNC_AGENT_CLOSE_GRACE_MS, CLAUDE_ASYNC_AGENT_MAX_HOLD_MS].map((ms) =>
      setTimeout(() => this.closeActiveInput(sessionId), ms).unref(),
    );
  }

  #trackLiveBackgroundAgents({ liveBackgroundAgents }: LiveTurn, events: readonly AgentEvent[]): void {
    for (const event of events) {
      if (event.type !== 'message.part.updated' || event.part.type !== 'subagent') continue;
      const { activity, callID, id } = event.part;
      const isLive = activity.background === true && (activity.status === 'pending' || activity.status === 'running');
      if (isLive) liveBackgroundAgents.add(callID ?? id);
      else liveBackgroundAgents.delete(callID ?? id);
    }
  }

  /** A message that joined the turn in time needs the input open until its own result. */
  #noteMessage(sessionId: string, live: LiveTurn, record: Record<string, unknown>): void {
    live.reportsMessages = true;
    const { command_uuid: uuid, state } = record;
    if (state === 'queued' || typeof uuid !== 'string' || !live.waitingMessages.delete(uuid)) return;
    // Dropped by the program: no result will follow for it.
    if (state === 'cancelled' && live.turn.latestAssistant === undefined) this.#afterResult(sessionId, live);
  }

  #refuseUnknownRequest(sessionId: string, record: Record<string, unknown>): void {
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
    const sessionId = session.id;
    const live = this.#live.get(sessionId);
    this.#gate.confirm(sessionId);
    if (isTracked) this.#gate.settleAuthenticationReadiness(sessionId, false);
    this.#usageProbes.finish(sessionId);
    const events = session.messages.flatMap(({ parts }) =>
      parts.flatMap((part): AgentEvent[] => {
        const settled = settledPart(part);
        return settled ? [{ type: 'message.part.updated', sessionId, part: settled }] : [];
      }),
    );
    const figures = live && unreportedUsage({ session, sessionId, projectPath, turn: live.turn });
    this.applyParseResult({ events: [...events, ...(figures?.events ?? [])] }, session);
    this.#forget(sessionId);
  }

  #forget(sessionId: string): void {
    const live = this.#live.get(sessionId);
    for (const timer of [...(live?.closeTimers ?? []), live?.leaveTimer]) clearTimeout(timer);
    this.#live.delete(sessionId);
  }
}

/** Anthropic's own service, under the user's sign-in. */
function isFirstParty({ providerId }: Pick<ThreadSettings, 'providerId'>): boolean {
  return !providerId || providerId === 'anthropic';
}

function modelForWindow(modelId: string | undefined, contextWindow: number | undefined): string | undefined {
  if (!modelId || (contextWindow !== 1_000_000 && contextWindow !== 200_000)) return modelId;
  const plain = modelId.replace(/\[1m\]$/, '');
  return contextWindow === 1_000_000 ? `${plain}[1m]` : plain;
}

function toolArguments({ allowedTools, readOnly }: TurnSendOptions): string[] {
  if (allowedTools) return ['--tools', allowedTools.map(claudeToolName).join(',')];
  return readOnly ? ['--tools', READ_ONLY_TOOLS] : [];
}

function claudeToolName(name: string): string {
  return CLAUDE_TOOL_NAMES[name.toLowerCase()] ?? name;
}

/** The program refuses this mode to the superuser; there each request is approved as it comes. */
function mayBypassPermissions({ permissionLevel }: ThreadSettings): boolean {
  return permissionLevel !== undefined && isUnrestrictedLevel(permissionLevel) && process.getuid?.() !== 0;
}

/** Plan windows that came before the turn's first message are shown with it. */
function withEarlyRateLimits(
  result: CliParseResult,
  turn: ClaudeTurn,
  hadMessage: boolean,
  sessionId: string,
): CliParseResult {
  const message = result.messages?.find(({ role }) => role === 'assistant');
  const { rateLimits } = turn;
  if (hadMessage || !message || rateLimits.length === 0) return result;
  return {
    ...result,
    messages: result.messages?.map((each) => (each === message ? { ...each, rateLimits } : each)) ?? [],
    events: [...(result.events ?? []), { type: 'usage.updated', sessionId, messageId: message.id, rateLimits }],
  };
}

function settledPart(part: AgentPart): AgentPart | undefined {
  if (part.type === 'subagent' && (part.activity.status === 'pending' || part.activity.status === 'running')) {
    return { ...part, activity: { ...part.activity, status: 'completed' } };
  }
  if (part.type === 'tool' && (part.state.status === 'pending' || part.state.status === 'running')) {
    return { ...part, state: { ...part.state, status: 'aborted' } };
  }
  return undefined;
}
