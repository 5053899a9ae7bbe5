/** One quota window of an account. */
export interface RateLimitWindow {
  /** Prefixed by its source. */
  id: string;
  label: string;
  status?: string;
  /** 0 to 100. */
  usedPercent?: number;
  remaining?: number;
  limit?: number;
  /** Epoch milliseconds. */
  resetsAt?: number;
  windowMinutes?: number;
  /** The model the window is for, when it does not cover them all. */
  model?: string;
  overageStatus?: string;
  overageDisabledReason?: string;
  isUsingOverage?: boolean;
}

export interface AccountCredits {
  hasCredits?: boolean;
  unlimited?: boolean;
  balance?: number;
  planType?: string;
}

/** Rate-limit resets the account has saved up. */
export interface BankedResets {
  availableCount: number;
  /** `expiresAt` is null for a credit that never expires. */
  credits?: { id: string; expiresAt?: number | null }[];
}

/** What a harness, provider or outside tracker says of an account's quota. */
export interface AccountUsageReading {
  rateLimits: RateLimitWindow[];
  credits?: AccountCredits;
  bankedResets?: BankedResets;
  contextWindow?: number;
  contextUsed?: number;
  reauthenticationRequired?: true;
}

export interface AccountUsageTelemetry extends AccountUsageReading {
  harnessId: string;
  providerId: string;
  accountId: string;
}

/** What a page shows right now. */
export interface AccountUsageQuery {
  harnessId?: string;
  providerId?: string;
  accountId?: string;
  vantleId?: string;
  projectId?: string;
  threadId?: string;
}
