/** Display totals of a message; `input` counts what was read from a cache, not what was written to one, `output` counts reasoning. */
export interface MessageTokens {
  input: number;
  output: number;
  reasoning: number;
  cacheRead: number;
  cacheWrite: number;
  total: number;
}

const TOTAL_SEMANTICS = [
  'includes_cache',
  'excludes_cache',
  'categories_may_overlap',
  'provider_defined',
  'unavailable',
] as const;
/** How a provider's own total relates to the token categories. */
export type TotalSemantics = (typeof TOTAL_SEMANTICS)[number];

/**
 * What was used, with one meaning for every agent: `uncachedInput` leaves out what was read from a cache or written to one, and
 * `output` holds `reasoning`. Null means "not reported", never zero.
 */
export interface UsageCategories {
  uncachedInput: number | null;
  cachedInput: number | null;
  cacheWrite: number | null;
  output: number | null;
  reasoning: number | null;
}

/** The usage of one model attempt in the ledger's form. */
export interface NormalizedUsage extends UsageCategories {
  /** The provider's own usage record as received. */
  rawProviderUsage: Record<string, unknown>;
  rawTotal: number | null;
  totalSemantics: TotalSemantics;
}

/** Dollars for a million tokens. */
export interface TokenRates {
  inputUsdPer1M: number;
  outputUsdPer1M: number;
  cacheReadUsdPer1M: number;
  cacheWriteUsdPer1M: number;
  reasoningUsdPer1M: number;
}

/** How a cost was priced. */
export interface PricingProvenance {
  /** `provider` for a figure the harness reported, `model_catalog` for an estimate. */
  source: 'provider' | 'model_catalog';
  /** The price entry of an estimate. */
  sourceId?: string;
  currency: 'USD';
  capturedAt: number;
  /** Already scaled by the time-of-day window. */
  rates?: TokenRates;
  priceVersion?: string;
  priceWindow?: { label: string; multiplier: number; rated: boolean };
}

export const USAGE_EVENT_FEATURES = [
  'main',
  'assignment',
  'audit',
  'subagent',
  'ephemeral',
  'title',
  'memory',
  'search_nudge',
  'web',
  'computer_use',
  'image_descriptor',
] as const;
export type UsageEventFeature = (typeof USAGE_EVENT_FEATURES)[number];

export type CostStatus = 'known' | 'estimated' | 'unavailable';

/** One recorded model attempt or metered tool use. */
export interface UsageEvent {
  id: string;
  threadId: string;
  parentTurnId: string;
  /** Filled from the thread when absent. */
  projectId?: string;
  featureCallId: string;
  /** Counted from 1. */
  attempt: number;
  feature: UsageEventFeature;
  harnessId: string | null;
  accountId?: string | null;
  providerId: string | null;
  modelId: string | null;
  thinkingLevel: string | null;
  utilityId: string | null;
  rawProviderUsage: Record<string, unknown>;
  tokens: UsageCategories;
  tokensTotal?: number | null;
  rawTotal: number | null;
  totalSemantics: TotalSemantics;
  /** Null exactly when `costStatus` is `unavailable`, like `pricingProvenance`. */
  costUsd: number | null;
  costStatus: CostStatus;
  pricingProvenance: PricingProvenance | null;
  toolFeeUsd: number | null;
  success: boolean;
  retryCause: string | null;
  durationMs: number;
  createdAt: number;
}
