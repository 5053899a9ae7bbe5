import type { HarnessUsage, UsageSum } from '../../lib/types/providers/usage-report.ts';
import { money, tokens } from '../ui/amounts.ts';

const UNKNOWN = 'unknown';

interface Cost extends Pick<UsageSum, 'costUsd' | 'estimatedUsd'> {
  /** Some of it has no known price. */
  isPart?: boolean;
}

/** A sum that holds an estimate is marked as one. */
export function costText({ costUsd, estimatedUsd, isPart }: Cost): string {
  if (costUsd === null) return UNKNOWN;
  return `${estimatedUsd > 0 ? '≈ ' : ''}${money(costUsd)}${isPart ? ' or more' : ''}`;
}

export const tokensText = (amount: number | null): string => (amount === null ? UNKNOWN : tokens(amount));

/** A thread's totals count an unknown price as nothing; its recorded calls tell which it was. */
export function threadCost(used: readonly HarnessUsage[]): Cost {
  const sum = (of: readonly HarnessUsage[]) => of.reduce((total, { costUsd }) => total + costUsd, 0);
  const isPart = used.some((each) => each.pricedCostEvents === 0 || each.unavailableCostEvents > 0);
  const costUsd = sum(used);
  return {
    isPart,
    // Next to nothing tells nothing of the rest.
    costUsd: isPart && costUsd < 0.01 ? null : costUsd,
    estimatedUsd: sum(used.filter(({ estimatedCostEvents }) => estimatedCostEvents > 0)),
  };
}
