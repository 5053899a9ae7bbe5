/*
 * Keeps the order in which the reader visited conversations and the things open beside them, and
 * steps through them on request. `note` records visits, `step` gathers the stops and moves the
 * choice, and `release` or `take` closes it and opens a stop. Steps, releases and notes run one
 * after another in a queue, because gathering is asynchronous and a release must find the choice
 * that an earlier step made. The view reads the result from the `choice` store.
 */
import { GLOBAL_BROWSER_PROJECT_ID, INBOX_PROJECT_ID, type Thread } from '../../lib/types/thread.ts';
import type { DockTab } from '../feature.ts';
import { perWorkspace } from '../state/per-workspace.ts';
import type { DockTabId } from '../state/places.ts';
import { Store } from '../state/store.ts';
import type { Workspace } from '../state/workspace.ts';

/** A conversation, or something open beside one. */
export interface Stop {
  /**
   * The thread's id for a conversation, the part's own id otherwise. Visits are remembered and
   * duplicates dropped by it.
   */
  id: string;
  thread: Thread;
  /** Absent for the conversation itself. */
  part?: { tab: DockTab; name: string; where: string };
  open: () => void;
}

export interface Choice {
  stops: readonly Stop[];
  at: number;
  /** Letting go of Ctrl takes the chosen one. */
  isHeld: boolean;
}

/**
 * A tab that is not listed here never adds stops, even if it has parts.
 */
const SETTINGS: Partial<Record<DockTabId, 'switcherTerminalTabs' | 'switcherFileTabs' | 'switcherThreadBrowserTabs'>> =
  {
    terminal: 'switcherTerminalTabs',
    files: 'switcherFileTabs',
    browser: 'switcherThreadBrowserTabs',
  };
/**
 * Limits the conversations that are asked for parts as well as the final list. Twice as many
 * visits are remembered.
 */
const MOST = 16;

export const switcherOf = perWorkspace((workspace) => new Switcher(workspace));

/** Goes back to what the reader was at, the latest first. */
export class Switcher {
  readonly choice = new Store<Choice | null>(null);
  readonly #workspace: Workspace;
  /** Ids of stops, the latest first. */
  #visited: readonly string[] = [];
  #lastThreadId = '';
  /** Keys come faster than the stops are gathered. */
  #last: Promise<void> = Promise.resolve();

  constructor(workspace: Workspace) {
    this.#workspace = workspace;
  }

  step(by: 1 | -1, isHeld: boolean): void {
    this.#next(async () => {
      const open = this.choice.get();
      // An open choice keeps its stops, so the list does not reorder under the reader between two
      // steps.
      const stops = open?.stops ?? (await this.#gather());
      // Whoever is at one of them wants another.
      const from = open?.at ?? (by > 0 && stops[0]?.id !== (await this.#stopAtHand()) ? -1 : 0);
      // With five stops and the reader at the first, a step forward goes from 0 to 1. If the
      // reader is elsewhere it starts from -1 and reaches 0. A step back goes from 0 to 4, since
      // (0 - 1 + 5) % 5 is 4.
      if (stops.length) this.choice.set({ stops, at: (from + by + stops.length) % stops.length, isHeld });
    });
  }

  /** Ctrl was let go. */
  release(): void {
    // Queued behind the step, so a quick tap whose stops are still being gathered also takes its
    // stop.
    this.#next(() => {
      const choice = this.choice.get();
      if (choice?.isHeld) this.take(choice.stops[choice.at]);
    });
  }

  take(stop: Stop | undefined): void {
    // Closed before opening, because `note` ignores every change while a choice is open and would
    // miss the arrival.
    this.choice.set(null);
    stop?.open();
  }

  /** Remembers where the reader is now. */
  note(): void {
    // The list takes the focus when it opens, which is not a visit.
    if (this.choice.get()) return;
    this.#next(async () => {
      const id = await this.#stopAtHand();
      this.#lastThreadId = this.#workspace.currentThread()?.id ?? '';
      // A stop that is visited again moves to the front: C after A, B, C gives C, A, B.
      if (id && id !== this.#visited[0])
        this.#visited = [id, ...this.#visited.filter((each) => each !== id)].slice(0, MOST * 2);
    });
  }

  #next(work: () => void | Promise<void>): void {
    // The catch leaves the chain resolved, so work that fails is reported and the next still runs.
    this.#last = this.#last.then(work).catch((error: unknown) => this.#workspace.notices.fail(error));
  }

  /** Undefined on pages that are no thread's. */
  async #stopAtHand(): Promise<string | undefined> {
    const { navigation, features } = this.#workspace;
    const thread = this.#workspace.currentThread();
    const { sheet, dock } = navigation.place.get();
    const tabId = sheet?.kind === 'page' ? sheet.page : dock;
    // Of the pages that cover the thread, only the files count as a place beside it.
    if (!thread || (sheet && tabId !== 'files')) return undefined;
    const focused = document.activeElement;
    const isInTab = sheet || focused?.closest('#dock, .view-layer');
    // Menus and the palette take the reader nowhere, nor does what loses the keyboard by closing.
    const isAnywhere = isInTab || focused?.closest('#root :not(.over, .over *)');
    // With the focus on nothing in particular in the same thread, the reader is taken to be still
    // at the last stop.
    if (!isAnywhere && thread.id === this.#lastThreadId) return this.#visited[0];
    const tab = isInTab ? features.dockTabs.find(({ id }) => id === tabId) : undefined;
    const parts = tab ? await tab.parts?.(this.#workspace, thread) : undefined;
    // The part that is on view stands for the tab; without one, the conversation itself is the
    // stop.
    return parts?.find(({ isShown }) => isShown)?.id ?? thread.id;
  }

  async #gather(): Promise<Stop[]> {
    const { threads, projects } = this.#workspace;
    const listed = [...(projects.list.get() ?? []).map(({ id }) => id), INBOX_PROJECT_ID]
      .flatMap((id) => threads.ofProject(id))
      .sort((a, b) => b.lastActivity - a.lastActivity);
    const visited = this.#visited.flatMap((id) => threads.get(id) ?? []);
    const open = this.#workspace.currentThread();
    // The open thread comes first, then visited ones, then the rest by latest activity, so the cut
    // to 16 drops the least recent unvisited threads first. The set removes repeated thread
    // objects.
    const all = [...new Set([...(open ? [open] : []), ...visited, ...listed])]
      .filter(({ projectId }) => projectId !== GLOBAL_BROWSER_PROJECT_ID)
      .slice(0, MOST);
    const parts = await Promise.all(all.map((thread) => this.#partsOf(thread)));
    // Threads of one project share its browser, and those of one checkout its files.
    const stops = new Map<string, Stop>();
    for (const stop of [...all.map((thread) => this.#conversation(thread)), ...parts.flat()])
      if (!stops.has(stop.id)) stops.set(stop.id, stop);
    // An unvisited id gives -1 + 1, which is 0 and falls through to the largest rank. The sort is
    // stable, so unvisited stops keep their order, conversations before parts.
    const rank = ({ id }: Stop): number => this.#visited.indexOf(id) + 1 || Number.MAX_SAFE_INTEGER;
    return [...stops.values()].sort((a, b) => rank(a) - rank(b)).slice(0, MOST);
  }

  #conversation(thread: Thread): Stop {
    const { composer } = this.#workspace;
    const open = async (): Promise<void> => {
      // The composer gets the focus only if the thread did open, and a frame later so that it can
      // be drawn.
      if (await this.#workspace.openFrom(thread.projectId, thread.id))
        requestAnimationFrame(() => composer.current?.focus());
    };
    return { id: thread.id, thread, open: () => void open() };
  }

  async #partsOf(thread: Thread): Promise<Stop[]> {
    const { features, settings, navigation } = this.#workspace;
    const config = settings.config.get();
    const tabs = features.dockTabs.filter(({ id }) => {
      const setting = SETTINGS[id];
      // Only an explicit false turns a tab off; a setting or config that is absent leaves it on.
      return setting && config?.[setting] !== false;
    });
    const stops = tabs.map(async (tab) =>
      ((await tab.parts?.(this.#workspace, thread)) ?? []).map(({ id, name, where = '', show }): Stop => ({
        id,
        thread,
        part: { tab, name, where },
        open: () => {
          // The thread must be current before its dock tab opens and the part is shown in it.
          if (this.#workspace.currentThread()?.id !== thread.id) navigation.openThread(thread.id);
          navigation.openDock(tab.id);
          show();
          requestAnimationFrame(() => document.querySelector<HTMLElement>(EDITABLE)?.focus());
        },
      })),
    );
    return (await Promise.all(stops)).flat();
  }
}

const EDITABLE = '#dock :is(.cm-content, .xterm textarea), .view-layer > textarea';
