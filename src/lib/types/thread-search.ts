import type { Thread } from './thread.ts';

export const THREAD_FAMILIES = ['projects', 'chats', 'assistant'] as const;
export type ThreadFamily = (typeof THREAD_FAMILIES)[number];

export interface ThreadSearchOptions {
  /** Ignored by the families of chats and assistants. */
  projectId?: string;
  /** Absent means every family. */
  family?: ThreadFamily;
  assistantId?: string;
  scopeBucketId?: string;
  /** Among what was archived, and nothing else. */
  archived?: boolean;
  /** Between 1 and 100; 20 when absent. */
  limit?: number;
}

/** One found thread: by its title or id, by a message of its conversation, or by meaning. */
export type ThreadSearchHit =
  | { kind: 'title'; thread: Thread }
  | { kind: 'message'; thread: Thread; role: 'user' | 'assistant'; snippet: string; timestamp: number }
  | { kind: 'intent'; thread: Thread; score: number };
