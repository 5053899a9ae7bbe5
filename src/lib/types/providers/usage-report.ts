import type { MessageTokens, UsageCategories, UsageEventFeature } from '../usage.ts';

interface CumulativeUsage {
  threadId: string;
  harnessId: string;
  providerId: string;
  thinkingLevel?: string;
  messageCount: number;
  costUsd: number;
  tokens: MessageTokens;
  durationMs: number;
  firstUsedAt: number;
  lastUsedAt: number;
}

/** What one model cost a thread, at one thinking level. */
export interface HarnessModelUsage extends CumulativeUsage {
  modelId: string;
}

/** What a thread has used of one harness and provider. */
export interface HarnessUsage extends CumulativeUsage {
  projectId: string;
  /** The model used last. */
  modelId?: string;
  /** Recorded calls with a price and without one; 0 where nobody counted them. */
  pricedCostEvents: number;
  unavailableCostEvents: number;
  /** Those of the priced ones whose price was reckoned from a list. */
  estimatedCostEvents: number;
  models?: HarnessModelUsage[];
}

export interface CostCoverage {
  knownUsd: number;
  estimatedUsd: number;
  /** Calls that no sum of money contains. */
  unavailableEvents: number;
  totalEvents: number;
}

/** In epoch milliseconds, without the end itself. */
export interface UsageRange {
  startAt: number;
  endAt: number;
}

/** Over the user's turns that ended well; a figure is null when no turn gives one. */
export interface EfficiencyKpis {
  turns: number;
  costPerTurnUsd: number | null;
  tokensPerTurn: number | null;
  outputTokensPerTurn: number | null;
  durationPerTurnMs: number | null;
  /** Of the input, how much came from a cache: 0 to 1. */
  cachedInputShare: number | null;
  /** Of all turns of the user, how many ended well: 0 to 1. */
  successShare: number | null;
}

/** A figure is null when none of the calls told it. */
export interface UsageSum {
  events: number;
  tokens: number | null;
  costUsd: number | null;
  /** The part of the cost that was reckoned from a list of prices. */
  estimatedUsd: number;
}

export interface UsageTotals extends UsageSum, UsageCategories {
  /** Calls that told no tokens. */
  uncounted: number;
  failures: number;
  durationMs: number;
}

export interface UsageGroup extends UsageSum {
  /** Empty for calls that name none. */
  id: string;
}

export interface ModelUsageGroup extends UsageGroup {
  harnessId: string;
  providerId: string;
}

export interface ProjectUsageGroup extends UsageGroup {
  /** As it was called when the work was done; the project may be gone. */
  name: string;
}

export interface UsageDay extends UsageSum {
  /** `YYYY-MM-DD` where the user is. */
  day: string;
}

export interface DesignQuality {
  harness: string;
  provider: string;
  model: string;
  samples: number;
  /** 0 to 10. */
  score: number;
}

/** What the Usage page shows of a range. Groups begin with the one that used most. */
export interface LocalUsage {
  range: UsageRange;
  totals: UsageTotals;
  coverage: CostCoverage;
  efficiency: EfficiencyKpis;
  /** Only days with usage. */
  days: UsageDay[];
  harnesses: UsageGroup[];
  providers: UsageGroup[];
  models: ModelUsageGroup[];
  projects: ProjectUsageGroup[];
  features: (UsageGroup & { id: UsageEventFeature })[];
  /** By utility or tool. */
  utilities: UsageGroup[];
  designQuality: DesignQuality[];
  /** `YYYY-MM-DD`: how old the prices are that estimates are reckoned from. */
  pricesOf?: string;
  /** The year around the range, for the calendar: how many turns the user had on each day with any. */
  activity: { range: UsageRange; days: { day: string; turns: number }[] };
}

export type UsageStore = 'all' | 'agentResponses' | 'utilities';
