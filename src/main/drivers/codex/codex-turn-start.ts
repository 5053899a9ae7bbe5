/*
 * Starting a turn joins two kinds of state: the conversation that an app server holds loaded, and
 * the turn about to run in it. The path is to close a leftover turn, find a server that fits the
 * provider and sign-in, load, resume, copy or open the conversation there, register the turn as
 * active, and send the prompt. Settings fixed at loading go into a config whose serialized form is
 * kept per conversation, so an unchanged one is reused without a request. Sandbox, approval,
 * effort and instructions travel with the turn instead. The driver's maps of active turns and
 * native conversations are shared with its other units.
 */
import { isDeepStrictEqual } from 'node:util';
import { retry } from '../../../lib/async/timing.ts';
import { formatHistoryRecap } from '../../../lib/conversation/history-recap.ts';
import { isUnrestrictedLevel } from '../../../lib/permission-level.ts';
import type { TurnSendOptions } from '../../../lib/types/driver.ts';
import type { ThreadSettings } from '../../../lib/types/thread.ts';
import type { PreparedUtilityRuntime } from '../../../lib/types/utility.ts';
import { isRecord, type UnknownRecord } from '../../../lib/validation.ts';
import { recordOf, textOf } from '../../../lib/wire-readers.ts';
import { OWNED_SESSION_MARKER } from '../../base/process-ownership.ts';
import { requireAddedProvider } from '../added-provider.ts';
import { type CliSessionRecord, goOnAs } from '../cli-session.ts';
import { codexEffort } from './codex-models.ts';
import { questionTool } from '../question-tool.ts';
import { codexSandboxPolicy } from './codex-prompts.ts';
import {
  CODEX_COMPACT_LINE_SHARE,
  customProviderId,
  nativeModelId,
  OPENAI_PROVIDER,
  serviceTierFor,
} from './codex-settings.ts';
import { CODEX_TOOL_OUTPUT_TOKEN_LIMIT } from './codex-stream-fold.ts';
import type { TurnStart } from '../persistent-cli.ts';
import { resolveRuntimePlaceholders } from '../utility-runtimes.ts';
import { prependHistoryRecap, resolveFastModelId } from '../prompt-text.ts';
import type { ActiveAppServerTurn, AppServerHost, LoadedThread } from './codex-app-server.ts';
import type { CodexBaseHost } from './codex-base-host.ts';
import type { CodexProviderOverlay } from './codex-driver-catalog.ts';
import type { CodexDriver } from './codex-driver.ts';
import { transferPath } from './codex-driver-sessions.ts';
import { projectInstructions, projectTrust, readAtLoading } from './codex-project-trust.ts';
import { strictSchema } from './strict-schema.ts';

const SIGN_IN_REQUIRED = 'Codex sign-in required. Sign in, then retry this message.';

/**
 * Goes in front of the current instructions when they differ from those the conversation was
 * loaded with. With empty instructions it stands alone, which is why it says what nothing
 * following means.
 */
const CHANGED_INSTRUCTIONS =
  "The project's AGENTS.md has changed. What follows replaces all that it said before; if nothing follows, it is gone.";

/** Asks for everything but what only reads, so that the app can judge it. */
const ASK_FIRST = 'untrusted';
const NEVER_ASK = 'never';
/** Commands stay in their sandbox and never ask to leave it; tool servers still ask. */
const READ_ONLY_POLICY = {
  granular: {
    sandbox_approval: false,
    rules: false,
    skill_approval: false,
    request_permissions: false,
    mcp_elicitations: true,
  },
};

/** What a server was told of a provider: its address, and the variables with its key and headers. Its name changes nothing. */
function settingsOf(providerId: string, { args, env }: CodexProviderOverlay): unknown {
  // The closing dot keeps out providers whose id merely begins the same: for the id "ab",
  // arguments of "abc" don't match.
  const prefix = `model_providers.${providerId}.`;
  const own = args.filter((arg) => arg.startsWith(prefix) && !arg.startsWith(`${prefix}name=`));
  // A variable counts only when one of the provider's own arguments holds its name in quotes. Its
  // value is kept beside the name, so a changed key makes two results unequal even though the
  // arguments are the same.
  return [own, Object.entries(env).filter(([name]) => own.some((arg) => arg.includes(`"${name}"`)))];
}

/** Starts a session's turn on the app server of its project. */
export class CodexTurnStarter {
  readonly #driver: CodexDriver;
  readonly #base: CodexBaseHost;

  constructor(driver: CodexDriver, base: CodexBaseHost) {
    this.#driver = driver;
    this.#base = base;
  }

  /**
   * Resolves once the turn has been handed to the server, not when it is answered. A stop can
   * arrive during any of the waits, so it is checked before the load, after it, and again once the
   * turn has begun.
   */
  async start(projectPath: string, options: TurnSendOptions, start: TurnStart): Promise<void> {
    const { sessionId, settings } = options;
    const { activeTurns, units } = this.#driver;
    const session = await this.#base.requireSession(projectPath, sessionId);
    const last = activeTurns.get(sessionId);
    if (last) {
      // Left over when the engine gave a silent turn up.
      await units.turns.abort(projectPath, sessionId);
      // One that has its answer may still wait for its quota, and would then close the calls of this one.
      await units.runtime.finishAppServerTurn(last);
    }
    // The fast model is asked for only with the built-in provider; any other provider gets the
    // normal one even in fast mode.
    const model = resolveFastModelId(
      settings.modelId,
      settings.inferenceMode === 'fast' && settings.providerId === OPENAI_PROVIDER ? 'fast' : 'normal',
    );
    this.#base.setTurnProvenance(sessionId, settings.providerId, model, settings.thinkingLevel);
    // Taken before the user's message is added, so the turn's own messages begin with it. With
    // four earlier messages the offset is 4, and slicing from there leaves those four out.
    const messageOffset = session.messages.length;
    this.#base.appendUserMessage(session, options);
    const loadsProject = await this.#driver.mayLoadProject(projectPath, options);
    // What the project's trust adds is spread last and so wins over a thread setting of the same
    // key.
    const config = { ...this.#threadConfig(sessionId, settings), ...(await projectTrust(projectPath, loadsProject)) };
    // Nothing may be waited for from here on until the turn holds the server.
    const host = await this.#hostFor(projectPath, settings);
    const loaded = start.stopped ? undefined : await this.#loadThread(host, projectPath, session, settings, config);
    if (!loaded || start.stopped) {
      // No turn has been registered at this point whose end could report the session as idle, so
      // it is reported here.
      this.#base.emit({ type: 'session.idle', sessionId });
      return;
    }
    const active: ActiveAppServerTurn = {
      host,
      session,
      nativeThreadId: loaded.threadId,
      providerId: settings.providerId,
      messageOffset,
      children: new Map(),
      begun: Promise.withResolvers(),
      ended: Promise.withResolvers(),
      completionReceived: false,
      finished: false,
    };
    // From here on a second start for this session finds this turn and closes it before beginning
    // its own.
    activeTurns.set(sessionId, active);
    // The last message is the one that is being sent.
    const recap = options.historyRecap || (loaded.isForgotten && formatHistoryRecap(session.messages.slice(0, -1)));
    try {
      const text = prependHistoryRecap(options.text, recap || undefined);
      await units.turns.begin(active, {
        threadId: loaded.threadId,
        input: await units.driver.codexInput(text, options.attachments, sessionId),
        ...(options.userMessageId !== undefined && { clientUserMessageId: options.userMessageId }),
        ...(await this.#turnSettings(projectPath, options, loaded, loadsProject)),
      });
      // Cleared only after the server took the turn. If beginning fails, the mark stays with the
      // loaded conversation and the next try sends the recap again. It is deleted from the map
      // because what was returned by the load is a copy.
      delete host.threads.get(loaded.threadId)?.isForgotten;
    } catch (error) {
      // Its server may have died and closed the turn already.
      if (active.finished) return;
      active.finished = true;
      // Taken out by hand because the turn never began; left in, it would be treated as a leftover
      // by the next start.
      activeTurns.delete(sessionId);
      throw error;
    } finally {
      // Resolved after a failure too, so that nobody who waits for the beginning hangs.
      active.begun.resolve();
    }
    // Catches a stop that came while the turn was being sent, when the earlier checks had already
    // passed.
    if (start.stopped) await units.turns.abort(projectPath, sessionId);
  }

  /** A server that knows the turn's provider, with a user who is signed in. */
  async #hostFor(projectPath: string, settings: ThreadSettings): Promise<AppServerHost> {
    const { runtime, catalog } = this.#driver.units;
    const custom = customProviderId(settings);
    if (custom !== undefined) {
      const { name } = await requireAddedProvider(this.#driver, this.#driver.baseUrlProviders, custom);
      // The settings as they are now are compared with those the running server was given when it
      // started. Only a difference that concerns this provider leads to a restart.
      const wanted = settingsOf(custom, await catalog.customProviderOverlay(custom));
      const host = await runtime.ensureAppServerHost(projectPath);
      if (isDeepStrictEqual(settingsOf(custom, host.providers), wanted)) return host;
      // Counts as done when the old server is gone or could be stopped as idle; otherwise it
      // throws, so that the retry goes on. The error of the last try is what the user reads.
      const renewed = async () => {
        // Another turn may have replaced it meanwhile.
        if (host.stopped || runtime.stopResidentHostForPathIfIdle(projectPath)) return;
        throw new Error(
          `Codex is at work in this project and doesn’t know the present settings of ${name} yet. Send this again once its other turns there have ended.`,
        );
      };
      // It may only have been asked something.
      await retry(renewed, { delaysMs: [100, 400, 1_500] });
      return runtime.ensureAppServerHost(projectPath);
    }
    let host = await runtime.ensureAppServerHost(projectPath);
    // A server that was refused its sign-in is replaced, but only if it is idle; otherwise it is
    // kept and asked below.
    if (host.signInRefused && runtime.stopResidentHostForPathIfIdle(projectPath))
      host = await runtime.ensureAppServerHost(projectPath);
    if (!(await this.#isSignedOut(host))) return host;
    // It knows the sign-in it began with, and only a new one tells whether the user has signed in since.
    const latest = await runtime.createAppServerHost(projectPath);
    const isStillSignedOut = await this.#isSignedOut(latest);
    // Stopped before the result is looked at, so the extra server outlives neither outcome.
    runtime.stopAppServerHost(latest, 'Codex sign-in check completed');
    if (isStillSignedOut) throw new Error(SIGN_IN_REQUIRED);
    // Reached only when the new server found an account that the resident one lacks, so a restart
    // lets the resident one pick it up.
    await runtime.restartAfterAuthentication(projectPath);
    return runtime.ensureAppServerHost(projectPath);
  }

  async #isSignedOut(host: AppServerHost): Promise<boolean> {
    const answer = await this.#driver.units.runtime
      .appServerRequest(host, 'account/read', { refreshToken: false })
      .catch((): UnknownRecord => ({}));
    // Both answers are needed. A failed request becomes an empty record, whose account is
    // undefined and not null, so it counts as signed in and the turn goes on.
    return answer['account'] === null && answer['requiresOpenaiAuth'] === true;
  }

  /** The turn is not under way yet, and still nobody may take its server for idle. */
  async #loadThread(
    host: AppServerHost,
    ...of: [projectPath: string, session: CliSessionRecord, settings: ThreadSettings, config: UnknownRecord]
  ): Promise<LoadedThread & { threadId: string }> {
    // A count and not a flag, since several sessions may load on one server at once. The decrement
    // sits in a finally block, as a failed load would otherwise keep the server looking busy.
    host.startingTurns += 1;
    try {
      return await this.#openThread(host, ...of);
    } finally {
      host.startingTurns -= 1;
    }
  }

  /** Makes the server hold the session's conversation, with the provider and tools of this turn. */
  async #openThread(
    host: AppServerHost,
    projectPath: string,
    session: CliSessionRecord,
    settings: ThreadSettings,
    config: UnknownRecord,
  ): Promise<LoadedThread & { threadId: string }> {
    const { runtime } = this.#driver.units;
    const provider = customProviderId(settings);
    // One string for all that is fixed at loading. If the provider, any config value or what the
    // project supplies at loading changes, it no longer matches and the conversation is loaded
    // anew.
    const setup = JSON.stringify([provider, config, await readAtLoading(projectPath, this.#driver.codexHomeKey())]);
    const native = session.nativeSessionId;
    const known = native === undefined ? undefined : host.threads.get(native);
    // The stored entry is spread into the result, so a forgotten mark that is still pending comes
    // along and the recap is sent.
    if (native !== undefined && known?.setup === setup) return { threadId: native, ...known };
    const instructions = await projectInstructions(projectPath);
    // A loaded conversation keeps the settings it was loaded with.
    if (native !== undefined && known !== undefined) {
      await runtime.appServerRequest(host, 'thread/unsubscribe', { threadId: native });
      // It watches the folders of skills, but hears of a new one late.
      await runtime.appServerRequest(host, 'skills/list', { cwds: [projectPath], forceReload: true }).catch(() => {});
    }
    const common = { cwd: projectPath, config, ...(settings.modelId && { model: nativeModelId(settings) }) };
    // Ends up false when the session has no conversation yet, undefined when its conversation
    // proved lost, and otherwise the server's answer. The first two both lead to a new
    // conversation below.
    const kept =
      native !== undefined &&
      (await this.#resume(host, session, native, provider, common).catch(async (error: unknown) => {
        // The loss is accepted when the server says so, or when the driver finds no native history
        // for the session. Any other failure is thrown on, so a passing error doesn't cost the
        // user a conversation that still exists.
        const isGone = error instanceof Error && /no rollout found/i.test(error.message);
        if (!isGone && (await this.#driver.holdsNativeHistory(projectPath, session.id))) throw error;
        delete session.nativeSessionId;
      }));
    const answer =
      kept ||
      (await runtime.appServerRequest(host, 'thread/start', {
        ...common,
        ...(provider !== undefined && { modelProvider: provider }),
        dynamicTools: await this.#dynamicTools(session.id),
      }));
    const threadId = textOf(recordOf(answer, 'thread') ?? {}, 'id');
    if (threadId === undefined) throw new Error('Codex did not name the conversation it opened');
    const model = textOf(answer, 'model');
    // Tells a lost conversation from a first one. The id was read before the catch deleted it from
    // the session: one that had an id and could not be resumed is forgotten and gets a recap,
    // while a fresh session had none and gets no recap.
    const isForgotten = native !== undefined && !kept;
    const loaded = { setup, instructions, ...(model !== undefined && { model }), ...(isForgotten && { isForgotten }) };
    goOnAs(session, threadId);
    // The instructions are kept along with the setup so that each later turn can tell whether they
    // have changed since loading.
    host.threads.set(threadId, loaded);
    this.#driver.threadSessionsByNativeId.set(threadId, { projectPath, sessionId: session.id });
    // Kept at once: after a crash the conversation is resumed by it.
    await this.#base.persistSession(session);
    return { threadId, ...loaded };
  }

  /** A conversation stays with its provider and its writer; for another of either a copy goes on. */
  async #resume(
    host: AppServerHost,
    session: CliSessionRecord,
    threadId: string,
    provider: string | undefined,
    common: UnknownRecord,
  ): Promise<UnknownRecord> {
    const { runtime } = this.#driver.units;
    const fork = (modelProvider: string | undefined) =>
      runtime.appServerRequest(host, 'thread/fork', {
        threadId,
        excludeTurns: true,
        ...common,
        ...(modelProvider !== undefined && { modelProvider }),
      });
    // A transfer record that names this very conversation means a copy at once, without resuming
    // the original. A missing or unreadable record leads to the ordinary resume.
    const transfer: unknown = await this.#base.storage.read(transferPath(session.id)).catch(() => undefined);
    if (isRecord(transfer) && transfer['nativeThreadId'] === threadId) return fork(provider);
    const answer = await runtime.appServerRequest(host, 'thread/resume', { threadId, excludeTurns: true, ...common });
    const current = textOf(answer, 'modelProvider');
    // Without a custom provider, whichever provider is not custom will do; with one, the ids must
    // be equal.
    const isOwn = provider === undefined ? !(await this.#driver.isCustomProvider(current)) : current === provider;
    if (isOwn) return answer;
    // Resuming was needed to learn the provider, but it also loaded the original, which is let go
    // before the copy is made.
    await runtime.appServerRequest(host, 'thread/unsubscribe', { threadId });
    // The provider is named even when it is the default, because the copy is meant to leave the
    // one that the original was using.
    return fork(provider ?? (await this.#defaultProvider(host)));
  }

  async #defaultProvider(host: AppServerHost): Promise<string> {
    const answer = await this.#driver.units.runtime.appServerRequest(host, 'config/read', {});
    return textOf(recordOf(answer, 'config') ?? {}, 'model_provider') ?? OPENAI_PROVIDER;
  }

  /** Settings that hold from the moment a conversation is loaded. */
  #threadConfig(sessionId: string, settings: ThreadSettings): Record<string, unknown> {
    const runtime = this.#base.utilityRuntime(sessionId);
    const window = this.#driver.units.prompting.codexContextWindowOverride(settings);
    // Later entries win: the runtime's variables replace the command's, and the marker comes last
    // so that neither can change which session owns a process.
    const environment = {
      ...this.#driver.commandEnvironments.get(sessionId),
      ...runtime?.env,
      [OWNED_SESSION_MARKER]: sessionId,
    };
    const servers = runtime ? (this.#driver.utilityServers.get(sessionId) ?? {}) : {};
    const config: Record<string, unknown> = {
      tool_output_token_limit: CODEX_TOOL_OUTPUT_TOKEN_LIMIT,
      // Codex asks for a program that it starts, and not for what it then types into it.
      ...(!isUnrestrictedLevel(settings.permissionLevel ?? 'auto_review') && { 'features.unified_exec_tty': false }),
      ...(window !== undefined && {
        model_context_window: window,
        model_auto_compact_token_limit: Math.floor(window * CODEX_COMPACT_LINE_SHARE),
      }),
    };
    // Each variable gets a dotted key of its own: PORT becomes shell_environment_policy.set.PORT.
    // Server fields below are flattened in the same way.
    for (const [name, value] of Object.entries(environment)) config[`shell_environment_policy.set.${name}`] = value;
    for (const [key, server] of Object.entries(servers)) {
      for (const [field, value] of Object.entries(server)) config[`mcp_servers.${key}.${field}`] = value;
    }
    // Placeholders are resolved after everything is gathered, so variables and server fields are
    // both covered.
    return runtime ? this.#resolved(config, runtime) : config;
  }

  #resolved(config: Record<string, unknown>, runtime: PreparedUtilityRuntime): Record<string, unknown> {
    // Walks arrays and nested records and replaces strings only; keys, numbers and booleans stay
    // as they are.
    const resolve = (value: unknown): unknown => {
      if (typeof value === 'string') return resolveRuntimePlaceholders(value, runtime);
      if (Array.isArray(value)) return value.map(resolve);
      return isRecord(value)
        ? Object.fromEntries(Object.entries(value).map(([key, each]) => [key, resolve(each)]))
        : value;
    };
    return Object.fromEntries(Object.entries(config).map(([key, value]) => [key, resolve(value)]));
  }

  async #dynamicTools(sessionId: string): Promise<UnknownRecord[]> {
    const tools = [questionTool(await this.#driver.questionCap()), ...this.#driver.units.tools.listedTools(sessionId)];
    // Only these fields are sent; whatever else a tool carries stays in the app.
    return tools.map(({ name, description, inputSchema }) => ({ type: 'function', name, description, inputSchema }));
  }

  async #turnSettings(
    projectPath: string,
    options: TurnSendOptions,
    loaded: LoadedThread,
    loadsProject: boolean,
  ): Promise<UnknownRecord> {
    const { settings, readOnly = false, systemPrompt, structuredOutput } = options;
    const ofProject = await projectInstructions(projectPath);
    // Three cases follow. If the server loads the project's instructions itself and they are
    // unchanged, nothing is added; if they changed, they follow the notice; if it doesn't load
    // them, they are sent plainly with each turn.
    const isRead = loadsProject && ofProject === loaded.instructions;
    const change = loadsProject ? `${CHANGED_INSTRUCTIONS}\n\n${ofProject}` : ofProject;
    const instructions = [systemPrompt, isRead ? '' : change].filter(Boolean);
    const permissionLevel = settings.permissionLevel ?? 'auto_review';
    const sandboxPolicy = await codexSandboxPolicy(projectPath, readOnly, permissionLevel);
    // The approval policy follows from the sandbox and not directly from the permission level, so
    // the two can't disagree.
    const approvalPolicy = { readOnly: READ_ONLY_POLICY, dangerFullAccess: NEVER_ASK, workspaceWrite: ASK_FIRST }[
      sandboxPolicy.type
    ];
    // Without a chosen model, the one that the server named at loading is used, since the
    // collaboration mode below needs a model.
    const model = settings.modelId ? nativeModelId(settings) : loaded.model;
    const known = this.#driver.codexWindowsByHome.get(this.#driver.codexHomeKey())?.catalog.get(model ?? '');
    const effort = codexEffort(settings.thinkingLevel, known?.efforts);
    return {
      cwd: projectPath,
      approvalPolicy,
      approvalsReviewer: 'user',
      sandboxPolicy,
      serviceTier: serviceTierFor(settings),
      ...(model !== undefined && { model }),
      ...(effort !== undefined && { effort }),
      ...(structuredOutput && { outputSchema: strictSchema(structuredOutput.schema) }),
      // The only instructions that can change from turn to turn and outlast a compaction.
      ...(model !== undefined && {
        collaborationMode: {
          mode: 'default',
          settings: {
            model,
            reasoning_effort: effort ?? null,
            developer_instructions: instructions.join('\n\n') || null,
          },
        },
      }),
    };
  }
}
