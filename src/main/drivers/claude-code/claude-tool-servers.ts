/*
 * Turns a turn's resolved MCP utilities into one JSON config and the arguments that load it, laid
 * over what commandVariables gives; with no such utility, that base is returned unchanged and no
 * config is passed.
 */
import type { UtilityRuntimeOverlay, UtilityRuntimeRequest } from '../../../lib/types/utility.ts';
import { freeUtilityKey, utilityKey } from '../../../lib/utilities/utility-key.ts';
import { commandVariables } from './claude-environment.ts';

/** The turn's tool servers and the variables of its commands, as files of their own. */
export function claudeUtilityOverlay(request: UtilityRuntimeRequest): UtilityRuntimeOverlay {
  const variables = commandVariables(request);
  const servers = new Map<string, object>();
  for (const { utility, binding } of request.resolvedUtilities) {
    if (utility.kind !== 'mcp') continue;
    const { transport, command, args = [], environment = {}, url } = utility.config;
    const key = freeUtilityKey(utilityKey(binding.transportName ?? utility.name), servers);
    if (transport === 'stdio') {
      if (!command) throw new TypeError(`Claude MCP utility "${utility.name}" requires a command`);
      servers.set(key, { type: 'stdio', command, args: [...args], env: { ...environment } });
    } else {
      if (!url) throw new TypeError(`Claude MCP utility "${utility.name}" requires a URL`);
      servers.set(key, { type: transport, url });
    }
  }
  if (servers.size === 0) return variables;
  const content = JSON.stringify({ mcpServers: Object.fromEntries(servers) }, null, 2);
  // The spread stands first, so these args replace any that variables carries, while its config
  // files are kept ahead of the new one. The placeholder in args names the id of that file, so the
  // two must change together.
  return {
    ...variables,
    args: ['--mcp-config', '{{config:claude-mcp}}', '--strict-mcp-config'],
    configFiles: [...(variables.configFiles ?? []), { id: 'claude-mcp', relativePath: 'claude/mcp.json', content }],
  };
}
