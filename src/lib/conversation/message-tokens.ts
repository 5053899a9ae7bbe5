import type { MessageTokens, UsageCategories } from '../types/usage.ts';

/** The output of an agent that counts thinking apart from what was said. */
export function outputWithThinking(said: number | null, thinking: number | null): number | null {
  return said === null ? thinking : said + (thinking ?? 0);
}

/** The display totals; a provider's own total goes before their sum. */
export function messageTokens(usage: UsageCategories, ownTotal?: number | null): MessageTokens {
  const [cacheRead, cacheWrite, output] = [usage.cachedInput ?? 0, usage.cacheWrite ?? 0, usage.output ?? 0];
  const input = (usage.uncachedInput ?? 0) + cacheRead;
  const total = ownTotal ?? input + cacheWrite + output;
  return { input, output, reasoning: usage.reasoning ?? 0, cacheRead, cacheWrite, total };
}
