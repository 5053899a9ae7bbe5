import { globMatcher } from '../../../lib/glob-matcher.ts';
import { resolvePath } from '../../../lib/path-text.ts';
import type { PolicyFiles } from '../../../lib/types/permission.ts';
import { withOwnValues } from './own-values.ts';
import type { Script } from './program-texts.ts';

const MAKE = /^(?:g?make|just)$/;
const MAKEFILES = ['GNUmakefile', 'makefile', 'Makefile'];
const JUSTFILES = ['justfile', 'Justfile', '.justfile'];

interface Rule {
  needs: readonly string[];
  recipe: string;
}

/** Each line that a rule runs for the goals that are named, with all that they need, and what is run while it is read. */
export function makeScripts([program = '', ...words]: readonly string[], folder: string, files: PolicyFiles): Script[] {
  if (!MAKE.test(program)) return [];
  const given = (option: RegExp): string | undefined => {
    const at = words.findIndex((word) => option.test(word));
    return at < 0 ? undefined : words[at]?.replace(option, '') || words[at + 1];
  };
  const at = resolvePath(folder, given(/^(?:-C|--directory=?)/) ?? '.');
  const named = given(/^(?:-f|--file=?|--makefile=?)/);
  const found = (named ? [named] : program === 'just' ? JUSTFILES : MAKEFILES)
    .map((name) => files.read(resolvePath(at, name)))
    .find(Boolean);
  if (!found) return [];
  const text = found
    .replace(/^[-s]?include[ \t]+(.+)$/gm, (_, included: string) =>
      included
        .trim()
        .split(/\s+/)
        .map((name) => files.read(resolvePath(at, name)) ?? '')
        .join('\n'),
    )
    .replace(/^ {2,}(?=\S)/gm, '\t');
  const assignments = [...text.matchAll(/^(?:export\s+)?([\w.-]+)\s*[:?+]{0,2}=[ \t]*(.*)$/gm)];
  const values = [
    ['MAKE', 'make'] as const,
    ['CURDIR', at] as const,
    ...assignments.map(([, name = '', value = '']) => [name, value.trim()] as const),
    ...words.flatMap((word) =>
      Array.from(word.matchAll(/^(\w+)=(.*)$/g), ([, name = '', value = '']) => [name, value] as const),
    ),
  ];
  const plain = withOwnValues(text.replaceAll('$$', '\u0002').replace(/\$\((\w+)\)/g, '$${$1}'), values).replaceAll(
    '\u0002',
    '$',
  );
  const rules = new Map<string, Rule>();
  for (const [, targets = '', needs = '', recipe = ''] of plain.matchAll(
    /^([^\s#:=][^:=\n]*)::?(?!=)([^\n;]*)((?:\n(?:\t.*|[ \t]*(?:#.*)?)(?=\n|$))*)/gm,
  ))
    for (const target of targets.split(/\s+/).filter(Boolean)) {
      const known = rules.get(target);
      rules.set(target, {
        needs: [...(known?.needs ?? []), ...needs.split(/\s+/).filter(Boolean)],
        recipe: (known?.recipe ?? '') + recipe,
      });
    }
  const goals = words.filter((word, index) => !/^-|=/.test(word) && !/^-[Cfj]$/.test(words[index - 1] ?? ''));
  const first = [...rules.keys()].find((target) => !target.startsWith('.'));
  const patterns = [...rules].flatMap(([target, rule]) =>
    target.includes('%') ? [{ matches: globMatcher(target.replace('%', '*')), rule }] : [],
  );
  const ruleOf = (target: string): Rule | undefined =>
    rules.get(target) ?? patterns.find(({ matches }) => matches(target))?.rule;
  // A file that needs nothing is made only once, as a tool that is fetched.
  const isMade = (target: string): boolean =>
    ruleOf(target)?.needs.length === 0 &&
    rules.get('.PHONY')?.needs.includes(target) !== true &&
    files.realPath(resolvePath(at, target)) !== undefined;
  const reached = new Set(goals.length > 0 ? goals : [first ?? '']);
  for (const target of reached) for (const need of ruleOf(target)?.needs ?? []) reached.add(need);
  const atStart = [
    ...Array.from(text.matchAll(/\$\(shell\s+((?:[^()\n]|\([^()\n]*\)){1,400})\)/g), ([, line = '']) => line),
    ...assignments.flatMap(([, name, value = '']) => (name === 'SHELL' ? value : [])),
  ];
  // Each line runs in a shell of its own.
  const lines = [...reached]
    .filter((target) => !isMade(target))
    .flatMap((target) => ruleOf(target)?.recipe.replace(/\\\n/g, ' ').split('\n') ?? []);
  return [...atStart, ...lines].flatMap((line) =>
    line.trim() ? [{ text: line.trim().replace(/^[@+-]+/, ''), folder: at, whole: `${found}\n${text}` }] : [],
  );
}
