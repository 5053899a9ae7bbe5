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

/** The same of the session that writes an Assignment. */
export interface AssignmentTraceEvent {
  type: 'assignment.trace';
  sessionId: string;
  projectId: string;
  /** Of the coordinator. */
  threadId: string;
  update: SpecTraceUpdate;
}

/** A draft waits for the user's sign-off. */
export interface AssignmentReadyEvent {
  type: 'assignment.ready';
  /** Of the coordinator; empty when it has none. */
  sessionId: string;
  projectId: string;
  threadId: string;
  assignmentId: string;
  version: number;
}

export interface AssignmentFailedEvent {
  type: 'assignment.failed';
  sessionId: string;
  projectId: string;
  threadId: string;
  error: string;
}

export type PlanningEvent =
  | AssignmentTraceEvent
  | AssignmentReadyEvent
  | AssignmentFailedEvent
  | BrainstormTraceEvent
  | BrainstormReadyEvent
  | PrdReadyEvent
  | SpecTraceEvent
  | SpecReadyEvent;
