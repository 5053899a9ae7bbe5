/*
 * Checks the text that `threadCost` and `costText` make together of a thread's recorded costs.
 */
import { expect, test } from 'vitest';
import { costText, threadCost } from './sums.ts';

const used = (costUsd: number, pricedCostEvents: number, unavailableCostEvents = 0, estimatedCostEvents = 0) => ({
  harnessId: 'pi',
  providerId: 'garden',
  projectId: 'p',
  messageCount: 1,
  tokens: { input: 1, output: 1, reasoning: 0, cacheRead: 0, cacheWrite: 0, total: 2 },
  durationMs: 1,
  firstUsedAt: 1,
  lastUsedAt: 1,
  costUsd,
  pricedCostEvents,
  unavailableCostEvents,
  estimatedCostEvents,
});

// In the fourth case 0.5 and 0.25 make 0.75, the estimated call adds ≈, and the unpriced calls add
// "or more".
test.each([
  ['$0.50', [used(0.5, 1)]],
  ['$0.00', [used(0, 1)]],
  ['unknown', [used(0, 0, 1)]],
  ['≈ $0.75 or more', [used(0.5, 1), used(0.25, 1, 0, 1), used(0, 0, 3)]],
  ['unknown', [used(0.004, 1), used(0, 0, 3)]],
])('a cost is %s', (text, usage) => expect(costText(threadCost(usage))).toBe(text));
