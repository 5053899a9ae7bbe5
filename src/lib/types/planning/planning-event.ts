import type { AgentMessage, AgentPart } from '../agent-message.ts';

/** What a window shows of the research behind a Brainstorm while it runs. */
export type BrainstormTraceUpdate =
  | { type: 'refresh.started'; startedAt: number; phase: 'create' | 'revise'; version: number }
  | { type: 'refresh.failed'; error: string; harnessId: string }
  /** Ends every refresh, also one that failed. */
  | { type: 'refresh.completed' }
  | { type: 'started' | 'completed'; messages: [user: AgentMessage, assistant: AgentMessage] }
  | { type: 'part.updated'; messageId: string; part: AgentPart }
  | { type: 'part.delta'; messageId: string; partId: string; field: string; delta: string };

export interface BrainstormTraceEvent {
  type: 'brainstorm.trace';
  sessionId: string;
  projectId: string;
  threadId: string;
  update: BrainstormTraceUpdate;
}

/** A version waits for the user's review. */
export interface BrainstormReadyEvent {
  type: 'brainstorm.ready';
  sessionId: string;
  projectId: string;
  threadId: string;
  brainstormId: string;
  version: number;
}

export interface PrdReadyEvent {
  type: 'prd.ready';
  sessionId: string;
  projectId: string;
  threadId: string;
  prdId: string;
  version: number;
}

/** What a window shows of the session that writes a specification. */
export type SpecTraceUpdate =
  | { type: 'completed' }
  | { type: 'part.updated'; part: AgentPart }
  | { type: 'part.delta'; partId: string; field: string; delta: string };

export interface SpecTraceEvent {
  type: 'spec.trace';
  /** Of the session that writes. */
  sessionId: string;
  projectId: string;
  threadId: string;
  update: SpecTraceUpdate;
}

export interface SpecReadyEvent {
  type: 'spec.ready';
  sessionId: string;
  projectId: string;
  threadId: string;
  specId: string;
  version: number;
}

export type PlanningEvent =
  | BrainstormTraceEvent
  | BrainstormReadyEvent
  | PrdReadyEvent
  | SpecTraceEvent
  | SpecReadyEvent;
