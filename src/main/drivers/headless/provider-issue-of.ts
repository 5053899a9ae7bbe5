import {
  classifyProviderIssue,
  parseUsageResetAt,
  presentProviderError,
  type ProviderIssue,
} from '../../../lib/providers/provider-issue.ts';

/** A failure that a harness reports as bare text. Which kinds are worth another try is the driver's to say. */
export function providerIssueOf(
  harnessId: string,
  error: string,
  kind = classifyProviderIssue(error),
): Omit<ProviderIssue, 'retryable'> {
  const retryAt = kind === 'quota' || kind === 'rate_limit' ? parseUsageResetAt(error) : undefined;
  const { message } = presentProviderError(error);
  return { kind, message, rawError: error, harnessId, ...(retryAt !== undefined && { retryAt }) };
}
