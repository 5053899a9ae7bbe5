import { Store } from './store.ts';

export const SETTINGS_PAGES = [
  { id: 'general', name: 'General', about: 'How the app looks and behaves' },
  { id: 'harnesses', name: 'Harnesses', about: 'The coding agents on this machine' },
  { id: 'models', name: 'Models and profiles', about: 'What new threads begin with, and who does small jobs' },
  { id: 'rules', name: 'Rules for agents', about: 'When they ask, when they go on, and what they are told' },
  { id: 'notifications', name: 'Notifications', about: 'How you hear that an agent is done or needs you' },
  { id: 'keyboard', name: 'Keyboard', about: 'Press a button, then the new keys' },
  { id: 'usage', name: 'Usage', about: 'What agents used and what it cost' },
  { id: 'archive', name: 'Archive', about: 'What you put away, to bring back' },
  { id: 'storage', name: 'Storage', about: 'What takes room on this machine, and when it goes' },
  { id: 'about', name: 'About', about: 'The version, your data and reports' },
] as const;
export type SettingsPage = (typeof SETTINGS_PAGES)[number]['id'];
export type DockTab = 'changes' | 'files' | 'terminal' | 'tasks' | 'aside' | 'note';

/** What takes the place of the conversation until the reader goes back. */
export type Sheet =
  | { kind: 'settings'; page: SettingsPage; setting?: string }
  | { kind: 'changes' | 'files' }
  | { kind: 'scopes'; projectId: string };

/** What somebody asked to do with a thread or a project; the part of the page that shows it takes it from here. */
export interface Editing {
  kind: 'rename' | 'look' | 'delete';
  id: string;
}

export interface Place {
  /** The open conversation. */
  threadId: string | null;
  sheet: Sheet | null;
  palette: boolean;
  /** The rail of everything that waits; it stands in front of the dock. */
  rail: boolean;
  dock: DockTab | null;
  /** A narrow window shows its dock only when it is called. */
  dockCalled: boolean;
}

const DOCK_KEY = 'dock';
const TABS: readonly DockTab[] = ['changes', 'files', 'terminal', 'tasks', 'aside', 'note'];

/** Where the reader is. The open thread and the dock outlive the window. */
export class Navigation {
  /** Whoever was led to a thread because it waits can answer at once: its first card takes the focus. */
  readonly cardFocus = new Store(false);
  readonly editing = new Store<Editing | null>(null);
  /** The words for which a conversation was opened, until it has shown them. */
  readonly sought = new Store('');
  readonly #left = new Map<string, number>();
  readonly #onArrival: (mountedMessages: number) => void;
  #arrived = false;
  readonly place = new Store<Place>({
    threadId: null,
    sheet: null,
    palette: false,
    rail: false,
    dock: keptDock(),
    dockCalled: false,
  });

  constructor(onArrival: (mountedMessages: number) => void) {
    this.#onArrival = onArrival;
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

  openWaiting(threadId: string): void {
    this.cardFocus.set(true);
    this.openThread(threadId);
  }

  openThread(threadId: string | null): void {
    this.#go({ threadId, sheet: null, palette: false, dockCalled: false });
  }

  openSheet(sheet: Sheet): void {
    this.#go({ sheet, palette: false, dockCalled: false });
  }

  /** At a certain setting, when one is named. */
  openSettings(page: SettingsPage = 'general', setting?: string): void {
    this.openSheet({ kind: 'settings', page, ...(setting && { setting }) });
  }

  closeSheet(): void {
    this.#go({ sheet: null });
  }

  togglePalette(open = !this.place.get().palette): void {
    this.#go({ palette: open });
  }

  toggleRail(open = !this.place.get().rail): void {
    this.#go({ rail: open, sheet: null });
  }

  openDock(dock: DockTab): void {
    localStorage.setItem(DOCK_KEY, dock);
    this.#go({ dock, dockCalled: true, rail: false, sheet: null });
  }

  closeDock(): void {
    localStorage.setItem(DOCK_KEY, '');
    this.#go({ dock: null, dockCalled: false });
  }

  toggleDock(): void {
    const { dock, rail } = this.place.get();
    if (dock && !rail) this.closeDock();
    else this.openDock(dock ?? 'changes');
  }

  /** One step back to where the reader was; answers whether there was one. */
  back(): boolean {
    const { palette, sheet, rail, dockCalled } = this.place.get();
    if (palette) this.#go({ palette: false });
    else if (sheet) this.closeSheet();
    else if (rail) this.#go({ rail: false });
    else if (dockCalled) this.#go({ dockCalled: false });
    else return false;
    return true;
  }

  #go(change: Partial<Place>): void {
    this.place.update((place) => ({ ...place, ...change }));
  }
}

/** Open at its first tab until the reader says otherwise. */
function keptDock(): DockTab | null {
  const kept = localStorage.getItem(DOCK_KEY);
  return kept === '' ? null : (TABS.find((tab) => tab === kept) ?? 'changes');
}
