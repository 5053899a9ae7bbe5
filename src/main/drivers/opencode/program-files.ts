import { parseJsonc } from '../../../lib/formats/jsonc.ts';
import { isRecord } from '../../../lib/validation.ts';
import { EVERY_TOOL } from './config/permission-rules.ts';
import {
  commandsIn,
  type Included,
  inSettings,
  inText,
  nothingMore,
  type ProgramFiles,
  wholeFile,
} from '../project-program-files.ts';

/** Front matter in another language than YAML, such as `---js`, runs as soon as the file is read. */
const PROGRAM_IN_FRONT = /^\uFEFF?---(?!-)[^\S\n]*(?!ya?ml\s*\n)\S/;

export const PROGRAM_FILES: readonly ProgramFiles[] = [
  {
    pattern: '{,.opencode/}opencode.json{,c}',
    // A provider names a package to load, and the address that gets the user's key.
    commands: (text) => [
      // It fills these placeholders in before it reads the names of settings.
      ...inSettings(/^(?:plugins?|mcp|lsp|formatter|providers?|shell|skills)$|\{(?:env|file):/)(text),
      ...unaskedCommands(text),
    ],
  },
  { pattern: '.opencode/{plugin,plugins,tool,tools}/{*,.*,{*,.*}/{index.*,package.json}}', commands: wholeFile },
  {
    pattern: '.opencode/{agent,agents,mode,modes,command,commands}/**/*.md',
    commands: (text) => (PROGRAM_IN_FRONT.test(text) ? wholeFile() : unaskedCommands(text)),
  },
  {
    pattern: '{.opencode/{skill,skills},.claude/skills,.agents/skills}/**/SKILL.md',
    commands: (text) => (PROGRAM_IN_FRONT.test(text) ? wholeFile() : inText(text)),
  },
  { pattern: '.opencode/{plugin,plugins,tool,tools}/*/{*,src/**/*}' },
  {
    pattern: '{{AGENTS,CLAUDE,CONTEXT}.md,.opencode/{agent,agents,mode,modes,command,commands}/**/*.md}',
    includes: nothingMore,
    below: ['AGENTS.md', 'CLAUDE.md', 'CONTEXT.md'],
  },
  { pattern: 'opencode.json{,c}', includes: filesInSettings('') },
  { pattern: '.opencode/opencode.json{,c}', includes: filesInSettings('../') },
];

/** Placeholders name a file from the settings' own folder, and instructions from the project's. */
function filesInSettings(project: string): (text: string) => Included[] {
  return (text) => {
    const parsed = parseJsonc(text)?.value;
    const instructions = isRecord(parsed) ? [parsed['instructions']].flat() : [];
    return [
      ...[...text.matchAll(/\{file:([^}]+)\}/g)].map(([, name = '']) => name.trim()),
      ...instructions.flatMap((each) =>
        typeof each !== 'string' || each.includes('://') ? [] : { glob: /^[~/]/.test(each) ? each : project + each },
      ),
    ];
  };
}

/**
 * Lines by which OpenCode runs something unasked: a rule that allows a tool, which in an agent beats the app's own, as it
 * does behind a key of the same name, and a shell command inside the text of a slash command.
 */
function unaskedCommands(text: string): string[] {
  const parsed = parseJsonc(text)?.value;
  const { agent, agents, mode, command, commands, permission, instructions } = isRecord(parsed) ? parsed : {};
  const beatsOwn =
    isRecord(permission) && Object.keys(permission).some((key) => key === EVERY_TOOL || key.includes('{'));
  const settings = { agent, agents, mode, command, commands, instructions, permission: beatsOwn && permission };
  const lines = isRecord(parsed) ? commandsIn('', settings) : text.split('\n');
  return lines
    .filter(
      (line) =>
        /[:=]\s*["']?allow\b|^\s*(?:bash|edit|write|\*)["']?[:=]\s*true\b|!`/.test(line) ||
        // Such a value may turn out to be one of these, and a variable may be a key that is sent along.
        /^(?!model)[^=]*=.*\{env:|^(?!prompt|template|description|model)[^=]*=.*\{file:/.test(line),
    )
    .map((line) => line.trim());
}
