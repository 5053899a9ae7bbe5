import { basename } from 'node:path';
import { globMatcher } from '../../../lib/glob-matcher.ts';
import { parentPath, resolvePath } from '../../../lib/path-text.ts';
import type { PolicyFiles } from '../../../lib/types/permission.ts';
import { withOwnValues } from './own-values.ts';
import type { Script } from './program-texts.ts';

const MAKE = /^(?:g?make|just)$/;
const MAKEFILES = ['GNUmakefile', 'makefile', 'Makefile'];
const JUSTFILE = /^\.?justfile$/i;
/** Their value is the next word. */
const VALUED = /^(?:-[a-z]*[CfIoW]|--(?:directory|file|makefile|justfile|include-dir))$/;
/** Nothing is run but what is needed to read the file, and lines that ask for it or start another `make`. */
const ONLY_SHOWS = /^(?:-[^CfIoWlO-]*n|--(?:just-print|dry-run|recon|show))$/;
const RUNS_ANYWAY = /^\s*[@-]*\+|\bmake -n\b/;
/** Lines that are no rule, whatever signs stand in them. Either side of a condition may hold. */
const NO_RULE = /^(?:(?:ifn?(?:def|eq)|else|endif)\b|\$\((?:info|warning|error)\b).*$/gm;
const DEFINITION = /^define[ \t]+(\w+).*\n([^]{0,4000}?)\nendef\b.*$/gm;
const ALIAS = /^alias[ \t]+([\w-]+)[ \t]*:=(.*)$/gm;
/** What a recipe takes, each maybe with what it is otherwise, as in `clean dir="dist":`. */
const PARAMETERS = /^([\w-]+)(?:[ \t]+[+*$]?[\w-]+(?:=(?:"[^"\n]*"|'[^'\n]*'|[^\s:"']+))?)+[ \t]*:(?!=)/gm;

interface Rule {
  needs: Set<string>;
  recipe: string;
}

/** Each line that a rule runs for the goals that are named, with all that they need, and what is run while it is read. */
export function makeScripts([program = '', ...words]: readonly string[], folder: string, files: PolicyFiles): Script[] {
  if (!MAKE.test(program)) return [];
  const given = (option: RegExp): string | undefined => {
    const at = words.findIndex((word) => option.test(word));
    return at < 0 ? undefined : words[at]?.replace(option, '') || words[at + 1];
  };
  const isJust = program === 'just';
  const named = given(/^(?:-[a-eg-z]*f|--(?:file|makefile|justfile)=?)/);
  let at = resolvePath(folder, given(/^(?:-[a-z]*C|--directory=?)/) ?? '.');
  const justfileIn = (place: string): string | undefined => files.list(place).find((name) => JUSTFILE.test(name));
  // It is looked for in the folders above, too, and works where it lies.
  if (isJust && named) at = parentPath(resolvePath(at, named));
  else if (isJust) while (!justfileIn(at) && parentPath(at) !== at) at = parentPath(at);
  const found = (isJust ? [named ? basename(named) : (justfileIn(at) ?? '')] : named ? [named] : MAKEFILES)
    .map((name) => files.read(resolvePath(at, name)))
    .find(Boolean);
  if (!found) return [];
  // A number says how many run at once.
  const goals = words.filter((word, index) => !/^-|=|^\d+$/.test(word) && !VALUED.test(words[index - 1] ?? ''));
  // Behind a recipe, `just` hands them on.
  const options = isJust && goals[0] ? words.slice(0, words.indexOf(goals[0])) : words;
  const onlyShows = options.some((word) => ONLY_SHOWS.test(word));
  const included = new Set<string>();
  const text = (isJust ? asMakefile(found) : found)
    .replace(/^[-s]?include[ \t]+(.+)$/gm, (_, names: string) =>
      names
        .replace(/^\$\(wildcard\s+(.*)\)$/, '$1')
        .trim()
        .split(/\s+/)
        .flatMap((name) => filesLike(resolvePath(at, name), files))
        // With patterns, a few lines could name all files again and again.
        .filter((path) => !included.has(path) && included.add(path))
        .map((path) => files.read(path) ?? '')
        .join('\n'),
    )
    .replace(/\\\n/g, ' ')
    .replace(NO_RULE, '')
    .replace(DEFINITION, (_, name: string, lines: string) => `${name} = ${lines.trim().replace(/\s*\n\s*/g, '; ')}`)
    .replace(/^ {2,}(?=\S)/gm, '\t');
  const assignments = [...text.matchAll(/^(?:export\s+)?([\w.-]+)\s*[:?+]{0,2}=[ \t]*(.*)$/gm)];
  const values = [
    ['MAKE', onlyShows ? 'make -n' : 'make'] as const,
    ['CURDIR', at] as const,
    ['RM', 'rm -f'] as const,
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
  for (const [, targets = '', needs = '', inline = '', further = ''] of plain.matchAll(
    /^([^\s#:=][^:=\n]*)::?(?!=)([^\n;#]*)(?:#.*|;(.*))?((?:\n(?:\t.*|[ \t]*(?:#.*)?)(?=\n|$))*)/gm,
  ))
    for (const target of targets.split(/\s+/).filter(Boolean)) {
      const rule = rules.get(target) ?? { needs: new Set(), recipe: '' };
      for (const need of needs.split(/\s+/).filter(Boolean)) rule.needs.add(need);
      rule.recipe += `\n${inline}${further}`;
      rules.set(target, rule);
    }
  const first =
    assignments.findLast(([, name]) => name === '.DEFAULT_GOAL')?.[2]?.trim() ??
    [...rules.keys()].find((target) => !/^[.$]|%/.test(target));
  const patterns = [...rules].flatMap(([target, rule]) =>
    target.includes('%') ? [{ matches: globMatcher(target.replace('%', '*')), rule }] : [],
  );
  const ruleOf = (target: string): Rule | undefined =>
    rules.get(target) ?? patterns.find(({ matches }) => matches(target))?.rule;
  const isForced = isJust || words.some((word) => /^(?:-\w*B|--always-make$)/.test(word));
  // A file that needs nothing is made only once, as a tool that is fetched.
  const isMade = (target: string): boolean =>
    !isForced &&
    ruleOf(target)?.needs.size === 0 &&
    rules.get('.PHONY')?.needs.has(target) !== true &&
    files.realPath(resolvePath(at, target)) !== undefined;
  const reached = new Set(goals.length > 0 ? goals : [first ?? '']);
  for (const target of reached) for (const need of ruleOf(target)?.needs ?? []) reached.add(need);
  const atStart = [
    ...Array.from(text.matchAll(/\$\(shell\s+((?:[^()\n]|\([^()\n]*\)){1,400})\)/g), ([, line = '']) => line),
    ...assignments.flatMap(([, name, value = '']) => (name === 'SHELL' ? value : [])),
  ];
  const lines = [...reached]
    .filter((target) => !isMade(target))
    .flatMap((target) => {
      const recipe = ruleOf(target)?.recipe.trim() ?? '';
      // Else each line runs in a shell of its own.
      return rules.has('.ONESHELL') || recipe.startsWith('#!') ? recipe : recipe.split('\n');
    })
    .filter((line) => !onlyShows || RUNS_ANYWAY.test(line));
  return [...atStart, ...lines].flatMap((line) =>
    line.trim() ? [{ text: line.trim().replace(/^[@+-]+/, ''), folder: at, whole: `${found}\n${text}` }] : [],
  );
}

/** All files that a name with `*` may mean. */
const filesLike = (path: string, files: PolicyFiles): string[] =>
  files
    .list(parentPath(path))
    .filter(globMatcher(basename(path)))
    .map((name) => resolvePath(parentPath(path), name));

/** The first recipe is that of a bare `just`, so other names of recipes come last. */
const asMakefile = (justfile: string): string =>
  [justfile.replace(ALIAS, ''), ...Array.from(justfile.matchAll(ALIAS), ([, name, recipe]) => `${name}:${recipe}`)]
    .join('\n')
    .replace(/^@(?=[\w-])/gm, '')
    .replace(/^((?:export[ \t]+)?[\w-]+[ \t]*:=[ \t]*)(["'])(.*)\2[ \t]*$/gm, '$1$3')
    .replace(PARAMETERS, '$1:')
    .replace(/\{\{\s*([\w-]+)\s*\}\}/g, '$($1)');
