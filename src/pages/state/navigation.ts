import { DOCK_TABS, hasOwnSeat, type DockTabId, type ProjectTabId, type SettingsPageId } from './places.ts';
import { Store } from './store.ts';

/** What takes the place of the conversation until the reader goes back. Its subject is what it is opened at. */
export type Sheet = { subject: string | undefined } & (
  | { kind: 'settings'; page: SettingsPageId }
  | { kind: 'project'; projectId: string; tab: ProjectTabId | undefined }
  | { kind: 'page'; page: string }
);

export type SettingsSheet = Extract<Sheet, { kind: 'settings' }>;

/** Where the reader was when something was begun that takes a while. */
export interface Whereabouts {
  sheet: Sheet | null;
  /** How often they had turned to a conversation. */
  turns: number;
}

/** Tabs and subjects of one page are no places of their own. */
const isSamePage = (one: Sheet, other: Sheet): boolean =>
  one.kind === other.kind && (one.kind !== 'page' || other.kind !== 'page' || one.page === other.page);

/** What somebody asked to do with a thread or a project; the part of the page that shows it takes it from here. */
export interface Editing {
  kind: 'rename' | 'look' | 'settings' | 'delete';
  id: string;
}

export interface Place {
  /** The open conversation. */
  threadId: string | null;
  sheet: Sheet | null;
  palette: boolean;
  /** The rail of everything that waits; it stands in front of the dock. */
  rail: boolean;
  dock: DockTabId | null;
  /** The tab in the dock's fifth seat, once one was chosen. */
  fifth: DockTabId | undefined;
  /** Tabs of the dock that take most of the window and fold the left column. */
  wide: ReadonlySet<DockTabId>;
  /** A narrow window shows its dock only when it is called. */
  dockCalled: boolean;
  /** Where there is little room, the thread list shows only its marks until the reader unfolds it. */
  unfolded: boolean;
}

const DOCK_KEY = 'dock';
/** Also while the dock is closed. */
const LAST_KEY = 'dock-last';
const FIFTH_KEY = 'dock-fifth';
const WIDE_KEY = 'dock-wide';

/** Where the reader is. The open thread and the dock outlive the window. */
export class Navigation {
  /** Whoever was led to a thread because it waits can answer at once: its first card takes the focus. */
  readonly cardFocus = new Store(false);
  /** Whoever turned to a tab of the dock last writes there; once a thread is opened, its composer has the keyboard. */
  readonly dockFocus = new Store(false);
  readonly editing = new Store<Editing | null>(null);
  /** In a narrow window the dock and the rail come over the conversation. */
  readonly floats = new Store(false);
  /** The words for which a conversation was opened, until it has shown them. */
  readonly sought = new Store('');
  readonly #left = new Map<string, number>();
  readonly #onArrival: (mountedMessages: number) => void;
  readonly #isBesideRail: (page: string) => boolean;
  /** The pages that lead back to the conversation, the nearest last. */
  #cameFrom: readonly Sheet[] = [];
  #arrived = false;
  #turns = 0;
  /** Goes up with all that the reader turns to or writes. */
  #steps = 0;
  readonly place = new Store<Place>({
    threadId: null,
    sheet: null,
    palette: false,
    rail: false,
    dock: keptDock(),
    fifth: DOCK_TABS.find((tab) => tab === localStorage.getItem(FIFTH_KEY)),
    wide: new Set(DOCK_TABS.filter((tab) => localStorage.getItem(WIDE_KEY)?.split(' ').includes(tab))),
    dockCalled: false,
    unfolded: false,
  });

  constructor(onArrival: (mountedMessages: number) => void, isBesideRail: (page: string) => boolean) {
    this.#onArrival = onArrival;
    this.#isBesideRail = isBesideRail;
  }

  /** The first thing the reader can work with is on the screen. */
  arrived(mountedMessages: number): void {
    if (this.#arrived) return;
    this.#arrived = true;
    this.#onArrival(mountedMessages);
  }

  leave(threadId: string): void {
    this.#left.set(threadId, Date.now());
  }

  /** When the reader last turned away from a thread, as far as this window knows. */
  leftAt(threadId: string): number | null {
    return this.#left.get(threadId) ?? null;
  }

  /** Whoever writes, or is about to, is no longer on the way to a card or the dock: none that appears may take their keys. */
  writes(): void {
    this.#steps += 1;
    this.cardFocus.set(false);
    this.dockFocus.set(false);
  }

  /**
   * For what leads somewhere once it has come. What it answers is true when the reader has turned to something else or
   * written since: then it leads nowhere.
   */
  watch(): () => boolean {
    const steps = this.#steps;
    return () => this.#steps !== steps;
  }

  openWaiting(threadId: string): void {
    this.openThread(threadId);
    this.cardFocus.set(true);
  }

  openThread(threadId: string | null): void {
    this.#turns += 1;
    this.#go({ threadId, sheet: null, palette: false, dockCalled: false });
  }

  get whereabouts(): Whereabouts {
    return { sheet: this.place.get().sheet, turns: this.#turns };
  }

  /** Opens a thread that took a while to come; what the reader has turned to since then stays. */
  arriveAt(threadId: string, before: Whereabouts): void {
    const { sheet, turns } = this.whereabouts;
    if (turns !== before.turns) return;
    if (sheet && sheet !== before.sheet) this.openThreadAside(threadId);
    else this.#go({ threadId, sheet: null, dockCalled: false });
  }

  /** Changes the open thread and leaves the reader on their page, which shows it in its side. */
  openThreadAside(threadId: string | null): void {
    this.#go({ threadId });
  }

  openPage(page: string, subject?: string): void {
    this.#openSheet({ kind: 'page', page, subject });
  }

  openProject(projectId: string, tab?: ProjectTabId, subject?: string): void {
    this.#openSheet({ kind: 'project', projectId, tab, subject });
  }

  /** The subject is a setting's name, or what a page of its own pattern makes of it. */
  openSettings(page: SettingsPageId = 'general', subject?: string): void {
    this.#openSheet({ kind: 'settings', page, subject });
  }

  #openSheet(sheet: Sheet): void {
    const from = this.place.get().sheet;
    const path = from ? [...this.#cameFrom, from] : [];
    const known = path.findIndex((each) => isSamePage(each, sheet));
    this.#cameFrom = known === -1 ? path : path.slice(0, known);
    this.#go({ sheet, palette: false, dockCalled: false });
  }

  closeSheet(): void {
    this.#go({ sheet: null });
  }

  togglePalette(open = !this.place.get().palette): void {
    this.#go({ palette: open });
  }

  /** Most pages stand in the rail's place. */
  showsRail({ rail, sheet }: Place): boolean {
    return rail && (!sheet || (sheet.kind === 'page' && this.#isBesideRail(sheet.page)));
  }

  toggleRail(open = !this.place.get().rail): void {
    const { sheet } = this.place.get();
    this.#go({ rail: open, sheet: sheet?.kind === 'page' && this.#isBesideRail(sheet.page) ? sheet : null });
  }

  toggleThreads(): void {
    this.#go({ unfolded: !this.place.get().unfolded });
  }

  /** Gives a tab the fifth seat, unless the reader looks at the one that has it. */
  seatInDock(tab: DockTabId): void {
    const { dock } = this.place.get();
    if (!dock || hasOwnSeat(dock)) this.#seat(tab);
  }

  #seat(tab: DockTabId): void {
    if (hasOwnSeat(tab)) return;
    localStorage.setItem(FIFTH_KEY, tab);
    this.#go({ fifth: tab });
  }

  /** Without a tab at the one that was open last. Whoever passes by on the way to another tab doesn't write there. */
  openDock(dock = this.place.get().dock ?? keptTab(LAST_KEY), isPassing = false): void {
    this.#seat(dock);
    localStorage.setItem(DOCK_KEY, dock);
    localStorage.setItem(LAST_KEY, dock);
    this.dockFocus.set(!isPassing);
    this.#go({ dock, dockCalled: true, rail: false, sheet: null });
  }

  /** Each tab keeps the width that its reader gave it. */
  toggleWide(tab: DockTabId): void {
    const wide = this.place.get().wide.symmetricDifference(new Set([tab]));
    localStorage.setItem(WIDE_KEY, [...wide].join(' '));
    this.#go({ wide, unfolded: false });
  }

  closeDock(): void {
    localStorage.setItem(DOCK_KEY, '');
    this.#go({ dock: null, dockCalled: false });
  }

  toggleDock(): void {
    const { dock, rail, dockCalled } = this.place.get();
    const isSeen = dock && !rail && (dockCalled || !this.floats.get());
    if (isSeen) this.closeDock();
    else this.openDock();
  }

  /** One step back to where the reader was; answers whether there was one. */
  back(): boolean {
    const { palette, sheet, rail, dockCalled } = this.place.get();
    if (palette) this.#go({ palette: false });
    else if (sheet) this.#leaveSheet();
    else if (rail) this.#go({ rail: false });
    else if (dockCalled && this.floats.get()) this.#go({ dockCalled: false });
    else return false;
    return true;
  }

  #leaveSheet(): void {
    const sheet = this.#cameFrom.at(-1) ?? null;
    this.#cameFrom = this.#cameFrom.slice(0, -1);
    this.#go({ sheet });
  }

  #go(change: Partial<Place>): void {
    if (change.sheet === null) this.#cameFrom = [];
    if (change.threadId !== undefined) this.dockFocus.set(false);
    // What closes, takes its seat or comes to stand behind a page by itself is no step of the reader's.
    const { sheet, palette, rail, dock } = change;
    if (palette || [sheet, rail, dock].some((part) => part !== undefined)) {
      this.#steps += 1;
      this.cardFocus.set(false);
    }
    this.place.update((place) => ({ ...place, ...change }));
  }
}

/** Open at its first tab until the reader says otherwise. */
const keptDock = (): DockTabId | null => (localStorage.getItem(DOCK_KEY) === '' ? null : keptTab(DOCK_KEY));

function keptTab(key: string): DockTabId {
  const kept = localStorage.getItem(key);
  return DOCK_TABS.find((tab) => tab === kept) ?? 'changes';
}
