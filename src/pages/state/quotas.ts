import type { PageApi } from '../../lib/ipc/page-api.ts';
import type {
  AccountUsageQuery,
  AccountUsageReading,
  RateLimitWindow,
} from '../../lib/types/providers/account-usage.ts';
import { isEngineEvent } from './cards.ts';
import { Store } from './store.ts';

/** Whose quota: what an agent may use of a provider with an account. */
export interface QuotaOwner {
  harnessId: string;
  providerId: string;
  accountId?: string;
}

export type Quota = QuotaOwner & AccountUsageReading;

/** Asking may start a program, so an answer serves for a while. */
const FRESH_MS = 5 * 60_000;

/** How much of their limits the accounts have used, as far as somebody knows. */
export class Quotas {
  readonly known = new Store<ReadonlyMap<string, Quota>>(new Map());
  readonly #api: PageApi;
  readonly #asked = new Map<string, { harnessId: string; at: number }>();
  #asking: Promise<void> = Promise.resolve();

  constructor(api: PageApi, ownerOf: (sessionId: string) => QuotaOwner | undefined) {
    this.#api = api;
    // A turn brings the newest figures along, though not always of every limit.
    api.on('agent:event', (event) => {
      if (
        !isEngineEvent(event) ||
        (event.type !== 'usage.updated' && event.type !== 'message.completed') ||
        !event.rateLimits?.length
      )
        return;
      const owner = ownerOf(event.sessionId);
      if (!owner) return;
      // Whoever has a turn is signed in.
      const { reauthenticationRequired: _, ...before } = this.known.get().get(quotaKey(owner)) ?? { rateLimits: [] };
      this.#put(owner, { ...before, rateLimits: merged(before.rateLimits, event.rateLimits) });
    });
  }

  /** One account after the other. Most have no limit that anybody can read, so silence is an answer. */
  refresh(
    { harnessId, providerId, accountId, vantleId }: QuotaOwner & Pick<AccountUsageQuery, 'vantleId'>,
    force = false,
  ): Promise<void> {
    const owner = { harnessId, providerId, ...(accountId && { accountId }) };
    const key = quotaKey(owner);
    if (!force && Date.now() - (this.#asked.get(key)?.at ?? -Infinity) < FRESH_MS) return this.#asking;
    this.#asked.set(key, { harnessId, at: Date.now() });
    this.#asking = this.#asking
      .then(() => this.#api.invoke('agent:refreshAccountUsage', { ...owner, ...(vantleId && { vantleId }) }))
      .then(
        ([reading]) => {
          const wasExpired = this.known.get().get(key)?.reauthenticationRequired;
          // The app has a name of its own for a default account; the page goes by whom it asked for.
          if (reading ?? wasExpired) this.#put(owner, reading ?? { rateLimits: [] });
          // The next sign-in may come at any moment.
          if (reading?.reauthenticationRequired) this.#asked.delete(key);
        },
        () => undefined,
      );
    return this.#asking;
  }

  /** What was read of an agent's accounts says nothing of those who are signed in now. */
  forget(harnessId: string): void {
    for (const [key, asked] of this.#asked) if (asked.harnessId === harnessId) this.#asked.delete(key);
    this.known.update((known) => new Map([...known].filter(([, quota]) => quota.harnessId !== harnessId)));
  }

  #put(owner: QuotaOwner, reading: AccountUsageReading): void {
    this.known.update((known) => new Map(known).set(quotaKey(owner), { ...reading, ...owner }));
  }
}

export const quotaKey = ({ harnessId, providerId, accountId = '' }: QuotaOwner): string =>
  JSON.stringify([harnessId, providerId, accountId]);

function merged(before: readonly RateLimitWindow[], now: readonly RateLimitWindow[]): RateLimitWindow[] {
  const names = new Set(now.map(({ label }) => label));
  return [...now, ...before.filter(({ label }) => !names.has(label))];
}
