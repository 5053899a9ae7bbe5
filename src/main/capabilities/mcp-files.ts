/*
 * Routes the reading, rewriting and removal of MCP server entries by format: codex-toml goes to
 * the TOML functions, the other formats to the JSON ones. Everything works on the text of a file,
 * so loading and saving it is up to the caller. A null from a rewrite or a removal means that
 * there is no new text to save.
 */
import type {
  McpCapabilitySource,
  McpFileFormat,
  McpServerContent,
  McpServerEntry,
} from '../../lib/types/tools/capability.ts';
import { parseMcpDocument, parseMcpServersJson, removeJsonMcpEntry, rewriteJsonMcpEntry } from './mcp-json-file.ts';
import { parseTomlMcpServers, removeTomlMcpEntry, rewriteTomlMcpEntry } from './mcp-toml-file.ts';

type Server = Pick<McpCapabilitySource, 'format' | 'serverName'>;

/** A text that doesn't parse has no servers. */
export function parseMcpFileEntries(format: McpFileFormat, raw: string): McpServerEntry[] {
  return format === 'codex-toml'
    ? parseTomlMcpServers(raw)
    : parseMcpServersJson(parseMcpDocument(format, raw), format);
}

/** Whoever wrote it meant something by it. */
export const isBrokenMcpFile = (format: McpFileFormat, raw: string): boolean =>
  format !== 'codex-toml' && raw.trim() !== '' && parseMcpDocument(format, raw) === undefined;

/**
 * Searches the parsed list, so an entry that the parser leaves out gives null even though its name
 * stands in the file.
 */
export function parseMcpFile({ format, serverName }: Server, raw: string): McpServerEntry | null {
  return parseMcpFileEntries(format, raw).find(({ name }) => name === serverName) ?? null;
}

/** The file's new text; null when it can't be done. */
export function rewriteMcpEntry({ format, serverName }: Server, raw: string, content: McpServerContent): string | null {
  return format === 'codex-toml'
    ? rewriteTomlMcpEntry(serverName, raw, content)
    : rewriteJsonMcpEntry(format, serverName, raw, content);
}

export function removeMcpEntry({ format, serverName }: Server, raw: string): string | null {
  return format === 'codex-toml' ? removeTomlMcpEntry(serverName, raw) : removeJsonMcpEntry(format, serverName, raw);
}
