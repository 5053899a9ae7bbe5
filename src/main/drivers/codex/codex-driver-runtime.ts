/*
 * Starts, shares, stops and replaces Codex's app servers, and closes the turns that run on them. A
 * project's server is started once through a queue and kept in the driver's maps; other work can
 * borrow it or use a short-lived one. Lines from the child go to the JSON-RPC peer, which passes
 * requests to the questions unit and notifications to their handler. A server that is lost is
 * first marked as stopped, then its waiters and turns are settled. Turns end through one path,
 * which closes open parts, lands usage, saves the session and reports it idle.
 */
import { stripVTControlCharacters } from 'node:util';
import { JSON_RPC_METHOD_NOT_FOUND, JsonRpcError, JsonRpcPeer } from '../../../lib/formats/json-rpc-peer.ts';
import { LineReader } from '../../../lib/formats/line-reader.ts';
import { parseJson } from '../../../lib/formats/parse-json.ts';
import { classifyProviderIssue, type ProviderIssue } from '../../../lib/providers/provider-issue.ts';
import { redact } from '../../../lib/secrets/redaction.ts';
import { SingleFlight } from '../../../lib/async/single-flight.ts';
import { lastText } from '../../../lib/text-bounds.ts';
import type { AgentMessage } from '../../../lib/types/agent-message.ts';
import { isRecord, type UnknownRecord } from '../../../lib/validation.ts';
import { listOf } from '../../../lib/wire-readers.ts';
import type { AwakeTimer } from '../../base/awake-timer.ts';
import { stopChild } from '../../base/process-group-stop.ts';
import { CODEX_HARNESS_ID, codexFailureIssue } from './codex-errors.ts';
import { usageFigures } from './codex-stream-fold.ts';
import { isEmptyReading, mapCodexRateLimits } from './codex-usage.ts';
import { INSTALL_ADVICE, startHarnessProcess } from '../harness-process.ts';
import { prepareHarnessInvocation } from '../harness-runtime.ts';
import { OneShotSpawnGate, waitForProcessExit } from '../persistent-cli-process.ts';
import { type ActiveAppServerTurn, type AppServerHost, isOver } from './codex-app-server.ts';
import type { CodexBaseHost } from './codex-base-host.ts';
import type { CodexDriver } from './codex-driver.ts';
import { CodexNotifications } from './codex-notifications.ts';
import { withoutProjectSettings } from './codex-project-trust.ts';
import { removeSandboxFolders } from './codex-sandbox-folders.ts';
import { openPartEvents, turnMessages } from './codex-turn-messages.ts';

const CODEX_APP_SERVER_REQUEST_TIMEOUT_MS = 60_000;
const CODEX_APP_SERVER_RESTART_DELAY_MS = 2_000;
/** A turn is not over before its quota has been read. */
const TURN_QUOTA_TIMEOUT_MS = 5_000;
/**
 * Counted per session and in a row: a turn that finishes without an error clears the count.
 */
const MAX_RECOVERIES = 3;
const MAX_STDERR = 4_000;
const EXIT_TIMEOUT_MS = 5_000;
const EXIT_GRACE_MS = 3_000;
/**
 * Time left after the exit for the pipes to close, before the loss is reported with whatever
 * stderr has arrived.
 */
const LAST_WORDS_MS = 250;
/** Codex takes these at once, whatever its network and its commands do. */
const TAKEN_AT_ONCE: ReadonlySet<string> = new Set(['turn/start', 'turn/steer', 'turn/interrupt']);
/** Outside of its plan mode Codex asks structured questions only when told that it may. */
const CODEX_DEFAULT_QUESTION_CONFIG = 'features.default_mode_request_user_input=true';
/** Newer releases keep no task list unless they are given its tool. */
const CODEX_TASK_LIST_CONFIG = 'tools.update_plan.enabled=true';
/** One server that hangs at its start must not hold up every project. */
const codexStartupQueue = new OneShotSpawnGate(3);

/** Codex's app servers: one for each project, shared by all its sessions. */
export class CodexDriverRuntime {
  readonly #driver: CodexDriver;
  readonly #base: CodexBaseHost;
  readonly #notifications: CodexNotifications;
  readonly #authenticationRestarts = new SingleFlight<void>();

  constructor(driver: CodexDriver, base: CodexBaseHost) {
    this.#driver = driver;
    this.#base = base;
    this.#notifications = new CodexNotifications(driver, base);
  }

  // Servers

  async ensureAppServerHost(projectPath: string): Promise<AppServerHost> {
    const { hostsByProjectPath, hostsStartingByProjectPath } = this.#driver;
    const resident = hostsByProjectPath.get(projectPath);
    if (resident && !resident.stopped) return resident;
    // Callers that come during a start share its promise, so a project does not get two servers.
    const starting = hostsStartingByProjectPath.get(projectPath) ?? this.#startResident(projectPath);
    hostsStartingByProjectPath.set(projectPath, starting);
    try {
      return await starting;
    } finally {
      // Each waiting caller passes here. The comparison keeps a late one from removing a newer
      // start.
      if (hostsStartingByProjectPath.get(projectPath) === starting) hostsStartingByProjectPath.delete(projectPath);
    }
  }

  /**
   * The server is added to appServerHosts but not made the project's own. Whoever calls this must
   * either register it there or stop it.
   */
  async createAppServerHost(projectPath: string): Promise<AppServerHost> {
    const { units } = this.#driver;
    const overlay = await units.catalog.customProviderOverlay();
    const args = [
      ...overlay.args,
      // All that the user allows comes with their conversations.
      ...(await withoutProjectSettings(projectPath)),
      'app-server',
      '-c',
      CODEX_DEFAULT_QUESTION_CONFIG,
      '-c',
      CODEX_TASK_LIST_CONFIG,
      ...(await units.panels.computerUseConfigArgs()),
      '--listen',
      'stdio://',
    ];
    // The overlay comes last, so its variables win over those of the process.
    const env = { ...(await this.#driver.processEnvironment()), ...overlay.env };
    const child = await startHarnessProcess(
      await prepareHarnessInvocation('codex', args, { cwd: projectPath, env }),
      this.#base.name,
    );
    // The callbacks use host before its declaration below. That works because nothing is read from
    // the child until #bindAppServer, and no request is sent before then.
    const peer = new JsonRpcPeer({
      name: 'Codex app-server',
      versioned: false,
      send: (message) => child.stdin.write(`${JSON.stringify(message)}\n`),
      onRequest: (method, params, id) =>
        units.questions.handleServerRequest(host, id, method, isRecord(params) ? params : {}),
      onNotification: (method, params) => this.#notifications.handle(host, method, isRecord(params) ? params : {}),
      onTimeout: (_id, method) => {
        // A timeout of one of these methods means that the server hangs, so the whole server is
        // given up. Other methods can be slow for good reasons, and their timeout leaves it
        // running.
        if (TAKEN_AT_ONCE.has(method)) this.#lose(host, 'Codex app-server stopped answering');
      },
    });
    const host: AppServerHost = {
      child,
      peer,
      providers: overlay,
      stderrBuffer: '',
      stopped: false,
      startingTurns: 0,
      changedFiles: new Map(),
      threads: new Map(),
    };
    // Registered before the handshake, so that a shutdown or dispose also finds a server that is
    // still starting.
    this.#driver.appServerHosts.add(host);
    this.#bindAppServer(host);
    this.#base.observeHarnessProcess(undefined, child, 'codex app-server', projectPath);
    try {
      const clientInfo = { name: 'reroruv', title: 'Reroruv', version: '1' };
      await this.appServerRequest(host, 'initialize', { clientInfo, capabilities: { experimentalApi: true } });
    } catch (error) {
      // Must be read before the stop below, which sets the same flag. A server stopped by the app
      // while its process was alive passes on the plain error; a child that died or failed to
      // answer gets the advice on installing.
      const wasStopped = host.stopped && child.exitCode === null && child.signalCode === null;
      const reason = messageOf(error, 'Codex app-server initialization failed');
      this.stopAppServerHost(host, reason);
      throw wasStopped ? error : new Error(`Codex could not start. ${INSTALL_ADVICE} (${reason})`, { cause: error });
    }
    this.#appServerNotify(host, 'initialized');
    return host;
  }

  /** Runs on the project's server when it has one, else on a server of its own that ends with the work. */
  async withAppServerHost<T>(
    projectPath: string,
    reason: string,
    work: (host: AppServerHost) => Promise<T>,
  ): Promise<T> {
    const { hostsByProjectPath, hostsStartingByProjectPath } = this.#driver;
    // A server that is still starting counts too, or the work would bring up a second one beside
    // it.
    const hasResident =
      hostsByProjectPath.get(projectPath)?.stopped === false || hostsStartingByProjectPath.has(projectPath);
    if (hasResident) return work(await this.ensureAppServerHost(projectPath));
    const host = await this.createAppServerHost(projectPath);
    try {
      return await work(host);
    } finally {
      // Runs after a failure of the work as well, because nobody else knows this server.
      this.stopAppServerHost(host, reason);
    }
  }

  stopAppServerHost(host: AppServerHost, reason: string): void {
    if (host.stopped) return;
    // Retiring comes before killing. The exit that follows then finds the host already stopped and
    // is not taken for a crash.
    this.#retire(host, new Error(reason));
    killHost(host);
  }

  async stopAppServerHostAndWait(host: AppServerHost, reason: string): Promise<boolean> {
    // The wait begins before the stop, so that a quick exit is not missed. A host that was stopped
    // earlier is still waited for.
    const exited = waitForProcessExit(host.child, EXIT_TIMEOUT_MS);
    this.stopAppServerHost(host, reason);
    return exited;
  }

  /** Answers whether the project's server is gone. It stays for the programs that agents have left running on it. */
  async releaseResidentHost(projectPath: string): Promise<boolean> {
    const host = this.#driver.hostsByProjectPath.get(projectPath);
    if (host && !this.#isInUse(host) && (await this.hasCommands(host))) return false;
    // A turn can start while the commands are being listed, so the use of the server is checked
    // again here, with no wait between that check and the stop.
    return this.stopResidentHostForPathIfIdle(projectPath);
  }

  /** Answers whether the project's server is gone. */
  stopResidentHostForPathIfIdle(
    projectPath: string,
    reason = 'Codex app-server stopped after genuine inactivity',
  ): boolean {
    const { hostsByProjectPath, hostsStartingByProjectPath } = this.#driver;
    const host = hostsByProjectPath.get(projectPath);
    // A start in progress means that somebody is about to use the server, so the project is not
    // free of it.
    if (hostsStartingByProjectPath.has(projectPath)) return false;
    if (!host) return true;
    if (this.#isInUse(host)) return false;
    hostsByProjectPath.delete(projectPath);
    this.stopAppServerHost(host, reason);
    return true;
  }

  /** What agents run on the server, also after their turns. */
  async hasCommands(host: AppServerHost, exceptThreadId?: string): Promise<boolean> {
    // Only threads noted on this host are asked about. The caller can leave out one, such as the
    // thread it is dealing with itself.
    const threadIds = [...host.threads.keys()].filter((threadId) => threadId !== exceptThreadId);
    const commands = await Promise.all(threadIds.map((threadId) => this.commandsOf(host, threadId)));
    return commands.flat().length > 0;
  }

  /** Codex lets commands outlive their turn, as it must for a server that an agent started. */
  async commandsOf(host: AppServerHost, threadId: string): Promise<UnknownRecord[]> {
    try {
      const answer = await this.appServerRequest(host, 'thread/backgroundTerminals/list', { threadId });
      return (listOf(answer, 'data') ?? []).filter(isRecord);
    } catch (error) {
      this.#base.log.dev('Codex does not tell what runs in the background:', error);
      // A failed listing looks the same as an empty one, so hasCommands then answers that nothing
      // runs.
      return [];
    }
  }

  async stopCommands(
    host: AppServerHost,
    threadId: string,
    isMeant = (_command: UnknownRecord) => true,
  ): Promise<void> {
    // Without a filter, all background commands of the thread are ended.
    const commands = (await this.commandsOf(host, threadId)).filter(isMeant);
    await Promise.all(
      commands.map(({ processId }) =>
        this.appServerRequest(host, 'thread/backgroundTerminals/terminate', { threadId, processId }),
      ),
    );
  }

  /** The server that may write a session's native thread; null when another process does. */
  writerHostFor(projectPath: string, sessionId: string, nativeThreadId: string | undefined): AppServerHost | null {
    const binding =
      nativeThreadId === undefined ? undefined : this.#driver.threadSessionsByNativeId.get(nativeThreadId);
    // Both the session and the project must match the binding. A thread bound to another session
    // gives null, and so does a project without a server.
    const isWriter = binding?.sessionId === sessionId && binding.projectPath === projectPath;
    return (isWriter && this.#driver.hostsByProjectPath.get(projectPath)) || null;
  }

  async #restartAppServer(projectPath: string, reason: string): Promise<void> {
    const { hostsByProjectPath, hostsStartingByProjectPath } = this.#driver;
    // A server that is just starting may have begun with the old state, so the restart waits for
    // it and then replaces it. A failed start leaves nothing to replace and is ignored here.
    await hostsStartingByProjectPath.get(projectPath)?.catch(() => undefined);
    const host = hostsByProjectPath.get(projectPath);
    if (!host) return;
    hostsByProjectPath.delete(projectPath);
    // This call marks the host as stopped before its first wait, so the kill on the next line is
    // not reported as a crash. Its promise is awaited only afterwards, so the process does not
    // live on while sessions are being saved.
    const failed = this.#failAppServerHost(host, reason);
    killHost(host);
    await failed;
  }

  /** A running server keeps the credential it began with. */
  restartAfterAuthentication(projectPath: string): Promise<void> {
    return this.#authenticationRestarts.run(projectPath, () =>
      this.#restartAppServer(projectPath, 'Codex app-server restarting after provider sign-in'),
    );
  }

  async restartRuntime(): Promise<void> {
    // A copy of the keys, because each restart removes its project from the map.
    const projectPaths = [...this.#driver.hostsByProjectPath.keys()];
    for (const projectPath of projectPaths) {
      await this.#restartAppServer(projectPath, 'Codex app-server restarted to pick up a harness update');
    }
    await this.#base.superRestartRuntime();
  }

  prepareForProcessCleanup(): void {
    const { activeTurns, appServerHosts, hostsByProjectPath } = this.#driver;
    // Pairs each turn with the project whose server runs it, before the servers are stopped. The
    // sandbox folders are removed afterwards, when the servers have been told to end.
    const cutOff = [...hostsByProjectPath].flatMap(([projectPath, host]) =>
      [...activeTurns.values()].flatMap((active) => (active.host === host ? { projectPath, active } : [])),
    );
    for (const host of appServerHosts) this.stopAppServerHost(host, 'Reroruv is shutting down');
    for (const { projectPath, active } of cutOff) removeSandboxFolders(projectPath, active);
  }

  dispose(): void {
    const driver = this.#driver;
    const reason = 'Codex driver disposed';
    // Tells starts that are still waiting in the queue or in the handshake to give up;
    // #startResident compares this number before and after creating a server.
    driver.appServerGeneration += 1;
    for (const turn of driver.activeTurns.values()) {
      // Set directly and not through #settle, so no session is saved and no event goes out. Those
      // who wait for the end are still released.
      turn.finished = true;
      turn.ended.resolve();
    }
    driver.activeTurns.clear();
    // A compaction that is cut off is an error for its caller, while a missing usage reading is
    // not, so one waiter is rejected and the other gets undefined.
    for (const [threadId, waiter] of driver.compactionsByThreadId) {
      this.#takeWaiter(driver.compactionsByThreadId, threadId, waiter);
      waiter.reject(new Error(reason));
    }
    for (const [threadId, waiter] of driver.contextUsageByThreadId) {
      this.#takeWaiter(driver.contextUsageByThreadId, threadId, waiter);
      waiter.resolve(undefined);
    }
    for (const host of driver.appServerHosts) this.stopAppServerHost(host, reason);
    for (const table of [
      driver.hostsByProjectPath,
      driver.hostsStartingByProjectPath,
      driver.serverRequests,
      driver.appServerRecoveriesBySessionId,
      driver.utilityEndpoints,
      driver.utilityServers,
      driver.commandEnvironments,
      driver.threadSessionsByNativeId,
    ])
      table.clear();
    this.#base.superDispose();
  }

  // Messages

  async appServerRequest(
    host: AppServerHost,
    method: string,
    params?: UnknownRecord,
    timeoutMs = CODEX_APP_SERVER_REQUEST_TIMEOUT_MS,
  ): Promise<UnknownRecord> {
    if (host.stopped) throw new Error('Codex app-server is not running');
    if (!host.child.stdin.writable) throw new Error('Codex app-server stdin is closed');
    const result = await host.peer.request(method, params, timeoutMs);
    // An answer that is not an object becomes an empty one. Callers can read fields without a
    // check but cannot tell the two apart.
    return isRecord(result) ? result : {};
  }

  /** Loads a conversation for something else than a turn. */
  async loadThread(host: AppServerHost, threadId: string, params: UnknownRecord = {}): Promise<void> {
    // The thread is noted only once the server has loaded it, since hasCommands goes through the
    // noted threads. An entry that a turn has already made is kept as it is.
    await this.appServerRequest(host, 'thread/resume', { threadId, excludeTurns: true, ...params });
    // A turn wants it loaded with settings of its own.
    if (!host.threads.has(threadId)) host.threads.set(threadId, { setup: '' });
  }

  #appServerNotify(host: AppServerHost, method: string): void {
    host.peer.notify(method);
  }

  /**
   * The return type never lets callers write return in front of it, whatever type they promise
   * themselves.
   */
  respondToUnsupportedAppServerRequest(method: string): never {
    throw new JsonRpcError(
      method,
      JSON_RPC_METHOD_NOT_FOUND,
      `Reroruv does not support Codex server request ${method}`,
    );
  }

  // Turns

  /** For a turn of which somebody has reported the end of their work. */
  endIfOver(active: ActiveAppServerTurn): void {
    if (active.finished || !isOver(active)) return;
    this.#completeAppServerTurn(active).catch((error: unknown) =>
      this.#base.log.error('Codex turn could not be closed cleanly:', error),
    );
  }

  async #completeAppServerTurn(active: ActiveAppServerTurn): Promise<void> {
    const { failure, providerId } = active;
    // The read is skipped after a failure. Otherwise the turn stays unfinished while it waits, and
    // another caller can finish it meanwhile.
    if (!failure) await this.#readRateLimits(active);
    await this.finishAppServerTurn(
      active,
      failure?.text,
      failure && codexFailureIssue(failure.error, failure.text, providerId),
    );
  }

  /** Settles a turn, once; whoever comes later waits for the same end. */
  async finishAppServerTurn(active: ActiveAppServerTurn, error?: string, issue?: ProviderIssue): Promise<void> {
    // Success ends the row of recoveries, so the next crash starts counting from 0 again.
    if (error === undefined) this.#driver.appServerRecoveriesBySessionId.delete(active.session.id);
    // #settle sets finished before its first wait, so a second caller arriving later skips it and
    // awaits the stored promise. Moving that flag behind the save would let a turn be settled
    // twice.
    if (!active.finished) active.settled = this.#settle(active, error, issue);
    await active.settled;
  }

  async #settle(active: ActiveAppServerTurn, error?: string, issue?: ProviderIssue): Promise<void> {
    const { session } = active;
    const { activeTurns, units } = this.#driver;
    const sessionId = session.id;
    if (issue?.kind === 'authentication') active.host.signInRefused = true;
    // Parts still open are closed as aborted after an interruption or an error, and as completed
    // otherwise.
    units.driver.applyCodexResult(active, {
      events: openPartEvents(active, active.interrupted === true || error !== undefined ? 'aborted' : 'completed'),
    });
    // Runs before the two steps below, which go through the turn's messages, so that a message
    // added here is included.
    this.#landPendingUsage(active, error);
    // Nothing else ends the message of a tool call, and a thread's totals count only ended ones.
    for (const message of turnMessages(active)) if (message.normalizedUsage) message.completedAt ??= Date.now();
    this.#reportSessionCost(active);
    active.finished = true;
    // Whoever still waits for the turn to begin is released too, since a turn can fail before it
    // got that far.
    active.begun.resolve();
    active.ended.resolve();
    // A newer turn of the same session keeps its place in the map.
    if (activeTurns.get(sessionId) === active) activeTurns.delete(sessionId);
    let failure = error;
    try {
      await this.#base.persistSession(session);
    } catch (problem) {
      this.#base.log.error('Codex app-server session persistence failed:', problem);
      // The earlier error is the more useful one, so a failed save is reported only when there was
      // none.
      failure ??= 'Codex session could not be persisted';
    }
    if (failure !== undefined)
      this.#base.emit({ type: 'session.error', sessionId, error: failure, ...(issue && { issue }) });
    // Goes out last, after the save and any error, and also when the save failed.
    this.#base.emit({ type: 'session.idle', sessionId });
  }

  /** The issue of a server that died: the turn goes on by itself, unless that happens again and again. */
  gracefulAppServerIssue(error: string, sessionId: string): ProviderIssue {
    // The count starts at 0. Three crashes in a row find 0, 1 and 2 and each plans another try;
    // the fourth finds 3 and gives up. Asking for the issue raises the count, so it must be called
    // once per crash and turn.
    const recoveries = this.#driver.appServerRecoveriesBySessionId.get(sessionId) ?? 0;
    const common = { rawError: error, harnessId: CODEX_HARNESS_ID, retryable: true };
    if (recoveries >= MAX_RECOVERIES) {
      return {
        ...common,
        kind: classifyProviderIssue(error),
        attempt: MAX_RECOVERIES,
        message:
          'The Codex app-server keeps stopping unexpectedly. Reroruv stopped retrying this turn automatically; retry the message to continue your work.',
      };
    }
    this.#driver.appServerRecoveriesBySessionId.set(sessionId, recoveries + 1);
    return {
      ...common,
      kind: 'provider_unavailable',
      retryAt: Date.now() + CODEX_APP_SERVER_RESTART_DELAY_MS,
      message: 'The Codex app-server stopped unexpectedly. Reroruv is restarting it and will resume this turn.',
    };
  }

  /**
   * Has no retry time and does not touch the recovery count, because the server did not fail by
   * itself. The turn waits for the user.
   */
  #deliberateAppServerIssue(error: string): ProviderIssue {
    return {
      kind: classifyProviderIssue(error),
      message: 'The Codex app-server was restarted. Retry the message to continue your work.',
      rawError: error,
      harnessId: CODEX_HARNESS_ID,
      retryable: true,
    };
  }

  /** A server died, or the app replaced it. */
  async #failAppServerHost(host: AppServerHost, error: string, recoverable = false): Promise<void> {
    // Error, exit, close and a timeout can all report the same loss. Only the first gets past this
    // line, so turns are not failed twice.
    if (host.stopped) return;
    const { hostsByProjectPath, compactionsByThreadId, contextUsageByThreadId, activeTurns } = this.#driver;
    this.#retire(host, new Error(error));
    for (const [projectPath, resident] of hostsByProjectPath)
      if (resident === host) hostsByProjectPath.delete(projectPath);
    // These waiters hang on messages from this server and not on open requests, so failing the
    // peer alone would leave them waiting until their timers run out.
    for (const [threadId, waiter] of compactionsByThreadId) {
      if (waiter.host !== host) continue;
      this.#takeWaiter(compactionsByThreadId, threadId, waiter);
      waiter.reject(new Error(error));
    }
    for (const [threadId, waiter] of contextUsageByThreadId) {
      if (waiter.host !== host) continue;
      this.#takeWaiter(contextUsageByThreadId, threadId, waiter);
      waiter.resolve(undefined);
    }
    // The turns are copied out of the map first, as each one leaves it when it is settled. The
    // wait covers the saving of all their sessions.
    await Promise.all(
      [...activeTurns.values()]
        .filter((turn) => turn.host === host)
        .map((turn) => {
          // Run again, the work of one that was over would be done twice, and that of one that was stopped against a wish.
          if (isOver(turn) || (turn.interrupted && !turn.failure)) return this.finishAppServerTurn(turn);
          const issue = recoverable
            ? this.gracefulAppServerIssue(error, turn.session.id)
            : this.#deliberateAppServerIssue(error);
          return this.finishAppServerTurn(turn, error, issue);
        }),
    );
  }

  async #startResident(projectPath: string): Promise<AppServerHost> {
    const driver = this.#driver;
    const generation = driver.appServerGeneration;
    const leave = await codexStartupQueue.acquire();
    try {
      // The driver can be disposed during the wait in the queue, and starting a process then would
      // leave one behind. The same check follows after the creation, when there is already a
      // server to stop.
      if (driver.appServerGeneration !== generation) throw new Error('Codex driver disposed');
      const host = await this.createAppServerHost(projectPath);
      if (driver.appServerGeneration !== generation) {
        this.stopAppServerHost(host, 'Codex driver disposed');
        throw new Error('Codex driver disposed');
      }
      // Set only after a successful handshake, so nobody is handed a server that cannot answer
      // yet.
      driver.hostsByProjectPath.set(projectPath, host);
      return host;
    } catch (error) {
      // After a failed start the project has no server listed, not even a stopped one from before.
      driver.hostsByProjectPath.delete(projectPath);
      throw error;
    } finally {
      // Gives the place in the queue back on failure as well; with only three places, lost ones
      // would soon block all starts.
      leave();
    }
  }

  #bindAppServer(host: AppServerHost): void {
    const { child, peer } = host;
    const reader = new LineReader();
    child.stdout.on('data', (chunk: Buffer) => {
      for (const line of reader.push(chunk)) this.#consumeAppServerLine(peer, line);
    });
    child.stderr.setEncoding('utf8').on('data', (text: string) => {
      // Only the end of the output is kept, since it serves to explain an exit.
      host.stderrBuffer = lastText(host.stderrBuffer + text, MAX_STDERR);
    });
    child.once('error', (error) => this.#lose(host, error.message));
    child.once('exit', (code, signal) => {
      const report = (): void => {
        // The text ends up in a session's error and in the log, so terminal codes are removed and
        // secrets redacted first.
        const details = redact(stripVTControlCharacters(host.stderrBuffer).trim());
        this.#lose(
          host,
          `Codex app-server exited (${code ?? signal ?? 'unknown'})${details === '' ? '' : `: ${details}`}`,
        );
      };
      // Its last words may still be on their way, but a helper can hold the pipes open for ever.
      const limit = setTimeout(report, LAST_WORDS_MS);
      // If the pipes close after the limit has passed, the report runs a second time. The host is
      // already stopped by then, so no turn is touched again.
      child.once('close', () => {
        clearTimeout(limit);
        report();
      });
    });
  }

  /** It died or has hung, and its turns go on with another. */
  #lose(host: AppServerHost, error: string): void {
    // Passing true here makes the loss recoverable: each open turn gets the issue with a retry
    // time until its recoveries are used up. The kill does not wait for the sessions to be saved.
    this.#failAppServerHost(host, error, true).catch((problem: unknown) =>
      this.#base.log.error('Codex turns could not be closed:', problem),
    );
    // Tool servers outlive one that was killed.
    killHost(host);
  }

  #consumeAppServerLine(peer: JsonRpcPeer, line: string): void {
    if (line.trim() === '') return;
    const message = parseJson(line);
    if (message === undefined) {
      this.#base.log.dev('Codex app-server emitted a non-JSON line');
      return;
    }
    // One message that cannot be taken in must not end the turn, or the app.
    try {
      peer.receive(message);
    } catch (error) {
      this.#base.log.error('Codex app-server message could not be applied:', error);
    }
  }

  #retire(host: AppServerHost, reason: Error): void {
    // The flag is set before the open requests fail, so code that continues after such a failure
    // already sees a stopped host and cannot send to it.
    host.stopped = true;
    this.#driver.appServerHosts.delete(host);
    host.peer.fail(reason);
  }

  #isInUse(host: AppServerHost): boolean {
    const { activeTurns, compactionsByThreadId, contextUsageByThreadId } = this.#driver;
    // A waiter for a compaction or a usage reading counts as use even when no request is open,
    // because its answer arrives as a message of its own.
    const users = [...activeTurns.values(), ...compactionsByThreadId.values(), ...contextUsageByThreadId.values()];
    return host.peer.pendingCount > 0 || host.startingTurns > 0 || users.some((user) => user.host === host);
  }

  #takeWaiter<Waiter extends { timer: AwakeTimer }>(
    waiters: Map<string, Waiter>,
    threadId: string,
    waiter: Waiter,
  ): void {
    // Only stops the timer and clears the entry. The caller still has to settle the promise, or
    // whoever awaits it would hang.
    waiter.timer.stop();
    waiters.delete(threadId);
  }

  async #readRateLimits(active: ActiveAppServerTurn): Promise<void> {
    const { host, session } = active;
    try {
      const reading = mapCodexRateLimits(
        await this.appServerRequest(host, 'account/rateLimits/read', undefined, TURN_QUOTA_TIMEOUT_MS),
      );
      // The reading is attached to the last assistant message and is dropped when there is none or
      // when it is empty. Failures and timeouts are only logged, so they do not keep the turn from
      // ending.
      const message = session.messages.findLast(({ role }) => role === 'assistant');
      if (message && !isEmptyReading(reading)) this.#driver.units.usage.reportReading(session, message.id, reading);
    } catch (error) {
      this.#base.log.dev('Codex account rate-limit refresh unavailable:', error);
    }
  }

  /** Figures that found no message get one of their own, or the turn's spend would be lost. */
  #landPendingUsage(active: ActiveAppServerTurn, error: string | undefined): void {
    const { pendingUsage, session, turnId = 'turn' } = active;
    if (!pendingUsage) return;
    // Session s1 and turn t9 give s1:t9:usage; a turn that never got an id uses the word turn in
    // its place.
    const id = `${session.id}:${turnId}:usage`;
    const now = Date.now();
    const message: AgentMessage = {
      id,
      role: 'assistant',
      visibility: 'working_trace',
      parts: [],
      createdAt: now,
      completedAt: now,
      ...(error !== undefined && { error }),
    };
    // Removed before it is applied, so the same figures cannot land twice.
    delete active.pendingUsage;
    this.#driver.units.driver.applyCodexResult(active, {
      messages: [message],
      events: [{ type: 'usage.updated', sessionId: session.id, messageId: id, ...usageFigures(pendingUsage) }],
    });
  }

  #reportSessionCost(active: ActiveAppServerTurn): void {
    const { session } = active;
    const last = turnMessages(active).findLast(({ role }) => role === 'assistant');
    if (!last) return;
    // Sums up the whole session, not just this turn, but only messages from the provider of the
    // last one and from this harness.
    const spent = session.messages.filter(
      ({ role, providerId, harnessId }) =>
        role === 'assistant' && providerId === last.providerId && harnessId === this.#base.id,
    );
    const costs = spent.flatMap(({ cost }) => cost ?? []);
    // One message with tokens but no cost would make the sum too low, so nothing is reported then.
    // Messages with neither do not matter. Costs of 0.25 and 0.5 give 0.75, set on the turn's last
    // assistant message.
    const isComplete = spent.every(
      ({ cost, tokens, normalizedUsage }) => cost !== undefined || (!tokens && !normalizedUsage),
    );
    if (costs.length === 0 || !isComplete) return;
    const event = {
      type: 'usage.updated',
      sessionId: session.id,
      messageId: last.id,
      cost: costs.reduce((sum, cost) => sum + cost, 0),
    } as const;
    this.#base.applyEventToSession(session, event);
    this.#base.emit(event);
  }
}

/** The launcher, the server behind it and the tool servers below that make up one group. */
function killHost({ child }: AppServerHost): void {
  // Nobody waits for the end of the process here; stopAppServerHostAndWait watches for the exit
  // itself.
  void stopChild(child, EXIT_GRACE_MS);
}

export function messageOf(error: unknown, fallback: string): string {
  // An error with an empty message also gets the fallback, as does a thrown value that is not an
  // Error.
  return (error instanceof Error && error.message) || fallback;
}
