import { execFileSync } from 'node:child_process';
import { existsSync, mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { PageApi } from '../../src/lib/ipc/page-api.ts';
import type { TurnCheckpointSummary } from '../../src/lib/types/checkpoint.ts';
import type { Thread } from '../../src/lib/types/thread.ts';
import { isThreadBusyStatus } from '../../src/lib/workspace/thread-status.ts';
import { bootDataGate } from '../../src/main/bootstrap/boot-gate.ts';
import { createBootstrapState } from '../../src/main/bootstrap/boot-state.ts';
import { CleanShutdownStore } from '../../src/main/bootstrap/clean-shutdown-store.ts';
import { FeatureHost } from '../../src/main/bootstrap/feature-host.ts';
import { PostPaintBoot } from '../../src/main/bootstrap/post-paint-boot.ts';
import { createServices, type Services } from '../../src/main/bootstrap/services.ts';
import { ShutdownPipeline } from '../../src/main/bootstrap/shutdown.ts';
import { takeDrivers } from '../../src/main/chat/chat-engine/test-services.ts';
import { installOpenWithHandling } from '../../src/main/workspaces/opened-paths.ts';
import { isAtWork } from '../../src/pages/state/threads.ts';
import { Workspace } from '../../src/pages/state/workspace.ts';
import { FakeShell } from '../../src/shell/fake.ts';
import { PlayedAgent, readText } from './agent.ts';
import { chance, Journal } from './journal.ts';
import { play } from './played-time.ts';

/** Programs of this machine that no day needs. */
const LEFT_OUT = new Set(['installed agents', 'models of agents', 'installed editors']);
const PAGES = '/app/pages';
const SETTINGS = { harnessId: 'pi', providerId: 'lab', modelId: 'model' };

/** The app from one start to its end: its main process as it is, its page's state, and the agent it drives. */
export class World {
  readonly folder: string;
  readonly project: string;
  readonly journal: Journal;
  readonly agent: PlayedAgent;
  readonly services: Services;
  readonly log: string[] = [];
  projectId = '';
  undoFault: string | undefined;
  workspace!: Workspace;
  readonly #shell = new FakeShell({ paths: { app: process.cwd(), profile: '/nowhere', pages: PAGES } });
  readonly #state = createBootstrapState();
  readonly #pipeline = new ShutdownPipeline();
  readonly #features = new FeatureHost(this.#shell.ipc);
  readonly #boot = new PostPaintBoot({ state: this.#state, windows: this.#shell.windows });
  #messages = 0;

  constructor(folder: string) {
    this.folder = folder;
    this.project = join(folder, 'project');
    this.journal = new Journal(join(folder, 'journal.json'));
    this.agent = new PlayedAgent(this.journal);
    const root = join(folder, 'config');
    mkdirSync(root, { recursive: true });
    const { ipc, app } = this.#shell;
    const boot = Object.assign(this.#boot, {
      add: (...[phase, name, run]: Parameters<PostPaintBoot['add']>) =>
        LEFT_OUT.has(name) || PostPaintBoot.prototype.add.call(this.#boot, phase, name, run),
    });
    this.#state.cleanShutdownStore = new CleanShutdownStore(root);
    this.services = createServices({
      shell: this.#shell,
      external: { open: async () => {} } as never,
      sessionBus: {} as never,
      root,
      state: this.#state,
      pipeline: this.#pipeline,
      openWith: installOpenWithHandling(app),
      boot,
      features: this.#features,
    });
    takeDrivers(this.services.chatEngine, [this.agent]);
    ipc.handle('app:getOpenThread', async () => this.journal.read().openThread);
    ipc.on('app:setOpenThread', (_event, thread) => this.journal.change((facts) => (facts.openThread = thread)));
  }

  async start(): Promise<void> {
    this.#standInForBrowser();
    await this.during(this.services.openDataStores());
    bootDataGate.publish(true);
    await this.#state.cleanShutdownStore?.load();
    this.#pipeline.add('before', 'clean-shutdown marker', () => this.#state.cleanShutdownStore?.record());
    await this.#shell.app.start();
    this.#features.close();
    await this.openWindow();
    void this.#boot.run(async () => {});
    await play(1_000);
    await this.#openProject();
  }

  /** The person opens the window, or loads it again. */
  async openWindow(): Promise<void> {
    const window = this.#shell.windows.create({
      url: pathToFileURL(join(PAGES, 'index.html')).href,
      width: 1_000,
      height: 700,
    });
    this.#state.mainWindow?.destroy();
    this.#state.mainWindow = window;
    await play(10);
    this.workspace = new Workspace(this.#lineTo(window.contents.page), []);
    await this.during(this.workspace.load());
  }

  /** The few things of a browser that the page's state uses. What is stored there outlives the app. */
  #standInForBrowser(): void {
    const stored = (area: string) => {
      const keys = () => Object.keys(this.journal.read().pageStorage).filter((key) => key.startsWith(area));
      return {
        getItem: (key: string) => this.journal.read().pageStorage[area + key] ?? null,
        setItem: (key: string, text: string) =>
          this.journal.change(({ pageStorage }) => (pageStorage[area + key] = text)),
        removeItem: (key: string) => this.journal.change(({ pageStorage }) => delete pageStorage[area + key]),
        key: (index: number) => keys()[index]?.slice(area.length) ?? null,
        get length() {
          return keys().length;
        },
      };
    };
    const element = { dataset: {}, style: { setProperty() {} }, classList: { toggle() {} }, setAttribute() {} };
    const browser = {
      localStorage: stored('local/'),
      sessionStorage: stored(`session ${process.pid}/`),
      requestAnimationFrame: (draw: () => void) => setTimeout(draw, 16),
      cancelAnimationFrame: clearTimeout,
      addEventListener() {},
      matchMedia: () => ({ matches: false, addEventListener() {} }),
      document: { documentElement: element, addEventListener() {} },
    };
    for (const [name, value] of Object.entries(browser))
      Object.defineProperty(globalThis, name, { value, configurable: true });
  }

  /** A message takes a few milliseconds each way, and none overtakes another. */
  #lineTo(page: ReturnType<FakeShell['windows']['create']>['contents']['page']): PageApi {
    const ways = { there: Promise.resolve(), back: Promise.resolve() };
    const travel = (way: keyof typeof ways): Promise<void> => {
      this.#messages += 1;
      const ms = 1 + chance(`${this.#messages} ${this.journal.read().now}`) * 12;
      return (ways[way] = ways[way].then(
        () =>
          new Promise((resolve) => {
            setTimeout(resolve, ms);
          }),
      ));
    };
    return {
      ...page,
      send: (...message: Parameters<typeof page.send>) => void travel('there').then(() => page.send(...message)),
      on: (channel: string, listener: (...args: unknown[]) => void) =>
        page.on(channel, (...args) => void travel('back').then(() => listener(...args))),
      async invoke(...message: Parameters<typeof page.invoke>) {
        await travel('there');
        try {
          return await page.invoke(...message);
        } finally {
          await travel('back');
        }
      },
    } as unknown as PageApi;
  }

  async #openProject(): Promise<void> {
    if (!existsSync(this.project)) {
      mkdirSync(this.project);
      const git = (...args: string[]) => execFileSync('git', args, { cwd: this.project, stdio: 'pipe' });
      git('init', '-qb', 'main');
      git('-c', 'user.name=T', '-c', 'user.email=t@example.invalid', 'commit', '-qm', 'Begin', '--allow-empty');
    }
    const known = this.workspace.projects.list.get()?.find(({ path }) => path === this.project);
    const project =
      known ??
      (await this.during(
        this.workspace.api.invoke('project:create', { name: 'Project', path: this.project } as never),
      ));
    this.projectId = project.id;
    if (!known) await this.during(this.workspace.projects.load());
  }

  /** Waits while time passes. What takes longer than a minute goes on behind the person's back. */
  async during<T>(work: Promise<T>): Promise<T> {
    let ended = false;
    const result = work.finally(() => {
      ended = true;
    });
    result.catch(() => {});
    for (let waited = 0; !ended && waited < 60_000; waited += 20) await play(20);
    if (!ended) throw new Error('This takes for ever.');
    return result;
  }

  get threads(): Thread[] {
    return [...this.workspace.threads.all.get().values()].filter(({ projectId }) => projectId === this.projectId);
  }

  async newThread(): Promise<void> {
    const thread = await this.during(
      this.workspace.threads.create({ projectId: this.projectId, providerId: 'lab', settings: SETTINGS }),
    );
    if (thread) this.journal.change(({ threads }) => threads.push(thread.id));
  }

  /** What the project's files are like once these changes of a turn are taken back. */
  filesBefore(paths: readonly string[], turn: TurnCheckpointSummary): Map<string, string | undefined> {
    const files = this.#files();
    for (const { path, kind } of turn.changes)
      if (paths.includes(path) && kind === 'created') files.set(path, undefined);
    return files;
  }

  compareFiles(expected: ReadonlyMap<string, string | undefined>): void {
    const files = this.#files();
    for (const path of new Set([...files.keys(), ...expected.keys()]))
      if (files.get(path) !== expected.get(path))
        this.undoFault ??= `Undo left ${path} as ${JSON.stringify(files.get(path))} in place of ${JSON.stringify(expected.get(path))}`;
  }

  #files(): Map<string, string | undefined> {
    return new Map(
      readdirSync(this.project)
        .filter((name) => name.endsWith('.txt'))
        .map((name) => [name, readText(join(this.project, name))]),
    );
  }

  /** While no agent works: what changes beside a command is taken for its work. */
  makeFile(): void {
    if (this.threads.some(isAtWork)) return;
    const { files } = this.journal.read();
    const path = join(this.project, `own-${files.length}.txt`);
    writeFileSync(path, 'mine');
    this.journal.change((facts) => facts.files.push({ path, text: 'mine' }));
  }

  /** Quits as the person does. */
  async quit(): Promise<void> {
    this.#state.quitConfirmed = true;
    this.#state.quitCleanupStarted = true;
    await this.during(this.#pipeline.run());
  }

  /** Nothing works any more, but for what waits for the person or for much later. */
  async rest(): Promise<void> {
    for (let calm = 0, rounds = 0; calm < 3 && rounds < 60; rounds += 1) {
      await play(20_000);
      const isBusy =
        this.threads.some(({ status }) => isThreadBusyStatus(status)) ||
        this.agent.busySessions.size > this.agent.unanswered.length;
      calm = isBusy ? 0 : calm + 1;
    }
  }
}
