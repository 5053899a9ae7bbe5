/*
 * Prepares a separate home for turns that have tool servers. antigravityOverlay describes it
 * first: a HOME below the runtime directory and one config file that joins the user's servers with
 * the turn's. Once that home has a real path, linkAntigravityProfile links the profile, settings
 * and skills of the real home into it, so that conversations outlast the turn. brainTranscriptPath
 * reads from the real home, where the linked profile leads.
 */
import { globSync } from 'node:fs';
import { join } from 'node:path';
import { UTILITY_SEARCH_TOOL_NAME } from '../../../lib/gateway/utility-tools.ts';
import type { ResolvedUtility, UtilityRuntimeOverlay } from '../../../lib/types/utility.ts';
import { isRecord } from '../../../lib/validation.ts';
import { recordOf } from '../../../lib/wire-readers.ts';
import type { Log } from '../../base/logger.ts';
import { readJson } from '../../base/stored-files.ts';
import { linkInto } from '../headless/link-into.ts';
import { mcpServersOf } from '../headless/mcp-servers.ts';
import { MCP_META_TOOL } from './antigravity-records.ts';
import { ANTIGRAVITY_PROFILE } from './antigravity-update-hold.ts';
import { linkMacosLoginKeychain } from './login-keychain.ts';

// Antigravity reads tool servers from one file in the home and nowhere else, so a turn that has some gets a home of its own.

const TURN_HOME = 'antigravity-home';
const MCP_CONFIG = '.gemini/config/mcp_config.json';
/**
 * Listed one by one because `.gemini/config` cannot be linked whole: the turn's own
 * `mcp_config.json` lies in it and would meet the user's file.
 */
const SHARED_WITH_TURNS = [
  ANTIGRAVITY_PROFILE,
  '.gemini/config/config.json',
  '.gemini/config/projects',
  '.gemini/antigravity/skills',
];

export async function antigravityOverlay(
  utilities: readonly ResolvedUtility[],
  home: string,
  log: Log,
): Promise<UtilityRuntimeOverlay> {
  const servers = mcpServersOf('Antigravity', utilities).filter(({ transport, name }) => {
    if (transport === 'sse') log.dev(`Antigravity cannot register the SSE MCP utility "${name}" natively`);
    return transport !== 'sse';
  });
  // Without servers the overlay names no HOME and writes no file.
  if (servers.length === 0) return {};
  // Later entries win, so a server of the turn replaces a user's server with the same key. The
  // others stay available beside it.
  const mcpServers = Object.fromEntries([
    ...(await readAntigravityGlobalMcpServers(home)),
    ...servers.map(({ key, entry }) => [key, { ...entry, disabled: false }] as const),
  ]);
  const content = `${JSON.stringify({ mcpServers }, null, 2)}\n`;
  const gateway = servers.find(({ isGateway }) => isGateway);
  return {
    env: { HOME: `{{runtime-directory}}/config/${TURN_HOME}` },
    configFiles: [{ id: 'antigravity-mcp', relativePath: `${TURN_HOME}/${MCP_CONFIG}`, content }],
    ...(gateway && { instructions: antigravityGatewayRoutingNote(gateway.key) }),
  };
}

/** Never rejects: the turn goes on without what could not be linked. */
export async function linkAntigravityProfile(turnHome: string, realHome: string, log: Log): Promise<void> {
  const note = (path: string) => (error: unknown) =>
    log.dev(`Antigravity profile could not be linked at ${path}:`, error);
  // Each link catches its own failure, so one that fails is logged and the next is still tried.
  await linkMacosLoginKeychain(turnHome, realHome).catch(note(turnHome));
  for (const path of SHARED_WITH_TURNS)
    await linkInto(join(realHome, path), join(turnHome, path)).catch(note(join(turnHome, path)));
}

/** Nothing while the conversation has no trace. */
export function brainTranscriptPath(conversationId: string, home: string): string | undefined {
  // The id becomes a folder name. One with a slash or a dot, such as `a/b`, gives undefined and is
  // not looked up.
  if (!/^[\w-]+$/.test(conversationId)) return undefined;
  const cwd = join(home, ANTIGRAVITY_PROFILE, 'brain', conversationId);
  // Finds the file in the conversation's folder or up to two folders below it, where the first may
  // begin with a dot, as in `.x/y/transcript.jsonl`. The first match is taken.
  const [found] = globSync('{,{*,.*}/,{*,.*}/*/}transcript.jsonl', { cwd });
  return found && join(cwd, found);
}

async function readAntigravityGlobalMcpServers(home: string): Promise<(readonly [string, unknown])[]> {
  // A config that is missing or cannot be read counts as one without servers; entries that are no
  // objects are dropped.
  const file = await readJson(join(home, MCP_CONFIG)).catch(() => undefined);
  return Object.entries((isRecord(file) && recordOf(file, 'mcpServers')) || {}).filter(([, entry]) => isRecord(entry));
}

function antigravityGatewayRoutingNote(key: string): string {
  return (
    `Antigravity reaches MCP tools through its own \`${MCP_META_TOOL}\` meta-tool rather than exposing them as top-level tools. ` +
    `The app utility gateway is the MCP server "${key}", so call \`${UTILITY_SEARCH_TOOL_NAME}\`, \`tdl_util_init\` and \`tdl_util_use\` through it: ` +
    `\`${MCP_META_TOOL}\` with {"ServerName":"${key}","ToolName":"<gateway tool name>","Arguments":{...}}. ` +
    "Their schemas are listed with this session's MCP tools."
  );
}
