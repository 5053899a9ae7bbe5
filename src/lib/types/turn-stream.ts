import type { AgentPart } from './agent-message.ts';

/** A snapshot of one part. The member order is part of the file format. */
export interface TurnStreamPartUpdated {
  kind: 'part.updated';
  sessionId: string;
  /** Missing when the part names no message. */
  messageId?: string;
  /** Empty when the record belongs to no particular turn. */
  turnId: string;
  ts: number;
  part: AgentPart;
}

/** Text appended to one part. The member order is part of the file format. */
export interface TurnStreamPartDelta {
  kind: 'part.delta';
  sessionId: string;
  messageId: string;
  partId: string;
  /** `text` or `summary`; a driver may report others, which readers ignore. */
  field: string;
  delta: string;
  turnId: string;
  ts: number;
}

/** One line of a thread's turn stream log. */
export type TurnStreamEvent = TurnStreamPartUpdated | TurnStreamPartDelta;

/** What a reader of the log answers. */
export interface TurnStreamRead {
  /** Snapshots from before the window first, then the window in file order. */
  events: TurnStreamEvent[];
  /** Empty when there is none. */
  latestTurnId: string;
  /** Where a later read of appended lines starts. */
  nextByte: number;
}
