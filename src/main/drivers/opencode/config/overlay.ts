import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { parseJson } from '../../../../lib/formats/parse-json.ts';
import { BRIDGE_TIMEOUT_VARIABLE } from '../../../../lib/gateway/bridge.ts';
import { OPENCODE_HARNESS_ID } from '../../../../lib/opencode-version.ts';
import type { PreparedUtilityRuntime, ResolvedUtility, Utility } from '../../../../lib/types/utility.ts';
import { freeUtilityKey, utilityKey } from '../../../../lib/utilities/utility-key.ts';
import type { UnknownRecord } from '../../../../lib/validation.ts';
import { recordOf } from '../../../../lib/wire-readers.ts';
import { secretInstructions } from '../../project-program-search.ts';
import { fieldsOf } from '../wire.ts';
import { LEAN_AGENTS } from './lean-agents.ts';
import { askingPermissions, EVERY_TOOL, v2Rules } from './permission-rules.ts';

// What a server is told on top of the user's own configuration. The providers that the user added need no place here:
// they stand in OpenCode's own file.

export const CONFIG_VARIABLE = 'OPENCODE_CONFIG_CONTENT';

export function openCodeConfig(utilities: readonly ResolvedUtility[]): UnknownRecord {
  const servers = toolServers('OpenCode', utilities);
  const names = [...servers.keys()];
  return {
    // A sub-agent takes over none of its parent's rules but the denials, so asking is a rule of the whole server.
    permission: { [EVERY_TOOL]: 'ask' },
    agent: Object.fromEntries(
      LEAN_AGENTS.map((agent) => [agent.name, { ...agent, permission: askingPermissions(agent, names) }]),
    ),
    mcp: Object.fromEntries(
      Array.from(servers, ([key, entry]) => {
        // A call of the gateway may wait for the user, far longer than OpenCode waits by itself.
        const timeout = Number(recordOf(entry, 'environment')?.[BRIDGE_TIMEOUT_VARIABLE]);
        return [key, { ...entry, enabled: true, ...(timeout > 0 && { timeout }) }];
      }),
    ),
    provider: providers(utilities),
  };
}

export function openCodeV2Config(utilities: readonly ResolvedUtility[]): UnknownRecord {
  const servers = toolServers('OpenCode V2', utilities);
  const names = [...servers.keys()];
  return {
    agents: Object.fromEntries(
      LEAN_AGENTS.map((agent) => [
        agent.name,
        { description: agent.description, mode: agent.mode, permissions: v2Rules(askingPermissions(agent, names)) },
      ]),
    ),
    mcp: { servers: Object.fromEntries(servers) },
    provider: providers(utilities),
  };
}

/** The variables of a prepared runtime, with the places of its files filled in. */
export function runtimeEnvironment({ env, directory, configPaths }: PreparedUtilityRuntime): Record<string, string> {
  const filled = Object.entries(env).map(([name, value]) => {
    const written = (path: string) => (name === CONFIG_VARIABLE ? JSON.stringify(path).slice(1, -1) : path);
    const text = value.replace(/\{\{(?:runtime-directory|config:([^}]*))\}\}/g, (_, id?: string) => {
      const path = id === undefined ? directory : configPaths[id];
      if (path === undefined) throw new Error(`Utility runtime config is unavailable: ${id}`);
      return written(path);
    });
    return [name, text];
  });
  return Object.fromEntries(filled);
}

/** A server that reads no settings of a project would not read what the project tells agents either. */
export async function withProjectRules(config: string, projectPath: string): Promise<string> {
  const withheld = await secretInstructions(OPENCODE_HARNESS_ID, projectPath);
  const file = ['AGENTS.md', 'CLAUDE.md']
    .map((name) => join(projectPath, name))
    .find((path) => existsSync(path) && !withheld.includes(path));
  return file ? JSON.stringify({ ...fieldsOf(parseJson(config)), instructions: [file] }) : config;
}

/** Those that a runtime of the second generation names. */
export function v2ToolServerNames(runtime: PreparedUtilityRuntime | undefined): string[] {
  return Object.keys(fieldsOf(parseJson(runtime?.env[CONFIG_VARIABLE] ?? ''), 'mcp', 'servers'));
}

function toolServers(name: string, utilities: readonly ResolvedUtility[]): Map<string, UnknownRecord> {
  const servers = new Map<string, UnknownRecord>();
  for (const { utility, binding } of utilities) {
    if (binding.strategy !== 'mcp') continue;
    servers.set(freeUtilityKey(utilityKey(binding.transportName ?? utility.name), servers), serverEntry(name, utility));
  }
  return servers;
}

function serverEntry(name: string, utility: Utility): UnknownRecord {
  const lacks = (what: string) => new TypeError(`${name} MCP utility "${utility.name}" requires ${what}`);
  if (utility.kind === 'mcp' && utility.config.transport === 'stdio') {
    const { command, args = [], environment = {} } = utility.config;
    if (!command) throw lacks('a command');
    return { type: 'local', command: [command, ...args], environment };
  }
  const url = addressOf(utility);
  if (!url) throw lacks('a URL');
  return { type: 'remote', url, ...(utility.kind === 'mcp' && { headers: utility.config.headers }) };
}

function addressOf({ kind, config }: Utility): string | undefined {
  if (kind === 'mcp') return config.url;
  return kind === 'web_search' || kind === 'web_fetch' || kind === 'computer_use' ? config.endpoint : undefined;
}

/** A key is named by its variable, never written out. */
function providers(utilities: readonly ResolvedUtility[]): UnknownRecord {
  const entries = utilities.flatMap(({ utility, binding }) => {
    if (utility.kind !== 'provider' || binding.strategy !== 'provider') return [];
    const { providerId, endpoint, defaultModel } = utility.config;
    const variable = utility.credentials.find((each) => each.environmentVariable)?.environmentVariable;
    const options = { ...(endpoint && { baseURL: endpoint }), ...(variable && { apiKey: `{env:${variable}}` }) };
    const entry = {
      ...((endpoint || variable) && { options }),
      ...(defaultModel && { models: { [defaultModel]: { name: defaultModel } } }),
    };
    return [[providerId, entry]];
  });
  return Object.fromEntries(entries);
}
