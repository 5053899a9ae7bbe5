import { createHash } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { ProviderCatalog } from '../../lib/types/provider-catalog.ts';
import { isRecord } from '../../lib/validation.ts';
import type { Log } from '../base/logger.ts';
import { Logger } from '../base/logger.ts';
import type { ModelPrices, PriceEntry, PriceList } from './model-price.ts';
import {
  contextIndex,
  contextWindowOf,
  fetchJson,
  normalizeModelContextEntries,
  normalizePricingEntries,
} from './price-catalog.ts';
import type { ContextIndex, ModelContext } from './price-catalog.ts';

export const MODEL_PRICING_FILE = 'model-pricing.json';
const CATALOG_PATH = '/api/models.json';
const REFRESH_MS = 24 * 60 * 60_000;
const RETRY_MS = 60 * 60_000;

export interface PriceSnapshot extends PriceList {
  version: string;
  /** When the prices were read, or the shipped ones published. */
  fetchedAt: number;
  contexts: ModelContext[];
}

/** A list of prices that comes with the app. */
export interface ShippedPrices {
  publishedAt(): Promise<number | undefined>;
  entries(): Promise<PriceEntry[]>;
}

export interface ModelPricingOptions {
  storage: { root: string; write(relativePath: string, value: unknown): Promise<void> };
  prices: ModelPrices;
  /** Where the catalog of prices is; without it the shipped ones count. */
  catalogBase?: string | undefined;
  shipped: ShippedPrices;
  fetch?: (url: string) => Promise<unknown>;
  log?: Log;
}

/** Keeps the prices and context windows of models: from the disk at once, from the catalog once a day. */
export class ModelPricingService {
  readonly #options: ModelPricingOptions;
  readonly #log: Log;
  #contexts: ContextIndex = contextIndex([]);
  #fetchedAt = 0;
  #timer: NodeJS.Timeout | undefined;
  #stopped = false;

  constructor(options: ModelPricingOptions) {
    this.#options = options;
    this.#log = options.log ?? Logger;
  }

  /** Never fails; the catalog is asked for without being waited for. */
  start(): void {
    const snapshot = readPriceSnapshot(this.#options.storage.root);
    if (snapshot) this.#apply(snapshot);
    if (this.#options.catalogBase) return this.#schedule(Math.max(0, this.#fetchedAt + REFRESH_MS - Date.now()));
    this.#takeShipped().catch((error: unknown) =>
      this.#log.error('The prices that come with the app could not be read:', error),
    );
  }

  stop(): void {
    this.#stopped = true;
    clearTimeout(this.#timer);
  }

  /** Fails when the catalog can't be read, and then everything stays as it was. */
  async #refresh(): Promise<void> {
    const { catalogBase, fetch = fetchJson } = this.#options;
    if (!catalogBase) return;
    const payload = await fetch(new URL(CATALOG_PATH, catalogBase).href);
    const [entries, contexts] = [normalizePricingEntries(payload), normalizeModelContextEntries(payload)];
    if (entries.length === 0) throw new Error('The price catalog names no prices');
    await this.#keep({ entries, contexts, fetchedAt: Date.now() });
  }

  /** Newer ones that were read stay. */
  async #takeShipped(): Promise<void> {
    const { shipped } = this.#options;
    const fetchedAt = (await shipped.publishedAt()) ?? 0;
    if (fetchedAt > this.#fetchedAt)
      await this.#keep({ entries: await shipped.entries(), contexts: [], fetchedAt, ofProviders: true });
  }

  async #keep(read: Omit<PriceSnapshot, 'version'>): Promise<void> {
    const digest = createHash('sha256').update(JSON.stringify(read.entries)).digest('hex').slice(0, 12);
    const snapshot = { version: `${new Date(read.fetchedAt).toISOString().slice(0, 10)}-${digest}`, ...read };
    this.#apply(snapshot);
    await this.#options.storage.write(MODEL_PRICING_FILE, snapshot);
  }

  /** The same catalogs, in which models without a context window have the one that is known of them. */
  async enrichMissingContext(catalogs: ProviderCatalog[]): Promise<ProviderCatalog[]> {
    return catalogs.map((catalog) => ({
      ...catalog,
      models: catalog.models.map((model) => {
        const contextWindow = model.contextWindow ?? contextWindowOf(this.#contexts, model);
        return contextWindow === undefined ? model : { ...model, contextWindow };
      }),
    }));
  }

  #apply(snapshot: PriceSnapshot): void {
    this.#options.prices.register(snapshot);
    this.#contexts = contextIndex(snapshot.contexts);
    this.#fetchedAt = snapshot.fetchedAt;
  }

  #schedule(delayMs: number): void {
    if (this.#stopped) return;
    this.#timer = setTimeout(() => {
      this.#refresh()
        .then(
          () => REFRESH_MS,
          (error: unknown) => {
            this.#log.info('The prices of models could not be read; the known ones stay', error);
            return RETRY_MS;
          },
        )
        .then((next) => this.#schedule(next))
        .catch(() => {});
    }, delayMs).unref();
  }
}

/** What was stored last; nothing when there is nothing usable. Synchronous, because the database asks while it is opened. */
export function readPriceSnapshot(root: string): PriceSnapshot | undefined {
  try {
    const stored: unknown = JSON.parse(readFileSync(join(root, MODEL_PRICING_FILE), 'utf8'));
    if (!isRecord(stored) || typeof stored.version !== 'string' || !Array.isArray(stored.entries)) return undefined;
    return {
      version: stored.version,
      fetchedAt: typeof stored.fetchedAt === 'number' ? stored.fetchedAt : 0,
      entries: stored.entries.filter(isPriceEntry),
      ofProviders: stored.ofProviders === true,
      contexts: Array.isArray(stored.contexts) ? stored.contexts.filter(isModelContext) : [],
    };
  } catch {
    return undefined;
  }
}

function isPriceEntry(value: unknown): value is PriceEntry {
  return (
    isRecord(value) &&
    typeof value.id === 'string' &&
    value.id.includes('/') &&
    ['inputUsdPer1M', 'outputUsdPer1M', 'cacheReadUsdPer1M', 'cacheWriteUsdPer1M', 'reasoningUsdPer1M'].every(
      (rate) => typeof value[rate] === 'number',
    )
  );
}

function isModelContext(value: unknown): value is ModelContext {
  return isRecord(value) && typeof value.id === 'string' && typeof value.contextWindow === 'number';
}
