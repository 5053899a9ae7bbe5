import type { GatewayGrants, TagSession } from '../../../lib/gateway/gateway-tools.ts';
import type { GatewayToolDefinition } from '../../../lib/gateway/tool-definition.ts';
import type { ResolvedUtility, Utility, UtilityKind } from '../../../lib/types/utility.ts';
import type { UtilityExecutor } from './gateway-executors.ts';
import type { TurnMcpClients } from './turn-mcp-clients.ts';

/** Whose turn a call belongs to. Executors get this, and never the turn's token. */
export interface TurnContext {
  projectId: string;
  threadId: string;
  projectPath: string;
  sessionId: string;
  harnessId: string;
}

/** What the output of a tool that goes back into the turn is budgeted against. */
export interface BudgetContext {
  selectedModelInputTokens: number;
  composedTurnTokens: number;
  parentTurnId: string;
}

export interface ReinjectedResultAttribution {
  featureCallId: string;
  utilityId: string;
  reinjectedTokens: number;
  truncatedTokens: number;
  success: boolean;
  retryCause: string | null;
}

/** A capability that exists for one turn alone. It takes the place of a registered utility with its id, and is never banked. */
export interface TurnUtility extends ResolvedUtility {
  executor: UtilityExecutor;
}

/** What the chat engine registers a turn with. */
export interface UtilityTurnRequest extends TurnContext, GatewayGrants {
  threadTitle?: string;
  scopeBucketId?: string;
  /** Its words are still being written: a process that waits for them may see the tools, and use none. */
  isAhead?: boolean | undefined;
  /** What the harness supplies itself; the app's equivalents are not offered. */
  nativeCapabilities: readonly string[];
  /** Tools that the conversation may not have, whatever else it is granted. */
  withheldTools?: ReadonlySet<string>;
  designSession?: TagSession;
  videoSession?: TagSession;
  turnUtilities?: readonly TurnUtility[];
  budgetContext: BudgetContext;
  resolveExecutingModelVisionCapable(): Promise<boolean>;
  attributeReinjectedResult(attribution: ReinjectedResultAttribution): void;
}

/** A utility that the thread activated in some turn. */
export interface ThreadUtilityBankEntry {
  id: string;
  name: string;
  kind: UtilityKind;
  description: string;
}

/** Shares nothing with another turn, and ends with the turn. */
export interface UtilityTurnState {
  readonly id: string;
  readonly request: UtilityTurnRequest;
  /** In the catalog's order; fixed for the turn. */
  readonly grantedTools: readonly GatewayToolDefinition[];
  /** What the turn may search for and activate, by utility id. */
  eligible: Map<string, ResolvedUtility>;
  /** 0 forces the next refresh. */
  eligibilityRefreshedAt: number;
  readonly activated: Map<string, ResolvedUtility>;
  readonly bank: Map<string, ThreadUtilityBankEntry>;
  readonly clients: TurnMcpClients;
  /** Whether the agent called the search tool. */
  searched: boolean;
  /** What this turn installed or updated. */
  readonly managedUtilities: Utility[];
  projectSearchTerms?: Promise<ReadonlySet<string>>;
  /** Counts the results that were attributed to the turn. */
  attributionSequence: number;
  /** Aborted when the turn ends: an executor that holds something for the turn lets it go then. */
  readonly ended: AbortSignal;
}

export function turnContextOf({ request }: UtilityTurnState): TurnContext {
  const { projectId, threadId, projectPath, sessionId, harnessId } = request;
  return { projectId, threadId, projectPath, sessionId, harnessId };
}
