// What the gateway, its script and the drivers agree on. The script starts with every turn, so this imports nothing.

/** The name under which a harness knows the gateway as an MCP server. */
export const GATEWAY_TRANSPORT_NAME = 'utilities';

export const BRIDGE_URL_VARIABLE = 'RERORUV_UTILITY_BRIDGE_URL';
/** The gateway's key for one turn. */
export const BRIDGE_TOKEN_VARIABLE = 'RERORUV_UTILITY_BRIDGE_TOKEN';
/** Names a file with that key, for a gateway server that outlives the turn. */
export const BRIDGE_TOKEN_FILE_VARIABLE = 'RERORUV_UTILITY_BRIDGE_TOKEN_FILE';
export const BRIDGE_TIMEOUT_VARIABLE = 'RERORUV_UTILITY_BRIDGE_TIMEOUT_MS';

/** Open to every turn, and no tools: the variables of its thread, and the tools that its harness is to list. */
export const SESSION_ENVIRONMENT_ROUTE = '/session-environment';
export const TOOL_LIST_ROUTE = '/tools';

/** For the utility host of another machine, which runs the tools of servers itself. */
export const TOOL_REVIEW_ROUTE = '/review';

/** A transport that hands results to a model never asks for the values of secrets. */
export function withoutSecretValues(tool: string, input: Record<string, unknown>): Record<string, unknown> {
  return tool === 'tdl_ask_secret' ? { ...input, apply_environment: undefined } : input;
}
