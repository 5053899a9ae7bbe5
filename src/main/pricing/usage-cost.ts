import { messageTokens } from '../../lib/conversation/message-tokens.ts';
import { isFreeTierId } from '../../lib/providers/free-tier.ts';
import type { PricingProvenance, UsageEvent } from '../../lib/types/usage.ts';
import type { LedgerRow, UsagePricing } from '../database/usage-ledger-repairs.ts';
import type { ModelPrices, PriceList } from './model-price.ts';
import { readPriceSnapshot } from './model-pricing-service.ts';

export interface CatalogCost {
  costUsd: number;
  pricingProvenance: PricingProvenance;
}

type PricedRun = Pick<LedgerRow, 'modelId' | 'providerId' | 'createdAt' | 'tokens'>;

/** A price of nothing is what some harnesses report for a model they have no price of. */
export function needsCatalogPrice({ costStatus, costUsd }: Pick<LedgerRow, 'costStatus' | 'costUsd'>): boolean {
  return costStatus === 'unavailable' || (costStatus === 'known' && costUsd === 0);
}

/** What a run cost at its own time of day; nothing when it used nothing, was free, or has no known price. */
export function catalogCostForRun(
  prices: ModelPrices,
  { modelId, providerId, createdAt, tokens }: PricedRun,
): CatalogCost | undefined {
  if (!modelId || isFreeTierId(modelId) || Object.values(tokens).every((count) => !count)) return undefined;
  const estimate = prices.estimateModelCost(modelId, providerId ?? undefined, messageTokens(tokens), createdAt);
  if (!estimate || estimate.costUsd <= 0) return undefined;
  const { costUsd, entryId, rates, priceVersion, window } = estimate;
  return {
    costUsd,
    pricingProvenance: {
      source: 'model_catalog',
      sourceId: entryId,
      currency: 'USD',
      capturedAt: createdAt,
      rates,
      ...(priceVersion !== null && { priceVersion }),
      ...(window && { priceWindow: window }),
    },
  };
}

/** The event with the price it came without, when there is one. */
export function reconcileRecordedCost(prices: ModelPrices, event: UsageEvent): UsageEvent {
  const cost = needsCatalogPrice(event) ? catalogCostForRun(prices, event) : undefined;
  return cost ? { ...event, ...cost, costStatus: 'estimated' } : event;
}

/** For the upgrade of an older database, which happens before the prices are loaded. */
export function upgradePricing(root: string, prices: ModelPrices): UsagePricing {
  let snapshot: PriceList | undefined;
  return {
    cachedPriceEntries() {
      snapshot = readPriceSnapshot(root);
      return snapshot?.entries ?? [];
    },
    registerModelPricing: (entries) => prices.register({ version: null, ...snapshot, entries }),
    needsCatalogPrice,
    catalogCostForRun: (row) => catalogCostForRun(prices, row),
  };
}
