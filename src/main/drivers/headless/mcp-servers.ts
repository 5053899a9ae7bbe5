/*
 * Turns the resolved utilities of kind `mcp` into server entries, in the order given, and skips
 * the other kinds. One entry without its command or URL throws, so the caller gets no partial
 * list.
 */
import { GATEWAY_TRANSPORT_NAME } from '../../../lib/gateway/bridge.ts';
import type { ResolvedUtility } from '../../../lib/types/utility.ts';
import { freeUtilityKey, utilityKey } from '../../../lib/utilities/utility-key.ts';

export type McpServer = { key: string; name: string; isGateway: boolean } & (
  | { transport: 'stdio'; entry: { command: string; args: string[]; env: Record<string, string> } }
  | { transport: 'sse' | 'http'; entry: { url: string; headers?: Record<string, string> } }
);

/** A turn's tool servers, each under a key of its own. */
export function mcpServersOf(harnessName: string, utilities: readonly ResolvedUtility[]): McpServer[] {
  const servers = new Map<string, McpServer>();
  for (const { utility, binding } of utilities) {
    if (utility.kind !== 'mcp') continue;
    const { transport, command, args = [], environment = {}, url, headers = {} } = utility.config;
    // The map of servers so far is passed in so that a second utility with the same name gets
    // another key instead of replacing the first.
    const key = freeUtilityKey(utilityKey(binding.transportName ?? utility.name), servers);
    const names = { key, name: utility.name, isGateway: binding.transportName === GATEWAY_TRANSPORT_NAME };
    if (transport === 'stdio') {
      if (!command) throw new TypeError(`${harnessName} MCP utility "${utility.name}" requires a command`);
      servers.set(key, { ...names, transport, entry: { command, args: [...args], env: { ...environment } } });
    } else {
      if (!url) throw new TypeError(`${harnessName} MCP utility "${utility.name}" requires a URL`);
      // Spreading `false` adds nothing, so empty headers leave the field out altogether.
      const entry = { url, ...(Object.keys(headers).length > 0 && { headers: { ...headers } }) };
      // Any transport other than `stdio` and `sse` ends up as `http`.
      servers.set(key, { ...names, transport: transport === 'sse' ? 'sse' : 'http', entry });
    }
  }
  return [...servers.values()];
}
