/*
 * Reads and edits the MCP servers of Codex in TOML text without writing the whole document anew.
 * tomlStatements splits the text into statements, each with its table path, an optional key and
 * its start and end. Reading folds those under mcp_servers into one entry per name, while the
 * edits cut and replace by position. Positions hold only for the text that was split, so an edit
 * keeps working on that same text with its line feeds already normalised.
 */
import { tomlValue } from '../../lib/formats/toml-value.ts';
import type { McpServerContent, McpServerEntry } from '../../lib/types/tools/capability.ts';
import {
  parseTomlStringArray,
  parseTomlStringTable,
  tomlStatements,
  unquoteToml,
  type TomlStatement,
} from '../../lib/formats/toml-statements.ts';

const SERVERS = 'mcp_servers';
const WRITTEN_KEYS = ['command', 'args', 'url', 'enabled'];
/** Codex doesn't load a file in which a server has a key of the other transport. */
const STDIO_KEYS = ['env', 'env_vars', 'cwd'];
const REMOTE_KEYS = ['bearer_token_env_var', 'http_headers', 'env_http_headers', 'oauth', 'oauth_resource'];

export function parseTomlMcpServers(raw: string): McpServerEntry[] {
  const servers = new Map<string, McpServerEntry>();
  for (const { table, key, value } of tomlStatements(lineFeeds(raw))) {
    const [root, name, ...part] = table;
    if (root !== SERVERS || name === undefined) continue;
    const server = servers.get(name) ?? { name, transport: 'stdio', enabled: true };
    servers.set(name, server);
    // A header alone makes the server known but sets nothing; the filter at the end drops it if no
    // command or url follows.
    if (!key) continue;
    // Joins the rest of the table path with the key, so that two spellings meet: env = { A = "x" }
    // gives the field env and no entry, while A = "x" under [mcp_servers.name.env] gives the field
    // env and the entry A.
    const [field, entry] = [...part, ...key];
    const texts = entry === undefined ? parseTomlStringTable(value) : { [entry]: unquoteToml(value) };
    if (field === 'command') server.command = unquoteToml(value);
    if (field === 'args') server.args = parseTomlStringArray(value);
    if (field === 'env') server.environment = { ...server.environment, ...texts };
    if (field === 'url') Object.assign(server, { transport: 'http', url: unquoteToml(value) });
    if (field === 'http_headers') server.headers = { ...server.headers, ...texts };
    // The file names a variable here, not its value, so a header set to TOKEN reads as
    // {env:TOKEN}.
    if (field === 'env_http_headers')
      for (const [header, variable] of Object.entries(texts))
        server.headers = { ...server.headers, [header]: `{env:${variable}}` };
    if (field === 'bearer_token_env_var')
      server.headers = { ...server.headers, Authorization: `Bearer {env:${unquoteToml(value)}}` };
    if (field === 'enabled') server.enabled = value === 'true';
  }
  return [...servers.values()].filter(({ command, url }) => command || url);
}

/** Replaces the keys that the editor shows; the server's other keys and every comment stay. */
export function rewriteTomlMcpEntry(serverName: string, raw: string, content: McpServerContent): string | null {
  const text = lineFeeds(raw);
  const own = statementsOf(serverName, text);
  const header = own.find(isServerHeader);
  const target = targetLines(content);
  // The new lines go right below the server's own header, so a server that has only a sub-table
  // such as [mcp_servers.name.env] can't be rewritten.
  if (!header || !target) return null;
  const dropped = [...WRITTEN_KEYS, ...(content.transport === 'stdio' ? REMOTE_KEYS : STDIO_KEYS)];
  const lines = [text.slice(header.start, header.end).trimEnd(), ...target, `enabled = ${content.enabled}`, ''];
  // Goes from the last statement to the first, so that a replacement doesn't shift the positions
  // of those still to come.
  return own.reduceRight((result, statement) => {
    const replaced = (by: string) => result.slice(0, statement.start) + by + result.slice(statement.end);
    if (statement === header) return replaced(lines.join('\n'));
    // In a sub-table its name decides, not the key: a change to HTTP drops the header of env and
    // each variable below it.
    return dropped.includes(statement.table[2] ?? statement.key?.[0] ?? '') ? replaced('') : result;
  }, text);
}

/** With its sub-tables, which alone would be a server without a command. */
export function removeTomlMcpEntry(serverName: string, raw: string): string | null {
  const text = lineFeeds(raw);
  const own = statementsOf(serverName, text);
  if (!own.some(isServerHeader)) return null;
  const tables: { start: number; end: number }[] = [];
  for (const { key, start, end } of own) {
    // Keys stretch the span of the header before them, so comments between the keys go with the
    // table.
    const open = tables.at(-1);
    if (key && open) open.end = end;
    else tables.push({ start, end });
  }
  return tables.reduceRight((result, { start, end }) => {
    // The blank lines before a removed table shrink to one line feed; if nothing stands before it,
    // those after it go instead.
    const before = result.slice(0, start).trimEnd();
    return before === '' ? result.slice(end).trimStart() : `${before}\n${result.slice(end)}`;
  }, text);
}

function targetLines({ transport, command, args, url }: McpServerContent): string[] | undefined {
  if (transport !== 'stdio') return url ? [`url = ${tomlValue(url)}`] : undefined;
  if (!command) return undefined;
  return [`command = ${tomlValue(command)}`, ...(args?.length ? [`args = ${tomlValue(args)}`] : [])];
}

function statementsOf(serverName: string, text: string): TomlStatement[] {
  return tomlStatements(text).filter(({ table }) => table[0] === SERVERS && table[1] === serverName);
}

function isServerHeader({ table, key }: TomlStatement): boolean {
  return table.length === 2 && !key;
}

function lineFeeds(text: string): string {
  return text.replaceAll('\r\n', '\n');
}
