import type { NotificationSound } from '../../lib/types/notification.ts';
import { isRecord } from '../../lib/validation.ts';
import type { AppWindow } from '../../shell/index.ts';
import { sendToRenderer } from '../ipc/renderer-delivery.ts';
import { type Log, Logger } from '../base/logger.ts';

const BADGE_FILE = 'notifications/badge.json';
/** A burst of news makes one sound. */
const SOUND_INTERVAL_MS = 2_500;

export interface NotificationAttentionOptions {
  storage: { read(path: string): Promise<unknown>; write(path: string, value: unknown): Promise<void> };
  windows: { all(): readonly Pick<AppWindow, 'contents'>[] };
  setBadge(count: number): unknown;
  /** The keys of all threads that wait for the user. */
  listWaiting(): Promise<string[]>;
  log?: Log;
}

/** Draws the user back to the app: the number on its icon, and the sound while another program is in front. */
export class NotificationAttention {
  readonly #with: NotificationAttentionOptions;
  readonly #log: Log;
  readonly #badge = new Set<string>();
  #lastSoundAt = -Infinity;

  constructor(options: NotificationAttentionOptions) {
    this.#with = options;
    this.#log = options.log ?? Logger;
  }

  /** The threads say who waits; the stored number only serves until they can be read. */
  async hydrateBadge(): Promise<void> {
    this.#badge.clear();
    try {
      const stored = await this.#with.storage.read(BADGE_FILE);
      const keys = isRecord(stored) && Array.isArray(stored.threads) ? stored.threads : [];
      for (const key of keys) if (typeof key === 'string') this.#badge.add(key);
    } catch (error) {
      this.#log.dev('Notification badge state restore failed:', error);
    }
    await this.recount();
  }

  /** Who is told of or read meanwhile is newer than the answer. */
  async recount(): Promise<void> {
    const before = new Set(this.#badge);
    try {
      const waiting = new Set(await this.#with.listWaiting());
      for (const key of before.difference(waiting)) this.#badge.delete(key);
      for (const key of waiting.difference(before)) this.#badge.add(key);
    } catch (error) {
      this.#log.dev('Notification badge hydration failed:', error);
    }
    this.#updateBadge();
  }

  markThreadNotified(key: string): void {
    this.#badge.add(key);
    this.#updateBadge();
  }

  dismiss(key: string): void {
    if (this.#badge.delete(key)) this.#updateBadge();
  }

  /** The icon is cleared, but the next start still knows who waited. */
  stop(): void {
    this.#with.setBadge(0);
  }

  /** With a page at hand the app's own sound is heard, and the desktop's notice stays silent. */
  get managesSound(): boolean {
    return this.#livePages().length > 0;
  }

  dispatchSound(sound: NotificationSound = 'default'): boolean {
    const pages = this.#livePages();
    const now = Date.now();
    if (pages.length === 0 || now - this.#lastSoundAt < SOUND_INTERVAL_MS) return false;
    this.#lastSoundAt = now;
    return pages.filter((contents) => sendToRenderer(contents, 'notification:playSound', sound)).length > 0;
  }

  #livePages(): AppWindow['contents'][] {
    return this.#with.windows
      .all()
      .map(({ contents }) => contents)
      .filter((page) => !page.isDestroyed() && !page.isCrashed() && !page.isLoadingMainFrame());
  }

  #updateBadge(): void {
    this.#with.setBadge(this.#badge.size);
    this.#with.storage
      .write(BADGE_FILE, { threads: [...this.#badge] })
      .catch((error: unknown) => this.#log.dev('The notification badge could not be stored:', error));
  }
}
