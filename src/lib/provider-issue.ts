export const PROVIDER_ISSUE_KINDS = [
  'provider_unavailable', 'quota', 'rate_limit', 'authentication', 'billing', 'network', 'unknown',
] as const;
export type AgentProviderIssueKind = (typeof PROVIDER_ISSUE_KINDS)[number];

/** A failure of a harness or its provider, in one form for all of them. */
export interface ProviderIssue {
  kind: AgentProviderIssueKind;
  /** Fit to show the user. */
  message: string;
  /** The provider's own text, when it differs from `message`. */
  rawError?: string;
  harnessId: string;
  /** Whether the same request can succeed later. */
  retryable: boolean;
  statusCode?: number;
  /** The harness's own retry attempt, for a wait it reports. */
  attempt?: number;
  /** When a retry can succeed, in epoch milliseconds. */
  retryAt?: number;
  /** When the app resumes the turn by itself. */
  autoResumeAt?: number;
}
