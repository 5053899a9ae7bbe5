export interface AutoAnswerEntry {
  prompt: string;
  header?: string;
  /** What was offered. */
  options: string[];
  /** Null when nothing was chosen. */
  picked: string | null;
}

/** A card that the app settled in the user's place. */
export interface AutoAnswerReport {
  id: string;
  kind: 'question' | 'secret' | 'image-descriptor' | 'scope-confirmation' | 'permission';
  outcome: 'auto-answered' | 'expired' | 'ignored';
  projectId: string;
  threadId: string;
  entries: AutoAnswerEntry[];
  at?: number;
}

export interface AutoAnswer extends AutoAnswerReport {
  at: number;
  /** The task whose run was asking. */
  taskId?: string;
  assistantId?: string;
  /** The user has seen it. */
  dismissedAt?: number;
}
