/*
 * Runs many agent sessions in one process and speaks for all of them through one line writer. Each
 * line given to take is parsed and dispatched without waiting for earlier ones, and its response
 * carries the request's id, so responses may come in another order than their requests. Commands
 * find their session by key in a shared map: a build makes the session, entering it binds its
 * extensions and adds it to the map, and disposal takes it out. Dialogs that extensions open wait
 * in a second map until a ui_response, an abort signal or the end of their session settles them.
 */
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type * as Pi from '@earendil-works/pi-coding-agent';
import { errorText } from '../../../../lib/error-text.ts';
import { isForSystemSettings } from '../../../../lib/connection-failure.ts';
import type { UnknownRecord } from '../../../../lib/validation.ts';
import type { PiDialogAnswer } from '../pi-client.ts';
import { toWireEvent } from '../pi-wire-event.ts';
import { nativePiSessionDir } from '../transcripts/transcript-source.ts';
import {
  type CreateSessionCommand,
  parseHostLine,
  type PiHostCommand,
  type PiHostLine,
  type PiHostRequest,
  type PiHostSessionState,
} from './host-protocol.ts';
import { createHostUiContext } from './host-ui-context.ts';

const SOURCE = { source: 'rpc' } as const;
/** What an extension has not done by then it may go on with, but nobody waits for it. */
const GOODBYE_MS = 10_000;

/**
 * The creation stays beside the session because a rebuild starts from it again. Its agentDir is
 * required here, as #create has already filled in the default.
 */
interface HostedSession {
  session: Pi.AgentSession;
  creation: CreateSessionCommand & { agentDir: string };
}

/** Many sessions of Pi in one process. No line and no failure of a command ends it. */
export class PiSessionHost {
  readonly #library: typeof Pi;
  readonly #write: (line: PiHostLine) => void;
  /**
   * A key is here from the end of #enter until #disposeSession begins. Outside that span #require
   * refuses its commands as for an unknown session.
   */
  readonly #sessions = new Map<string, HostedSession>();
  /**
   * By dialog id. The key names the session that asked, so that #answer can refuse a response sent
   * for another one.
   */
  readonly #dialogs = new Map<string, { key: string; answer(answer: PiDialogAnswer): void }>();
  /** Counts on over every build of a session, so that no open dialog's id comes again. */
  #dialogCount = 0;

  constructor(library: typeof Pi, write: (line: PiHostLine) => void) {
    this.#library = library;
    this.#write = write;
  }

  /** Starts the line's command at once, whatever else is under way. */
  take(line: string): void {
    if (line.trim() === '') return;
    const parsed = parseHostLine(line);
    // The promise may go unawaited, since #handle turns a failed command into a response with ok
    // false.
    if ('request' in parsed) void this.#handle(parsed.request);
    else if (parsed.id === undefined) this.notice(undefined, parsed.error);
    else this.#write({ type: 'response', ...parsed, id: parsed.id, ok: false });
  }

  async #handle({ id, sessionId, command }: PiHostRequest): Promise<void> {
    try {
      // The command is awaited before the write, so a synchronous throw and a later rejection both
      // end in the catch, and one request gets one response.
      this.#write({ type: 'response', id, sessionId, ok: true, data: await this.#dispatch(sessionId, command) });
    } catch (error) {
      this.#write({ type: 'response', id, sessionId, ok: false, error: errorText(error) });
    }
  }

  notice(sessionId: string | undefined, message: string): void {
    this.#write({ type: 'host_notice', sessionId, level: 'error', message });
  }

  async dispose(): Promise<void> {
    // Sessions end side by side, and one that fails does not stop the others. The worker exits
    // 1,000 ms after calling this, sooner than the 10,000 ms that a single goodbye may take.
    await Promise.allSettled([...this.#sessions.keys()].map((key) => this.#disposeSession(key)));
  }

  /**
   * The order of the checks matters: the first three commands do without a session of their own,
   * and create_session must be caught before #run, which requires the key to exist already.
   */
  #dispatch(key: string | undefined, command: PiHostCommand): unknown {
    if (command.type === 'get_commands') return { commands: [] };
    if (command.type === 'list_sessions') return this.#listSessions();
    if (command.type === 'ui_response') return { resolved: this.#answer(key, command.requestId, command.response) };
    if (key === undefined) throw new Error('This command requires a sessionId');
    if (command.type === 'create_session') return this.#create(key, command);
    if (command.type === 'dispose_session') return this.#disposeSession(key);
    return this.#run(key, command);
  }

  async #run(key: string, command: PiHostCommand): Promise<unknown> {
    const { session } = this.#require(key);
    switch (command.type) {
      case 'prompt':
        return this.#prompt(key, command);
      case 'steer':
        return { disposition: await session.steer(command.message, command.images, SOURCE) };
      case 'follow_up':
        return { disposition: await session.followUp(command.message, command.images, SOURCE) };
      case 'abort':
        return session.abort();
      case 'clear_queue':
        return session.clearQueue();
      case 'get_messages':
        return session.messages;
      case 'get_session_stats':
        return session.getSessionStats();
      case 'get_available_models':
        return { models: session.modelRuntime.getAvailableSnapshot() };
      case 'set_auto_compaction':
        session.setAutoCompactionEnabled(command.enabled);
        return { enabled: session.autoCompactionEnabled };
      case 'set_auto_retry':
        session.setAutoRetryEnabled(command.enabled);
        return { enabled: session.autoRetryEnabled };
      case 'compact':
        return session.compact(command.instructions);
      case 'set_model':
        // An unknown model throws before the session is touched, so the present one stays.
        await session.setModel(findModel(session.modelRuntime, command.provider, command.modelId));
        break;
      case 'set_thinking_level':
        session.setThinkingLevel(command.level);
        break;
      case 'new_session':
        await this.#rebuild(key, undefined);
        break;
      case 'switch_session':
        await this.#rebuild(key, command.sessionPath);
        break;
      default:
    }
    // Reached by the cases that break and by commands without a case. The state is looked up by
    // key again because after a rebuild the session held above is the disposed one.
    return this.#stateOf(key);
  }

  /** Answers once Pi has decided what becomes of the prompt; its run goes on. */
  #prompt(key: string, { message, images, streamingBehavior }: PiHostCommand & { type: 'prompt' }): Promise<unknown> {
    // Settled by whichever comes first: the preflight result resolves it, a failure before that
    // rejects it. A failure after it can no longer change the response and goes out as a notice
    // for this session.
    const { promise, resolve, reject } = Promise.withResolvers();
    let isAnswered = false;
    const preflightResult = (disposition: unknown): void => {
      isAnswered = true;
      resolve({ disposition });
    };
    this.#require(key)
      .session.prompt(message, { ...SOURCE, images, streamingBehavior, preflightResult })
      .catch((error: unknown) => (isAnswered ? this.notice(key, errorText(error)) : reject(error)));
    return promise;
  }

  async #create(key: string, command: CreateSessionCommand): Promise<PiHostSessionState> {
    if (this.#sessions.has(key)) throw new Error(`Session already exists: ${key}`);
    // Set before the build, so that what is loaded there finds these variables. The environment
    // belongs to the whole process, not to one session.
    Object.assign(process.env, command.sessionEnv);
    const creation = { ...command, agentDir: command.agentDir ?? this.#library.getAgentDir() };
    await this.#enter(key, { creation, session: await this.#build(key, creation) });
    return this.#stateOf(key);
  }

  /** Over another transcript, with the model that the session has now. Pi's extensions cannot outlive their session. */
  async #rebuild(key: string, sessionPath: string | undefined): Promise<void> {
    const { creation, session: old } = this.#require(key);
    const now = { sessionPath, model: modelOf(old), thinkingLevel: old.thinkingLevel };
    // Built while the old session still stands, so a failed build leaves that one in use. The
    // spread order counts: for new_session the undefined sessionPath replaces the one in creation,
    // which would otherwise open the first transcript again. The old session lends its model
    // runtime and settings manager, so changed settings carry over.
    const session = await this.#build(key, { ...creation, ...now }, old);
    await this.#disposeSession(key);
    await this.#enter(key, { creation, session });
  }

  async #build(key: string, creation: HostedSession['creation'], old?: Pi.AgentSession): Promise<Pi.AgentSession> {
    const library = this.#library;
    const { cwd, agentDir, sessionPath, model, thinkingLevel, tools } = creation;
    const services = await library.createAgentSessionServices({
      cwd,
      agentDir,
      modelRuntime: old?.modelRuntime,
      settingsManager: old?.settingsManager ?? this.#settingsOf(creation),
      resourceLoaderOptions: {
        additionalExtensionPaths: creation.extensionPaths,
        extensionFactories: this.#builtInExtensions(agentDir),
        noThemes: true,
      },
    });
    const { errors } = services.resourceLoader.getExtensions();
    for (const { path, error } of errors) {
      const message = `Extension failed to load: ${path}: ${error}`;
      // Without the app's own extension Pi would run every tool unasked.
      if (creation.extensionPaths?.includes(path)) throw new Error(message);
      this.notice(key, message);
    }
    const folder = nativePiSessionDir(agentDir, cwd);
    // Without a sessionPath a new transcript is begun in the folder. A model that the runtime does
    // not know throws here, while no model at all is passed on as undefined.
    const { session } = await library.createAgentSessionFromServices({
      services,
      sessionManager: sessionPath
        ? library.SessionManager.open(sessionPath, folder, cwd)
        : library.SessionManager.create(cwd, folder),
      model: model && findModel(services.modelRuntime, model.provider, model.id),
      thinkingLevel,
      tools,
    });
    return session;
  }

  /** What a session changes stays with it: the files belong to the user's own Pi too. */
  #settingsOf({ cwd, agentDir, projectTrusted }: HostedSession['creation']): Pi.SettingsManager {
    const files = { global: join(agentDir, 'settings.json'), project: join(cwd, '.pi/settings.json') };
    const changed = new Map<string, string>();
    // An absent projectTrusted counts as false.
    return this.#library.SettingsManager.fromStorage(
      {
        withLock(scope, change) {
          const file = files[scope];
          // Until a scope's first change each call reads the file anew, and a missing file gives
          // undefined. After that the changed text in the map wins, so later edits on disk no
          // longer reach this session. Nothing is written to disk.
          const next = change(changed.get(file) ?? (existsSync(file) ? readFileSync(file, 'utf8') : undefined));
          if (next !== undefined) changed.set(file, next);
        },
      },
      { projectTrusted: projectTrusted === true },
    );
  }

  #builtInExtensions(agentDir: string): Pi.InlineExtension[] {
    const library = this.#library;
    const factories = {
      codemode: library.createCodemodeExtension(),
      'tool-search': library.createToolSearchExtension(),
      // It reads the servers of the process's own account, which are no other account's business.
      ...(agentDir === library.getAgentDir() && { mcp: library.createMcpExtension() }),
    };
    // The keys become the extensions' names. An agentDir equal to the library's default gives
    // three extensions, another gives two, since spreading false adds no key.
    return Object.entries(factories).map(([name, factory]) => ({ name, factory, builtin: true, replaceable: true }));
  }

  async #enter(key: string, hosted: HostedSession): Promise<void> {
    const { session, creation } = hosted;
    // A request that is merely told gets a fresh id that is not in #dialogs, so a response to it
    // would answer resolved: false.
    const tell = (request: UnknownRecord, id = this.#nextDialogId(key)): void =>
      this.#write({ type: 'ui_request', sessionId: key, request: { ...request, id } });
    const ask = (request: UnknownRecord, signal?: AbortSignal) =>
      new Promise<PiDialogAnswer>((answer) => {
        // A signal that has already fired sends no further abort event, so the dialog is cancelled
        // here and never written out.
        if (signal?.aborted) return answer({ cancelled: true });
        const id = this.#nextDialogId(key);
        this.#dialogs.set(id, { key, answer });
        signal?.addEventListener('abort', () => this.#answer(key, id, { cancelled: true }), { once: true });
        tell(request, id);
      });
    // Subscribed before the extensions are bound, so that events during the binding are passed on
    // too.
    session.subscribe((event) => {
      // What is paid for is tried again by the app, which counts, and has Pi try again with the next prompt.
      if (isLeftToApp(event)) session.setAutoRetryEnabled(false);
      this.#write({ type: 'event', sessionId: key, event: toWireEvent(event) });
    });
    try {
      // Extensions may open dialogs while they bind. These can be answered although the session is
      // not yet in #sessions, because a ui_response looks only in #dialogs.
      await session.bindExtensions({
        mode: 'rpc',
        uiContext: creation.dialogs && createHostUiContext({ ask, tell }),
        onError: (failure) =>
          this.#write({ type: 'event', sessionId: key, event: { ...failure, type: 'extension_error' } }),
      });
    } catch (error) {
      // The session never reached the map, so nothing else would dispose of it.
      session.dispose();
      throw error;
    }
    this.#sessions.set(key, hosted);
  }

  async #disposeSession(key: string): Promise<void> {
    const session = this.#sessions.get(key)?.session;
    if (!session) return;
    // Taken out before any waiting, so that new commands are refused and a second disposal returns
    // at once.
    this.#sessions.delete(key);
    // Goes over the dialogs of all sessions; #answer passes over those with another key.
    // Extensions waiting on a dialog are thus released before the goodbye.
    for (const id of this.#dialogs.keys()) this.#answer(key, id, { cancelled: true });
    // Ends its commands now, however long its extensions take to say goodbye.
    session.agent.abort();
    try {
      const goodbye = session.extensionRunner.emit({ type: 'session_shutdown', reason: 'quit' });
      // The timer does not keep the process alive. Should the goodbye reject, the session is still
      // disposed of and the error goes to the caller.
      await Promise.race([goodbye, sleep(GOODBYE_MS, undefined, { ref: false })]);
    } finally {
      session.dispose();
    }
  }

  #answer(key: string | undefined, id: string, answer: PiDialogAnswer): boolean {
    const dialog = this.#dialogs.get(id);
    if (!dialog || dialog.key !== key) return false;
    // Removed before it is answered, so a late response or abort finds nothing and gets false.
    this.#dialogs.delete(id);
    dialog.answer(answer);
    return true;
  }

  #nextDialogId(key: string): string {
    // One count serves all sessions: a first dialog of session a is a-1, and the next, of session
    // b, is b-2.
    this.#dialogCount += 1;
    return `${key}-${this.#dialogCount}`;
  }

  #require(key: string): HostedSession {
    const hosted = this.#sessions.get(key);
    if (!hosted) throw new Error(`Unknown session: ${key}`);
    return hosted;
  }

  #listSessions() {
    return [...this.#sessions].map(([sessionId, { session, creation }]) => ({
      sessionId,
      nativeSessionId: session.sessionId,
      cwd: creation.cwd,
    }));
  }

  #stateOf(key: string): PiHostSessionState {
    const { session, creation } = this.#require(key);
    const { sessionFile } = session;
    return {
      sessionId: key,
      nativeSessionId: session.sessionId,
      sessionFile: sessionFile && existsSync(sessionFile) ? sessionFile : undefined,
      cwd: creation.cwd,
      agentDir: creation.agentDir,
      model: modelOf(session),
      thinkingLevel: session.thinkingLevel,
      isStreaming: session.isStreaming,
      isCompacting: session.isCompacting,
      messageCount: session.messages.length,
      pendingMessageCount: session.pendingMessageCount,
    };
  }
}

/** The answer failed after the model had begun it, or will never come. */
function isLeftToApp(event: Pi.AgentSessionEvent): boolean {
  if (event.type !== 'message_end' || event.message.role !== 'assistant') return false;
  const { stopReason, content, errorMessage = '' } = event.message;
  // An error with one content part already begun gives true; with no content the error text
  // decides. A stopReason other than error gives false. In this class only set_auto_retry can turn
  // the retry on again.
  return stopReason === 'error' && (content.length > 0 || isForSystemSettings(errorMessage));
}

/** Pi puts a placeholder where a session has none. */
function modelOf({ model, modelRuntime }: Pi.AgentSession): PiHostSessionState['model'] {
  // A placeholder is not found in the runtime and so becomes undefined, which lets a rebuild go on
  // without a model instead of failing in findModel.
  return model && modelRuntime.getModel(model.provider, model.id) && { provider: model.provider, id: model.id };
}

function findModel(runtime: Pi.ModelRuntime, provider: string, id: string) {
  const model = runtime.getModel(provider, id);
  if (!model) throw new Error(`Unknown model: ${provider}/${id}`);
  return model;
}
