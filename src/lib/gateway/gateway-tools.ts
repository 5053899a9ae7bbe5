import { APP_NAME } from '../brand.ts';
import { withActionSummarySchema } from '../conversation/tool-call-labels.ts';
import { isUnrestrictedLevel } from '../permission-level.ts';
import type { PermissionLevel } from '../permission-level.ts';
import { APP_CONTROL_TOOLS, isAppControlTool } from './app-control-tools.ts';
import { ENGINEERING_TOOLS, isEngineeringTool, isPawnTool, PAWN_TOOL } from './engineering-tools.ts';
import {
  isOrchestrationTool,
  isOrvoTool,
  ORCHESTRATION_TOOLS,
  ORVO_TOOL_NAMES,
  ORVO_TOOLS,
} from './orchestration-tools.ts';
import { EXT_SIMULATION_TOOLS } from './simulation-tools.ts';
import type { GatewayToolDefinition } from './tool-definition.ts';
import { CARD_TOOLS, PROCESS_TOOLS, UTILITY_SEARCH_TOOL_NAME, UTILITY_TOOLS } from './utility-tools.ts';

/** Every surface that offers or carries a gateway tool is derived from this list. */
export const GATEWAY_TOOLS: readonly GatewayToolDefinition[] = [
  ...UTILITY_TOOLS,
  ...PROCESS_TOOLS,
  ...CARD_TOOLS,
  ...ORCHESTRATION_TOOLS,
  ...ORVO_TOOLS,
  ...APP_CONTROL_TOOLS,
  ...ENGINEERING_TOOLS,
  PAWN_TOOL,
  ...EXT_SIMULATION_TOOLS,
];

export const GATEWAY_TOOL_NAMES: ReadonlySet<string> = new Set(GATEWAY_TOOLS.map(({ name }) => name));
export const PROCESS_TOOL_NAMES: ReadonlySet<string> = new Set(PROCESS_TOOLS.map(({ name }) => name));

/** The app's own capability, through which the tools that are not core are found and called. */
export const GATEWAY_CAPABILITY_ID = 'tdl:gateway';
export const GATEWAY_BATCH_LIMIT = 16;

/** Core tools that a `tdl:gateway` call may name too. A secret request never is one: its answer can hold values. */
export const GATEWAY_DISPATCHABLE_CORE_TOOLS: ReadonlySet<string> = new Set([
  UTILITY_SEARCH_TOOL_NAME,
  'tdl_util_init',
  'tdl_util_docs_lookup',
  ...PROCESS_TOOL_NAMES,
]);

/**
 * Listed to the harness directly. Some harnesses read that list once for a whole conversation, so a tool that a later
 * message can unlock is never core.
 */
export const CORE_GATEWAY_TOOL_NAMES: ReadonlySet<string> = new Set([
  ...GATEWAY_DISPATCHABLE_CORE_TOOLS,
  'tdl_util_use',
  ...CARD_TOOLS.map(({ name }) => name),
  ...ORVO_TOOL_NAMES,
  PAWN_TOOL.name,
]);

export const GATEWAY_DISCOVERY_INSTRUCTION = [
  `Further tools of ${APP_NAME} are reached through tdl_util_use with utility_id "${GATEWAY_CAPABILITY_ID}", which needs no activation.`,
  'Operation "catalog" lists them, and with input {"names":[...]} returns their schemas.',
  'Operation "call" takes {"tool":"<name>","arguments":{...}}.',
  `Operation "batch" takes {"calls":[...]}, up to ${GATEWAY_BATCH_LIMIT} entries that settle in order, each {"tool","arguments"} or {"utility_id","operation","input"}.`,
].join(' ');

const MODEL_TOOL_DESCRIPTIONS: Readonly<Record<string, string>> = {
  [UTILITY_SEARCH_TOOL_NAME]: `Search the MCP servers, skills, web tools and app capabilities that ${APP_NAME} holds for this thread. Search here before you conclude that a capability is missing, then activate a result with tdl_util_init.`,
  tdl_util_init:
    'Activate a utility for this turn by its id. Answers its instructions and operations, which you call with tdl_util_use.',
  tdl_util_use: `Run an operation of an activated utility. Pass inputs to run it over a list in one call. ${GATEWAY_DISCOVERY_INSTRUCTION}`,
  tdl_util_docs_lookup:
    'Read the instructions and operations of a utility that this thread used before, without searching for it again.',
};

export function gatewayToolForModel(tool: GatewayToolDefinition): GatewayToolDefinition {
  return {
    ...tool,
    description: MODEL_TOOL_DESCRIPTIONS[tool.name] ?? tool.description,
    inputSchema: withActionSummarySchema(tool.inputSchema),
  };
}

/** The granted tools that a harness lists: the core ones, or all when the turn has no way to discover the others. */
export function initialGatewayTools(granted: readonly GatewayToolDefinition[]): GatewayToolDefinition[] {
  const canDiscover = granted.some(({ name }) => name === 'tdl_util_use');
  return granted.filter(({ name }) => !canDiscover || CORE_GATEWAY_TOOL_NAMES.has(name)).map(gatewayToolForModel);
}

/** A mode that a tag opened in a thread: by this turn's message, by an earlier one, or not at all. */
export type TagSession = 'start' | 'continue' | 'off';

export const isSessionOpen = (session: TagSession | undefined): boolean => session !== undefined && session !== 'off';

/** What decides which tools a turn is granted. */
export interface GatewayGrants {
  permissionLevel: PermissionLevel;
  allowManagement?: boolean;
  orvoTurn?: boolean;
  /** The turn runs an assistant that may delegate. */
  delegationReach?: boolean;
  groupChatTurn?: boolean;
  /** Utilities that the user gave the assistant whose run this is: nobody could answer for them. */
  connections?: readonly string[];
  artifactTools?: boolean;
  orchestrationSession?: TagSession;
}

export function isGatewayToolGranted(name: string, grants: GatewayGrants, hasOnDemandUtilities: boolean): boolean {
  const { allowManagement = false, orvoTurn = false, artifactTools = false } = grants;
  const steersApp = isUnrestrictedLevel(grants.permissionLevel) || isSessionOpen(grants.orchestrationSession);
  if (name === 'tdl_util_manage') return allowManagement;
  if (name === 'tdl_util_diagnose' || PROCESS_TOOL_NAMES.has(name) || isPawnTool(name)) return true;
  if (CARD_TOOLS.some((tool) => tool.name === name)) return hasOnDemandUtilities || allowManagement;
  if (isOrchestrationTool(name)) return orvoTurn || grants.delegationReach === true || steersApp;
  if (isOrvoTool(name)) return name === 'tdl_reply_in_chat' ? grants.groupChatTurn === true : orvoTurn;
  if (isEngineeringTool(name)) return artifactTools;
  if (isAppControlTool(name)) return steersApp;
  return hasOnDemandUtilities || steersApp || artifactTools || allowManagement;
}
