/*
 * Sends small usage events to one address, at most one `app_active` for each local day that the
 * state file records. `start` reads the consent and tries at once; after that, key presses drive
 * `activity`, which decides from memory first and from the state file second. A failed attempt is
 * logged and tried again by a later key press.
 */
import { randomUUID } from 'node:crypto';
import { isRecord } from '../../lib/validation.ts';
import { fetchBounded } from '../base/fetch-bounded.ts';
import { Logger } from '../base/logger.ts';
import type { StorageEngine } from '../storage/storage-engine.ts';

const STATE_FILE = 'usage-pings.json';
const RETRY_MS = 3_600_000;

/** All that is ever sent. The `uuid` is the event's own, so two events can't be traced to one person. */
export interface UsageEvent {
  event: 'first_open' | 'app_active';
  timestamp: string;
  uuid: string;
  version: string;
  platform: string;
  architecture: string;
}

interface UsageAnalyticsOptions {
  address: string;
  version: string;
  storage: Pick<StorageEngine, 'getConfig' | 'read' | 'write'>;
}

/** Tells, with the user's consent, that the app was first opened, and once a day that it is in use. */
export class UsageAnalytics {
  readonly #options: UsageAnalyticsOptions;
  readonly #stopped = new AbortController();
  #allowed = false;
  /**
   * Set after a day is dealt with, which spares later calls the file.
   */
  #activeDay: string | undefined;
  /**
   * In milliseconds since the epoch.
   */
  #notBefore = 0;

  constructor(options: UsageAnalyticsOptions) {
    this.#options = options;
  }

  async start(): Promise<void> {
    this.setConsent((await this.#options.storage.getConfig()).shareAnonymousUsage);
    await this.activity();
  }

  setConsent(allowed: boolean): void {
    this.#allowed = allowed;
  }

  /** Called for every key, so it mostly returns at once. Never rejects. */
  async activity(now = new Date()): Promise<void> {
    const today = now.toDateString();
    if (!this.#allowed || today === this.#activeDay || now.getTime() < this.#notBefore) return;
    // Set before the first await, so keys pressed during a request return early. It holds after a
    // success too: a ping at 23:30 delays the next day's to 00:30.
    this.#notBefore = now.getTime() + RETRY_MS;
    const { storage } = this.#options;
    try {
      // A failed read must not look like null, or a known installation would report a first
      // opening again.
      const told = await storage.read(STATE_FILE).catch(() => ({}));
      if (told === null) {
        await this.#send('first_open', now);
        // Written between the two events, so a failing `app_active` does not repeat `first_open`
        // on the retry.
        await storage.write(STATE_FILE, {});
      }
      if (!isRecord(told) || told['activeDay'] !== today) {
        await this.#send('app_active', now);
        await storage.write(STATE_FILE, { activeDay: today });
      }
      this.#activeDay = today;
    } catch (error) {
      Logger.dev('A usage ping was not sent', error);
    }
  }

  stop(): void {
    this.#allowed = false;
    this.#stopped.abort();
  }

  async #send(event: UsageEvent['event'], now: Date): Promise<void> {
    // Consent may have gone while `activity` awaited the storage.
    if (!this.#allowed) throw new Error('The consent was withdrawn');
    const { address, version } = this.#options;
    const record: UsageEvent = {
      event,
      timestamp: now.toISOString(),
      uuid: randomUUID(),
      version,
      platform: process.platform,
      architecture: process.arch,
    };
    const { status } = await fetchBounded(address, {
      body: JSON.stringify(record),
      headers: { 'content-type': 'application/json' },
      maxBytes: 1_024,
      timeoutMs: 10_000,
      signal: this.#stopped.signal,
    });
    if (status >= 300) throw new Error(`The service answered ${status}`);
  }
}
