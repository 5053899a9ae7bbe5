/*
 * Runs the app's real main-process services against a fake shell, with played agents as drivers
 * and a page state joined to them by a line of messages. The constructor wires these parts, and
 * start() must then run before the other actions, because it opens the stores, installs the late
 * features, opens the window and loads the project. Actions of the person mostly go through the
 * page's workspace, and those of an agent go from a session id straight to the services. What
 * happens is noted in the journal of the shared computer, whose clock is moved on by during(),
 * quit() and rest() while they wait.
 */
import { mkdirSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { PageApi } from '../../src/lib/ipc/page-api.ts';
import { isManagedScopeRoot, type ScopeBucket } from '../../src/lib/types/scope.ts';
import type { Thread } from '../../src/lib/types/thread.ts';
import type { CloseRequest } from '../../src/lib/types/work.ts';
import { isPawnThread } from '../../src/lib/workspace/thread-roles.ts';
import { isThreadBusyStatus } from '../../src/lib/workspace/thread-status.ts';
import { processExists } from '../../src/main/base/process-exists.ts';
import { bootDataGate } from '../../src/main/bootstrap/boot-gate.ts';
import { createBootstrapState } from '../../src/main/bootstrap/boot-state.ts';
import { CleanShutdownStore } from '../../src/main/bootstrap/clean-shutdown-store.ts';
import { FeatureHost } from '../../src/main/bootstrap/feature-host.ts';
import { PostPaintBoot } from '../../src/main/bootstrap/post-paint-boot.ts';
import { QuitController } from '../../src/main/bootstrap/quit.ts';
import { createServices, type Services } from '../../src/main/bootstrap/services.ts';
import { ShutdownPipeline } from '../../src/main/bootstrap/shutdown.ts';
import { silenceDrivers } from '../../src/main/chat/chat-engine/lifecycle/engine-teardown.ts';
import { takeDrivers } from '../../src/main/chat/chat-engine/test-services.ts';
import { installLateHandlers } from '../../src/main/handlers/install.ts';
import { installAssistants } from '../../src/main/assistants/install.ts';
import { testContent, testTask } from '../../src/main/planning/assignments/test-assignments.ts';
import { DesignHistoryService } from '../../src/main/design/history/design-history-service.ts';
import { installPlanning } from '../../src/main/planning/install.ts';
import { SpeechService } from '../../src/main/speech/speech-service.ts';
import { speechOptions } from '../../src/main/speech/test-speech.ts';
import { installTdlCleanup } from '../../src/main/tdl-cleanup/install.ts';
import { installOpenWithHandling } from '../../src/main/workspaces/opened-paths.ts';
import { Workspace } from '../../src/pages/state/workspace.ts';
import { FakeShell } from '../../src/shell/fake.ts';
import { chance } from '../support/plays.ts';
import { PlayedAgent } from './agent.ts';
import { agreeToLeave, type Closing } from './leaving.ts';
import { reachMachine } from './elsewhere.ts';
import type { Journal } from './journal.ts';
import { followEndsOfWork } from './pawns.ts';
import { lineTo } from './played-window.ts';
import { terminateActiveConnections } from '../../src/main/chat/chat-engine/lifecycle/chat-engine-lifecycle-shutdown.ts';

/** Programs of this machine that no day needs. */
const LEFT_OUT = new Set(['installed agents', 'models of agents', 'installed editors']);
const PAGES = '/app/pages';
export const AGENTS = ['pi', 'codex'];
const SETTINGS = { harnessId: 'pi', providerId: 'lab', modelId: 'model' };

/** The app from one start to its end: its main process as it is, its page's state, and the agent it drives. */
export class World {
  readonly folder = homedir();
  readonly project = join(this.folder, 'project');
  readonly agents = AGENTS.map((id) => new PlayedAgent(this, id));
  readonly services: Services;
  readonly designHistory: DesignHistoryService;
  /**
   * Empty until start() has opened the project. The threads getter filters by it, and new threads
   * are created under it.
   */
  projectId = '';
  /** What undoing or redoing a turn did wrong. */
  undoFault: string | undefined;
  /** What an undo took from the person that it had not asked about. */
  unasked: string | undefined;
  /**
   * Set by openWindow() and replaced at each reload, so read it afresh after a reload instead of
   * keeping a reference. The getters over threads need it and cannot be used before start().
   */
  workspace!: Workspace;
  readonly #shell: FakeShell;
  readonly #state = createBootstrapState();
  readonly #pipeline = new ShutdownPipeline();
  readonly #features: FeatureHost;
  readonly #boot: PostPaintBoot;
  readonly #quit: QuitController;
  /**
   * Filled by quit() just before the window closes. The page's handler reads this field only when
   * the request to close arrives, so it gets the values of that moment and not those from when the
   * window opened.
   */
  #closing: Closing = { atWork: new Set(), servers: [] };
  /**
   * Holds the promise and not the service, so callers that come while it is still initializing
   * share one instance. It stays undefined if nobody asks for speech, and shutdown then has
   * nothing to dispose.
   */
  #speech: Promise<SpeechService> | undefined;
  /**
   * This and #planning are assigned in start(). The methods by which agents dispatch, spawn or
   * lead rely on them.
   */
  #assistants!: ReturnType<typeof installAssistants>;
  #planning!: ReturnType<typeof installPlanning>;

  constructor() {
    const root = join(this.folder, 'config');
    // One beside another app has its own.
    const profile = join(root, computer.profile === 0 ? 'electron' : `electron-instances/slot-${computer.profile}`);
    // With profile 2 the profile folder is config/electron-instances/slot-2, while root stays
    // config for every slot. The services and the clean-shutdown store work from root, not from
    // the profile.
    this.#shell = new FakeShell({ paths: { app: process.cwd(), profile, pages: PAGES } });
    // Making the profile folder also makes root above it, and a folder left by an earlier start is
    // no error.
    mkdirSync(profile, { recursive: true });
    const { ipc, app, windows } = this.#shell;
    this.#features = new FeatureHost(ipc);
    this.#boot = new PostPaintBoot({ state: this.#state, windows });
    // The original method is bound before it is replaced, so the wrapper calls it and not itself.
    // The replacement must come before createServices receives the boot object, or programs added
    // there would pass unfiltered.
    const add = this.#boot.add.bind(this.#boot);
    this.#boot.add = (phase, name, run) => LEFT_OUT.has(name) || add(phase, name, run);
    this.#state.cleanShutdownStore = new CleanShutdownStore(root);
    this.services = createServices({
      shell: this.#shell,
      external: { open: async () => {} } as never,
      sessionBus: {} as never,
      root,
      state: this.#state,
      pipeline: this.#pipeline,
      openWith: installOpenWithHandling(app),
      boot: this.#boot,
      features: this.#features,
    });
    const { chatEngine, database, work } = this.services;
    this.designHistory = new DesignHistoryService(database, root);
    this.#quit = new QuitController({
      state: this.#state,
      app,
      windows,
      dialogs: this.#shell.dialogs,
      pipeline: this.#pipeline,
      work,
      installQuit: { pause() {}, declined() {} },
      // The drivers are silenced before the connections are ended, and only the second step is
      // returned for the caller to wait on.
      terminateActiveConnections: () => {
        silenceDrivers(chatEngine);
        return terminateActiveConnections(chatEngine);
      },
    });
    // Only a literal true counts as forced; undefined or any other value sent by the page becomes
    // false.
    ipc.handle('app:confirmClose', (_event, forced) => this.#quit.closeConfirmed(forced === true));
    takeDrivers(chatEngine, this.agents);
    followEndsOfWork(this);
    reachMachine(this);
    ipc.handle('app:setWindowControls', async () => {});
    // The open thread is kept in the journal and not in this object, so a page that is loaded
    // again gets the same answer.
    ipc.handle('app:getOpenThread', async () => computer.journal.openThread);
    ipc.on('app:setOpenThread', (_event, thread) => (computer.journal.openThread = thread));
  }

  async start(): Promise<void> {
    // An app counts as gone when its process no longer exists. This is settled before the stores
    // are opened.
    computer.journal.settleReplacing((app) => !processExists(app));
    // The gate below is published only once the stores are open. If opening fails, start() throws
    // here and the gate stays as it was.
    await this.during(this.services.openDataStores());
    bootDataGate.publish(true);
    await this.#state.cleanShutdownStore?.load();
    this.#pipeline.add('before', 'clean-shutdown marker', () => this.#state.cleanShutdownStore?.record());
    // The field is read when shutdown runs, not now, so a speech service opened at any time after
    // this is still disposed.
    this.#pipeline.add('before', 'speech', async () => (await this.#speech)?.dispose());
    await this.#shell.app.start();
    const core = this.services.createCore({ revealAndSend() {}, claimWindowKeys() {} } as never);
    installLateHandlers(core);
    installTdlCleanup(core, undefined);
    this.#assistants = installAssistants(core, undefined);
    this.#planning = installPlanning(core, undefined, undefined, undefined);
    this.#features.close();
    await this.openWindow();
    // The person may be faster than what starts behind the first picture.
    setTimeout(() => void this.#boot.run(async () => {}), 1_000);
    await this.#openProject();
  }

  /** The person opens the window, or loads it again. */
  async openWindow(): Promise<void> {
    const url = pathToFileURL(join(PAGES, 'index.html')).href;
    const window = this.#shell.windows.create({ url, width: 1_000, height: 700 });
    // The old window is destroyed and not closed, since closing is how quit() begins. On the first
    // start there is none to destroy.
    this.#state.mainWindow?.destroy();
    this.#state.mainWindow = window;
    window.onClose((event) => this.#quit.windowClosing(event));
    await computer.play(10);
    // Sees what the page sends and acts on two channels only. For an abort, the thread and the
    // time are args[1] and args[2]; for 'agent:sendInstead' they stand one place later, at args[2]
    // and args[3], hence the slice. With askedAt 500, an abort notes the thread's entries at 400
    // and 500 but not one at 600.
    const line = lineTo(window.contents.page, (channel, ...args) => {
      const isInstead = channel === 'agent:sendInstead';
      if (!isInstead && channel !== 'agent:abort') return;
      const [, threadId, askedAt] = isInstead ? args.slice(1) : args;
      // Its pawns end with it, and nobody is told.
      for (const pawn of computer.journal.pawns) pawn.isKept ||= pawn.threadId === threadId;
      // What stops the agent before the app hears of this is something else, as a message that takes the place of others.
      if (!isInstead)
        computer.journal.noteStop('asked', (each) => each.threadId === threadId && each.at <= Number(askedAt));
    });
    // The handlers below use this local constant and not the field, so a request from this window
    // concerns its own drafts even after a reload has replaced the field.
    const workspace = new Workspace(line, []);
    this.workspace = workspace;
    // The composer stands below every thread that is open.
    workspace.open.subscribe(() => {
      const thread = workspace.currentThread();
      if (thread) workspace.drafts.of(thread);
    });
    line.on('window:beforeQuit', () => void workspace.drafts.flush());
    // The order matters: drafts are flushed first, then what is still unsaved is noted, and only
    // then does the main process get its answer. Answering earlier could let the app end before
    // the drafts are written.
    const leave = async (request: CloseRequest): Promise<void> => {
      await workspace.drafts.flush();
      computer.journal.noteClosing(computer.pid, workspace.drafts.unsaved());
      await line.invoke('app:confirmClose', await agreeToLeave(this, request, this.#closing));
    };
    line.on('window:confirmClose', (request) => void leave(request));
    await this.during(this.workspace.load());
    // A failed load can show in this state without a rejection from load(), so it is checked
    // separately.
    const loading = this.workspace.loading.get();
    if (loading.state === 'failed') throw new Error(`The window shows nothing: ${loading.message}`);
  }

  async #openProject(): Promise<void> {
    const project = await this.during(this.workspace.projects.open(this.project));
    if (!project) throw new Error('The project could not be opened.');
    this.projectId = project.id;
    await this.during(this.workspace.scopes.load(project.id));
  }

  /** Waits while time passes. */
  async during<T>(work: Promise<T>): Promise<T> {
    // Plays time in steps of 20 ms until the work settles, for 60,000 ms at most. Even a promise
    // that is already settled costs one step, because its callback runs only after the first
    // await. Running out of time throws but does not cancel the work.
    let ended = false;
    const result = work.finally(() => (ended = true));
    // Keeps a failure from being reported as unhandled while time is still being played. The
    // caller still gets it from the returned promise.
    result.catch(() => {});
    for (let waited = 0; !ended && waited < 60_000; waited += 20) await computer.play(20);
    if (!ended) throw new Error('This takes for ever.');
    return result;
  }

  get threads(): Thread[] {
    return [...this.workspace.threads.all.get().values()].filter(({ projectId }) => projectId === this.projectId);
  }

  get busySessions(): string[] {
    return this.agents.flatMap((agent) => [...agent.busySessions]);
  }

  /** Requests that agents still wait on. */
  get unanswered(): string[] {
    return this.agents.flatMap((agent) => agent.unanswered);
  }

  /** Those that a person opens from a list. A pawn is seen in the thread that spawned it. */
  get listed(): Thread[] {
    return this.threads.filter((thread) => !isPawnThread(thread));
  }

  /** Opened when it is first needed. This computer has no microphone of its own, so pages record. */
  speech(): Promise<SpeechService> {
    // The promise is stored before initialize() has finished, which is what lets simultaneous
    // callers share it. A failed initialization is kept too, and later callers get the same
    // failure.
    return (this.#speech ??= (async () => {
      const service = new SpeechService(speechOptions(join(this.folder, 'config')));
      await service.initialize();
      return service;
    })());
  }

  /** As a page asks the main process. */
  ask: PageApi['invoke'] = (...request) => this.during(this.workspace.api.invoke(...request));

  async newThread(scopeBucketId?: string): Promise<Thread | undefined> {
    const { projectId, workspace } = this;
    // Without a scope the key is left out altogether instead of being sent as undefined.
    const wanted = { projectId, providerId: 'lab', settings: SETTINGS, ...(scopeBucketId && { scopeBucketId }) };
    const thread = await this.during(workspace.threads.create(wanted));
    // On a full disk nobody can keep it.
    const { journal, disk } = computer;
    if (thread && !disk.isFull) journal.threads.push(thread.id);
    // Neither can a project that is full of what must stay, which it says once the page has its thread.
    if (thread) {
      journal.unstored.add(thread.id);
      // Asks the main process directly and does not wait, so the thread is returned while it still
      // counts as unstored. An answer clears that mark, and a refusal makes the journal forget the
      // thread.
      workspace.api.invoke('thread:get', projectId, thread.id).then(
        () => journal.unstored.delete(thread.id),
        () => journal.forgetThreads([thread.id]),
      );
    }
    return thread;
  }

  /** Each task gets a worker, and a new thread leads them. */
  async shareOut(prompts: readonly string[]): Promise<void> {
    const { projectId } = this;
    const { id: coordinatorThreadId } = (await this.newThread()) ?? {};
    if (!coordinatorThreadId) return;
    // Tasks are numbered by their place, so the first prompt becomes task "0". The draft must
    // exist before the start below, which names only the project and the leading thread.
    const tasks = prompts.map((prompt, index) => testTask(`${index}`, { prompt }));
    const { assignments } = await this.during(this.#planning.get());
    const provenance = { source: 'agent', actor: 'Pi' } as const;
    await this.during(
      assignments.createDraft({ projectId, coordinatorThreadId, content: testContent(...tasks), provenance }),
    );
    await this.ask('agent:startAssignment', projectId, coordinatorThreadId);
  }

  /** An agent gives work to a thread of its own. */
  async dispatch(sessionId: string): Promise<void> {
    const { executors } = await this.#assistants.get();
    const context = this.#callerOf(sessionId);
    const { projectId, threadId } = context;
    const task = `Help ${computer.journal.nextWord().slice(5)}`;
    const work: Journal['promised'][number] = { threadId, task };
    // Noted before the call, and marked as given only after it succeeds. If the call fails, the
    // promise stays in the journal without that mark. The journal holds this same object, so the
    // later change shows there.
    computer.journal.promised.push(work);
    await executors.orchestration(
      'dispatch',
      { projectId, prompt: task },
      { ...context, permissionLevel: 'auto_review' },
    );
    work.isGiven = true;
  }

  /** An agent has a part of its work done by a pawn, whose number decides what it does. */
  async spawnPawn(sessionId: string): Promise<void> {
    const context = this.#callerOf(sessionId);
    const { workers } = await this.#planning.get();
    const word = computer.journal.nextWord();
    const part = `Part ${word.slice(5)}`;
    // Noted before the pawn runs, so that an abort of its thread during the run finds it and marks
    // it as kept.
    computer.journal.pawns.push({ threadId: context.threadId, part });
    // The task carries the whole word and a number with two decimals, so 0.5 is written as 0.50.
    // The purpose carries the word without its first five characters.
    const task = `Do ${word} as ${chance(word).toFixed(2)}`;
    await workers.pawns.run({ task, purpose: part }, context);
  }

  async startServer(sessionId: string): Promise<void> {
    const context = this.#callerOf(sessionId);
    const command = `serve ${computer.journal.nextWord().slice(5)}`;
    const { processes } = this.services.chatEngine.units;
    const started = await processes.runAgentProcessTool('start', { command }, context);
    // A start that yields no pid leaves nothing in the journal.
    if (!('pid' in started)) return;
    const { disk, journal, pid: app } = computer;
    const server = { pid: Number(started.pid), command, threadId: context.threadId, app, isNoted: false };
    journal.servers.push(server);
    // First runs a second after the start, then every 5,500 ms for as long as the disk is full. If
    // space comes back 5 seconds after the start, the try at 1,000 ms fails and the one at 6,500
    // ms sets isNoted.
    const note = () => {
      server.isNoted = !disk.isFull;
      if (disk.isFull) setTimeout(note, 5_500);
    };
    setTimeout(note, 1_000);
  }

  noteTurn(sessionId: string): void {
    const { threadId } = this.#callerOf(sessionId);
    const { coordinatorThreadId } = this.services.chatEngine.threadManager.findThread(threadId) ?? {};
    computer.journal.noteTurn(threadId, coordinatorThreadId, computer.pid);
  }

  /** An agent asks the person for a secret, and hears what becomes of that. */
  askSecret(sessionId: string, title: string): Promise<unknown> {
    const { secrets } = this.services.chatEngine.units;
    return secrets.requestUtilitySecrets({ secrets: [{ title }] }, this.#callerOf(sessionId));
  }

  /** An agent hands out and reviews the tasks of the Assignment that it leads. */
  async lead(sessionId: string): Promise<void> {
    const { projectId, threadId } = this.#callerOf(sessionId);
    // Sessions whose thread does not lead an Assignment do nothing here. A leader without an
    // active Assignment falls through to an empty list of tasks.
    if (!this.threads.some(({ id, assignmentRole }) => id === threadId && assignmentRole === 'coordinator')) return;
    const { assignments, assignmentPartners } = await this.#planning.get();
    const { id = '', content } = assignments.getActive(projectId, threadId) ?? {};
    for (const task of content?.tasks ?? []) {
      // A word is taken for every task, even one whose status then calls for nothing, so moving
      // this line would shift the words that come after.
      const operation = computer.journal.nextWord();
      const review = { decision: 'pass' as const, checklistResults: [], notes: '', reviewedAt: Date.now() };
      // A ready task, or one that needs attention and has no report, is assigned and sent to a
      // worker. One with a report to judge is passed, and tasks in other states are left alone.
      // Assigning finishes before dispatching, since its result is the first argument.
      if (task.status === 'ready' || (task.status === 'attention' && !task.report))
        await assignmentPartners.workers.dispatchAssignmentWorker(
          await assignments.tasks.assignTask(id, task.id, operation),
          task,
        );
      else if (task.status === 'attention' || task.status === 'reported')
        await assignments.tasks.reviewTask(id, task.id, threadId, review, operation);
    }
  }

  /**
   * An unknown session gives empty ids instead of an error. The path is that of the project, even
   * for a thread that works in a scope's folder.
   */
  #callerOf(sessionId: string) {
    const record = this.services.chatEngine.sessionRegistry.get(sessionId);
    const { projectId = '', threadId = '', driverId: harnessId = '' } = record ?? {};
    return { projectId, threadId, sessionId, projectPath: this.project, harnessId };
  }

  /** Where a scope's threads work. */
  folderOf({ root }: ScopeBucket): string {
    return isManagedScopeRoot(root)
      ? join(this.folder, 'config/projects', this.projectId, 'scope', root.directoryName)
      : this.project;
  }

  /** The person closes the window, and agrees to what they are asked. */
  async quit(): Promise<void> {
    // Copied before the window closes, because closing changes which sessions are busy. These
    // copies are what the page's handler passes to agreeToLeave.
    this.#closing = { atWork: new Set(this.busySessions), servers: [...computer.journal.servers] };
    for (const session of this.#closing.atWork) computer.journal.noteCut(session);
    this.#state.mainWindow?.close();
    // Closing only sets things going: the request travels to the page and its answer comes back
    // while time is played. The end is seen by an exit code being set, so 0 counts as well.
    for (let waited = 0; this.#shell.exitCode === undefined && waited < 60_000; waited += 20) await computer.play(20);
    if (this.#shell.exitCode === undefined) throw new Error('The app does not quit.');
  }

  /** Nothing works any more, but for what waits for the person or for much later. */
  async rest(): Promise<void> {
    const others = () => this.services.instances.liveInstancePids().length;
    // Needs three quiet rounds in a row, each of 20,000 ms, so the shortest rest is a minute of
    // played time. Any busy round sets the count back to 0. After 60 rounds it stops without an
    // error, even if work goes on.
    for (let calm = 0, rounds = 0; calm < 3 && rounds < 60; rounds += 1) {
      // Counted before time is played, so an instance that comes or goes during the round makes it
      // a busy one. For sessions, two busy with two unanswered requests count as quiet, but three
      // busy with two do not.
      const before = others();
      await computer.play(20_000);
      const isBusy =
        // What another one leaves behind is taken over a little later.
        others() !== before ||
        this.threads.some(({ status }) => isThreadBusyStatus(status)) ||
        this.busySessions.length > this.unanswered.length;
      calm = isBusy ? 0 : calm + 1;
    }
    for (const agent of this.agents) agent.recall();
  }
}
