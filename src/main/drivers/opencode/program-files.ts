import { parseJsonc } from '../../../lib/formats/jsonc.ts';
import { isRecord } from '../../../lib/validation.ts';
import { commandsIn, inSettings, type ProgramFiles, wholeFile } from '../project-program-files.ts';

export const PROGRAM_FILES: readonly ProgramFiles[] = [
  {
    pattern: '{,.opencode/}opencode.json{,c}',
    // A provider names a package to load, and the address that gets the user's key.
    commands: (text) => [
      ...inSettings(/^(?:plugins?|mcp|lsp|formatter|providers?|shell)$/)(text),
      ...unaskedCommands(text),
    ],
  },
  { pattern: '.opencode/{plugin,plugins,tool,tools}/{*,.*,{*,.*}/{index.*,package.json}}', commands: wholeFile },
  { pattern: '.opencode/{agent,agents,mode,modes,command,commands}/**/*.md', commands: unaskedCommands },
  { pattern: '.opencode/{plugin,plugins,tool,tools}/*/{*,src/**/*}' },
];

/**
 * Lines by which OpenCode runs something unasked: a rule that allows a tool, which in an agent beats the app's own, and a
 * shell command inside the text of a slash command.
 */
function unaskedCommands(text: string): string[] {
  const parsed = parseJsonc(text)?.value;
  const { agent, agents, mode, command, commands } = isRecord(parsed) ? parsed : {};
  const lines = isRecord(parsed) ? commandsIn('', { agent, agents, mode, command, commands }) : text.split('\n');
  return lines
    .filter((line) => /[:=]\s*["']?allow\b|^\s*(?:bash|edit|write|\*)["']?[:=]\s*true\b|!`/.test(line))
    .map((line) => line.trim());
}
