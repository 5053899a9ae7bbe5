/*
 * Reads MCP servers from JSON configuration files and edits single entries in their text. DIALECTS
 * holds what differs between the formats, for both directions: readServer turns an entry into the
 * common shape, and openCodeFields or commonFields turn content back into a format's own keys. An
 * edit parses the text first to find the servers, then gives editJsonc the path of the one entry;
 * a text that yields no record gives null instead.
 */
import { editJsonc, parseJsonc } from '../../lib/formats/jsonc.ts';
import { parseJson } from '../../lib/formats/parse-json.ts';
import type { McpFileFormat, McpServerContent, McpServerEntry } from '../../lib/types/tools/capability.ts';
import { isRecord, type UnknownRecord } from '../../lib/validation.ts';
import { recordOf, textOf } from '../../lib/wire-readers.ts';

export type McpJsonFormat = Exclude<McpFileFormat, 'codex-toml'>;

interface Dialect {
  container: string;
  /** What a server is switched off by, and whether one that is on says so. */
  off?: readonly [key: string, value: boolean];
  on?: boolean;
  /** What it calls HTTP, and what an address without a type stands for; a wrong word costs it all of its servers. */
  http?: string;
  untyped?: 'sse';
}

const DIALECTS: Record<McpJsonFormat, Dialect> = {
  mcpServers: { container: 'mcpServers', off: ['enabled', false] },
  claude: { container: 'mcpServers' },
  cline: { container: 'mcpServers', off: ['disabled', true], http: 'streamableHttp', untyped: 'sse' },
  antigravity: { container: 'mcpServers', off: ['disabled', true] },
  opencode: { container: 'mcp', off: ['enabled', false], on: true },
};
const CONNECTION_KEYS = ['command', 'args', 'env', 'environment', 'url', 'serverUrl', 'type', 'headers'];

/** Only OpenCode reads comments and trailing commas. */
export function parseMcpDocument(format: McpJsonFormat, raw: string): unknown {
  return format === 'opencode' ? parseJsonc(raw)?.value : parseJson(raw);
}

export function parseMcpServersJson(value: unknown, format: McpJsonFormat = 'mcpServers'): McpServerEntry[] {
  // Both container names are tried whatever the format; mcp counts only when mcpServers is absent
  // or null.
  const servers = isRecord(value) ? (value['mcpServers'] ?? value['mcp']) : undefined;
  if (!isRecord(servers)) return [];
  // An entry that isn't an object is read as an empty one. That makes it a stdio server with
  // neither command nor arguments, which the filter drops.
  return Object.entries(servers)
    .map(([name, entry]) => readServer(name, isRecord(entry) ? entry : {}, DIALECTS[format]))
    .filter(({ transport, command, args }) => transport !== 'stdio' || command || args?.length);
}

/** Changes the one entry in the text; the rest of the file stays as its owner wrote it. */
export function rewriteJsonMcpEntry(
  format: McpJsonFormat,
  serverName: string,
  raw: string,
  content: McpServerContent,
): string | null {
  const servers = serversOf(format, raw);
  // A stdio server needs a command and a remote one an address; an empty text counts as missing.
  if (!servers || !(content.transport === 'stdio' ? content.command : content.url)) return null;
  const dialect = DIALECTS[format];
  const { container, off, on } = dialect;
  const existing = recordOf(servers, serverName) ?? {};
  // Keys that the editor doesn't know, such as a timeout, are carried over. Connection keys are
  // not, or a server that changes from stdio to HTTP would keep its old command.
  const others = Object.entries(existing).filter(([key]) => !CONNECTION_KEYS.includes(key));
  // The switch comes last, so it replaces the value among the carried keys. For cline a disabled
  // server gets disabled: true and an enabled one disabled: undefined; for opencode the two are
  // enabled: false and enabled: true.
  const entry = {
    ...(format === 'opencode' ? openCodeFields(content) : commonFields(content, existing, dialect)),
    ...Object.fromEntries(others),
    ...(off && { [off[0]]: content.enabled ? on : off[1] }),
  };
  return editJsonc(raw, [container, serverName], entry);
}

export function removeJsonMcpEntry(format: McpJsonFormat, serverName: string, raw: string): string | null {
  // Looks at own keys only, so a name like toString isn't found on the prototype.
  const isListed = Object.hasOwn(serversOf(format, raw) ?? {}, serverName);
  return isListed ? editJsonc(raw, [DIALECTS[format].container, serverName]) : null;
}

function serversOf(format: McpJsonFormat, raw: string): UnknownRecord | undefined {
  const document = parseMcpDocument(format, raw);
  return isRecord(document) ? recordOf(document, DIALECTS[format].container) : undefined;
}

function readServer(name: string, entry: UnknownRecord, { off, untyped }: Dialect): McpServerEntry {
  // Only the exact value switches a server off: in cline disabled: true does, while a missing key
  // or the text "true" leaves it on. A dialect without such a key has its servers on.
  const enabled = !off || entry[off[0]] !== off[1];
  const { type } = entry;
  const url = textOf(entry, 'url', 'serverUrl');
  if (type === 'http' || type === 'sse' || url !== undefined) {
    const transport = (type ?? untyped) === 'sse' ? 'sse' : 'http';
    return { name, transport, url: url ?? '', headers: stringMap(entry['headers']), enabled };
  }
  // OpenCode writes the program and its arguments as one list.
  const [command = '', ...leading] = textList(entry['command']);
  // The command list ["npx", "-y", "pkg"] gives the command npx and the arguments -y and pkg;
  // those under args follow them.
  const args = [...leading, ...textList(entry['args'])];
  const environment = stringMap(recordOf(entry, 'env', 'environment'));
  return { name, transport: 'stdio', command, args, environment, enabled };
}

function openCodeFields({ transport, command, args = [], url, environment, headers }: McpServerContent): UnknownRecord {
  return transport === 'stdio'
    ? { type: 'local', command: [command, ...args], environment: filled(environment) }
    : { type: 'remote', url, headers: filled(headers) };
}

/** A harness's own words for the address and the transport stay: it may know no others. */
function commonFields(content: McpServerContent, existing: UnknownRecord, dialect: Dialect): UnknownRecord {
  const { transport, command, args, url, environment, headers } = content;
  // The old type is kept only if the old entry, read by the same rules, already had the new
  // transport. A server that changes from sse to http loses its sse here.
  const keptType = readServer('', existing, dialect).transport === transport ? existing['type'] : undefined;
  if (transport === 'stdio') return { type: keptType, command, args: filled(args), env: filled(environment) };
  if ('serverUrl' in existing && !('url' in existing))
    return { type: keptType, serverUrl: url, headers: filled(headers) };
  // A plain http is not kept as it is, so that the dialect's word can take its place: cline gets
  // streamableHttp. Any other kept word, such as sse, is written back unchanged.
  const isOwnWord = keptType !== undefined && keptType !== 'stdio' && keptType !== 'http';
  const type = isOwnWord ? keptType : transport === 'http' ? (dialect.http ?? transport) : transport;
  return { type, url, headers: filled(headers) };
}

/**
 * Serves lists and maps alike, since the keys of an array are its indexes.
 */
function filled<T extends object>(value: T | undefined): T | undefined {
  return value && Object.keys(value).length > 0 ? value : undefined;
}

function textList(value: unknown): string[] {
  if (Array.isArray(value)) return value.map(String);
  return typeof value === 'string' ? [value] : [];
}

function stringMap(value: unknown): Record<string, string> {
  const entries = isRecord(value) ? Object.entries(value) : [];
  return Object.fromEntries(
    entries.map(([key, each]) => [key, typeof each === 'string' ? each : JSON.stringify(each)]),
  );
}
