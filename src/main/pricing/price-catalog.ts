/*
 * Fetches a JSON catalog of models and turns it into price entries and a lookup of context
 * windows. The normalizers take a payload of unknown shape and leave out, without an error, the
 * models that lack what they need. The index folds the windows into two maps, which the lookup
 * then asks from the most exact name to the least. Nothing is kept between calls.
 */
import { isRecord } from '../../lib/validation.ts';
import type { CatalogModel } from '../../lib/types/provider-catalog.ts';
import { fetchBounded } from '../base/fetch-bounded.ts';
import type { PriceEntry } from './model-price.ts';

const FETCH_TIMEOUT_MS = 15_000;
const MAX_CATALOG_BYTES = 32 * 1024 * 1024;
/** The catalog names no price for writing to a cache; makers that charge for it ask a quarter more than for input. */
const CACHE_WRITE_MULTIPLIER = 1.25;

export interface ModelContext {
  /** `lab/model`. */
  id: string;
  contextWindow: number;
}

export interface ContextIndex {
  byId: ReadonlyMap<string, number>;
  /** Only names that mean the same window wherever they stand. */
  byBareId: ReadonlyMap<string, number>;
}

export async function fetchJson(url: string): Promise<unknown> {
  const { status, body, truncated } = await fetchBounded(url, {
    maxBytes: MAX_CATALOG_BYTES,
    timeoutMs: FETCH_TIMEOUT_MS,
    headers: { accept: 'application/json' },
  });
  // The status is checked before the body is parsed, since an error page need not be JSON. A body
  // cut off at the limit is refused under its own message, where the parser would only report
  // broken syntax.
  if (status < 200 || status > 299) throw new Error(`HTTP ${status}`);
  if (truncated) throw new Error('The price catalog is too large');
  return JSON.parse(body.toString('utf8'));
}

/** Only what the makers themselves ask; the prices of resellers are left out. */
export function normalizePricingEntries(payload: unknown): PriceEntry[] {
  return modelsOf(payload).flatMap(({ id, reference }) => {
    if (!isLabModel(id) || !isRecord(reference) || reference.official !== true) return [];
    const { input, output, cacheRead } = reference;
    // Zero counts as a price. A model without a valid input or output price is dropped, while one
    // that lacks only the price for cache reads stays, with 0 for it.
    if (!isPrice(input) || !isPrice(output)) return [];
    return [
      {
        id,
        official: true,
        inputUsdPer1M: input,
        outputUsdPer1M: output,
        cacheReadUsdPer1M: isPrice(cacheRead) ? cacheRead : 0,
        cacheWriteUsdPer1M: input * CACHE_WRITE_MULTIPLIER,
        reasoningUsdPer1M: output,
      },
    ];
  });
}

export function normalizeModelContextEntries(payload: unknown): ModelContext[] {
  return modelsOf(payload).flatMap(({ id, context }) =>
    isLabModel(id) && isWindow(context) ? [{ id, contextWindow: context }] : [],
  );
}

export function contextIndex(entries: readonly ModelContext[]): ContextIndex {
  const byId = new Map<string, number>();
  const windows = new Map<string, Set<number>>();
  for (const { id, contextWindow } of entries) {
    const name = id.trim().toLowerCase();
    if (name === '' || !isWindow(contextWindow)) continue;
    // The last of several entries with one name wins here, but the set below keeps all their
    // windows, so a disagreement still shows.
    byId.set(name, contextWindow);
    const bare = bareIdOf(name);
    windows.set(bare, (windows.get(bare) ?? new Set()).add(contextWindow));
  }
  // Two members are enough to see that a bare name is ambiguous: `a/m` with 100 and `b/m` with 200
  // leave `m` out, while 100 for both keeps it.
  const byBareId = new Map(
    [...windows].flatMap(([bare, [window, other]]) =>
      window === undefined || other !== undefined ? [] : [[bare, window] as const],
    ),
  );
  return { byId, byBareId };
}

export function contextWindowOf(
  { byId, byBareId }: ContextIndex,
  { id, providerId, resolvedId }: CatalogModel,
): number | undefined {
  const names = [id, resolvedId ?? id].map((name) => name.trim().toLowerCase());
  for (const name of names) {
    // For `m` of provider `p` this asks for `m`, then `p/m`, then the bare `m`. All three are
    // tried for the id before the resolved id gets its turn.
    const window = byId.get(name) ?? byId.get(`${providerId.toLowerCase()}/${name}`) ?? byBareId.get(bareIdOf(name));
    if (window !== undefined) return window;
  }
  return undefined;
}

function modelsOf(payload: unknown): Record<string, unknown>[] {
  return isRecord(payload) && Array.isArray(payload.models) ? payload.models.filter(isRecord) : [];
}

/**
 * Without a slash `lastIndexOf` gives -1, so the slice starts at 0 and the whole name stays.
 */
const bareIdOf = (name: string): string => name.slice(name.lastIndexOf('/') + 1);
const isLabModel = (value: unknown): value is string => typeof value === 'string' && value.includes('/');
const isPrice = (value: unknown): value is number => typeof value === 'number' && Number.isFinite(value) && value >= 0;
const isWindow = (value: unknown): value is number =>
  typeof value === 'number' && Number.isSafeInteger(value) && value > 0;
