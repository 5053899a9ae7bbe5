import type { EngineServices } from '../../chat/chat-engine/engine-services.ts';
import type { Database } from '../../database/database.ts';
import { HarnessUsageRepo } from '../../database/repositories/harness-usage-repo.ts';
import { ModelPricingService } from '../../pricing/model-pricing-service.ts';
import { SHIPPED_PRICES } from '../../pricing/shipped-prices.ts';
import type { ModelPrices } from '../../pricing/model-price.ts';
import { reconcileRecordedCost } from '../../pricing/usage-cost.ts';
import type { StorageEngine } from '../../storage/storage-engine.ts';
import type { ShutdownPipeline } from '../shutdown.ts';

/** Long enough that the many writes of one answer are added up once. */
const ADD_UP_DELAY_MS = 2_000;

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
  /** The thread's messages have changed. */
  noteTranscriptChange(threadId: string): void;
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
  const changed = new Set<string>();
  let timer: NodeJS.Timeout | undefined;
  const addUp = async (): Promise<void> => {
    timer = undefined;
    const threads = [...changed];
    changed.clear();
    for (const threadId of threads) await usageRepo.accumulate(threadId);
  };
  pipeline.add('workers', 'usage ledger', async () => {
    modelPricing.stop();
    clearTimeout(timer);
    await addUp();
    await usageRepo.flushPendingWrites();
  });
  return {
    usageRepo,
    modelPricing,
    engine: { usageRepo, modelPricing, estimateModelCost: prices.estimateModelCost },
    noteTranscriptChange(threadId) {
      changed.add(threadId);
      timer ??= setTimeout(() => void addUp(), ADD_UP_DELAY_MS).unref();
    },
  };
}
