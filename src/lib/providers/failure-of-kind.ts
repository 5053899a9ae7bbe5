import type { AgentProviderIssueKind } from './provider-issue.ts';

/** A failure that knows its kind, so that nobody guesses it from the words. */
export class FailureOfKind extends Error {
  readonly kind: AgentProviderIssueKind;

  constructor(kind: AgentProviderIssueKind, message: string) {
    super(message);
    this.kind = kind;
  }
}
