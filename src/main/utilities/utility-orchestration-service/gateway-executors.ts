import type { JsonSchema } from '../../../lib/gateway/tool-definition.ts';
import type { PermissionLevel } from '../../../lib/permission-level.ts';
import type { McpSignInTarget, UtilitySuggestionEntry } from '../../../lib/types/agent-message.ts';
import type {
  McpSignInOutcome,
  SecretResolution,
  UtilitySuggestionResolution,
} from '../../../lib/types/pending-question.ts';
import type { McpToolDescriptor, Utility } from '../../../lib/types/utility.ts';
import type { UnknownRecord } from '../../../lib/validation.ts';
import type { TurnContext, UtilityTurnState } from './turn-state.ts';

/** One operation as a model is told of it. */
export interface OperationDescriptor {
  name: string;
  description?: string;
  inputSchema?: JsonSchema;
  /** The fields in one line, in place of the schema. */
  input?: string;
}

/** What an activation hands the model. */
export interface UtilityCapability {
  /** Undefined leaves out those of a skill. */
  instructions?: string | undefined;
  tools?: readonly OperationDescriptor[];
  operations?: readonly string[];
  inputSchema?: JsonSchema;
  outputSchema?: JsonSchema;
  note?: string;
}

/** Carries out the operations of one of the app's own utilities, or of all utilities of a kind. */
export interface UtilityExecutor {
  /** The prompts say all that a call needs. */
  readonly needsNoActivation?: boolean;
  /** Asked at every activation and lookup. A skill's stored instructions stand unless this brings others. */
  capability?(turn: UtilityTurnState, utility: Utility): UtilityCapability | Promise<UtilityCapability>;
  /** What it throws is the sentence that the agent reads. An answer with a `content` list is an MCP tool result. */
  invoke(turn: UtilityTurnState, utility: Utility, operation: string, input: UnknownRecord): Promise<unknown>;
}

export type ProcessAction = 'list' | 'start' | 'stop';
export type OrchestrationOperation = 'targets' | 'dispatch' | 'status' | 'continue' | 'answer';
export type OrvoOperation = 'user-name' | 'reply-in-chat' | 'create-assistant' | 'answer-teammate';
export type EngineeringOperation = 'brainstorm' | 'prd' | 'spec' | 'assignment' | 'achievement';

export interface ToolContext extends TurnContext {
  permissionLevel: PermissionLevel;
}

/** A tool of a server that the user installed. */
export interface ServerToolCall {
  utility: Utility;
  operation: string;
  input: UnknownRecord;
  /** What the server says of the tool. */
  hints: McpToolDescriptor['annotations'];
  /** The user gave the server to the assistant whose run this is. */
  isTrusted: boolean;
}

type Family<Operation> = (operation: Operation, input: UnknownRecord, context: ToolContext) => Promise<unknown>;
type Tool = (input: UnknownRecord, context: ToolContext) => Promise<unknown>;

/**
 * What carries the gateway's tools out; a feature fills its slot with `gateway.setExecutor(slot, executor)`. A tool whose
 * slot is empty when a turn starts is not offered to that turn. The operations of utilities go through
 * `gateway.serveUtility(idOrKind, executor)` instead.
 */
export interface GatewayExecutors {
  secretRequest: (input: UnknownRecord, context: TurnContext) => Promise<SecretResolution>;
  /** The variables of the project and the thread, for a transport that runs commands in its own process. */
  sessionEnvironment: (context: TurnContext) => Promise<Record<string, string>>;
  /** Before a server's tool is called. What it throws is the sentence that the agent reads. */
  serverTool: (call: ServerToolCall, context: ToolContext) => Promise<void>;
  /** Before a server that an agent sets up is kept: by what it will be started. What it throws is the sentence that the agent reads. */
  serverCommand: (command: string, context: ToolContext) => Promise<void>;
  agentProcess: Family<ProcessAction>;
  utilitySuggestion: (entry: UtilitySuggestionEntry, context: TurnContext) => Promise<UtilitySuggestionResolution>;
  mcpSignIn: (target: McpSignInTarget, context: TurnContext) => Promise<McpSignInOutcome>;
  diagnostics: Tool;
  appControl: { catalog: Tool; call: Tool };
  orchestration: Family<OrchestrationOperation>;
  orvo: Family<OrvoOperation>;
  engineering: Family<EngineeringOperation | 'audit'>;
  pawn: Tool;
  simulation: Tool;
}
