import type { QuestionRequest, QuestionResolution } from './agent-event.ts';

/** What was typed into one entry of a secret card; kept in memory only. */
export interface SecretDraft {
  value?: string;
  /** An instruction in place of the secret. */
  alternative?: string;
  alternativeMode?: true;
}

/** A question card as the pages see it. */
export interface PendingQuestionRequest extends QuestionRequest {
  projectId: string;
  threadId: string;
  createdAt: number;
  activeQuestionIndex: number;
  /** One list per question. */
  answers: string[][];
  /** In the order first touched. */
  interactedQuestionIndexes: number[];
  /** Absent while the countdown is held. */
  expiresAt?: number;
  /** Secret cards only. */
  secretDrafts?: SecretDraft[];
}

export interface UtilitySuggestionResolution {
  decision: 'accepted' | 'declined' | 'alternative' | 'unanswered';
  /** The user's own words, with `alternative` only. */
  answer?: string;
}

export interface UtilitySuggestionContext {
  projectId: string;
  threadId: string;
  projectPath: string;
  sessionId: string;
  harnessId: string;
}

/** Settles a waiting tool call; only the first settlement counts. */
export type Waiter<T> = (result: T) => void;

/** One secret as the vault stored it for a card. */
export interface ResolvedSecret {
  secretId: string;
  label: string;
  environmentVariable: string;
  /** The owner-only file of a thread's secret. */
  secretPath?: string;
  /** The utility whose credential it is. */
  boundUtilityId?: string;
  reusedFrom?: 'this-thread' | 'utility' | 'another-thread';
  /** For an in-process transport's own environment only; never shown, sent or logged. */
  value: string;
}

/** What a secret card gives the tool call that asked. */
export interface SecretResolution {
  status: 'alternative' | 'set' | 'dismissed';
  /** Dismissed because nobody answered in time. */
  isUnanswered?: boolean;
  secrets: ResolvedSecret[];
  /** The user's instructions in place of secrets. */
  alternative?: string;
  /** Variables left without a value. */
  unresolved?: string[];
}

export interface McpSignInOutcome {
  status: 'signed_in' | 'declined' | 'unanswered';
}

/** One card on which a conversation waits for a person. Never persisted. */
export interface PendingQuestion {
  /** As the pages see it, under the card's own id. */
  request: PendingQuestionRequest;
  /** The id under which the harness waits for its answer. */
  harnessRequestId: string;
  driverId: string;
  projectPath: string;
  /** The card's full countdown. */
  timeoutMs: number;
  /** A resolution is being delivered. */
  resolving: boolean;
  resolution?: QuestionResolution;
  answers?: string[][];
  /** The user has dismissed it, and what they had begun to answer. */
  isDropped?: boolean;
  timer?: ReturnType<typeof setTimeout>;
  /** The turn that asked, if one ran. */
  turnId: string | undefined;
  /** The thread's status once the card is done: no turn goes on with what was asked after its end. */
  resumeStatus: 'executing' | 'planning' | 'completed';
  /** Adopted from another instance; no harness dialog holds it here. */
  transferred?: boolean;
  transferNote?: string;
  settleSecret?: Waiter<SecretResolution>;
  resumeSecretAfterSettlement?: boolean;
  settleMcpSignIn?: Waiter<McpSignInOutcome>;
  settleUtilitySuggestion?: Waiter<UtilitySuggestionResolution>;
  resumeUtilitySuggestionAfterSettlement?: boolean;
}
