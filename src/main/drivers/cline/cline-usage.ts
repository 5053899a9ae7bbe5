import { messageTokens } from '../../../lib/conversation/message-tokens.ts';
import type { MessageTokens, NormalizedUsage } from '../../../lib/types/usage.ts';
import type { UnknownRecord } from '../../../lib/validation.ts';
import { numberOf, recordOf } from '../../../lib/wire-readers.ts';

export interface ClineUsage {
  tokens: MessageTokens;
  normalizedUsage: NormalizedUsage;
  /** Only where Cline knows a price. */
  cost?: number;
}

/** What one request used, or a whole run; nothing when neither its input nor its output is told. */
export function mapClineUsage(usage: UnknownRecord, costKey: 'cost' | 'totalCost'): ClineUsage | undefined {
  const [input, output] = [numberOf(usage, 'inputTokens'), numberOf(usage, 'outputTokens')];
  if (input === undefined && output === undefined) return undefined;
  const cacheRead = numberOf(usage, 'cacheReadTokens') ?? 0;
  const cacheWrite = numberOf(usage, 'cacheWriteTokens') ?? 0;
  const reasoning = numberOf(usage, 'reasoningTokens', 'reasoningTokenCount') ?? 0;
  // Releases that keep running totals count the cache inside the input, the earlier ones beside it.
  const cachedInside = 'totalInputTokens' in usage ? cacheRead + cacheWrite : 0;
  const uncachedInput = Math.max(0, (input ?? 0) - cachedInside);
  const counts = { uncachedInput, cachedInput: cacheRead, cacheWrite, output: (output ?? 0) + reasoning };
  const rawTotal = numberOf(usage, 'totalTokens', 'total_tokens') ?? null;
  const cost = numberOf(usage, costKey);
  return {
    tokens: messageTokens({ ...counts, reasoning }),
    normalizedUsage: {
      ...counts,
      reasoning: reasoning || null,
      rawProviderUsage: { ...usage },
      rawTotal,
      totalSemantics: rawTotal === null ? 'unavailable' : 'includes_cache',
    },
    ...(cost && { cost }),
  };
}

/** The whole window; the limit of a prompt only where that is not told. */
export function clineModelContextWindow(model: UnknownRecord): number | undefined {
  const info = recordOf(model, 'info') ?? {};
  return [numberOf(info, 'contextWindow'), numberOf(info, 'maxInputTokens')].find((size) => (size ?? 0) > 0);
}
