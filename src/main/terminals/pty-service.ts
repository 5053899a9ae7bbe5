/*
 * Keeps one session for each terminal id and connects its process with the page that shows it.
 * Requests enter through `register` and pass `#start`, which joins simultaneous requests for an id
 * and lets them be cancelled; a method for the kind of terminal then shows a kept session again or
 * spawns a process and hands it to `#commit`. Text goes from the process through the session's
 * output to the page, whose acknowledgements come back the same way. Each session's `audience`
 * says whether the page is listening, still loading or gone, and so whether its text and its end
 * are sent or kept.
 */
import { homedir } from 'node:os';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { actionShellFamily, failFastActionScript } from '../../lib/commands/action-shell.ts';
import { errorText } from '../../lib/error-text.ts';
import { missingWords } from '../../lib/secrets/project-env.ts';
import type { AcpAgent } from '../../lib/types/harness.ts';
import type { EnvLaunchPreview } from '../../lib/types/project-env.ts';
import type { Project } from '../../lib/types/project.ts';
import type { RunningTerminalCommand, TerminalEvent, TerminalLaunch, TerminalStart } from '../../lib/types/terminal.ts';
import { hasFolderHere } from '../../lib/workspace/project-folder.ts';
import type { PageContents } from '../../shell/index.ts';
import { type ProcessTable, readProcessTable } from '../base/process-table.ts';
import { trustingSystem } from '../base/proxy-settings.ts';
import { findWindowsGitRuntime } from '../base/windows-git.ts';
import { sendToRenderer } from '../ipc/renderer-delivery.ts';
import type { TrustedIpcMain } from '../ipc/trusted-ipc-main.ts';
import type { ThreadScopeRootProvider } from '../workspaces/scope-root-resolver.ts';
import { type Log, Logger } from '../base/logger.ts';
import { commandEnvironment, isAllowedHarnessCommand, variablesOf } from './pty-command-rules.ts';
import { terminalDirectory } from './pty-directory.ts';
import { PtyOutputCoalescer } from './pty-output.ts';
import {
  readActionRequest,
  readCommandRequest,
  readShellRequest,
  readSize,
  readTerminalId,
  readVantleRequest,
} from './pty-requests.ts';
import type { ActionRequest, CommandRequest, ShellRequest, TerminalSize, VantleRequest } from './pty-requests.ts';
import { type PtyProcess, type SessionFacts, type SpawnPty, TerminalSession } from './pty-session.ts';
import { chooseShell, loginArguments, scriptArguments, terminalEnvironment } from './pty-shell.ts';
import { stopTerminal, terminalFamily } from './pty-stop.ts';

/**
 * Given to the pseudo-terminal as its name, and set as `TERM` for shells on other machines, whose
 * environment comes from their launch.
 */
const TERMINAL_TYPE = 'xterm-256color';
/**
 * Both the pause between two sweeps and the silence that each sweep adds. A command with a limit
 * of 60 seconds is stopped at the twelfth sweep in a row without input or output.
 */
const WATCHDOG_MS = 5_000;
/** Time for the notice to be seen before the process ends. */
const IDLE_STOP_DELAY_MS = 300;
/** Ended terminals that a page may still ask for. */
const MAX_ENDED = 20;
/** The system tells in whole seconds when a process began. */
const START_TIME_SLACK_MS = 1_000;

/**
 * A start that hasn't answered yet. Its `cancelled` flag is only looked at between steps, so
 * cancelling doesn't interrupt a step that is under way.
 */
interface PendingStart {
  cancelled: boolean;
  answer: Promise<TerminalStart>;
}

/** Fails when the start was cancelled meanwhile. */
type EnsureActive = () => void;

/**
 * Where a process runs. `cwd` is the resolved folder, `directory` is what the page asked for, or
 * empty when it asked for none; `script` is there only for actions.
 */
interface TerminalPlace {
  projectId: string;
  threadId: string;
  cwd: string;
  directory: string;
  script?: string;
}

export interface PtyServiceOptions {
  spawn: SpawnPty;
  /**
   * Null and undefined both lead to a refusal, in the words of whichever kind of terminal was
   * asked for.
   */
  projects: { getProject(projectId: string): Promise<Project | null | undefined> };
  scopeRoots: ThreadScopeRootProvider;
  acpAgents: { ensureAcpAgentsLoaded(): Promise<void>; currentAcpAgents(): AcpAgent[] };
  /**
   * Called once for each spawned process. The scope id is `pty:` and the terminal id, except for
   * prepared commands, which have no scope and empty project and thread ids.
   */
  trackProcess(
    scopeId: string | undefined,
    projectId: string,
    threadId: string,
    pid: number,
    command: string,
    cwd: string,
  ): void;
  /** Nothing for a thread that works on this machine. */
  threadLaunch(
    request: Omit<TerminalPlace, 'cwd' | 'directory'> & { directory?: string; variables?: Record<string, string> },
  ): Promise<TerminalLaunch | undefined>;
  /**
   * Without it, requests for such shells are refused. Whoever receives a launch owns it and must
   * dispose of it, also when no terminal comes of it.
   */
  vantleLaunch?(vantleId: string): Promise<TerminalLaunch>;
  /** What the project's and the thread's environment files give a process, and what they can't. */
  projectEnvironment(
    place: TerminalPlace,
  ): Promise<{ environment: Record<string, string>; skipped?: EnvLaunchPreview['skipped'] }>;
  /**
   * Must settle only when the processes are gone, because `destroy` promises that to its callers.
   * Silent commands are stopped with a grace of 0.
   */
  stop?(pid: number, graceMs?: number): Promise<void>;
  log?: Log;
}

/** Runs every terminal of the window: shells, a project's actions, commands the app prepared, and shells on other machines. */
export class PtyService {
  readonly #options: PtyServiceOptions;
  readonly #log: Log;
  readonly #stop: NonNullable<PtyServiceOptions['stop']>;
  /**
   * Also holds ended terminals that a page may still ask for. The order of insertion matters: the
   * oldest ended ones are dropped first.
   */
  readonly #sessions = new Map<string, TerminalSession>();
  /**
   * Starts that are under way, by terminal id. An entry leaves when its start settles or is
   * cancelled.
   */
  readonly #starts = new Map<string, PendingStart>();
  /** Hears every terminal. */
  #page: PageContents | undefined;
  /**
   * Ends the subscription to the current page's load events.
   */
  #leavePage: (() => void) | undefined;
  /**
   * Runs only while a session with an argument list is held, as only prepared commands can have an
   * idle limit.
   */
  #watchdog: NodeJS.Timeout | undefined;
  /**
   * Set once by `destroyAll` and not taken back: from then on new starts are refused and pending
   * ones fail.
   */
  #stopped = false;

  constructor(options: PtyServiceOptions) {
    this.#options = options;
    this.#log = options.log ?? Logger;
    this.#stop = options.stop ?? stopTerminal;
  }

  /**
   * Requests that expect an answer are read by functions that check their arguments, and a failure
   * reaches the page as a rejection. The one-way messages have nobody to tell, so malformed ones
   * are dropped.
   */
  register(ipc: Pick<TrustedIpcMain, 'handle' | 'on'>): void {
    ipc.handle('pty:create', ({ sender }, ...args) => this.#create(sender, readShellRequest(args)));
    ipc.handle('pty:createCommand', ({ sender }, ...args) => this.#createCommand(sender, readCommandRequest(args)));
    ipc.handle('pty:createAction', ({ sender }, ...args) => this.#createAction(sender, readActionRequest(args)));
    ipc.handle('pty:createVantle', ({ sender }, ...args) => this.#createVantle(sender, readVantleRequest(args)));
    ipc.handle('pty:running', async (_event, id) =>
      (await this.runningCommands(readTerminalId(id))).map(({ argv }) => argv.join(' ')),
    );
    ipc.handle('pty:destroy', (_event, id) => this.destroy(readTerminalId(id)));
    ipc.on('pty:write', (_event, id, data) => {
      if (typeof id === 'string' && typeof data === 'string') this.write(id, data);
    });
    ipc.on('pty:resize', (_event, id, cols, rows) => {
      const size = readSize(cols, rows);
      if (typeof id === 'string' && size) this.resize(id, size);
    });
    // Only the current page may confirm text. A late message from an earlier window would
    // otherwise count for text that this page hasn't taken in yet.
    ipc.on('pty:ack', ({ sender }, id, length) => {
      if (sender === this.#page && typeof id === 'string' && typeof length === 'number') this.#acknowledge(id, length);
    });
  }

  #create(page: PageContents, request: ShellRequest): Promise<TerminalStart> {
    return this.#start(page, request.id, (ensureActive) => this.#createSession(request, ensureActive));
  }

  #createCommand(page: PageContents, request: CommandRequest): Promise<TerminalStart> {
    return this.#start(page, request.id, (ensureActive) => this.#createCommandSession(request, ensureActive));
  }

  #createAction(page: PageContents, request: ActionRequest): Promise<TerminalStart> {
    return this.#start(page, request.id, (ensureActive) => this.#createActionSession(request, ensureActive));
  }

  #createVantle(page: PageContents, request: VantleRequest): Promise<TerminalStart> {
    return this.#start(page, request.id, (ensureActive) => this.#createVantleSession(request, ensureActive));
  }

  /**
   * Input for an unknown or ended terminal is dropped without an error, since the page may type
   * before it hears of the end.
   */
  write(id: string, data: string): void {
    const session = this.#running(id);
    if (!session || data === '') return;
    session.silentMs = 0;
    // Keeps the time of the first entered line only. Later lines don't move it, or commands
    // started in between would no longer count as typed.
    if (/[\r\n]/.test(data)) session.firstLineAt ??= Date.now();
    // Stays true once set: a later arrow key doesn't undo that text was typed.
    session.isUsed ||= isText(data);
    session.process.write(data);
  }

  resize(id: string, { cols, rows }: TerminalSize): void {
    try {
      this.#running(id)?.process.resize(cols, rows);
    } catch (error) {
      // It may have ended a moment ago.
      this.#log.dev('A terminal could not be resized:', error);
    }
  }

  isLive(id: string): boolean {
    return this.#running(id) !== undefined;
  }

  /** A terminal shows what somebody typed, or what came of it; none of that outlives the app. */
  holdsText(): boolean {
    // Ended sessions that are still kept count too. An action counts from its start, the others
    // only after somebody has written text to them.
    return [...this.#sessions.values()].some(({ isUsed, facts: { script } }) => isUsed || script !== undefined);
  }

  /**
   * What would end with the terminal of that id, or with all of them. What runs in a shell on another machine is not known
   * here, so one that somebody used counts among all.
   */
  async runningCommands(only?: string): Promise<RunningTerminalCommand[]> {
    const sessions = [...this.#sessions.values()].filter(
      ({ isRunning, facts: { id } }) => isRunning && (only === undefined || id === only),
    );
    // Without an entered line there is no typed command to find, so the processes aren't read. If
    // reading them fails, the error is logged and shells simply report nothing.
    const table = sessions.some(({ firstLineAt }) => firstLineAt !== undefined)
      ? await readProcessTable().catch((error: unknown) =>
          this.#log.error('Terminals could not be looked into:', error),
        )
      : undefined;
    return sessions.flatMap((session) => {
      const { id, source, argv, script, threadId, vantleName } = session.facts;
      const isUsedElsewhere = vantleName !== undefined && session.firstLineAt !== undefined && only === undefined;
      // Prepared commands and actions are told from what they were started with. A used shell on
      // another machine gets a description in place of a command, and only when all terminals are
      // asked about.
      const known =
        argv ?? (script !== undefined ? wordsOf(script) : isUsedElsewhere ? ['A terminal on', vantleName] : undefined);
      // One known command stands for its terminal. For a shell, each topmost process since the
      // first entered line becomes an entry of its own, so a terminal can appear several times.
      const commands = known ? [known] : table ? typedCommands(session, table) : [];
      return commands.map((command) => ({ id, source, argv: [...command], ...(threadId && { threadId }) }));
    });
  }

  /** The task manager is about to end the process; who looks at the terminal reads why it stopped. */
  announceStop(pid: number): void {
    for (const session of this.#sessions.values()) {
      // The pid alone isn't enough: the system can give the number of an ended terminal's process
      // to a new one.
      if (session.isRunning && session.process.pid === pid) session.output.push(notice('Stopped in the task manager.'));
    }
  }

  /** Settles when everything that ran in the terminal is gone. */
  async destroy(id: string): Promise<void> {
    const pending = this.#starts.get(id);
    if (pending) {
      // The start notices this at its next check. Removing the entry as well lets a new request
      // under the id begin afresh instead of joining the cancelled one.
      pending.cancelled = true;
      this.#starts.delete(id);
    }
    const session = this.#sessions.get(id);
    if (!session) return;
    // Forgotten before it is stopped, so the last output and the exit of the process no longer
    // reach the page. Someone who closes a terminal isn't told that it ended.
    this.#forget(session);
    if (session.isRunning) await this.#stop(session.process.pid);
  }

  /** The window closes for good. Installs and sign-ins come to their end; nobody would find its other terminals again. */
  async releaseWindow(): Promise<void> {
    // An argument list marks a prepared command; shells, actions and shells on other machines have
    // none.
    const shells = [...this.#sessions.values()].filter(({ facts }) => !facts.argv);
    // A terminal that can't be stopped doesn't keep the others from being waited for.
    await Promise.allSettled(shells.map(({ facts }) => this.destroy(facts.id)));
  }

  async destroyAll(): Promise<void> {
    // Set first, so a start that is waiting at this moment fails at its next check instead of
    // spawning into a stopped service.
    this.#stopped = true;
    for (const pending of this.#starts.values()) pending.cancelled = true;
    this.#starts.clear();
    this.#leavePage?.();
    this.#page = undefined;
    clearInterval(this.#watchdog);
    // The ids are copied into an array because each `destroy` removes its session from the map.
    await Promise.allSettled([...this.#sessions.keys()].map((id) => this.destroy(id)));
  }

  /** Stops commands that have long been silent: nobody would notice that they hang. While the computer sleeps, they do too. */
  sweepIdleSessions(sinceLastMs: number): void {
    for (const session of this.#sessions.values()) {
      const {
        idleTimeoutMs,
        output,
        facts: { id, shell },
      } = session;
      // Shells, actions and commands without a limit are passed over.
      if (!session.isRunning || idleTimeoutMs === undefined) continue;
      // Held up by the page, not by itself.
      session.silentMs = output.paused ? 0 : session.silentMs + sinceLastMs;
      // Reaching the limit is enough: 55,000 and another 5,000 stop a command whose limit is
      // 60,000.
      if (session.silentMs < idleTimeoutMs) continue;
      this.#log.info(`[pty] Session ${id} (${shell}) idle for ${seconds(session.silentMs)}s   killing hung process`);
      // Counts from zero again, so a sweep that comes before the delayed stop doesn't write the
      // notice a second time.
      session.silentMs = 0;
      output.push(
        notice(`No activity for ${seconds(idleTimeoutMs)}s   the process appears hung and was stopped automatically.`),
      );
      setTimeout(() => void this.#stopHung(session), IDLE_STOP_DELAY_MS);
    }
  }

  // Starting

  #start(
    page: PageContents,
    id: string,
    work: (ensureActive: EnsureActive) => Promise<TerminalStart>,
  ): Promise<TerminalStart> {
    // A rejected promise rather than a thrown error, so callers meet the refusal in the same way
    // as other failures.
    if (this.#stopped) return Promise.reject(new Error('Terminal service has stopped'));
    // Done before a pending start is joined, so the page that asks is the one being served even
    // when another request began the work.
    this.#attend(page);
    const pending = this.#starts.get(id);
    // The second request gets the answer of the first; its own arguments are not looked at.
    if (pending) return pending.answer;
    // To be called after each wait that comes before a spawn. It covers both a cancelled start and
    // a service that has stopped.
    const ensureActive = (): void => {
      if (start.cancelled || this.#stopped) throw new Error('Terminal creation was cancelled');
    };
    const run = async (): Promise<TerminalStart> => {
      try {
        // Gives way for a turn, so a destroy that follows the request at once can still cancel it
        // before any work is done.
        await nextTurn();
        ensureActive();
        const answer = await work(ensureActive);
        ensureActive();
        return answer;
      } finally {
        // After a destroy, a newer start may already stand under the same id. Only the own entry
        // may be removed.
        if (this.#starts.get(id) === start) this.#starts.delete(id);
      }
    };
    // `run` needs `start`, and `start` needs the promise of `run`. The answer with pid 0 fills the
    // gap and is replaced in the same turn, before another request can read it.
    const start: PendingStart = { cancelled: false, answer: Promise.resolve({ id, pid: 0 }) };
    this.#starts.set(id, start);
    start.answer = run();
    return start.answer;
  }

  async #createSession(
    { id, projectId, threadId, scopeBucketId, directory, ...size }: ShellRequest,
    ensureActive: EnsureActive,
  ): Promise<TerminalStart> {
    // Asked for first, because only the launch tells which machine and directory a kept terminal
    // has to match.
    const launch = await this.#options.threadLaunch({
      projectId,
      threadId,
      ...(directory !== undefined && { directory }),
    });
    // If this fails or finds a session, the launch has been disposed of there. Otherwise it is
    // still owned here and passes on to `#createRemote`.
    const reused = await this.#reuse(id, launch, ensureActive);
    if (reused) return reused;
    if (launch) return this.#createRemote(id, launch, { projectId, threadId, ...size }, ensureActive);
    const base = await this.#projectFolder(
      projectId,
      scopeBucketId,
      'Terminal sessions require a local Reroruv project',
    );
    const cwd = await terminalDirectory(base, directory);
    const { shell, environment } = await this.#shell();
    const { own, missing } = await this.#projectEnvironment({ projectId, threadId, cwd, directory: directory ?? '' });
    // The last check after the last wait. Spawning and committing follow without a pause, so a
    // cancellation can't slip in between them.
    ensureActive();
    // Later entries win: where the shell's environment and the project's name the same variable,
    // the project's value is used.
    const process = this.#spawn(shell, loginArguments(shell), { ...size, cwd, env: { ...environment, ...own } });
    this.#options.trackProcess(`pty:${id}`, projectId, threadId, process.pid, shell, cwd);
    return this.#commit({ id, source: 'user_terminal', projectId, threadId, cwd, shell }, process, missing);
  }

  async #createActionSession(
    { id, projectId, threadId, script, variables, scopeBucketId, ...size }: ActionRequest,
    ensureActive: EnsureActive,
  ): Promise<TerminalStart> {
    // Filtered once, then used both for a launch on another machine and for a local process.
    const kept = Object.fromEntries(variablesOf(variables));
    const launch = await this.#options.threadLaunch({ projectId, threadId, script, variables: kept });
    const reused = await this.#reuse(id, launch, ensureActive);
    if (reused) return reused;
    // Checked only now, because a page that loads again may ask for a kept action with an empty
    // script. The launch must be disposed of here, since nothing has taken it over yet.
    if (script.trim() === '') {
      await launch?.dispose();
      throw new Error('Action script is invalid');
    }
    if (launch) return this.#createRemote(id, launch, { projectId, threadId, script, ...size }, ensureActive);
    const base = await this.#projectFolder(projectId, scopeBucketId, 'Actions require a local Reroruv project');
    const cwd = await terminalDirectory(base);
    const { shell, environment } = await this.#shell();
    const { own, missing } = await this.#projectEnvironment({ projectId, threadId, cwd, directory: '', script });
    ensureActive();
    // The process runs the guarded script, while tracking and the session keep the one that was
    // asked for, so the wrapping doesn't show up in lists of running commands.
    const guarded = failFastActionScript(script, actionShellFamily(shell));
    // For a name set in several places, the project's value wins over the action's variable, and
    // that over the shell's environment.
    const process = this.#spawn(shell, scriptArguments(shell, guarded), {
      ...size,
      cwd,
      env: { ...environment, ...kept, ...own },
    });
    this.#options.trackProcess(`pty:${id}`, projectId, threadId, process.pid, script, cwd);
    return this.#commit({ id, source: 'project_action', projectId, threadId, cwd, shell, script }, process, missing);
  }

  async #createCommandSession(
    { id, command, args, idleTimeoutMs, environment, ...size }: CommandRequest,
    ensureActive: EnsureActive,
  ): Promise<TerminalStart> {
    const { acpAgents } = this.#options;
    // A failure is only logged. The check below then works with the agents known so far, and the
    // built-in rules still apply.
    await acpAgents
      .ensureAcpAgentsLoaded()
      .catch((error: unknown) => this.#log.dev('The added agents could not be loaded:', error));
    // Stands before the search for a kept session, so a refused command isn't shown again either.
    if (!isAllowedHarnessCommand(command, acpAgents.currentAcpAgents()))
      throw new Error(`Refusing to start unknown harness command: ${command}`);
    const reused = await this.#reuse(id, undefined, ensureActive);
    if (reused) return reused;
    const cwd = homedir();
    // Variables from the request pass through `commandEnvironment` first, and what it returns
    // replaces entries of the same name.
    const env = trustingSystem({ ...(await terminalEnvironment()), ...commandEnvironment(environment) });
    ensureActive();
    const process = this.#spawn(command, args, { ...size, cwd, env });
    // Tracked without a scope, project or thread, as the command runs in the user's home directory
    // on behalf of the app.
    this.#options.trackProcess(undefined, '', '', process.pid, [command, ...args].join(' '), cwd);
    // The argument list makes this a prepared command for the rest of the class: it survives the
    // closing window, is watched for silence and is told as running without a look at the
    // processes.
    return this.#commit(
      {
        id,
        source: 'provider_login',
        projectId: '',
        cwd,
        shell: command,
        argv: [command, ...args],
        ...(idleTimeoutMs !== undefined && { idleTimeoutMs }),
      },
      process,
    );
  }

  async #createVantleSession(
    { id, vantleId, ...size }: VantleRequest,
    ensureActive: EnsureActive,
  ): Promise<TerminalStart> {
    if (!this.#options.vantleLaunch) throw new Error('This build cannot open a Reroruv Vantle shell.');
    // Each request gets a launch of its own, also when the terminal already lives; `#reuse` then
    // compares the two and disposes of the new one.
    const launch = await this.#options.vantleLaunch(vantleId);
    return (
      (await this.#reuse(id, launch, ensureActive)) ??
      this.#createRemote(id, launch, { projectId: '', threadId: '', ...size }, ensureActive)
    );
  }

  /**
   * Takes over the launch. Its credentials are removed when the process exits, or at once when the
   * terminal can't be started.
   */
  async #createRemote(
    id: string,
    launch: TerminalLaunch,
    { projectId, threadId, script, ...size }: TerminalSize & Pick<TerminalPlace, 'projectId' | 'threadId' | 'script'>,
    ensureActive: EnsureActive,
  ): Promise<TerminalStart> {
    const { executable, args, environment, localCwd, remoteCwd, vantleId, vantleName } = launch;
    // Logs a failed cleanup instead of passing it on, so it can't hide the error that prevented
    // the start, nor become an unhandled rejection at exit.
    const dispose = (): Promise<void> =>
      launch.dispose().catch((error: unknown) => this.#log.dev('Vantle terminal credential cleanup failed', error));
    try {
      ensureActive();
      const process = this.#spawn(executable, args, {
        ...size,
        cwd: localCwd,
        env: { ...environment, TERM: TERMINAL_TYPE, COLORTERM: 'truecolor' },
      });
      // Registered apart from the handler in `#commit`, which ignores forgotten sessions.
      // Credentials are thus also removed when the terminal was destroyed.
      process.onExit(() => void dispose());
      this.#options.trackProcess(`pty:${id}`, projectId, threadId, process.pid, 'ssh', remoteCwd);
      // The session remembers the directory on the other machine, not the local one the process
      // was spawned in, because `#reuse` compares the former.
      return this.#commit(
        {
          id,
          source: 'vantle_terminal',
          projectId,
          threadId,
          cwd: remoteCwd,
          shell: 'ssh',
          vantleId,
          vantleName,
          ...(script !== undefined && { script }),
        },
        process,
      );
    } catch (error) {
      await dispose();
      throw error;
    }
  }

  /** A terminal that lives under the id is shown again instead of a second one; so is one whose end no page has heard of. */
  async #reuse(
    id: string,
    launch: TerminalLaunch | undefined,
    ensureActive: EnsureActive,
  ): Promise<TerminalStart | undefined> {
    try {
      // The request may have been cancelled while its launch was being prepared. Nobody else would
      // dispose of that launch, so it happens here.
      ensureActive();
    } catch (error) {
      await launch?.dispose();
      throw error;
    }
    const session = this.#sessions.get(id);
    if (!session) return undefined;
    // The page has already heard of this end and asks again, so it wants a new run. An end that
    // reached nobody is shown instead, as for an action after a reload.
    if (!session.isRunning && session.audience === 'here') {
      this.#forget(session);
      return undefined;
    }
    // The kept terminal has its own credentials; those prepared for this request aren't needed,
    // whether the comparison below succeeds or not.
    await launch?.dispose();
    const {
      facts: { vantleId, cwd },
      process: { pid },
    } = session;
    // A terminal in `~` isn't shown to a request for `/srv`, nor a local one to a request for
    // another machine. For two local requests both ids are undefined and the directories aren't
    // compared.
    if (vantleId !== launch?.vantleId || (launch && cwd !== launch.remoteCwd)) {
      throw new Error('This terminal belongs to another Vantle or directory. Open a new terminal.');
    }
    // Disposing took time, in which the start may have been cancelled.
    ensureActive();
    this.#log.info(`[pty] Session ${id} is still live (pid ${pid}); reattaching instead of respawning`);
    this.#record({ type: 'reattach', terminalId: id, pid });
    this.#showAgain(session);
    return { id, pid };
  }

  #spawn(
    file: string,
    args: string[],
    { cols, rows, cwd, env }: TerminalSize & { cwd: string; env: Record<string, string> },
  ): PtyProcess {
    return this.#options.spawn(file, args, { name: TERMINAL_TYPE, cols, rows, cwd, env });
  }

  /** In the same turn as the spawn, so that nothing of the process is lost and no cancelled start leaves one behind. */
  #commit(facts: SessionFacts, process: PtyProcess, missing: readonly string[] = []): TerminalStart {
    const { id, projectId, cwd, shell, source } = facts;
    // While the document is still loading, its listeners may not exist. The session then keeps its
    // text until `#pageLoaded` shows it.
    const session = new TerminalSession(facts, process, this.#page?.isLoadingMainFrame() ? 'loading' : 'here', (text) =>
      this.#send(session, text),
    );
    this.#sessions.set(id, session);
    // Pushed before the process is listened to, so the notices stand above its first output.
    for (const each of missing) session.output.push(notice(each));
    process.onData((data) => {
      // A forgotten process can still write while it is being stopped. That text must not reach a
      // newer terminal under the same id.
      if (this.#sessions.get(id) !== session) return;
      session.silentMs = 0;
      session.output.push(data);
    });
    process.onExit(({ exitCode }) => this.#exited(session, exitCode));
    // One timer serves all commands, hence `??=`. `unref` keeps it from holding the Node process
    // open by itself.
    if (facts.argv) this.#watchdog ??= setInterval(() => this.#watch(), WATCHDOG_MS).unref();
    this.#record({
      type: 'create',
      terminalId: id,
      ...(projectId && { projectId }),
      cwd,
      shell,
      pid: process.pid,
      source,
    });
    return { id, pid: process.pid };
  }

  async #projectFolder(projectId: string, scopeBucketId: string | undefined, refusal: string): Promise<string> {
    const project = await this.#options.projects.getProject(projectId);
    // An unknown project, one without a folder on this machine and a hidden one are refused with
    // the same words.
    if (!hasFolderHere(project) || project.hidden) throw new Error(refusal);
    // Without a scope, or when the scope has no root of its own, the project's folder is used.
    return (
      (scopeBucketId ? await this.#options.scopeRoots.resolveCompatibilityRoot(projectId, scopeBucketId) : undefined) ??
      project.path
    );
  }

  async #shell(): Promise<{ shell: string; environment: Record<string, string> }> {
    if (process.platform === 'win32') await findWindowsGitRuntime(process.env);
    const environment = await terminalEnvironment();
    return { shell: await chooseShell(environment), environment };
  }

  /** A process starts without what it can't have, and its terminal says so. */
  async #projectEnvironment(place: TerminalPlace): Promise<{ own: Record<string, string>; missing: string[] }> {
    // A failure doesn't prevent the terminal: the process starts without the project's variables,
    // and a notice in it gives the reason.
    try {
      const { environment, skipped = [] } = await this.#options.projectEnvironment(place);
      return { own: environment, missing: missingWords(skipped).map((words) => `Not set here: ${words}`) };
    } catch (error) {
      this.#log.error('Project env could not be applied to this process:', error);
      return { own: {}, missing: [`The project's secrets are not set here. ${errorText(error)}`] };
    }
  }

  // Output and end

  #send(session: TerminalSession, text: string): boolean {
    if (session.audience !== 'here') return false;
    if (sendToRenderer(this.#page, `pty:data:${session.facts.id}`, text)) return true;
    // A failed delivery means that the page is gone, so the process must not wait for its
    // acknowledgements any longer.
    this.#lose(session);
    return false;
  }

  #acknowledge(id: string, length: number): void {
    this.#sessions.get(id)?.output.acknowledge(length);
  }

  #exited(session: TerminalSession, code: number): void {
    const {
      facts: { id, projectId, cwd, shell, source },
      output,
      process: { pid },
    } = session;
    // Skips a terminal that was destroyed or replaced, and one whose end is already recorded, so
    // an exit isn't told twice.
    if (this.#sessions.get(id) !== session || !session.isRunning) return;
    // A command stopped for its silence ends with the code 1 set beforehand, whatever its process
    // reports.
    const exitCode = session.exitCodeOverride ?? code;
    session.exitCode = exitCode;
    this.#record({ type: 'exit', terminalId: id, ...(projectId && { projectId }), cwd, shell, pid, exitCode, source });
    // The page has to get the last text before the exit code. One kind of output hands its rest
    // over at once, the other calls back when it is through.
    if (output instanceof PtyOutputCoalescer) {
      output.flush();
      this.#tellExit(session);
    } else {
      output.end(() => this.#tellExit(session));
    }
  }

  /**
   * When nobody is there, the end is kept for the page that comes back: it would run the command again otherwise. What an
   * action wrote stays longer than that, for a page that loads again.
   */
  #tellExit(session: TerminalSession): void {
    const {
      facts: { id, source },
      exitCode = 0,
    } = session;
    // The callback of the output can come late, when the terminal has been destroyed or its id
    // given to a new one.
    if (this.#sessions.get(id) !== session) return;
    // The exit code couldn't be delivered, so the session stays for the next page that asks.
    if (session.audience === 'here' && !sendToRenderer(this.#page, `pty:exit:${id}`, exitCode))
      session.audience = 'gone';
    // A page has heard the end, and nothing but an action needs to be shown again after that.
    if (session.audience === 'here' && source !== 'project_action') this.#forget(session);
    const ended = [...this.#sessions.values()].filter(({ isRunning }) => !isRunning);
    // With 22 ended sessions this drops the first 2, which are the earliest started; with 20 or
    // fewer the slice is empty.
    for (const oldest of ended.slice(0, -MAX_ENDED)) this.#forget(oldest);
  }

  #forget(session: TerminalSession): void {
    const { id } = session.facts;
    // A newer session may have taken the id, and that one has to stay.
    if (this.#sessions.get(id) === session) this.#sessions.delete(id);
    session.dispose();
    // As long as a prepared command is held, even an ended one, the watchdog goes on. Without one
    // there is nothing to sweep.
    if ([...this.#sessions.values()].some(({ facts: { argv } }) => argv)) return;
    clearInterval(this.#watchdog);
    this.#watchdog = undefined;
  }

  async #stopHung(session: TerminalSession): Promise<void> {
    // The process may have ended, or the terminal been destroyed, in the short time the notice was
    // left to be read.
    if (this.#sessions.get(session.facts.id) !== session || !session.isRunning) return;
    // Set before the stop, because the exit can be reported while the stop is still being awaited.
    session.exitCodeOverride = 1;
    session.idleTimeoutMs = undefined;
    try {
      await this.#stop(session.process.pid, 0);
    } catch (error) {
      this.#log.error(`The silent process of terminal ${session.facts.id} could not be stopped:`, error);
      // The page would otherwise wait for an exit that may not come, so the terminal is treated as
      // ended with code 1.
      session.exitCode = 1;
      this.#tellExit(session);
    }
  }

  // The page

  #attend(page: PageContents): void {
    const isNew = this.#page !== page;
    // Whoever listened so far did so in an earlier document.
    if (isNew || page.isLoadingMainFrame()) {
      // Sessions that a loading document has already asked for are marked `loading`, not `here`,
      // and so keep their place.
      for (const session of this.#sessions.values()) if (session.audience === 'here') this.#lose(session);
    }
    if (!isNew) return;
    this.#leavePage?.();
    this.#page = page;
    // The subscription outlasts a single load, so each reload of the same page is noticed without
    // a new request.
    this.#leavePage = page.onLoaded(() => this.#pageLoaded());
  }

  /** The document before this one is gone, and with it whoever showed the terminals. */
  #pageLoaded(): void {
    for (const session of this.#sessions.values()) {
      // Terminals asked for while the document loaded are shown now. The rest were heard by the
      // earlier document and wait until somebody asks.
      if (session.audience === 'loading') this.#showAgain(session);
      else this.#lose(session);
    }
  }

  #watch(): void {
    // The comparison with `false` also covers the case that there is no page, where the result is
    // undefined. Commands then run on without a reader.
    if (this.#page?.isDestroyed() !== false || this.#page.isCrashed()) {
      for (const session of this.#sessions.values()) this.#lose(session);
    }
    this.sweepIdleSessions(WATCHDOG_MS);
  }

  /** Nobody acknowledges what the page had before it, and its process must not wait for that. */
  #lose(session: TerminalSession): void {
    session.audience = 'gone';
    // A command held up by a full window goes on from here, so an install can finish after its
    // page is gone.
    session.output.forgive();
  }

  /** Whoever asks for a terminal has nothing of it yet, also in a document that has heard it before. */
  #showAgain(session: TerminalSession): void {
    // Listeners may not be there yet, so the session is only marked and `#pageLoaded` calls this
    // method again.
    if (this.#page?.isLoadingMainFrame()) {
      session.audience = 'loading';
      return;
    }
    session.audience = 'here';
    // A running terminal repeats its kept output and carries on. An ended one repeats its text
    // first and then tells its exit again.
    if (session.isRunning) session.output.replay();
    else session.retell(() => this.#tellExit(session));
  }

  #running(id: string): TerminalSession | undefined {
    const session = this.#sessions.get(id);
    return session?.isRunning ? session : undefined;
  }

  #record(event: Omit<TerminalEvent, 'timestamp'>): void {
    this.#log.dev('Terminal event', { ...event, timestamp: Date.now() });
  }
}

/** What a shell runs since somebody wrote to it; what it had started before, as helpers of its prompt, is its own. */
function typedCommands({ process, firstLineAt = Infinity }: TerminalSession, table: ProcessTable): string[][] {
  // A line entered at 13.1 seconds gives a limit of 12.1. A helper begun at 10.9 is reported as 10
  // and left out; a command begun at 13.2 is reported as 13 and kept, which would fail without the
  // slack.
  const since = firstLineAt - START_TIME_SLACK_MS;
  const typed = terminalFamily(table, process.pid).filter(({ startedAt = Infinity }) => startedAt >= since);
  const pids = new Set(typed.map(({ pid }) => pid));
  // Tells only the topmost processes: for a `sh` that runs `sleep`, the `sh` is told and its child
  // left out. A process whose parent has gone counts as topmost.
  return typed.filter(({ parentPid }) => !pids.has(parentPid)).map(({ command }) => wordsOf(command));
}

/** Not a key that writes nothing, nor what the page's terminal answers by itself; pasted text begins like these. */
const isText = (data: string): boolean => !data.startsWith('\u001B') || data.startsWith('\u001B[200~');

/**
 * Splits at white space, including line breaks, and knows nothing of quotes. That serves to show a
 * command, not to run it.
 */
const wordsOf = (command: string): string[] => command.trim().split(/\s+/);

/** In yellow, on a line of its own. */
function notice(text: string): string {
  return `\r\n\u001B[33m[Reroruv] ${text}\u001B[0m\r\n`;
}

function seconds(milliseconds: number): number {
  return Math.round(milliseconds / 1_000);
}
