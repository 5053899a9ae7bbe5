import type { HarnessUsage, UsageSum } from '../../lib/types/providers/usage-report.ts';
import { money, tokens } from '../ui/amounts.ts';

const UNKNOWN = 'unknown';

type Cost = Pick<UsageSum, 'costUsd' | 'estimatedUsd'>;

/** A sum that holds an estimate is marked as one. */
export function costText({ costUsd, estimatedUsd }: Cost): string {
  if (costUsd === null) return UNKNOWN;
  return estimatedUsd > 0 ? `≈ ${money(costUsd)}` : money(costUsd);
}

export const tokensText = (amount: number | null): string => (amount === null ? UNKNOWN : tokens(amount));

/** A thread's totals count an unknown price as nothing; its recorded calls tell which it was. */
export function threadCost(used: readonly HarnessUsage[]): Cost {
  const sum = (of: readonly HarnessUsage[]) => of.reduce((total, { costUsd }) => total + costUsd, 0);
  const isFree = used.every((each) => each.pricedCostEvents > 0 && each.unavailableCostEvents === 0);
  return {
    costUsd: sum(used) || (isFree ? 0 : null),
    estimatedUsd: sum(used.filter(({ estimatedCostEvents }) => estimatedCostEvents > 0)),
  };
}
