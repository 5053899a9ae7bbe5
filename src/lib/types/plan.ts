export const HISTORY_ROLES = ['user', 'assistant', 'system', 'tool'] as const;
export type HistoryRole = (typeof HISTORY_ROLES)[number];

/** An entry of a thread's log. */
export interface HistoryEntry {
  id: string;
  role: string;
  content: string;
  metadata?: unknown;
  timestamp: number;
}

/** What a thread is going to do. A new save needs a new approval. */
export interface ThreadPlan {
  threadId: string;
  content: string;
  approved: boolean;
  createdAt: number;
  approvedAt?: number;
}

export const CHECKLIST_STATUSES = ['pending', 'in_progress', 'complete', 'blocked'] as const;
export type ChecklistStatus = (typeof CHECKLIST_STATUSES)[number];

export interface ChecklistItem {
  id: string;
  content: string;
  status: ChecklistStatus;
  threadId: string;
  notes: string;
  evidence?: string;
}

export interface Checklist {
  threadId: string;
  items: ChecklistItem[];
  /** Its plan was approved. */
  immutable: boolean;
  createdAt: number;
}
