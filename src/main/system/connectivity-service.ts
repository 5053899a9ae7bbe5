import { Resolver } from 'node:dns/promises';
import { withTimeout } from '../../lib/async/timing.ts';
import { Logger } from '../base/logger.ts';
import type { Log } from '../base/logger.ts';
import { isRefusedByProxy } from '../base/network-error.ts';

const PROBE_TIMEOUT_MS = 4_000;
const SIGNAL_DEDUPE_MS = 1_000;
/** Most outages are over in a moment; a long one is not asked about every second. */
const OFFLINE_REPROBE_MS = [1_500, 3_000, 6_000, 12_000, 20_000, 30_000] as const;
/** Two operators, so that an outage at one is not taken for one of this device. */
const PROBE_HOSTS = ['example.com', 'wikipedia.org'];
const HTTPS_PROBE_URL = 'https://www.gstatic.com/generate_204';

type ConnectivityProbe = (timeoutMs: number) => Promise<boolean>;

interface ConnectivityOptions {
  probe?: ConnectivityProbe;
  now?: () => number;
  log?: Log;
}

/** Whether this device reaches the outside world. Whoever says that something changed only causes a look. */
export class ConnectivityService {
  #current: 'unknown' | 'online' | 'offline' = 'unknown';
  #started = false;
  #probing = false;
  #signalDuringProbe = false;
  #lastSignalAt = -Infinity;
  #lastOfflineAt = -Infinity;
  #backoffIndex = 0;
  #timer: ReturnType<typeof setTimeout> | undefined;
  readonly #listeners = new Set<() => void>();
  readonly #probe: ConnectivityProbe;
  readonly #now: () => number;
  readonly #log: Log;

  constructor({ probe = probeDeviceConnectivity, now = Date.now, log = Logger }: ConnectivityOptions = {}) {
    this.#probe = probe;
    this.#now = now;
    this.#log = log;
  }

  start(): void {
    if (this.#started) return;
    this.#started = true;
    this.#requestVerification('startup');
  }

  stop(): void {
    this.#started = false;
    this.#signalDuringProbe = false;
    clearTimeout(this.#timer);
    this.#listeners.clear();
  }

  isOnline(): boolean {
    return this.#current === 'online';
  }

  isOffline(): boolean {
    return this.#current === 'offline';
  }

  wasOfflineWithin(windowMs: number): boolean {
    return this.#now() - this.#lastOfflineAt <= windowMs;
  }

  /** The system or a page says that something changed. */
  signal(reason: string): void {
    if (this.#now() - this.#lastSignalAt < SIGNAL_DEDUPE_MS) return;
    this.#lastSignalAt = this.#now();
    this.#requestVerification(reason);
  }

  /** A request failed on its way although the device was thought to be online. */
  invalidate(reason: string): void {
    if (this.#current === 'online') {
      this.#current = 'unknown';
      this.#log.info('Device connectivity marked unverified after a failed request', { reason });
    }
    this.#requestVerification(reason);
  }

  /** Called each time the device is found online after it was not. Answers the way to end that. */
  onRestored(listener: () => void): () => void {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  }

  #requestVerification(reason: string): void {
    if (!this.#started) return;
    if (this.#probing) this.#signalDuringProbe = true;
    else void this.#verify(reason);
  }

  async #verify(reason: string): Promise<void> {
    this.#probing = true;
    clearTimeout(this.#timer);
    const online = await this.#probe(PROBE_TIMEOUT_MS).catch((error: unknown) => {
      this.#log.dev('Connectivity probe failed:', error);
      return false;
    });
    this.#probing = false;
    if (!this.#started) return;
    if (online) this.#showOnline(reason);
    else this.#showOffline(reason);
    if (!this.#signalDuringProbe) return;
    // It may know of something that the probe could not see yet.
    this.#signalDuringProbe = false;
    this.#requestVerification(`${reason} (signal queued during probe)`);
  }

  #showOnline(reason: string): void {
    const previous = this.#current;
    this.#current = 'online';
    this.#backoffIndex = 0;
    if (previous === 'online') return;
    this.#log.info('Device connectivity verified online', { reason, previous });
    for (const listener of this.#listeners) {
      try {
        listener();
      } catch (error) {
        this.#log.error('Connectivity listener failed:', error);
      }
    }
  }

  #showOffline(reason: string): void {
    const previous = this.#current;
    this.#current = 'offline';
    this.#lastOfflineAt = this.#now();
    if (previous === 'offline') this.#log.dev('Device still offline; re-probe scheduled', { reason });
    else this.#log.info('Device connectivity verified offline', { reason, previous });
    const delay = OFFLINE_REPROBE_MS[this.#backoffIndex];
    this.#backoffIndex = Math.min(this.#backoffIndex + 1, OFFLINE_REPROBE_MS.length - 1);
    this.#timer = setTimeout(() => this.#requestVerification('offline-recheck'), delay).unref();
  }
}

/** Asks name servers themselves, since the system answers from memory, and then a site that no captive portal can play. */
async function probeDeviceConnectivity(timeoutMs: number): Promise<boolean> {
  for (const host of PROBE_HOSTS) {
    const resolver = new Resolver({ timeout: timeoutMs, tries: 1 });
    try {
      if ((await withTimeout(resolver.resolve4(host), timeoutMs, 'Connectivity probe timed out')).length > 0)
        return true;
    } catch {
      resolver.cancel();
    }
  }
  return answersByHttps(timeoutMs);
}

/** A proxy that refuses this one site, or wants a password, is the way out all the same: it may let others through, or say why not. */
export function answersByHttps(timeoutMs: number): Promise<boolean> {
  return fetch(HTTPS_PROBE_URL, { method: 'HEAD', signal: AbortSignal.timeout(timeoutMs) }).then(
    ({ ok }) => ok,
    isRefusedByProxy,
  );
}
