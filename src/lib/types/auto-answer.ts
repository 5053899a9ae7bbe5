export interface AutoAnswerEntry {
  prompt: string;
  header?: string;
  options?: string[];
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
