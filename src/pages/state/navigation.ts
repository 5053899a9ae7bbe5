import { Store } from './store.ts';

export type SettingsPage = 'general' | 'harnesses' | 'keyboard';

export interface Place {
  /** The open conversation. */
  threadId: string | null;
  settings: SettingsPage | null;
  palette: boolean;
  /** The rail of everything that waits. */
  rail: boolean;
}

const STORAGE_KEY = 'open-thread';

/** Where the reader is. Only the open thread outlives the window. */
export class Navigation {
  /** Whoever was led to a thread because it waits can answer at once: its first card takes the focus. */
  readonly cardFocus = new Store(false);
  readonly #left = new Map<string, number>();
  readonly #onArrival: (mountedMessages: number) => void;
  #arrived = false;
  readonly place = new Store<Place>({ threadId: localStorage.getItem(STORAGE_KEY), settings: null, palette: false, rail: false });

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
    if (threadId) localStorage.setItem(STORAGE_KEY, threadId);
    else localStorage.removeItem(STORAGE_KEY);
    this.#go({ threadId, settings: null, palette: false });
  }

  openSettings(page: SettingsPage = 'general'): void {
    this.#go({ settings: page, palette: false });
  }

  togglePalette(open = !this.place.get().palette): void {
    this.#go({ palette: open });
  }

  toggleRail(open = !this.place.get().rail): void {
    this.#go({ rail: open, settings: null });
  }

  /** One step back to where the reader was; answers whether there was one. */
  back(): boolean {
    const { palette, settings, rail } = this.place.get();
    if (palette) this.#go({ palette: false });
    else if (settings) this.#go({ settings: null });
    else if (rail) this.#go({ rail: false });
    else return false;
    return true;
  }

  #go(change: Partial<Place>): void {
    this.place.update(place => ({ ...place, ...change }));
  }
}
