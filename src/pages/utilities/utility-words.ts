import { joinArguments, splitArguments } from '../../lib/commands/argument-list.ts';
import type { McpUtilityConfig, UtilityKind, WebProvider } from '../../lib/types/utility.ts';
import type { Choice } from '../ui/segments.tsx';

export const KIND_NAMES: Readonly<Record<UtilityKind, string>> = {
  mcp: 'MCP server',
  skill: 'Skill',
  web_search: 'Web search',
  web_fetch: 'Web fetch',
  computer_use: 'Computer use',
  provider: 'Model provider',
  image_descriptor: 'Image descriptor',
};

export const TRANSPORTS: readonly Choice<McpUtilityConfig['transport']>[] = [
  { value: 'stdio', label: 'Command' },
  { value: 'http', label: 'HTTP' },
  { value: 'sse', label: 'SSE' },
];

const WEB_PROVIDERS: readonly Choice<WebProvider>[] = [
  { value: 'exa', label: 'Exa' },
  { value: 'firecrawl', label: 'Firecrawl' },
  { value: 'brave', label: 'Brave' },
  { value: 'custom', label: 'My own endpoint' },
];

export function webProvidersFor(kind: UtilityKind): Choice<WebProvider>[] {
  return WEB_PROVIDERS.filter(({ value }) => value !== 'brave' || kind === 'web_search');
}

/** A server's command line or its address. */
export function targetText({ transport, command, args = [], url = '' }: McpUtilityConfig): string {
  if (transport !== 'stdio') return url;
  return command ? joinArguments([command, ...args]) : '';
}

export function parseTarget(transport: McpUtilityConfig['transport'], text: string): McpUtilityConfig {
  if (transport !== 'stdio') return { transport, url: text.trim() };
  const [command, ...args] = splitArguments(text);
  return { transport, command, args };
}

/** One `NAME=value` a line. */
export function variableLines(variables: Readonly<Record<string, string>> = {}): string {
  return Object.entries(variables)
    .map(([name, value]) => `${name}=${value}`)
    .join('\n');
}

export function parseVariableLines(text: string): Record<string, string> {
  const lines = text.split('\n').filter((line) => line.trim() !== '');
  return Object.fromEntries(
    lines.map((line, index) => {
      const [, name, value = ''] = /^\s*([^\s=]+)\s*=(.*)$/.exec(line.trimEnd()) ?? [];
      if (!name) throw new Error(`Variable ${index + 1} is not written as "NAME=value".`);
      return [name, value.trim()];
    }),
  );
}
