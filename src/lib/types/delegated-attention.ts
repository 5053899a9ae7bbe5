import type { AgentProviderIssueKind } from '../providers/provider-issue.ts';
import type { PermissionRequest } from './agent-event.ts';
import type { PendingQuestionRequest } from './pending-question.ts';

/** What a thread that another one set to work waits for. It is answered like any card, under the blocked thread's ids. */
export type DelegatedAttention = {
  projectId: string;
  threadId: string;
  threadTitle: string;
  assistantId?: string;
  requestId: string;
} & (
  | { kind: 'question' | 'secret'; question: PendingQuestionRequest }
  /** It goes on by itself when it can. */
  | { kind: 'retry'; retry: { retryAt?: number; issueKind: AgentProviderIssueKind; message: string } }
  | { kind: 'permission'; permission: PermissionRequest }
);
