import { KeyedQueue } from '../../lib/async/keyed-queue.ts';
import {
  isLlamaCppPortValid,
  llamaCppBaseUrl,
  localAiArguments,
  localAiEntryProblem,
  localAiPtyId,
} from '../../lib/local-ai/server-entry.ts';
import type { LocalAiServerEntry } from '../../lib/types/app-config.ts';
import type { LlamaInstallProgress, LocalAiRuntimeInfo } from '../../lib/types/local-ai.ts';
import { perWorkspace } from '../state/per-workspace.ts';
import { Store } from '../state/store.ts';
import type { Workspace } from '../state/workspace.ts';
import { terminalsOf, type TerminalSize } from '../terminal/terminals.ts';

export interface ServerStanding {
  state: 'off' | 'loading' | 'ready';
  models: readonly string[];
  /** What it answers while it is not ready. */
  said: string;
}

const OFF: ServerStanding = { state: 'off', models: [], said: '' };
const FIRST_PORT = 8080;
const LIST = 'list';

/** The model servers that the user keeps on this computer. Each runs in a terminal of its own. */
class LocalServers {
  readonly standings = new Store<ReadonlyMap<string, ServerStanding>>(new Map());
  readonly engines = new Store<readonly LocalAiRuntimeInfo[] | null>(null);
  readonly installing = new Store<LlamaInstallProgress | null>(null);
  /** Rows whose terminal holds more than their log file does. */
  readonly inTerminal = new Store<ReadonlySet<string>>(new Set());
  readonly #workspace: Workspace;
  /** Servers whose terminal has not ended, each as it was when it started. */
  readonly #running = new Map<string, LocalAiServerEntry>();
  /** Rows whose model has been looked after. */
  readonly #settled = new Set<string>();
  /** Changes of the list follow each other: each stores the whole of it. */
  readonly #changes = new KeyedQueue();
  #isLooking = false;

  constructor(workspace: Workspace) {
    this.#workspace = workspace;
    workspace.api.on('localAi:installProgress', (progress) => this.installing.set(progress));
  }

  get rows(): readonly LocalAiServerEntry[] {
    return this.#workspace.settings.config.get()?.llamaCppServers ?? [];
  }

  async load(): Promise<void> {
    const { api, notices } = this.#workspace;
    await Promise.all([
      notices.attempt(() => this.findEngines()),
      ...this.rows.map(async (row) => {
        // A server goes on while the window is loaded anew.
        if ((await api.invoke('localAi:readLog', row.id, true)).source === 'pty') this.#showTerminal(row);
      }),
    ]);
    await this.look();
  }

  async findEngines(): Promise<void> {
    this.engines.set(await this.#workspace.api.invoke('localAi:detect'));
  }

  /** Gets the llama.cpp that the app brings beside whatever the user has. */
  async install(): Promise<void> {
    await this.#workspace.api.invoke('localAi:installRuntime');
    await this.findEngines();
  }

  /** Asks every server how it is. */
  async look(): Promise<void> {
    if (this.#isLooking) return;
    this.#isLooking = true;
    try {
      const standings = await Promise.all(this.rows.map(async (row) => [row.id, await this.#standingOf(row)] as const));
      this.standings.set(new Map(standings));
    } finally {
      this.#isLooking = false;
    }
  }

  /** Where it answers, which is not yet where the settings have it when they changed since its start. */
  addressOf(row: LocalAiServerEntry): string {
    const { host, port } = this.#running.get(row.id) ?? row;
    return `${llamaCppBaseUrl(host, port)}/v1`;
  }

  add(row: Omit<LocalAiServerEntry, 'id' | 'port'>): Promise<LocalAiServerEntry> {
    return this.#changes.run(LIST, async () => {
      const taken = new Set(this.rows.map(({ port }) => port));
      // A server of the user's own would pass for this one, and be stopped in its place. Beside any other program it can't begin.
      const isTaken = async (port: number) =>
        taken.has(port) || (await this.#workspace.api.invoke('localAi:probe', row.host, port, row.runtime)).isTaken;
      let port = FIRST_PORT;
      while (isLlamaCppPortValid(port + 1) && (await isTaken(port))) port += 1;
      const added = { ...row, id: crypto.randomUUID(), port };
      await this.#save([...this.rows, added], added);
      return added;
    });
  }

  /** Rejects with what is wrong. */
  change(id: string, patch: Partial<LocalAiServerEntry>): Promise<void> {
    return this.#changes.run(LIST, async () => {
      const changed = { ...this.#require(id), ...patch };
      await this.#save(
        this.rows.map((row) => (row.id === id ? changed : row)),
        changed,
      );
    });
  }

  async remove(row: LocalAiServerEntry): Promise<void> {
    // One on another machine is none of ours to stop.
    if ((this.standings.get().get(row.id) ?? OFF).state !== 'off') await this.stop(row).catch(() => undefined);
    terminalsOf(this.#workspace).close(localAiPtyId(row.id));
    await this.#changes.run(LIST, () => this.#save(this.rows.filter(({ id }) => id !== row.id)));
  }

  async start(rowId: string): Promise<void> {
    // What was typed last is kept as its field is left, which may be for the button that starts the server.
    await this.#changes.settled(LIST);
    const row = this.#require(rowId);
    const terminals = terminalsOf(this.#workspace);
    const id = localAiPtyId(rowId);
    const command = await this.#commandOf(row);
    const { XtermScreen } = await import('../terminal/xterm-screen.ts');
    // What the last run wrote.
    terminals.close(id);
    terminals.screenOf(
      id,
      () =>
        new XtermScreen(
          this.#workspace.api,
          id,
          (size) => this.#open(id, command, size),
          () => this.ended(rowId),
        ),
    );
    this.#showTerminal(row);
    this.standings.update((all) => new Map(all).set(rowId, { ...OFF, state: 'loading' }));
  }

  /** Shows the terminal of a server that runs already. */
  async attach(row: LocalAiServerEntry, size: TerminalSize): Promise<void> {
    await this.#open(localAiPtyId(row.id), await this.#commandOf(row), size);
  }

  ended(id: string): void {
    this.#running.delete(id);
    void this.look();
  }

  /** Also ends one that outlived the app that had started it. */
  async stop({ id, port, runtime }: LocalAiServerEntry): Promise<void> {
    const { api } = this.#workspace;
    if (this.#running.delete(id)) await api.invoke('pty:destroy', localAiPtyId(id));
    else if (!(await api.invoke('localAi:stopServer', port, runtime)))
      throw new Error(`What answers at port ${port} is no server that the app could stop.`);
    await this.look();
  }

  async #commandOf(row: LocalAiServerEntry): Promise<[program: string, args: string[]]> {
    const { api } = this.#workspace;
    if (!this.engines.get()?.some(({ runtime, path }) => runtime === row.runtime && path !== ''))
      await this.findEngines();
    const engine = this.engines.get()?.find(({ runtime }) => runtime === row.runtime);
    if (!engine?.path) throw new Error('Its engine was not found. “Engines”, in the list, tells how to get it.');
    const log = await api.invoke('localAi:readLog', row.id);
    return [engine.path, localAiArguments(row, log.path)];
  }

  async #open(id: string, [program, args]: [string, string[]], { cols, rows }: TerminalSize): Promise<void> {
    await this.#workspace.api.invoke('pty:createCommand', id, program, args, cols, rows);
  }

  #require(id: string): LocalAiServerEntry {
    const row = this.rows.find((each) => each.id === id);
    if (!row) throw new Error('This server is no longer in the list.');
    return row;
  }

  #showTerminal(row: LocalAiServerEntry): void {
    this.#running.set(row.id, row);
    this.inTerminal.update((ids) => new Set(ids).add(row.id));
  }

  async #standingOf(row: LocalAiServerEntry): Promise<ServerStanding> {
    const { host, port, runtime } = this.#running.get(row.id) ?? row;
    const { ready, models, error } = await this.#workspace.api.invoke('localAi:probe', host, port, runtime);
    // Another program may answer at that port, and would name its own model.
    const isOwn = row.modelReference === '' || this.#running.has(row.id);
    if (ready && isOwn && !this.#settled.has(row.id)) {
      this.#settled.add(row.id);
      void this.#keepModel({ ...row, host, port }).catch(() => undefined);
    }
    if (ready) return { state: 'ready', models, said: '' };
    return this.#running.has(row.id) ? { state: 'loading', models: [], said: error } : OFF;
  }

  /** A cache may be emptied at any time: the model moves to the app's own folder, and the next start loads it there. */
  async #keepModel({ id, modelPath, modelReference, host, port, runtime }: LocalAiServerEntry): Promise<void> {
    const { api } = this.#workspace;
    const keep = async (path: string) => {
      await this.#changes.settled(LIST);
      const now = this.#require(id);
      // The user may have chosen another model meanwhile.
      if (now.modelPath === modelPath && now.modelReference === modelReference)
        await this.change(id, { modelPath: path, modelReference: '' });
    };
    if (modelReference === '') {
      const path = await api.invoke('localAi:adoptCachedModelPath', modelPath);
      if (path !== null) await keep(path);
      return;
    }
    const located = await api.invoke('localAi:locateModel', modelReference, host, port, runtime);
    if (located) await keep((await api.invoke('localAi:adoptModel', modelReference, located.path)) ?? located.path);
  }

  async #save(rows: readonly LocalAiServerEntry[], changed?: LocalAiServerEntry): Promise<void> {
    const problem = changed && localAiEntryProblem(changed);
    if (problem) throw new Error(problem);
    const { api, settings } = this.#workspace;
    settings.config.set(await api.invoke('config:update', { llamaCppServers: [...rows] }));
  }
}

export const localServersOf = perWorkspace((workspace) => new LocalServers(workspace));

/** What the user named: a model here, or one on the hub. A path begins at the root, or with a drive on Windows. */
export function modelOf(text: string): Pick<LocalAiServerEntry, 'modelPath' | 'modelReference'> {
  const isPath = /^(?:[/\\]|[a-z]:[/\\])/i.test(text);
  return isPath ? { modelPath: text, modelReference: '' } : { modelPath: '', modelReference: text };
}
