/*
 * Runs Antigravity as a command-line program and turns its JSON lines into updates of a session. A
 * turn first has its utility runtime applied, then buildTurnCommand makes an AntigravityTurn and
 * stores it by session id, where parseJsonLine finds it for each line of output. Thoughts come
 * from a second source, a transcript on disk, which a follower merges into the same turn. When the
 * process exits, the turn is drained, closed and forgotten. Model listings, quota readings and
 * turns all build their environment from the same account variables.
 */
import { homedir } from 'node:os';
import { join } from 'node:path';
import { errorText } from '../../../lib/error-text.ts';
import { generateId } from '../../../lib/ids.ts';
import { isUnrestrictedLevel } from '../../../lib/permission-level.ts';
import type { AccountUsageReading } from '../../../lib/types/providers/account-usage.ts';
import type { CliParseResult, CliTurnCommand, ModelCandidate, TurnSendOptions } from '../../../lib/types/driver.ts';
import type { CatalogModel, ProviderCatalog } from '../../../lib/types/provider-catalog.ts';
import type { ThreadSettings } from '../../../lib/types/thread.ts';
import type { PreparedUtilityRuntime, UtilityRuntimeOverlay } from '../../../lib/types/utility.ts';
import type { UtilityRuntimeRequest } from '../../../lib/types/utility.ts';
import { isRecord } from '../../../lib/validation.ts';
import { buildProcessEnvironmentAsync } from '../../base/process-environment.ts';
import { pathIsAccessible } from '../../base/stored-files.ts';
import { attachmentReference } from '../attachment-reference.ts';
import type { CliParseContext } from '../cli-line-reader.ts';
import type { CliSessionRecord } from '../cli-session.ts';
import { withCommandVariables } from '../command-variables.ts';
import type { DriverOptions } from '../driver-table.ts';
import { runHarnessCommand } from '../harness-runtime.ts';
import { JsonLinesFollower } from '../headless/json-lines-follower.ts';
import { promptArgument } from '../headless/prompt-argument.ts';
import { PersistentCliDriver } from '../persistent-cli.ts';
import { resolveRuntimePlaceholders } from '../utility-runtimes.ts';
import { antigravityOverlay, brainTranscriptPath, linkAntigravityProfile } from './antigravity-home.ts';
import { ANTIGRAVITY_PROVIDER_ID, parseAntigravityModels, resolveModelId } from './antigravity-models.ts';
import { AntigravityQuota } from './antigravity-quota.ts';
import { AntigravityTurn, conversationIdOf } from './antigravity-records.ts';
import { antigravityHome, holdAntigravitySelfUpdate } from './antigravity-update-hold.ts';
import { ANTIGRAVITY_HARNESS_ID } from './antigravity-usage.ts';

const PROBE_TIMEOUT_MS = 20_000;
const COMPACT = '/compact';
/**
 * In order of preference: the first of these that the listing holds is taken, and without either
 * there is no cheap candidate.
 */
const CHEAPEST_MODELS = ['gemini-3.5-flash', 'gemini-3.6-flash'];
/**
 * Offered when the listing gives no models. buildTurnCommand passes no `--model` for the id
 * `default`, which leaves the choice to the program.
 */
const DEFAULT_MODEL: CatalogModel = {
  id: 'default',
  providerId: ANTIGRAVITY_PROVIDER_ID,
  name: 'Default',
  reasoning: false,
  toolcall: true,
};

type Listing = ReturnType<typeof parseAntigravityModels> & { failure?: string };

/** Antigravity, one process per turn. It never asks: below Full Access its own sandbox holds it. */
export class AntigravityDriver extends PersistentCliDriver {
  protected readonly program = 'agy';
  readonly #accountEnvironment: Readonly<Record<string, string>>;
  readonly #quota = new AntigravityQuota(this.log);
  /**
   * Keyed by session id. An entry lives from buildTurnCommand until its process exits, so a
   * session can have one running turn here.
   */
  readonly #turns = new Map<string, AntigravityTurn>();
  /** The last that held any models. */
  #listing: Listing | undefined;

  constructor({ storage, estimateCost, environment }: Pick<DriverOptions, 'storage' | 'estimateCost' | 'environment'>) {
    const capabilities = { attachments: true, nativeResume: true, compaction: true };
    super({
      id: ANTIGRAVITY_HARNESS_ID,
      name: 'Antigravity',
      storage,
      estimateCost,
      accountFolder: environment['HOME'],
      capabilities,
    });
    // Private fields exist only once `super` has returned, so nothing that the base constructor
    // runs may reach `#home` or `#environment`.
    this.#accountEnvironment = environment;
  }

  get #home(): string {
    // The account's variables are spread last, so its HOME wins over that of the app's own
    // process.
    return antigravityHome({ ...process.env, ...this.#accountEnvironment });
  }

  async listProviders(): Promise<ProviderCatalog[]> {
    const { models, failure } = await this.#listModels();
    const catalog = { id: ANTIGRAVITY_PROVIDER_ID, name: 'Google', harnessId: this.id, models };
    // An empty listing still yields a provider, marked unavailable, with the error of the command
    // as its message or, where the command succeeded, a hint to sign in.
    if (models.length > 0) return [catalog];
    const catalogMessage = failure ?? 'Antigravity lists no models. Sign in under Settings, Harnesses.';
    return [{ ...catalog, models: [DEFAULT_MODEL], catalogStatus: 'unavailable', catalogMessage }];
  }

  protected override async cheapCandidateModels(): Promise<ModelCandidate[]> {
    const { models } = await this.#knownModels();
    const modelId = CHEAPEST_MODELS.find((cheap) => models.some(({ id }) => id === cheap));
    return modelId ? [{ providerId: ANTIGRAVITY_PROVIDER_ID, modelId }] : [];
  }

  async readAccountUsage(): Promise<AccountUsageReading | null> {
    return this.#quota.read(await this.#environment());
  }

  async holdsNativeHistory(projectPath: string, sessionId: string): Promise<boolean> {
    return (await this.nativeSessionId(projectPath, sessionId)) !== undefined;
  }

  async holdsPrompt(projectPath: string, sessionId: string, userMessageId: string): Promise<boolean> {
    return (await this.loadMessages(projectPath, sessionId)).some(({ id }) => id === userMessageId);
  }

  override async prepareUtilityRuntime(request: UtilityRuntimeRequest): Promise<UtilityRuntimeOverlay> {
    const overlay = await antigravityOverlay(request.resolvedUtilities, this.#home, this.log);
    // The home of a turn goes with it, and programs are signed in at the user's.
    const commandEnvironment = { HOME: homedir(), ...request.commandEnvironment };
    return withCommandVariables(overlay, { ...request, commandEnvironment });
  }

  override async applyPreparedUtilityRuntime(
    projectPath: string,
    runtime: PreparedUtilityRuntime | null,
    sessionId: string,
  ): Promise<void> {
    await super.applyPreparedUtilityRuntime(projectPath, runtime, sessionId);
    const turnHome = runtime?.env['HOME'];
    // A runtime without a HOME leaves the turn in the home it already has, so there is nothing to
    // link.
    if (!turnHome) return;
    // This makes the profile where there is none yet, or the first conversation would go with the turn's home.
    await holdAntigravitySelfUpdate(await this.#environment(), this.log);
    // The overlay's HOME still holds the `{{runtime-directory}}` placeholder, which must become a
    // real path before links can be made in it.
    await linkAntigravityProfile(resolveRuntimePlaceholders(turnHome, runtime), this.#home, this.log);
  }

  async compactSession(projectPath: string, sessionId: string, settings: ThreadSettings): Promise<void> {
    // Compaction works on a conversation that the program already has, so this throws before any
    // status is emitted.
    if (!(await this.holdsNativeHistory(projectPath, sessionId)))
      throw new Error('No Antigravity conversation is available to compact yet');
    this.emit({ type: 'session.status', sessionId, status: { state: 'working' } });
    try {
      // Compaction goes out as an ordinary prompt. buildTurnCommand recognises it by comparing the
      // whole prompt text with `/compact`, so anything put before or after it makes the turn a
      // normal one.
      await this.sendPrompt(projectPath, { sessionId, settings, text: COMPACT, attachments: [] });
    } catch (error) {
      // The session was already reported as working. If the prompt cannot be sent, this takes that
      // back before the caller gets the error.
      this.emit({ type: 'session.idle', sessionId });
      throw error;
    }
  }

  protected async buildTurnCommand(
    projectPath: string,
    session: CliSessionRecord,
    { settings, systemPrompt, historyRecap, text, attachments, readOnly, userMessageId }: TurnSendOptions,
  ): Promise<CliTurnCommand> {
    const references = await Promise.all(attachments.map(attachmentReference));
    const { modelId, thinkingLevel, permissionLevel = 'auto_review' } = settings;
    // Falsy when no model or `default` is chosen, and then no `--model` is passed. Otherwise the
    // chosen model and thinking level become one slug, because the program lists each effort under
    // a slug of its own.
    const slug =
      modelId && modelId !== 'default' && resolveModelId((await this.#knownModels()).variants, modelId, thinkingLevel);
    const env = await this.#environment();
    // Under another home git would not know who commits.
    const gitConfig = join(homedir(), '.gitconfig');
    // A value that the environment already carries is kept; the user's file only fills the gap.
    if (await pathIsAccessible(gitConfig)) env['GIT_CONFIG_GLOBAL'] ||= gitConfig;
    await holdAntigravitySelfUpdate(env, this.log);
    const prompt = await promptArgument(projectPath, [systemPrompt, historyRecap, ...references, text]);

    const resumed = session.nativeSessionId;
    // A resumed conversation is told the error its last turn ended with, so that the turn can take
    // it into account. A new conversation has no such error to pass on.
    const turn = new AntigravityTurn({
      sessionId: session.id,
      runId: generateId(),
      previousError: resumed && session.lastFailure,
      isCompaction: prompt.text === COMPACT,
    });
    // Must be in place before the process writes its first line, since parseJsonLine drops the
    // lines of a session without a turn.
    this.#turns.set(session.id, turn);
    // A resumed conversation has a known id and an older transcript, so following starts now and
    // skips what is already there. For a new one the id comes only with the output; see
    // onJsonRecord.
    let trace = resumed ? this.#followBrainTrace(session, turn, resumed, true) : undefined;
    // Permission prompts are skipped at every level, so `--sandbox` is what tells a restricted
    // turn from an unrestricted one. Read-only turns add the plan mode on top of that.
    return {
      command: this.program,
      args: [
        '-p',
        prompt.text,
        '--output-format',
        'stream-json',
        '--add-dir',
        projectPath,
        ...(resumed ? ['--conversation', resumed] : []),
        ...(slug ? ['--model', slug] : []),
        ...(readOnly ? ['--mode', 'plan'] : []),
        ...(isUnrestrictedLevel(permissionLevel) ? [] : ['--sandbox']),
        '--dangerously-skip-permissions',
        '--print-timeout',
        '30m',
      ],
      env,
      onJsonRecord: (record) => {
        // The id is looked for only until a trace exists, so a conversation is followed once. A
        // new one is read from its start, since thoughts may have been written before the id
        // arrived.
        const conversationId = trace ? undefined : conversationIdOf(record);
        if (conversationId) trace = this.#followBrainTrace(session, turn, conversationId, false);
        // A thought is shown before the step that follows from it, and the last one before the turn is complete.
        else if (isRecord(record) && turn.beginsStep(record)) trace?.poll();
      },
      // The order matters. The last poll must come before `stop` and before `turn.close()`, or
      // thoughts written just before the exit would miss the turn. The prompt's own resources are
      // released first, as the process no longer needs them.
      onProcessExit: () => {
        prompt.remove();
        trace?.poll();
        trace?.stop();
        this.#turns.delete(session.id);
        // If the turn never began, the user's message is taken out of the session again, so the
        // history does not claim a prompt that was not taken up.
        if (!turn.hasBegun) session.messages = session.messages.filter(({ id }) => id !== userMessageId);
        // An outcome without an error clears the failure of an earlier turn. Without any outcome,
        // the earlier value stays.
        if (turn.outcome) session.lastFailure = turn.outcome.error;
        this.applyParseResult(turn.close(), session);
      },
    };
  }

  protected parseJsonLine(value: unknown, { sessionId }: CliParseContext): CliParseResult | undefined {
    // Lines that are no record, or that arrive after the turn was removed, give undefined.
    return isRecord(value) ? this.#turns.get(sessionId)?.mapRecord(value) : undefined;
  }

  #followBrainTrace(
    session: CliSessionRecord,
    turn: AntigravityTurn,
    conversationId: string,
    skipExisting: boolean,
  ): JsonLinesFollower {
    return new JsonLinesFollower({
      // Looked up through a function because a new conversation may have no transcript yet when
      // following starts.
      find: () => brainTranscriptPath(conversationId, this.#home),
      skipExisting,
      // An entry that holds nothing to merge becomes an empty result, which is applied without
      // changing the turn's thoughts.
      onRecord: (entry) => this.applyParseResult(turn.mergeBrainThinking(entry) ?? {}, session),
      onFailure: (error) => this.log.dev('Antigravity brain trace tail skipped a poll:', error),
    });
  }

  /** Turns ask the program until it has answered once; a listing of the providers brings the answer up to date. */
  async #knownModels(): Promise<Listing> {
    return this.#listing ?? this.#listModels();
  }

  async #listModels(): Promise<Listing> {
    try {
      const env = await this.#environment();
      await holdAntigravitySelfUpdate(env, this.log);
      const { stdout } = await runHarnessCommand(this.program, ['models'], { env, timeoutMs: PROBE_TIMEOUT_MS });
      const listing = parseAntigravityModels(stdout);
      // Only a listing with models is kept. An empty or failed answer neither replaces a good one
      // nor stops the next turn from asking again.
      if (listing.models.length > 0) this.#listing = listing;
      return listing;
    } catch (error) {
      // Failure comes back as an empty listing with its text instead of a rejection. A turn then
      // still starts, with the model id passed as it was chosen.
      return { ...parseAntigravityModels(''), failure: errorText(error) };
    }
  }

  #environment(): Promise<Record<string, string>> {
    // Built anew on each call. The account's variables override those of the app's process in the
    // base.
    return buildProcessEnvironmentAsync({ base: { ...process.env, ...this.#accountEnvironment } });
  }
}
