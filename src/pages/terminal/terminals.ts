import type { PageApi } from '../../lib/ipc/page-api.ts';
import type { TerminalHandoff } from '../../lib/types/harness.ts';
import type { TerminalStart } from '../../lib/types/terminal.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { LOCAL_VANTLE_ID } from '../../lib/vantles/vantle.ts';
import { placeOfThread, reach } from '../state/file-place.ts';
import { Store } from '../state/store.ts';
import type { DockPart, UnseenRun } from '../feature.ts';
import { perWorkspace } from '../state/per-workspace.ts';
import type { Workspace } from '../state/workspace.ts';

export interface TerminalCommand {
  name: string;
  /** Absent once the page has loaded again: what ran is shown, and never run a second time. */
  script?: string;
  /** Environment variables that it was given. */
  values?: Record<string, string>;
}

/** A terminal somebody opened beside a thread. */
export interface TerminalTab {
  id: string;
  threadId: string;
  /** The machine it runs on, wherever the thread has gone since. */
  vantleId: string;
  /** The scope in whose folder it began, wherever the thread has gone since; absent for the project's own. */
  scopeBucketId?: string;
  /** Where the shell starts, below the folder the thread works in. */
  directory?: string;
  /** A command of the project in place of a shell. */
  command?: TerminalCommand;
  /** Of a command that came to its end. */
  exitCode?: number;
}

export const nameOfTerminal = ({ command }: TerminalTab, index: number): string =>
  command?.name ?? `Shell ${index + 1}`;

export const machineOf = ({ settings }: Thread): string => settings?.vantleId ?? LOCAL_VANTLE_ID;

export interface TerminalSize {
  cols: number;
  rows: number;
}

/** What draws a terminal. It outlives the places it is shown in, and so does its text. */
export interface TerminalScreen {
  readonly element: HTMLElement;
  fit(): void;
  focus(): void;
  dispose(): void;
}

/** A command that the app prepared and the person follows, such as an install or a sign-in. */
export interface RunningHandoff {
  id: string;
  handoff: TerminalHandoff;
  onEnd: (exitCode: number) => void;
  /** Of one that began out of sight, and goes on there when its dialog is closed. */
  unseen?: { isOver: boolean };
}

const STORAGE_KEY = 'terminals';
/** What outlives the page. The values given to a command may be secret. */
const KEPT: (keyof TerminalTab | keyof TerminalCommand)[] = [
  'id',
  'threadId',
  'vantleId',
  'scopeBucketId',
  'directory',
  'command',
  'name',
  'exitCode',
];
/** Nobody sees that a command out of sight hangs. */
const UNSEEN_IDLE_MS = 10 * 60_000;

export const terminalsOf = perWorkspace(({ api }) => new Terminals(api));

/** A thread with a folder of its own has no project to open a terminal in. */
export const hasTerminals = (thread: Thread | undefined): thread is Thread =>
  thread !== undefined && placeOfThread(thread).threadId === undefined;

/** A new terminal beside the open thread. */
export function openTerminal(workspace: Workspace, what?: Pick<TerminalTab, 'directory'>): void {
  const thread = workspace.currentThread();
  if (!hasTerminals(thread)) return;
  workspace.navigation.openDock('terminal');
  terminalsOf(workspace).open(thread, what);
}

export class Terminals {
  readonly tabs = new Store<readonly TerminalTab[]>(keptTabs());
  /** By thread: the tab in front. */
  readonly shown = new Store<ReadonlyMap<string, string>>(new Map());
  readonly handoff = new Store<RunningHandoff | null>(null);
  readonly #api: PageApi;
  readonly #screens = new Map<string, TerminalScreen>();

  constructor(api: PageApi) {
    this.#api = api;
    // After a reload the terminals are still there, and are shown again under their ids.
    this.tabs.subscribe(() => sessionStorage.setItem(STORAGE_KEY, JSON.stringify(this.tabs.get(), KEPT)));
    api.on('thread:deleted', (thread) => {
      for (const { id, threadId } of this.tabs.get()) if (threadId === thread.id) this.close(id);
    });
  }

  open(thread: Thread, what: Pick<TerminalTab, 'command' | 'directory'> = {}): void {
    const id = `terminal-${crypto.randomUUID()}`;
    const { scopeBucketId } = placeOfThread(thread);
    const place = { vantleId: machineOf(thread), ...(scopeBucketId && { scopeBucketId }) };
    this.tabs.update((tabs) => [...tabs, { id, threadId: thread.id, ...place, ...what }]);
    this.show(thread.id, id);
  }

  /** A command meant for the thread's files must not run on the machine it has left. */
  showWhereItWorks(thread: Thread): void {
    const tabs = this.tabs.get().filter(({ threadId }) => threadId === thread.id);
    const there = tabs.filter(({ vantleId }) => vantleId === machineOf(thread));
    const shown = this.shown.get().get(thread.id) ?? tabs[0]?.id;
    if (there.some(({ id }) => id === shown)) return;
    if (there[0]) this.show(thread.id, there[0].id);
    else this.open(thread);
  }

  show(threadId: string, id: string): void {
    this.shown.update((shown) => new Map(shown).set(threadId, id));
  }

  partsOf(threadId: string): DockPart[] {
    const tabs = this.tabs.get().filter((tab) => tab.threadId === threadId);
    const chosen = this.shown.get().get(threadId);
    const shown = tabs.find(({ id }) => id === chosen) ?? tabs[0];
    return tabs.map((tab, index) => ({
      id: tab.id,
      name: nameOfTerminal(tab, index),
      isShown: tab === shown,
      show: () => this.show(threadId, tab.id),
    }));
  }

  async start(
    { id, command, directory }: TerminalTab,
    thread: Thread,
    { cols, rows }: TerminalSize,
  ): Promise<TerminalStart> {
    const { projectId, rest } = reach(this.#api, placeOfThread(thread));
    const [scopeBucketId] = rest;
    if (!command) return this.#api.invoke('pty:create', id, projectId, thread.id, cols, rows, scopeBucketId, directory);
    const { script = '', values = {} } = command;
    const started = this.#api.invoke(
      'pty:createAction',
      id,
      projectId,
      thread.id,
      script,
      values,
      cols,
      rows,
      scopeBucketId,
    );
    return script
      ? started
      : started.catch(() => {
          throw new Error('What this command wrote is no longer there.');
        });
  }

  close(id: string): void {
    this.tabs.update((tabs) => tabs.filter((tab) => tab.id !== id));
    this.#screens.get(id)?.dispose();
    this.#screens.delete(id);
    void this.#api.invoke('pty:destroy', id).catch(() => undefined);
  }

  ended(id: string, exitCode: number): void {
    this.tabs.update((tabs) => tabs.map((tab) => (tab.id === id ? { ...tab, exitCode } : tab)));
  }

  /** Answers the exit code; -1 when the person closed the terminal before the command had ended. */
  run(handoff: TerminalHandoff): Promise<number> {
    this.leaveHandoff();
    return new Promise((resolve) =>
      this.handoff.set({ id: `handoff-${crypto.randomUUID()}`, handoff, onEnd: resolve }),
    );
  }

  /** The same out of sight; `show` brings its terminal up while it runs, should it have a question. */
  runUnseen(handoff: TerminalHandoff): UnseenRun {
    const { promise: ended, resolve } = Promise.withResolvers<number>();
    const unseen = { isOver: false };
    const running = { id: `handoff-${crypto.randomUUID()}`, handoff, onEnd: resolve, unseen };
    // A command waits until somebody has read what it wrote, and its dialog comes and goes.
    const stopReading = this.#api.on(`pty:data:${running.id}`, (text) =>
      this.#api.send('pty:ack', running.id, text.length),
    );
    const stopWaiting = this.#api.on(`pty:exit:${running.id}`, resolve);
    this.startHandoff(running, { cols: 100, rows: 30 }, UNSEEN_IDLE_MS).catch(() => resolve(-1));
    void ended.then(() => {
      unseen.isOver = true;
      // Its terminal is not there yet, and would have nothing to show.
      if (this.handoff.get() === running && !this.#screens.has(running.id)) this.handoff.set(null);
      stopReading();
      stopWaiting();
    });
    return {
      ended,
      show: () => {
        if (unseen.isOver || this.handoff.get() === running) return;
        this.leaveHandoff();
        this.handoff.set(running);
      },
    };
  }

  async startHandoff(
    { id, handoff: { command, args, environment }, unseen }: RunningHandoff,
    { cols, rows }: TerminalSize,
    idleTimeoutMs?: number,
  ): Promise<TerminalStart | undefined> {
    // It would run a second time.
    if (unseen?.isOver) return undefined;
    return this.#api.invoke('pty:createCommand', id, command, args, cols, rows, idleTimeoutMs, environment);
  }

  /** Closes its dialog. What began out of sight goes on; anything else ends. */
  leaveHandoff(): void {
    const running = this.handoff.get();
    if (!running?.unseen) return this.endHandoff();
    this.handoff.set(null);
    this.#screens.get(running.id)?.dispose();
    this.#screens.delete(running.id);
  }

  endHandoff(): void {
    const running = this.handoff.get();
    if (!running) return;
    this.handoff.set(null);
    this.close(running.id);
    running.onEnd(-1);
  }

  screenOf(id: string, make: () => TerminalScreen): TerminalScreen {
    const known = this.#screens.get(id) ?? make();
    this.#screens.set(id, known);
    return known;
  }
}

function keptTabs(): TerminalTab[] {
  const kept: unknown = JSON.parse(sessionStorage.getItem(STORAGE_KEY) ?? '[]');
  return Array.isArray(kept)
    ? kept.filter(
        (tab): tab is TerminalTab =>
          typeof tab?.id === 'string' &&
          typeof tab.threadId === 'string' &&
          typeof tab.vantleId === 'string' &&
          (tab.command || tab.exitCode === undefined),
      )
    : [];
}
