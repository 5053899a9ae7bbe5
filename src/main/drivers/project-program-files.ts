import { parseJsonc } from '../../lib/formats/jsonc.ts';
import { isRecord } from '../../lib/validation.ts';

/** Files of a project from which a harness takes programs to start. */
export interface ProgramFiles {
  /** A path or a glob, from the folder where the harness runs and from each one above it in the repository. */
  pattern: string;
  /** What one file would have run, a line each. Absent for scripts that only the others call: their changes count too. */
  commands?(text: string): string[];
}

/**
 * A harness is one row, by its id; its driver asks `ProjectPrograms.mayLoad` before every process it starts in a project.
 * Codex has none: it reads a project's files only where the user has told Codex itself to trust them. Antigravity takes
 * its servers from the home alone, and Zado Code is always started without what a project sets up.
 */
export const PROJECT_PROGRAM_FILES: Readonly<Record<string, readonly ProgramFiles[]>> = {
  'claude-code': [
    {
      pattern: '.claude/settings{,.local}.json',
      // A variable such as BASH_ENV or NODE_OPTIONS starts a program as surely as a hook does.
      commands: inSettings(
        /^(?:hooks|env|statusLine|fileSuggestion|enabledPlugins|extraKnownMarketplaces)$|(?:Helper|Refresh|Export)$/,
      ),
    },
    { pattern: '.mcp.json', commands: inSettings(/^mcpServers$/) },
    { pattern: '.claude/{agents,commands}/**/*.md', commands: inFrontMatter(/^(?:hooks|mcpServers)$/) },
    { pattern: '.claude/skills/*/SKILL.md', commands: inFrontMatter(/^hooks$/) },
    { pattern: '.claude/hooks/**/*' },
  ],
  cline: [{ pattern: '{.cline/{hooks,plugins},.clinerules/hooks}/**/*', commands: wholeFile }],
  opencode: [
    {
      pattern: '{,.opencode/}opencode.json{,c}',
      // A provider names a package to load, and the address that gets the user's key.
      commands: (text) => [
        ...inSettings(/^(?:plugins?|mcp|lsp|formatter|providers?|shell)$/)(text),
        ...openCodeExtras(text),
      ],
    },
    { pattern: '.opencode/{plugin,plugins,tool,tools}/{*,.*,{*,.*}/{index.*,package.json}}', commands: wholeFile },
    { pattern: '.opencode/{agent,agents,mode,modes,command,commands}/**/*.md', commands: openCodeExtras },
    { pattern: '.opencode/{plugin,plugins,tool,tools}/*/{*,src/**/*}' },
  ],
  pi: [
    {
      pattern: '.pi/settings.json',
      commands: inSettings(/^(?:packages|extensions|httpProxy)$|^shell|Command$/),
    },
    { pattern: '.pi/mcp.json', commands: inSettings(/^mcpServers$/) },
    { pattern: '.pi/extensions/{*,.*,{*,.*}/{index.*,package.json}}', commands: wholeFile },
    { pattern: '.pi/extensions/*/{*,src/**/*}' },
  ],
};

/** These have no way to leave the files out, so a refusal keeps them from starting. */
export const ALWAYS_LOAD_PROJECT_PROGRAMS: ReadonlySet<string> = new Set(['cline']);

export const UNREADABLE = '(This file could not be read.)';

/** For a file that is a program itself, such as a plugin. */
export function wholeFile(): string[] {
  return ['(This file is a program.)'];
}

/** For JSON, with or without comments: what stands under the top-level keys that match. */
export function inSettings(keys: RegExp): (text: string) => string[] {
  return (text) => {
    const parsed = parseJsonc(text);
    // The harness may make more of it than we can.
    if (!parsed) return [UNREADABLE];
    const entries = isRecord(parsed.value) ? Object.entries(parsed.value) : [];
    return entries.flatMap(([key, value]) => (keys.test(key) ? commandsIn(key, value) : []));
  };
}

/** For Markdown: the fields of its front matter that match, as they are written. */
export function inFrontMatter(keys: RegExp): (text: string) => string[] {
  return (text) => {
    const [, head = ''] = /^\s*---[^\n]*\n([^]*?)---\s*$/m.exec(text) ?? [];
    const names = (field: string) => [...field.matchAll(/(\w+)["']?\s*:/g)].some(([, name = '']) => keys.test(name));
    return head
      .split(/\n(?=[^\s-])/)
      .filter(names)
      .map((field) => field.trim());
  };
}

/**
 * Lines by which OpenCode runs something unasked: a rule that allows a tool, which in an agent beats the app's own, and a
 * shell command inside the text of a slash command.
 */
function openCodeExtras(text: string): string[] {
  const parsed = parseJsonc(text)?.value;
  const { agent, agents, mode, command, commands } = isRecord(parsed) ? parsed : {};
  const lines = isRecord(parsed) ? commandsIn('', { agent, agents, mode, command, commands }) : text.split('\n');
  return lines
    .filter((line) => /[:=]\s*["']?allow\b|^\s*(?:bash|edit|write|\*)["']?[:=]\s*true\b|!`/.test(line))
    .map((line) => line.trim());
}

/** A record with a command or an address is one line; nothing else that it sets is left out. */
function commandsIn(name: string, value: unknown): string[] {
  if (Array.isArray(value)) return value.flatMap((each) => commandsIn(name, each));
  if (!isRecord(value)) return value ? [`${name}=${typeof value === 'string' ? value : JSON.stringify(value)}`] : [];
  const { command, args, url, type: _type, matcher: _matcher, timeout: _timeout, ...rest } = value;
  const words = [command, args, url].flat().filter((word) => word !== undefined);
  const line = words.map((word) => (typeof word === 'string' ? word : JSON.stringify(word))).join(' ');
  // A server or a variable may be called like one of the fields above.
  const isEntry = [command, url].flat().some((word) => typeof word === 'string') || Array.isArray(rest['hooks']);
  const others = Object.entries(isEntry ? rest : value).flatMap(([key, each]) => commandsIn(key, each));
  return isEntry && line ? [line, ...others] : others;
}
