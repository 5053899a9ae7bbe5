/*
 * Creates the ledger of what agents use and the service for model prices, both around one shared
 * prices object. Costs recorded with usage are reconciled against those prices, and the engine
 * receives the same instances together with the estimate function.
 */
import type { EngineServices } from '../../chat/chat-engine/engine-services.ts';
import type { Database } from '../../database/database.ts';
import { HarnessUsageRepo } from '../../database/repositories/harness-usage-repo.ts';
import { ModelPricingService } from '../../pricing/model-pricing-service.ts';
import { SHIPPED_PRICES } from '../../pricing/shipped-prices.ts';
import type { ModelPrices } from '../../pricing/model-price.ts';
import { reconcileRecordedCost } from '../../pricing/usage-cost.ts';
import type { StorageEngine } from '../../storage/storage-engine.ts';
import type { ShutdownPipeline } from '../shutdown.ts';

interface UsageServiceOptions {
  storage: StorageEngine;
  database: Database;
  prices: ModelPrices;
  pipeline: ShutdownPipeline;
}

export interface UsageServices {
  usageRepo: HarnessUsageRepo;
  modelPricing: ModelPricingService;
  /** For the engine, and for the drivers of agents that report no price. */
  engine: Pick<EngineServices, 'usageRepo' | 'estimateModelCost' | 'modelPricing'>;
}

/** What agents use, and what that costs. */
export function createUsageServices({ storage, database, prices, pipeline }: UsageServiceOptions): UsageServices {
  const usageRepo = new HarnessUsageRepo(database, { reconcileCost: (event) => reconcileRecordedCost(prices, event) });
  const modelPricing = new ModelPricingService({
    storage,
    prices,
    catalogBase: process.env['RERORUV_MODEL_CATALOG_URL'],
    shipped: SHIPPED_PRICES,
  });
  // Stopping and flushing share one step because the steps of a phase run side by side, and
  // separate ones would have no order. Usage still waiting to be written would be lost without the
  // flush, so the database has to stay open until this resolves.
  pipeline.add('workers', 'usage ledger', async () => {
    modelPricing.stop();
    await usageRepo.flushPendingWrites();
  });
  return {
    usageRepo,
    modelPricing,
    engine: { usageRepo, modelPricing, estimateModelCost: prices.estimateModelCost },
  };
}
