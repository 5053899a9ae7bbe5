import type { MessageTokens, UsageCategories } from '../types/usage.ts';

/** The display totals of categories whose output counts reasoning already; a provider's own total goes before their sum. */
export function messageTokens(usage: UsageCategories, ownTotal?: number | null): MessageTokens {
  const [cacheRead, cacheWrite, output] = [usage.cachedInput ?? 0, usage.cacheWrite ?? 0, usage.output ?? 0];
  const input = (usage.uncachedInput ?? 0) + cacheRead;
  const total = ownTotal ?? input + cacheWrite + output;
  return { input, output, reasoning: usage.reasoning ?? 0, cacheRead, cacheWrite, total };
}
