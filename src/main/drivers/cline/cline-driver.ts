/*
 * Runs each turn as one `cline --json` process and turns what it prints into the app's messages
 * and events. Building a turn checks the project's programs, picks provider and model and fills a
 * run folder; the command it gives has an exit handler that undoes this. The turn's state is held
 * by session id from the end of the build until the process exits, and the line parser looks it up
 * there. The tool review shares that state: a question seen in the output makes it refuse later
 * calls, and the reasons of its refusals let the output reader tell them from failures.
 */
import { homedir } from 'node:os';
import { isAbsolute, join } from 'node:path';
import { generateId } from '../../../lib/ids.ts';
import { isUnrestrictedLevel } from '../../../lib/permission-level.ts';
import type { BaseUrlProvider } from '../../../lib/types/providers/base-url-provider.ts';
import type { CliParseResult, CliTurnCommand, ModelCandidate, TurnSendOptions } from '../../../lib/types/driver.ts';
import type { ProviderCatalog } from '../../../lib/types/provider-catalog.ts';
import type { ThreadSettings } from '../../../lib/types/thread.ts';
import type { UtilityRuntimeOverlay, UtilityRuntimeRequest } from '../../../lib/types/utility.ts';
import { isRecord, type UnknownRecord } from '../../../lib/validation.ts';
import { recordOf, textOf } from '../../../lib/wire-readers.ts';
import { buildProcessEnvironmentAsync } from '../../base/process-environment.ts';
import { attachmentReference, attachmentTarget } from '../attachment-reference.ts';
import type { CliParseContext } from '../cli-line-reader.ts';
import type { CliSessionRecord } from '../cli-session.ts';
import { withCommandVariables } from '../command-variables.ts';
import { requireAddedProvider } from '../added-provider.ts';
import type { DriverOptions } from '../driver-table.ts';
import { resolveHarnessRuntime } from '../harness-runtime.ts';
import { mcpServersOf } from '../headless/mcp-servers.ts';
import { fitsArgument, promptArgument } from '../headless/prompt-argument.ts';
import { StatelessCliDriver } from '../headless/stateless-cli.ts';
import { unallowedPrograms } from '../project-program-files.ts';
import { ProjectPrograms } from '../project-programs.ts';
import { ClineApprovalBridge } from './cline-approval-bridge.ts';
import { CLINE_PASS_PROVIDER, CLINE_PROVIDER, ClineCatalog } from './cline-catalog.ts';
import { CLINE_HARNESS_ID, ClineTurn, mapClineRecord } from './cline-records.ts';
import { ClineRunFolder, CUSTOM_PROVIDER_KIND } from './cline-run-folder.ts';
import { type ClineToolReview, reviewByPolicy, reviewWebOnly } from './cline-tool-review.ts';
import { clineModelContextWindow } from './cline-usage.ts';

/**
 * A level that is not listed, or none at all, finds no entry, and `--thinking` is then left out.
 * Several levels share a value: `max` and `ultra` both go out as `--thinking xhigh`.
 */
const CLINE_THINKING_LEVELS: Readonly<Record<string, string>> = {
  minimal: 'low',
  low: 'low',
  medium: 'medium',
  high: 'high',
  xhigh: 'xhigh',
  max: 'xhigh',
  ultra: 'xhigh',
};
/** The most that Cline takes. The gateway's tools may wait for the user. */
const GATEWAY_TIMEOUT_SECONDS = 3_600;
/** Cline counts a refusal among its mistakes, and would end the run after three in a row. */
const MISTAKES_IN_A_ROW = 50;

const OWN_TOOLS = [
  'read_files',
  'search_codebase',
  'fetch_web_content',
  'web_search',
  'skills',
  'submit_and_exit',
  'editor',
  'apply_patch',
  'run_commands',
];

/** Cline, one process for each run. */
export class ClineDriver extends StatelessCliDriver {
  protected readonly program = 'cline';
  protected readonly words = { harness: 'Cline', questionTool: 'ask_question' };
  readonly #options: DriverOptions;
  readonly #catalog: ClineCatalog;
  readonly #projectPrograms: ProjectPrograms;
  /**
   * By session id. The entry is made as the last step of a build, so a build that fails leaves
   * none.
   */
  readonly #turns = new Map<string, ClineTurn>();
  readonly #folders = new Set<ClineRunFolder>();

  constructor(options: DriverOptions) {
    const { storage, estimateCost, environment } = options;
    const capabilities = { attachments: true, nativeResume: false, ownTools: OWN_TOOLS };
    super({ id: CLINE_HARNESS_ID, name: 'Cline', storage, estimateCost, capabilities });
    this.#options = options;
    this.#catalog = new ClineCatalog({ ...process.env, ...environment });
    this.#projectPrograms = new ProjectPrograms(storage);
  }

  async listProviders(): Promise<ProviderCatalog[]> {
    const [custom, runtime] = await Promise.all([
      this.#options.baseUrlProviders.listEnabled(this.id),
      resolveHarnessRuntime(this.program),
    ]);
    return this.#catalog.list(custom, runtime !== null);
  }

  /** A small job must not leave the thread's provider for another. */
  protected override async cheapCandidateModels(_path: string, settings: ThreadSettings): Promise<ModelCandidate[]> {
    return isOwnProvider(settings.providerId) ? this.#catalog.cheapestCandidates() : [];
  }

  /**
   * Describes one settings file with the servers and a variable that leads Cline to it:
   * `{{config:cline-mcp}}` refers to the `id` of the file entry. With no servers, neither is
   * given.
   */
  override async prepareUtilityRuntime(request: UtilityRuntimeRequest): Promise<UtilityRuntimeOverlay> {
    const servers = mcpServersOf(this.name, request.resolvedUtilities).map(({ key, transport, entry, isGateway }) => {
      // For stdio the type is undefined, which `JSON.stringify` leaves out of the file. `entry` is
      // spread after it, so a `type` of its own would win.
      const type = transport === 'stdio' ? undefined : transport === 'sse' ? 'sse' : 'streamableHttp';
      return [
        key,
        { type, ...entry, disabled: false, ...(isGateway && { timeout: GATEWAY_TIMEOUT_SECONDS }) },
      ] as const;
    });
    const content = JSON.stringify({ mcpServers: Object.fromEntries(servers) }, null, 2);
    const tools = {
      env: { CLINE_MCP_SETTINGS_PATH: '{{config:cline-mcp}}' },
      configFiles: [{ id: 'cline-mcp', relativePath: 'cline-data/settings/cline_mcp_settings.json', content }],
    };
    return withCommandVariables(servers.length > 0 ? tools : {}, request);
  }

  /**
   * Deletes the provider files synchronously, as a promise might not settle before the app ends.
   * The rest of the folders goes when a later instance makes a run folder and finds this process
   * gone.
   */
  override dispose(): void {
    super.dispose();
    for (const folder of this.#folders) folder.removeKey();
  }

  /**
   * The checks and lookups come before the run folder, so a refused project leaves nothing behind.
   * From the folder on, set-up that must be taken back adds an undo step: a failure runs those
   * added so far, and success leaves them to `onProcessExit`.
   */
  protected async buildTurnCommand(
    projectPath: string,
    session: CliSessionRecord,
    options: TurnSendOptions,
  ): Promise<CliTurnCommand> {
    const { settings, minimalContext, attachments } = options;
    // Cline has no way to leave them out. A small job runs none, and reads the instructions all the same.
    const mayStart = minimalContext
      ? !(await this.#projectPrograms.unallowed(this.id, projectPath))?.programs.some(({ reads }) => reads)
      : await this.#projectPrograms.mayLoad(this.id, projectPath, options);
    // A small job is held back only by unallowed programs whose `reads` is set. Where `unallowed`
    // finds nothing, the optional chain ends in undefined and the job may start.
    if (!mayStart) throw new Error(unallowedPrograms(this.name));
    const { custom, modelId, args: modelArguments } = await this.#resolveModel(settings);
    const key = custom?.apiKeyRef && (await this.#options.secretVault.resolve(custom.apiKeyRef));
    const env = await buildProcessEnvironmentAsync({ base: { ...process.env, ...this.#options.environment } });
    // It replaces Cline's own, which would name the folder.
    const systemPrompt = options.systemPrompt && `${options.systemPrompt}\n\nWorking directory: ${projectPath}`;
    // A system prompt too long for an argument heads the prompt text instead, and `-s` is left
    // out.
    const isSystemArgument = systemPrompt && fitsArgument(systemPrompt);
    const references = await Promise.all(attachments.map(attachmentReference));
    const attached = (await Promise.all(attachments.map(attachmentTarget))).filter((target) => isAbsolute(target));
    const folder = await ClineRunFolder.make(this.storage.resolve('drivers/cline/runs'));
    this.#folders.add(folder);
    const undo: (() => unknown)[] = [() => folder.remove().then(() => this.#folders.delete(folder))];
    const cleanUp = () => undo.forEach((step) => step());
    try {
      const prompt = await promptArgument(projectPath, [
        isSystemArgument ? undefined : systemPrompt,
        options.historyRecap,
        this.progressOf(session),
        ...references,
        options.text,
      ]);
      undo.push(prompt.remove);
      const turn = new ClineTurn(session.id, generateId(), settings.providerId);
      const judge = await options.judge?.();
      // A prompt that was put into a file must be readable for Cline, so the review is told of
      // that file as of an attachment.
      const review = toolReviewOf(projectPath, options, prompt.file ? [...attached, prompt.file] : attached, judge);
      const thinking = CLINE_THINKING_LEVELS[settings.thinkingLevel ?? ''];
      const args = ['--json', '--retries', String(MISTAKES_IN_A_ROW), ...modelArguments];
      if (isSystemArgument) args.push('-s', systemPrompt);
      if (thinking) args.push('--thinking', thinking);
      // Without `--act` a run goes on until the model calls a tool that ends it.
      args.push('--act', '--auto-approve', String(!review));
      // Otherwise a server stays behind.
      env['CLINE_SESSION_BACKEND_MODE'] = 'local';
      if (custom) Object.assign(env, await folder.seedCustomProvider(custom, modelId, key));
      // The run folder writes no file of this name. The path takes the place of any settings file
      // that the environment already names, so a small job is not given the servers in it.
      if (minimalContext) env['CLINE_MCP_SETTINGS_PATH'] = join(folder.path, 'no-servers.json');
      if (review) {
        // `||` also passes over variables that are set but empty. With `HOME=/home/me` and no
        // `CLINE_DIR` this gives `/home/me/.cline`.
        const own = env['CLINE_DIR'] || join(env['HOME'] || homedir(), '.cline');
        const approvals = await folder.folder('approvals');
        args.push('--config', await folder.configure(approvals, review.offered, minimalContext ? undefined : own));
        // The configuration now lies in the run folder, but the data folder stays the user's own.
        // With an added provider `CLINE_DATA_DIR` already leads to the run folder, and `||=` keeps
        // it so.
        env['CLINE_DATA_DIR'] ||= join(own, 'data');
        Object.assign(env, { CLINE_TOOL_APPROVAL_MODE: 'desktop', CLINE_TOOL_APPROVAL_DIR: approvals });
        // Once the user has been asked, further calls are refused without a reason, since they
        // would rest on an answer that the user never gave. Reasons go into `turn.refusals`, where
        // the turn looks up the output of a failed call to mark it as refused.
        const decide: typeof review.decide = (tool, input) => {
          const decision = turn.hasAsked ? { approved: false } : review.decide(tool, input);
          if (!decision.approved) turn.refusals.add(decision.reason);
          return decision;
        };
        const bridge = new ClineApprovalBridge(approvals, decide, this.log);
        undo.push(() => bridge.stop());
      }
      args.push('-c', minimalContext ? await folder.folder('empty') : projectPath);
      // A single word is taken for a command.
      args.push('--', /\s/.test(prompt.text) ? prompt.text : `${prompt.text}\n`);
      this.#turns.set(session.id, turn);
      return {
        command: this.program,
        args,
        env,
        parseStderrJson: true,
        ...(modelId && { provenanceModelId: modelId }),
        suppressIdle: () => this.awaitsContinuation(session.id),
        // The turn leaves the map before it is closed, but this closure still holds it, so its
        // open calls and uncounted usage still reach the session.
        onProcessExit: () => {
          cleanUp();
          this.#turns.delete(session.id);
          this.applyParseResult(turn.close(), session);
        },
      };
    } catch (error) {
      cleanUp();
      throw error;
    }
  }

  /**
   * The turn's own mapper goes first. It answers undefined for a record that it does not know, and
   * the mapper of the older format then tries it. An empty result means that the record was
   * understood, and ends the search.
   */
  protected parseJsonLine(value: unknown, { sessionId }: CliParseContext): CliParseResult | undefined {
    const turn = this.#turns.get(sessionId);
    if (!isRecord(value)) return undefined;
    if (value['type'] === 'run_result') this.#learnContextWindow(sessionId, recordOf(value, 'model') ?? {});
    const result = turn?.mapRecord(value) ?? mapClineRecord(value, sessionId);
    // Cline would go on with an option that it picks itself, so the process is stopped as soon as
    // the question is out.
    if (result?.events?.some(({ type }) => type === 'question.asked')) this.stopActiveProcess(sessionId);
    return result;
  }

  /**
   * Gives the model together with the flags that name it. With neither provider nor model chosen
   * there are no flags, and the choice is left to Cline. An added provider falls back to its first
   * model: if it lists `a` and `b`, the flags are `-P openai-compatible -m a`.
   */
  async #resolveModel({
    providerId,
    modelId: selected,
  }: ThreadSettings): Promise<{ custom?: BaseUrlProvider; modelId: string | undefined; args: string[] }> {
    const named = selected && selected !== 'default' ? selected : undefined;
    const option = (flag: string, value: string | undefined) => (value ? [flag, value] : []);
    if (!providerId || isOwnProvider(providerId)) {
      const modelId = named && providerId === CLINE_PASS_PROVIDER ? await this.#catalog.usablePassModel(named) : named;
      return { modelId, args: [...option('-m', modelId), ...option('-P', providerId)] };
    }
    const custom = await requireAddedProvider(this, this.#options.baseUrlProviders, providerId);
    const modelId = named ?? custom.models[0]?.id;
    return { custom, modelId, args: ['-P', CUSTOM_PROVIDER_KIND, ...option('-m', modelId)] };
  }

  /**
   * The event goes out only when `observeContextWindow` reports a change, so a result without a
   * model id or window, or with nothing new, stays silent.
   */
  #learnContextWindow(sessionId: string, model: UnknownRecord): void {
    const [modelId, window] = [textOf(model, 'id'), clineModelContextWindow(model)];
    if (!modelId || !window || !this.#catalog.observeContextWindow(modelId, window)) return;
    this.log.dev('Cline reported a model context window the catalog did not have', { sessionId, modelId, window });
    this.emit({ type: 'catalog.updated', harnessId: this.id });
  }
}

function isOwnProvider(providerId: string | undefined): boolean {
  return !providerId || providerId === CLINE_PROVIDER || providerId === CLINE_PASS_PROVIDER;
}

/** Nothing where the turn may do all it likes. */
function toolReviewOf(
  projectPath: string,
  { allowedTools, readOnly = false, settings }: TurnSendOptions,
  attached: readonly string[],
  judge: Awaited<ReturnType<NonNullable<TurnSendOptions['judge']>>> | undefined,
): ClineToolReview | undefined {
  // A turn with a shell works on the project's files.
  if (allowedTools && !allowedTools.includes('bash')) return reviewWebOnly(attached, allowedTools.length > 0);
  // A turn without a permission level counts as `auto_review`. A read-only turn is reviewed at
  // every level, even an unrestricted one.
  const isFree = !readOnly && isUnrestrictedLevel(settings.permissionLevel ?? 'auto_review');
  return isFree ? undefined : reviewByPolicy(projectPath, readOnly, judge);
}
