/** Fixed, because a client is registered with its redirect addresses and some servers compare the port. */
export const CALLBACK_PORTS = [28_461, 28_462, 28_463, 28_464, 28_465] as const;
export const MCP_OAUTH_CALLBACK_PATH = '/mcp/oauth/callback';
export const CALLBACK_HOST = '127.0.0.1';

export function redirectUrlFor(port: number): string {
  return `http://${CALLBACK_HOST}:${port}${MCP_OAUTH_CALLBACK_PATH}`;
}
