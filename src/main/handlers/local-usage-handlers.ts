/*
 * Answers pages that ask for recorded usage, and clears it over a range of time. Reading and
 * clearing pass through the same range check. The two thread channels take a project and a thread
 * id instead and report on that thread.
 */
import type { UsageRange, UsageStore } from '../../lib/types/providers/usage-report.ts';
import { isRecord } from '../../lib/validation.ts';
import type { HarnessUsageRepo } from '../database/repositories/harness-usage-repo.ts';
import { efficiencyKpisForThread, readLocalUsage } from '../database/repositories/usage-analytics.ts';
import { type PurgeDatabase, purgeRowsViaWorker } from '../database/repositories/usage-ledger-purge.ts';
import type { ModelPrices } from '../pricing/model-price.ts';
import type { Log } from '../base/logger.ts';
import type { TrustedIpcMain } from '../ipc/trusted-ipc-main.ts';
import { threadIds } from '../ipc/validation/fields.ts';

interface LocalUsageHandlerContext {
  ipc: Pick<TrustedIpcMain, 'handle'>;
  usageRepo: HarnessUsageRepo;
  prices: Pick<ModelPrices, 'pricesOf'>;
  database: PurgeDatabase;
  log: Log;
}

/**
 * Ten years of 366 days in milliseconds, 316,224,000,000, so ten calendar years fit whatever leap
 * days they hold.
 */
const MAX_PROFILE_ANALYTICS_RANGE_MS = 10 * 366 * 86_400_000;

const STORE_LABELS: Record<UsageStore, string> = {
  all: 'all usage',
  agentResponses: 'agent responses',
  utilities: 'utilities',
};

/** What agents used on this computer, for the Usage page and for each thread. */
export function registerLocalUsageHandlers({ ipc, usageRepo, prices, database, log }: LocalUsageHandlerContext): void {
  ipc.handle('account:getLocalUsage', async (_event, range) => ({
    ...(await readLocalUsage(usageRepo, validateLocalProfileAnalyticsRange(range))),
    ...(prices.pricesOf && { pricesOf: prices.pricesOf }),
  }));

  ipc.handle('account:clearLocalUsage', async (_event, value) => {
    const { store, range } = validateLocalUsageClearInput(value);
    const cleared = { agentResponses: 0, utilities: 0 };
    // The ledgers are cleared one after the other, and the first failure throws, so the steps
    // after it do not run. A ledger that was not asked for keeps the count 0 in the answer:
    // clearing "utilities" leaves agentResponses at 0.
    for (const [ledger, failure] of [
      ['agentResponses', 'Agent response records could not be cleared'],
      ['utilities', 'Utility records could not be cleared'],
    ] as const) {
      if (store !== 'all' && store !== ledger) continue;
      const { ok, deleted, error } = await usageRepo.clearLedgerRecords(ledger, range);
      if (!ok) throw new Error(error || failure);
      cleared[ledger] = deleted;
    }
    if (store === 'all') {
      // Design reviews go only with "all". The range includes its start and excludes its end, so a
      // row made exactly at endAt stays. Their number is not part of the returned counts.
      const { ok, error } = await purgeRowsViaWorker(database, 'design_reviews', 'created_at >= ? AND created_at < ?', [
        range.startAt,
        range.endAt,
      ]);
      if (!ok) throw new Error(error || 'Design quality records could not be cleared');
    }
    log.info('Local usage records cleared', { store: STORE_LABELS[store], ...range, ...cleared });
    return cleared;
  });

  ipc.handle('thread:harnessUsage', async (_event, ...ids) => {
    const [projectId, threadId] = threadIds(...ids);
    // Writes still waiting are stored first; otherwise the list could lack the newest usage.
    await usageRepo.flushPendingWrites();
    return usageRepo.listByThread(projectId, threadId);
  });

  // Both ids are validated, but the figures are asked for by the thread id alone, the second of
  // the pair.
  ipc.handle('thread:efficiencyKpis', (_event, ...ids) => efficiencyKpisForThread(usageRepo, threadIds(...ids)[1]));
}

function validateLocalUsageClearInput(value: unknown): { store: UsageStore; range: UsageRange } {
  if (!isRecord(value)) throw new TypeError('Usage clear request must be an object');
  const { store, range } = value;
  if (store !== 'all' && store !== 'agentResponses' && store !== 'utilities')
    throw new TypeError('Usage clear store is invalid');
  return { store, range: validateLocalProfileAnalyticsRange(range) };
}

/** What is cleared is never more than what the page can show. */
function validateLocalProfileAnalyticsRange(value: unknown): UsageRange {
  if (!isRecord(value)) throw new TypeError('Profile analytics range must be an object');
  const { startAt, endAt } = value;
  // Both ends must be valid times and the end must be later, so an empty range such as 5 to 5 is
  // refused. A span of exactly the maximum still passes.
  if (!isTime(startAt) || !isTime(endAt) || endAt <= startAt || endAt - startAt > MAX_PROFILE_ANALYTICS_RANGE_MS) {
    throw new TypeError('Profile analytics range is invalid');
  }
  return { startAt, endAt };
}

/**
 * Refuses strings, fractions, NaN and negative numbers; the call to Number is there for the type
 * checker, as the value is already known to be an integer.
 */
const isTime = (value: unknown): value is number => Number.isSafeInteger(value) && Number(value) >= 0;
