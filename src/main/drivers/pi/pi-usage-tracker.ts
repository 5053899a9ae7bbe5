/*
 * Gathers quota, cost and context figures from rate limit headers, provider probes and Pi's
 * session stats, and hands them on in two ways: as a reading on request and as `usage.updated`
 * events for a session. Windows from headers go into a map by session, which feeds the events, and
 * into a stored file by account and provider, which feeds the readings. Live refreshes are
 * throttled by a timestamp per session that `endTurn` clears, while `forgetSession` drops the
 * session's windows.
 */
import { createHash } from 'node:crypto';
import { withTimeout } from '../../../lib/async/timing.ts';
import type { AccountUsageReading, RateLimitWindow } from '../../../lib/types/providers/account-usage.ts';
import { isRecord, type UnknownRecord } from '../../../lib/validation.ts';
import { listOf, numberOf, recordOf, textOf } from '../../../lib/wire-readers.ts';
import { withoutAbsent } from '../../../lib/without-absent.ts';
import { JsonStore } from '../../storage/json-store.ts';
import type { CliSessionRecord } from '../cli-session.ts';
import { AGENT_DIR_VARIABLE } from './pi-agent-files.ts';
import { PiProviderUsage } from './pi-provider-usage.ts';
import type { PiUnitHost } from './pi-units.ts';
import { mapPiRateLimitHeaders, mirroredSessionCost } from './pi-usage.ts';

const WINDOWS_FILE = 'drivers/pi/usage-windows.json';
/**
 * Counts pairs of account and provider, since one file holds the windows of all accounts.
 */
const MAX_PROVIDERS = 64;
const LIVE_REFRESH_MS = 2_000;
/** The end of a turn waits for it. */
const STATS_TIMEOUT_MS = 3_000;

/** What is left of the account's quotas, and how full and how costly a session is. */
export class PiUsageTracker {
  readonly #host: PiUnitHost;
  readonly #probes: PiProviderUsage;
  /** The windows of every account's providers, the most recent last; they show after a restart too. */
  readonly #persisted: JsonStore<UnknownRecord>;
  /**
   * Keyed by session id, unlike the stored windows, so an event carries the figures its own
   * session last received.
   */
  readonly #latest = new Map<string, RateLimitWindow[]>();
  readonly #refreshedAt = new Map<string, number>();

  constructor(host: PiUnitHost) {
    this.#host = host;
    this.#probes = new PiProviderUsage(host.agentDirectory, host.log);
    this.#persisted = new JsonStore(host.storage, {
      path: WINDOWS_FILE,
      // Content that is not an object counts as empty, so the update below can rely on having
      // entries to list.
      parse: (value) => (isRecord(value) ? value : {}),
      empty: () => ({}),
      damaged: 'aside',
    });
  }

  handleUsageStatus(payload: UnknownRecord, sessionId: string): void {
    const windows = mapPiRateLimitHeaders(payload);
    const providerId = textOf(payload, 'provider');
    // A response without usable headers leaves the earlier windows in place instead of wiping
    // them.
    if (windows.length === 0) return;
    this.#latest.set(sessionId, windows);
    // Without a provider there is no key to store under, so the windows live on only in the
    // session's map.
    if (!providerId) return;
    const key = this.#storageKey(providerId);
    this.#persisted
      .update((stored) => {
        // Taking the old entry out and appending the new one moves this provider to the end, so
        // the slice drops the ones updated longest ago. With 64 others stored, a new key makes 65
        // and the first goes.
        const others = Object.entries(stored).filter(([name]) => name !== key);
        return Object.fromEntries([...others, [key, windows]].slice(-MAX_PROVIDERS));
      })
      .catch((error: unknown) => this.#host.log.dev('Pi usage windows write failed:', error));
  }

  async readAccountUsage(providerId: string, sessionId: string | undefined): Promise<AccountUsageReading | null> {
    // The three sources are asked side by side, so a slow one does not delay the start of the
    // others. Stored windows and session stats turn their own failures into empty results.
    const [captured, probed, stats] = await Promise.all([
      this.#storedWindows(providerId),
      this.#probes.fetchPiProviderUsage(providerId),
      sessionId === undefined ? undefined : this.#statsOf(sessionId),
    ]);
    // Windows captured from headers win over probed ones as a whole; the two lists are not merged.
    // Credits come from the probe in either case.
    const rateLimits = captured.length > 0 ? captured : (probed?.rateLimits ?? []);
    const figures = withoutAbsent({ credits: probed?.credits, ...contextOf(stats) });
    return rateLimits.length > 0 || Object.keys(figures).length > 0 ? { rateLimits, ...figures } : null;
  }

  /** Keeps the figures of a long turn alive. */
  scheduleLiveUsageRefresh(session: CliSessionRecord): void {
    // A session without a timestamp counts as refreshed at 0, so its first call goes through.
    // After a refresh at 10,000 ms, a call at 11,999 is dropped and one at 12,000 runs.
    if (Date.now() - (this.#refreshedAt.get(session.id) ?? 0) < LIVE_REFRESH_MS) return;
    // Set before the refresh starts, so calls that arrive while it is still waiting for Pi are
    // held back too.
    this.#refreshedAt.set(session.id, Date.now());
    void this.refreshSessionUsage(session);
  }

  /** Never fails: where Pi cannot tell, the messages do. */
  async refreshSessionUsage({ id: sessionId, messages }: CliSessionRecord): Promise<void> {
    // The event needs a message to belong to, so a session without an assistant message publishes
    // nothing.
    const last = messages.findLast(({ role }) => role === 'assistant');
    if (!last) return;
    const stats = await this.#statsOf(sessionId);
    const { contextWindow, contextUsed } = contextOf(stats);
    const figures = withoutAbsent({
      cost: (stats && numberOf(stats, 'cost')) || mirroredSessionCost(messages),
      contextWindow,
      // What a summary has read is no measure of what is left.
      contextUsed: contextUsed ?? (last.origin === 'compaction' ? last.tokens?.output : last.tokens?.total),
      rateLimits: this.#latest.get(sessionId),
    });
    if (Object.keys(figures).length > 0)
      this.#host.publish(messages, { type: 'usage.updated', sessionId, messageId: last.id, ...figures });
  }

  endTurn(sessionId: string): void {
    // Without its timestamp, the first refresh of the next turn runs at once, even within the two
    // seconds.
    this.#refreshedAt.delete(sessionId);
  }

  forgetSession(sessionId: string): void {
    this.#latest.delete(sessionId);
  }

  async #statsOf(sessionId: string): Promise<UnknownRecord | undefined> {
    const client = this.#host.units.rpcSessions.client(sessionId);
    try {
      // The await has to stay inside the try, or a timeout would reject the caller instead of
      // ending in the catch. A session without a client yields undefined.
      return client && (await withTimeout(client.getSessionStats(), STATS_TIMEOUT_MS, 'Pi did not answer in time'));
    } catch (error) {
      // A client that has stopped is expected to fail, so only a running one is worth a log entry.
      if (client?.running) this.#host.log.dev('Pi session stats refresh failed:', error);
      return undefined;
    }
  }

  async #storedWindows(providerId: string): Promise<RateLimitWindow[]> {
    try {
      return (listOf(await this.#persisted.read(), this.#storageKey(providerId)) ?? []).filter(isWindow);
    } catch (error) {
      this.#host.log.dev('Pi usage windows read failed:', error);
      return [];
    }
  }

  #storageKey(providerId: string): string {
    // The user's own account stores under the bare provider id. A managed one gets a prefix hashed
    // from its directory setting, so two accounts with the same provider don't overwrite each
    // other. A change to the hash or its length would leave stored windows unreachable.
    const container = this.#host.accountEnvironment[AGENT_DIR_VARIABLE]?.trim();
    if (!container) return providerId;
    return `account:${createHash('sha256').update(container).digest('hex').slice(0, 16)}:${providerId}`;
  }
}

function contextOf(stats: UnknownRecord | undefined): Pick<AccountUsageReading, 'contextWindow' | 'contextUsed'> {
  const usage = (stats && recordOf(stats, 'contextUsage')) ?? {};
  return { contextWindow: numberOf(usage, 'contextWindow'), contextUsed: numberOf(usage, 'tokens') };
}

function isWindow(value: unknown): value is RateLimitWindow {
  return isRecord(value) && typeof value['id'] === 'string' && typeof value['label'] === 'string';
}
