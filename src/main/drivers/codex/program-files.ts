import { tomlStatements } from '../../../lib/formats/toml-statements.ts';
import { type Included, nothingMore, type ProgramFiles } from '../project-program-files.ts';

/** How it thinks and what it shows. The app says itself what each turn may do. */
const HARMLESS =
  /^(?:model|model_(?:reasoning|verbosity|context|auto)\w*|review_model|personality|service_tier|approval_policy|sandbox_(?:mode|workspace_write)|web_search|project_(?:doc|root)\w*|tool_output_token_limit|history|tui|file_opener|(?:hide|show)_\w+|name|description|developer_instructions)$/;

/** Hooks are missing: Codex runs each only once the user has trusted its very words there. */
export const PROGRAM_FILES: readonly ProgramFiles[] = [
  { pattern: 'AGENTS{,.override}.md', includes: nothingMore },
  { pattern: '.codex/{config,agents/**/*}.toml', commands: settings, includes: otherInstructions },
  // A rule lets commands pass that Codex would otherwise ask for.
  { pattern: '.codex/rules/**/*.rules', commands: (text) => text.match(/^[ \t]*[^#\s].*/gm) ?? [] },
];

/** What it reads where there is no `AGENTS.md`. */
function otherInstructions(text: string): Included[] {
  return tomlStatements(text)
    .filter(({ key }) => key?.[0] === 'project_doc_fallback_filenames')
    .flatMap(({ value }) => [...value.matchAll(/(["'])(.+?)\1/g)].map(([, , name = '']) => `../${name}`));
}

function settings(text: string): string[] {
  return tomlStatements(text)
    .filter(({ table, key }) => key && !HARMLESS.test([...table, ...key][0] ?? ''))
    .map(({ table, key = [], value }) => `${[...table, ...key].join('.')} = ${value}`);
}
