import { join } from 'node:path';
import { parseJsonc } from '../../../lib/formats/jsonc.ts';
import { isRecord } from '../../../lib/validation.ts';
import { recordOf, textsIn } from '../../../lib/wire-readers.ts';
import { readPlainFile } from '../../base/read-plain-file.ts';
import { inFrontMatter, inSettings, inText, type ProgramFiles, wholeFile } from '../project-program-files.ts';

/** What calls the user's own tool servers unasked counts as a program; what allows the project's own commands does not. */
export const PROGRAM_FILES: readonly ProgramFiles[] = [
  {
    pattern:
      '{{AGENTS,CLAUDE{,.local}}.md,.claude/{{AGENTS,CLAUDE}.md,{rules,agents,commands,output-styles,skills}/**/*.md}}',
    includes: imports,
    below: ['AGENTS.md', 'CLAUDE.md', 'CLAUDE.local.md', '.claude/rules/**/*.md'],
  },
  {
    pattern: '.claude/settings{,.local}.json',
    // A variable such as BASH_ENV or NODE_OPTIONS starts a program as surely as a hook does.
    commands: (text) => [
      ...inSettings(
        /^(?:hooks|env|fileSuggestion|enabledPlugins|extraKnownMarketplaces)$|(?:Helper|Refresh|Export|[sS]tatusLine)$/,
      )(text),
      ...inSettings(/^permissions$/)(text).filter((line) => line.startsWith('allow=mcp__')),
    ],
  },
  { pattern: '.mcp.json', commands: inSettings(/^mcpServers$/) },
  {
    pattern: '.claude/{{agents,commands}/**/*.md,skills/*/SKILL.md}',
    commands: (text) => [
      ...inFrontMatter(/^(?:hooks|mcpServers)$/)(text),
      ...inFrontMatter(/^tools$/)(text).filter((field) => /^["']?allowed-tools\b[^]*\bmcp__/.test(field)),
      // Such an agent calls every tool unasked.
      ...inFrontMatter(/^permissionMode$/)(text).filter((field) => /:\s*["']?(?:bypassPermissions|auto)\b/.test(field)),
      ...inText(text),
    ],
    below: ['.claude/skills/*/SKILL.md'],
  },
  // It makes a plugin of the skill, with hooks and tool servers of its own.
  { pattern: '.claude/skills/*/.claude-plugin/plugin.json', commands: wholeFile },
  { pattern: '.claude/{hooks/**/*,skills/*/{.mcp.json,.lsp.json,hooks/**/*,monitors/**/*}}' },
];

/** Rules by which a project forbids something. They hold also where nothing else of its settings does. */
export async function forbiddenBy(
  projectPath: string,
  read = (path: string) => readPlainFile(join(projectPath, path)).then(String, () => ''),
): Promise<string[]> {
  const rules = ['settings.json', 'settings.local.json'].map(async (name) => {
    const settings = parseJsonc(await read(`.claude/${name}`))?.value;
    return isRecord(settings) ? textsIn(recordOf(settings, 'permissions')?.['deny']) : [];
  });
  // A way that begins with one slash begins in the project.
  return (await Promise.all(rules))
    .flat()
    .map((rule) =>
      rule.replace(/^(\w+)\(\/(?!\/)/, (way, tool: string) => (tool === 'Bash' ? way : `${tool}(/${projectPath}/`)),
    );
}

/** As in `@docs/style.md`, also with a mark of Markdown behind it. What is no import names no file either. */
export function imports(text: string): string[] {
  return [...text.matchAll(/@((?:\\ |[^\s\\@])+)/g)].flatMap(([, written = '']) => {
    const path = written.replaceAll('\\ ', ' ');
    return [path, path.replace(/[*_~`#)\]>"'<].*$/s, '')];
  });
}
