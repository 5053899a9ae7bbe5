import type { ThreadSearchOptions } from './thread-search.ts';

/** A thread found by meaning. */
export interface IntentMatch {
  threadId: string;
  /** The best cosine similarity to the query. */
  score: number;
}

/** Ranks threads by what they are about, best first; empty when it has nothing to add. */
export type IntentProvider = (query: string, options: ThreadSearchOptions) => Promise<IntentMatch[]>;

export interface ThreadIndexWindow {
  vector: Float32Array<ArrayBuffer>;
  /** Names the model and the very text that was embedded. */
  contentHash: string;
}

/** What the index keeps of one thread. */
export interface ThreadIndexRecord {
  threadId: string;
  dimensions: number;
  /** The thread's stamp when its windows were embedded. */
  updatedAt: number;
  /** The planned windows in their order, then at most one of a summary. */
  windows: ThreadIndexWindow[];
  planned: number;
  /** The length of the conversation that the windows were spread over; 0 when unknown. */
  plannedTotal: number;
  /** Of each window, in characters. */
  width: number;
}

export interface ThreadIndexPage {
  records: ThreadIndexRecord[];
  /** Asks for the next page; null with the last one. */
  snapshot: string | null;
  /** When the file was written. */
  modifiedAt: number;
}

export type ThreadIndexingStage = 'embedding' | 'summarizing';
