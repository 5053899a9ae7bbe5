import type { AccountCredits, BankedResets, RateLimitWindow } from './providers/account-usage.ts';
import type { MessageTokens, NormalizedUsage, PricingProvenance } from './usage.ts';

export type { MessageTokens } from './usage.ts';

const MESSAGE_ROLES = ['user', 'assistant'] as const;
export type MessageRole = (typeof MESSAGE_ROLES)[number];

export const MESSAGE_ORIGINS = [
  'user',
  'assistant',
  'harness',
  'orchestrator',
  'subagent',
  'compaction',
  'provider',
] as const;
/** Who produced a message; a message mirrored from a harness's transcript is `provider`. */
export type MessageOrigin = (typeof MESSAGE_ORIGINS)[number];

export const MESSAGE_VISIBILITIES = ['conversation', 'working_trace', 'subagent_trace', 'hidden'] as const;
/** Where a message shows; `hidden` messages exist for the harness only. */
export type MessageVisibility = (typeof MESSAGE_VISIBILITIES)[number];

export const UNREAD_MARKS = ['step', 'turn', 'stopped'] as const;
/**
 * Why an agent has not read what a person wrote: it waits for the end of the agent's step, or of its turn, or the person
 * stopped the agent first. The last is sent again by that person alone.
 */
export type UnreadMark = (typeof UNREAD_MARKS)[number];

/** The assistant that spoke a message of a group thread, as it was then. */
export interface MessageAuthor {
  assistantId: string;
  name: string;
  icon?: string;
  iconType?: string;
  customSvg?: string;
  color?: string;
  /** The thread it spoke from, when that is another one. */
  projectId?: string;
  threadId?: string;
}

/** A text selection the user attached to a prompt. */
export interface MessageReference {
  label: string;
  text: string;
  comment?: string;
}

export interface ProjectReference {
  path: string;
  kind?: 'file' | 'directory';
}

/** A message whose id begins so was published by the app as an inline artifact. */
export const INLINE_ARTIFACT_ID_PREFIX = 'tdl-artifact-';

export interface AgentMessage {
  /** Unique across all threads. */
  id: string;
  role: MessageRole;
  /** Absent reads as `provider`, or `subagent` in a child agent's transcript. */
  origin?: MessageOrigin;
  /** Absent reads as `conversation`, or `subagent_trace` in a child agent's transcript. */
  visibility?: MessageVisibility;
  parts: AgentPart[];
  /** What the harness was sent, when it differs from what the window shows. */
  transportParts?: AgentPart[];
  /** Who speaks with it, whatever the app writes in front of their words. */
  transportOrigin?: MessageOrigin;
  modelId?: string;
  providerId?: string;
  harnessId?: string;
  accountId?: string;
  accountLabel?: string;
  vantleId?: string;
  vantleLabel?: string;
  vantleAppearance?: Record<string, unknown>;
  thinkingLevel?: string;
  references?: MessageReference[];
  projectReferences?: ProjectReference[];
  author?: MessageAuthor;
  createdAt: number;
  completedAt?: number;
  cost?: number;
  tokens?: MessageTokens;
  normalizedUsage?: NormalizedUsage;
  rateLimits?: RateLimitWindow[];
  credits?: AccountCredits;
  contextWindow?: number;
  contextUsed?: number;
  contextEstimated?: boolean;
  generationMs?: number;
  error?: string;
  /** A JSON value; null is a result too. */
  structuredOutput?: unknown;
  /** Absent once its agent has it. */
  unread?: UnreadMark;
  /** Set on read, never stored. */
  inlineArtifact?: true;

  // Known only while a session is live; the store does not keep these.
  costProvenance?: PricingProvenance;
  /** The model the provider reported, when pricing needs another id than `modelId`. */
  pricingModelId?: string;
  sessionCostUsd?: number;
  bankedResets?: BankedResets;
}

interface PartBase {
  /** Unique within its message. */
  id: string;
  /** The message the part belongs to. */
  messageID: string;
  /** What the agent had begun to say here, it says anew elsewhere. */
  isTakenBack?: true;
}

export interface PartTime {
  start?: number;
  end?: number;
}

export interface TextPart extends PartBase {
  type: 'text';
  text: string;
  /** `commentary` narrates the work, `final_answer` is the turn's answer. */
  phase?: 'commentary' | 'final_answer';
}

export interface ReasoningPart extends PartBase {
  type: 'reasoning';
  text: string;
  summary?: string;
  time?: PartTime;
}

export const ACTIVITY_STATUSES = ['pending', 'running', 'completed', 'error', 'aborted'] as const;
/** How far a tool call or a child agent's task has come. */
export type ActivityStatus = (typeof ACTIVITY_STATUSES)[number];

export interface ToolState {
  status: ActivityStatus;
  /** The call's arguments; empty when the harness gave none. */
  input: Record<string, unknown>;
  title?: string;
  output?: string;
  error?: string;
  metadata?: Record<string, unknown>;
  time?: { start: number; end?: number };
}

export interface ToolPart extends PartBase {
  type: 'tool';
  callID: string;
  /** As the harness names it. */
  tool: string;
  /** The call is a script that calls tools. */
  codeMode?: boolean;
  /** What the call does, in a few words; settled once for the life of the row. */
  actionLabel?: string;
  state: ToolState;
}

/** A picture of an option: exactly one of the four sources. */
export type QuestionVisual = { caption?: string } & (
  | { svg: string }
  | { html: string }
  | { image: string }
  | { mermaid: string }
);

export interface QuestionOption {
  label: string;
  description?: string;
  instruction?: string;
  visual?: QuestionVisual;
  recommended?: boolean;
}

/** The server a sign-in card is about. */
export interface McpSignInTarget {
  utilityId: string;
  name: string;
  /** A label of the server's address. */
  endpoint: string;
  iconHost?: string;
  grantScope: 'global' | 'project' | 'thread';
  reason?: string;
}

/** Tools an agent proposes to install. */
export interface UtilitySuggestionEntry {
  id: string;
  name: string;
  kinds: string[];
  reason: string;
  /** `source` names the transport and its target, never a credential. */
  utilities: { name: string; kind: string; source: string; description?: string }[];
}

/** One question put to the user, whatever shape the agent asked it in. */
export interface AgentQuestion {
  prompt: string;
  header?: string;
  description?: string;
  options?: string[];
  richOptions?: QuestionOption[];
  multiple?: boolean;
  fileRequest?: boolean;
  /** The answer is a secret: it goes to the vault and nowhere else. */
  secretRequest?: boolean;
  secretId?: string;
  secretEnvironmentVariable?: string;
  secretUtilityId?: string;
  /** False forbids an answer of the user's own. */
  custom?: boolean;
  /** A program reads the answer, such as a number or a name: words of another kind would be taken for it. */
  isForProgram?: boolean;
  /** The question as the agent asked it, as JSON text. */
  rawInput?: string;
  /** The request that a question of a transcript was raised under. */
  requestId?: string;
  /** Marks a sign-in card. */
  mcpSignIn?: McpSignInTarget;
  /** Marks a capability-suggestion card. */
  utilitySuggestion?: UtilitySuggestionEntry;
  answer?: string;
}

export interface QuestionPart extends PartBase {
  type: 'question';
  callID?: string;
  question: AgentQuestion;
}

export interface SubagentActivity {
  status: ActivityStatus;
  /** The child agent's role or type. */
  agent: string;
  description: string;
  prompt?: string;
  harnessId?: string;
  /** The session that holds the child's transcript. */
  childSessionId?: string;
  providerTaskId?: string;
  providerId?: string;
  modelId?: string;
  thinkingLevel?: string;
  /** The task runs on after the call returned. */
  background?: boolean;
  /** When the user had it try again. Since then it works for the user alone, and its parent's word of it is out of date. */
  retriedAt?: number;
  /** The agent works in a thread of its own. */
  pawn?: boolean;
  /** Writes the draft of the thread's Assignment, which a restart of the app takes up again. */
  assignmentDraft?: boolean;
  files?: string[];
  output?: string;
  error?: string;
  sessionFile?: string;
  agentId?: string;
  metadata?: Record<string, unknown>;
  time?: { start: number; end?: number };
}

export interface SubagentPart extends PartBase {
  type: 'subagent';
  callID?: string;
  activity: SubagentActivity;
}

export interface FilePart extends PartBase {
  type: 'file';
  mime: string;
  /** A `file:`, `appfile:` or `data:` URL. */
  url: string;
  filename?: string;
  /** An agent hands it over as finished work. */
  cited?: Omit<CitedEntry, 'name'>;
}

/** A file or folder that an agent hands over, as its card shows it. */
export interface CitedEntry {
  name: string;
  /** Relative to the workspace. */
  path: string;
  kind: 'file' | 'directory';
  modifiedAt: number;
  /** For a folder that holds authored work of the project. */
  work?: string;
}

export interface StepStartPart extends PartBase {
  type: 'step-start';
}

export interface StepFinishPart extends PartBase {
  type: 'step-finish';
  reason: string;
  cost?: number;
  tokens?: MessageTokens;
  normalizedUsage?: NormalizedUsage;
}

export interface CompactionPart extends PartBase {
  type: 'compaction';
  /** The harness compacted on its own. */
  auto: boolean;
  /** A full context forced it. */
  overflow?: boolean;
  /** The user had the agent forget all, and the summary says just that. */
  isCleared?: boolean;
  summary?: string;
  firstKeptEntryId?: string;
  firstKeptCreatedAt?: number;
}

export interface CompactionSummaryPart extends PartBase {
  type: 'compaction-summary';
  text: string;
}

export interface UserPresentation {
  action: string;
  body?: string;
  /** The app did it, because nobody was there. */
  isUnattended?: boolean;
}

/** The action of the app where an agent goes without something that it was to have. */
export const LEFT_OUT = 'Left out';

/** Shown in place of the raw prompt text. */
export interface UserPresentationPart extends PartBase {
  type: 'user-presentation';
  presentation: UserPresentation;
}

/** The quote of the message that a reply in a group conversation answers. */
export interface ReplyPart extends PartBase {
  type: 'reply';
  projectId: string;
  threadId: string;
  title: string;
  speakerName: string;
  repliedMessageId: string;
  excerpt: string;
}

export type AgentPart =
  | TextPart
  | ReasoningPart
  | ToolPart
  | QuestionPart
  | SubagentPart
  | FilePart
  | StepStartPart
  | StepFinishPart
  | CompactionPart
  | CompactionSummaryPart
  | UserPresentationPart
  | ReplyPart;

/** How far the transcript of one harness session has been copied into a thread. */
export interface ProviderSyncCursor {
  sessionId: string;
  messageCount: number;
  lastMessageId: string;
  syncedAt: number;
}

/** One user message of a thread as its jump list shows it. */
export interface UserMessageSummary {
  id: string;
  content: string;
  /** Something the user did on a card, not a typed text. */
  isAction: boolean;
  /** Shown like the user's words, but worded by the app or an agent, as a wake that the agent has set itself. */
  isComposed?: true;
  createdAt: number;
}

/** What copying a harness's transcript into a thread came to. */
export interface ProviderDeltaOutcome {
  /** Messages written. */
  applied: number;
  skipped: number;
  /** Ids that belong to another thread or session. */
  collisions: number;
  /** User messages the app had stored already under an id of its own. */
  duplicatedPrompts: number;
  total: number;
  cursor?: ProviderSyncCursor;
  /** There was nothing to write. */
  noop: boolean;
}
