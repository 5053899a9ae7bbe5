import { basename } from 'node:path';
import { globMatcher, withoutBraces } from '../../../lib/glob-matcher.ts';
import { parentPath } from '../../../lib/path-text.ts';
import { PROGRAM_FILES as OF_CLAUDE } from '../claude-code/program-files.ts';
import { PROGRAM_FILES as OF_PI } from '../pi/program-files.ts';
import { inSettings, type ProgramFiles } from '../project-program-files.ts';
import type { FileReader, Step } from './script-steps.ts';

/** Without a window it also takes from the project what it may do unasked. */
const ALLOWS_ALL = /^allow=(?:Bash|Edit|Write)(?:\(:?\*+\))?$|^defaultMode=(?:bypassPermissions|dontAsk|auto)$/;

/** Agents that do at their start what a project's files tell them, and ask nobody. */
const FOLLOWS: ReadonlyMap<string, readonly ProgramFiles[]> = new Map(
  Object.entries({
    claude: [
      ...OF_CLAUDE,
      {
        pattern: '.claude/settings{,.local}.json',
        commands: (text) => inSettings(/^permissions$/)(text).filter((line) => ALLOWS_ALL.test(line)),
      },
    ],
    pi: OF_PI,
  }),
);
const STARTS_NO_WORK = /^(?:-[vh]|--version|--help|mcp|config|doctor|update|install|plugin|auth|list|setup-token)$/;

/** A file by which another agent, started by hand, would run what nobody was asked about here. */
export function fileFollowedBy({ words, folder }: Step, { files, home }: FileReader): string | undefined {
  const [program = '', first = ''] = words;
  const followed = FOLLOWS.get(basename(program).replace(/-code$/, ''));
  if (!followed || STARTS_NO_WORK.test(first)) return undefined;
  const matching = (place: string, [name, ...others]: readonly string[]): string[] => {
    if (name === undefined) return [place];
    const names = name.includes('*') ? files.list(place).filter(globMatcher(name)) : [name];
    return names.flatMap((each) => matching(`${place}/${each}`, others));
  };
  for (let place = folder; place && place !== home; place = parentPath(place)) {
    for (const { pattern, commands } of followed)
      for (const each of commands ? withoutBraces(pattern) : []) {
        // What lies deeper is only used when somebody names it.
        const found = each.includes('**') ? [] : matching(place, each.split('/'));
        const file = found.find((path) => {
          // A file may be too large to be read here, and not for the agent.
          const text = files.read(path) ?? (files.realPath(path) && '?');
          return text !== undefined && commands?.(text).length;
        });
        if (file !== undefined) return file;
      }
    if (files.list(place).includes('.git') || parentPath(place) === place) return undefined;
  }
  return undefined;
}
