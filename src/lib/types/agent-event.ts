import type { ProviderIssue } from '../providers/provider-issue.ts';
import type { AccountCredits, BankedResets, RateLimitWindow } from './providers/account-usage.ts';
import type { AgentPart, AgentQuestion } from './agent-message.ts';
import type { ImageDescriptorAction, ImageDescriptorCard } from './tools/image-descriptor.ts';
import type { PermissionPolicySummary, PermissionReply } from './permission.ts';
import type { PlanningEvent } from './planning/planning-event.ts';
import type { ProviderCatalog } from './provider-catalog.ts';
import type { SessionStatus } from './session.ts';
import type { MessageTokens, NormalizedUsage } from './usage.ts';

/** The tool part that asked. */
export interface ToolReference {
  messageID: string;
  callID: string;
}

export interface PermissionRequest {
  /** Unique per driver. */
  id: string;
  sessionId: string;
  /** The tool or permission as the harness names it. */
  permission: string;
  /** Commands, paths and patterns the request touches. */
  patterns: string[];
  metadata: Record<string, unknown>;
  tool?: ToolReference;
  /** Added by the app when the request becomes a card. */
  policy?: PermissionPolicySummary;
}

export interface QuestionRequest {
  sessionId: string;
  requestId: string;
  questions: AgentQuestion[];
  tool?: ToolReference;
  /** The driver's own; handed back to it untouched. */
  metadata?: Record<string, unknown>;
}

/** Usage news of one message. */
export interface UsageFigures {
  tokens?: MessageTokens;
  normalizedUsage?: NormalizedUsage;
  contextWindow?: number;
  contextUsed?: number;
  contextEstimated?: boolean;
  rateLimits?: RateLimitWindow[];
  credits?: AccountCredits;
  bankedResets?: BankedResets;
}

export interface PartUpdatedEvent {
  type: 'message.part.updated';
  sessionId: string;
  /** The whole part; its `messageID` names the message. */
  part: AgentPart;
}

export interface PartDeltaEvent {
  type: 'message.part.delta';
  sessionId: string;
  messageId: string;
  partId: string;
  /** `text` or `summary`; any other is ignored. */
  field: string;
  /** Text to append. */
  delta: string;
  /** How much of the field stands before it, once the engine has counted. Whoever reads the part meanwhile may have the text already. */
  at?: number;
}

export interface MessageCompletedEvent extends UsageFigures {
  type: 'message.completed';
  sessionId: string;
  messageId: string;
  error?: string;
  rawError?: string;
  issue?: ProviderIssue;
  /** The message records a compaction. */
  compaction?: boolean;
  structuredOutput?: unknown;
}

export interface UsageUpdatedEvent extends UsageFigures {
  type: 'usage.updated';
  sessionId: string;
  messageId: string;
  /** The session's cost so far, in US dollars. */
  cost?: number;
}

export interface SessionStatusEvent {
  type: 'session.status';
  sessionId: string;
  status: SessionStatus;
}

/** The last event of a turn. */
export interface SessionIdleEvent {
  type: 'session.idle';
  sessionId: string;
}

export interface SessionErrorEvent {
  type: 'session.error';
  sessionId: string;
  error: string;
  rawError?: string;
  issue?: ProviderIssue;
}

export interface PermissionAskedEvent {
  type: 'permission.asked';
  sessionId: string;
  permission: PermissionRequest;
}

export interface PermissionRepliedEvent {
  type: 'permission.replied';
  sessionId: string;
  requestId: string;
  reply: PermissionReply;
}

export interface QuestionAskedEvent extends QuestionRequest {
  type: 'question.asked';
}

export type QuestionResolution = 'answered' | 'dismissed' | 'timed_out';

export interface QuestionResolvedEvent {
  type: 'question.resolved';
  sessionId: string;
  requestId: string;
  resolution: QuestionResolution;
  answers?: string[][];
}

/** The driver learned something that changes its provider catalog. */
export interface CatalogUpdatedEvent {
  type: 'catalog.updated';
  harnessId: string;
}

/** What a driver reports, whatever harness it drives. */
export type AgentEvent =
  | PartUpdatedEvent
  | PartDeltaEvent
  | MessageCompletedEvent
  | UsageUpdatedEvent
  | SessionStatusEvent
  | SessionIdleEvent
  | SessionErrorEvent
  | PermissionAskedEvent
  | PermissionRepliedEvent
  | QuestionAskedEvent
  | QuestionResolvedEvent
  | CatalogUpdatedEvent;

export interface SteerEvent {
  type: 'steer.held' | 'steer.delivered' | 'steer.released' | 'steer.discarded';
  sessionId: string;
  userMessageId: string;
}

export interface ThreadErrorEvent {
  type: 'thread.error';
  sessionId: string;
  projectId: string;
  threadId: string;
  issue: ProviderIssue;
}

export interface CheckpointUpdatedEvent {
  type: 'checkpoint.updated';
  sessionId: string;
  projectId: string;
  threadId: string;
  checkpointId: string;
}

/** The running turn's changes moved on. */
export interface CheckpointLiveUpdatedEvent {
  type: 'checkpoint.liveUpdated';
  sessionId: string;
  projectId: string;
  threadId: string;
}

export interface ProviderCatalogUpdatedEvent {
  type: 'providerCatalog.updated';
  projectId: string;
  catalogs: ProviderCatalog[];
}

export interface ImageDescriptorErrorEvent {
  type: 'imageDescriptor.error';
  sessionId: string;
  projectId: string;
  threadId: string;
  request: ImageDescriptorCard;
}

export interface ImageDescriptorResolvedEvent {
  type: 'imageDescriptor.resolved';
  sessionId: string;
  projectId: string;
  threadId: string;
  requestId: string;
  action: ImageDescriptorAction;
}

/** A card's time has begun to run, or holds because somebody is there. */
export interface CardDeadlineEvent {
  type: 'card.deadline';
  sessionId: string;
  requestId: string;
  /** Absent while it holds. */
  expiresAt?: number;
}

/** For the other instances, whose cards wait for the same person. */
export interface UserActiveEvent {
  type: 'user.active';
}

/** What reaches the windows: the drivers' events and the engine's own. */
export type EngineEvent =
  | AgentEvent
  | SteerEvent
  | ThreadErrorEvent
  | CheckpointUpdatedEvent
  | CheckpointLiveUpdatedEvent
  | ImageDescriptorErrorEvent
  | ImageDescriptorResolvedEvent
  | ProviderCatalogUpdatedEvent
  | CardDeadlineEvent
  | UserActiveEvent
  | PlanningEvent;
