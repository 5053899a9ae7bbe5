import { parseJson } from '../../../lib/formats/parse-json.ts';
import { parentPath, resolvePath } from '../../../lib/path-text.ts';
import type { PolicyFiles } from '../../../lib/types/permission.ts';
import { isRecord, type UnknownRecord } from '../../../lib/validation.ts';
import { recordOf, textOf } from '../../../lib/wire-readers.ts';
import { posixWord } from '../../../lib/commands/shell-words.ts';
import { withOwnValues } from './own-values.ts';

const SHELL = /^(?:.*\/)?(?:ba|z|da|k|a)?sh$/;
const LANGUAGE = /^(?:python[\d.]*|node|bun|deno|ruby|perl|php|tsx|ts-node)$/;
const PACKAGE_MANAGER = /^(?:npm|pnpm|yarn|bun)$/;
const SCRIPT_LISTS = /^(?:npm-run-all2?|run-[sp]|concurrently)$/;
/** Scripts of a package that have a command of their own. */
const NAMED_SCRIPTS = /^(?:test|start|stop|restart)$/;
const INSTALLS = /^(?:i|install|ci|add)$/;
const INSTALL_SCRIPTS = ['preinstall', 'install', 'postinstall', 'prepare'];
const MAKE = /^(?:g?make|just)$/;
const MAKEFILES = ['GNUmakefile', 'makefile', 'Makefile'];
const JUSTFILES = ['justfile', 'Justfile', '.justfile'];
/** The key that a connection is made with is what the user set it up for, so `sshCommand` isn't among them. */
const GIT_PROGRAM =
  /^\s*(?:[\w.]+\.)?(?:fsmonitor|clean|smudge|process|textconv|external|pager|editor)\s*=\s*["!]*(.+?)"?\s*$/gim;
const HOOKS_PLACE = /^\s*(?:core\.)?hooksPath\s*=\s*"?(.+?)"?\s*$/gim;
const RUNS_HOOKS = /^(?:commit|merge|pull|push|rebase|checkout|switch|cherry-pick|am)$/;
const HOOKS = [
  'pre-commit',
  'prepare-commit-msg',
  'commit-msg',
  'post-commit',
  'post-checkout',
  'post-merge',
  'post-rewrite',
  'pre-rebase',
  'pre-push',
];
const DELETING_CALL =
  /\b(?:rm(?:dir)?Sync|unlinkSync|rmtree|removeSync|emptyDirSync|rm_rf|remove_tree)\(\s*(?:[\w.]{1,40}\(\s*)?["'`]([^"'`\n]{1,400})["'`]/g;
const HOME_FOLDER =
  /\b(?:(?:require\(["'](?:node:)?os["']\)|os)\.)?homedir\(\)|\bprocess\.env\.HOME\b|\bPath\.home\(\)|\bos\.environ\[["']HOME["']\]/g;

/** A text of shell commands that a command starts, and where. */
export interface Script {
  text: string;
  folder: string;
}

/** As far as the words of the command tell, and the files that they lead to can be read. */
export function scriptsOf(words: readonly string[], folder: string, files: PolicyFiles): Script[] {
  const [program = '', ...rest] = words;
  const operands = rest.filter((word) => !word.startsWith('-'));
  const read = (path: string): Script[] => {
    const text = files.read(path);
    return text === undefined ? [] : [{ text, folder }];
  };
  if (program === 'git') return startedByGit(rest, folder, files);
  if (program === 'direnv') return read(resolvePath(folder, '.envrc'));
  if (PACKAGE_MANAGER.test(program)) return packageScripts(rest, folder, files);
  if (SCRIPT_LISTS.test(program))
    return operands.flatMap((name) => packageScripts(['run', name.replace(/^npm:/, '')], folder, files));
  if (program === 'node' && rest[0] === '--run') return packageScripts(['run', ...rest.slice(1)], folder, files);
  if (MAKE.test(program)) return makeScripts(rest, folder, files, program === 'just' ? JUSTFILES : MAKEFILES);
  if (SHELL.test(program) && rest.some((word) => /^-\w*c$/.test(word)))
    return operands[0] === undefined ? [] : [{ text: operands[0], folder }];
  const isShell = SHELL.test(program) || program === 'source' || program === '.';
  const isRunner = isShell || LANGUAGE.test(program);
  const file = isRunner ? operands[0] : program.includes('/') ? program : undefined;
  if (file === undefined) return [];
  const path = resolvePath(folder, file);
  const [script] = read(path);
  if (script !== undefined && (isShell || /^#!.*\b(?:ba|z|da|k|a)?sh\b/.test(script.text))) return [script];
  // A program, which does the same by the name of a link.
  const name = !isRunner && files.isLink(path) ? files.realPath(path)?.split('/').at(-1) : undefined;
  if (name) return [{ text: [name, ...rest].map(posixWord).join(' '), folder }];
  return script === undefined ? [] : [{ text: removalsIn(script.text), folder }];
}

/** What a text in another language removes by a path that it names, as a shell would. */
export function removalsIn(text: string): string {
  const paths = text.replace(HOME_FOLDER, '"~"').matchAll(DELETING_CALL);
  return Array.from(paths, ([, path = '']) => `rm ${path.startsWith('~') ? path : posixWord(path)}`).join('\n');
}

/** Hooks, and the programs that the repository's own settings name. */
function startedByGit(words: readonly string[], folder: string, files: PolicyFiles): Script[] {
  let root = folder;
  while (files.realPath(resolvePath(root, '.git')) === undefined && parentPath(root) !== root) root = parentPath(root);
  const settings = [...words, files.read(resolvePath(root, '.git/config')) ?? ''].join('\n');
  const programs = Array.from(settings.matchAll(GIT_PROGRAM), ([, program = '']) => program);
  const places = ['.git/hooks', '.husky', ...Array.from(settings.matchAll(HOOKS_PLACE), ([, place = '']) => place)];
  const hooks = words.some((word) => RUNS_HOOKS.test(word))
    ? places.flatMap((place) => HOOKS.map((name) => files.read(resolvePath(root, `${place}/${name}`))))
    : [];
  return [programs.join('\n'), ...hooks].flatMap((text) => (text ? [{ text, folder: root }] : []));
}

function packageScripts(words: readonly string[], folder: string, files: PolicyFiles): Script[] {
  const within = /^(?:-C|--prefix|--cwd|--dir|-w|--workspace|-F|--filter|workspace)$/;
  const split = words.flatMap((word) => (word.startsWith('--') ? word.split('=') : word));
  const moved = split.findIndex((word) => within.test(word));
  const rest = split.filter(
    (word, at) => !word.startsWith('-') && !within.test(word) && !within.test(split[at - 1] ?? ''),
  );
  const start = moved < 0 ? folder : packageFolder(split[moved + 1] ?? '.', folder, files);
  const [verb = '', name = ''] = rest;
  for (let at = start; ; at = parentPath(at)) {
    const parsed = parseJson(files.read(resolvePath(at, 'package.json')) ?? '');
    if (isRecord(parsed)) {
      const scripts: UnknownRecord = recordOf(parsed, 'scripts') ?? {};
      const script = /^(?:run|run-script|rum|urn)$/.test(verb) ? name : verb;
      const isScript = script !== verb || NAMED_SCRIPTS.test(verb) || Object.hasOwn(scripts, verb);
      const names = INSTALLS.test(verb) ? INSTALL_SCRIPTS : isScript ? [`pre${script}`, script, `post${script}`] : [];
      return names.flatMap((each) => {
        const text = textOf(scripts, each);
        return text ? [{ text, folder: at }] : [];
      });
    }
    if (parentPath(at) === at) return [];
  }
}

/** A package of a workspace goes by its folder or by its name, which mostly ends like the folder's. */
function packageFolder(name: string, folder: string, files: PolicyFiles): string {
  const last = name.split('/').at(-1) ?? '';
  const places = [name, last, `packages/${last}`, `apps/${last}`].map((place) => resolvePath(folder, place));
  return places.find((place) => files.realPath(resolvePath(place, 'package.json')) !== undefined) ?? folder;
}

function makeScripts(words: readonly string[], folder: string, files: PolicyFiles, names: readonly string[]): Script[] {
  const given = (option: RegExp): string | undefined => {
    const at = words.findIndex((word) => option.test(word));
    return at < 0 ? undefined : words[at]?.replace(option, '') || words[at + 1];
  };
  const at = resolvePath(folder, given(/^(?:-C|--directory=?)/) ?? '.');
  const named = given(/^(?:-f|--file=?|--makefile=?)/);
  const found = (named ? [named] : names).map((name) => files.read(resolvePath(at, name))).find(Boolean);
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
    ...assignments.map(([, name = '', value = '']) => [name, value.trim()] as const),
    ...words.flatMap((word) =>
      Array.from(word.matchAll(/^(\w+)=(.*)$/g), ([, name = '', value = '']) => [name, value] as const),
    ),
  ];
  const plain = withOwnValues(text.replaceAll('$$', '\u0002').replace(/\$\((\w+)\)/g, '$${$1}'), values).replaceAll(
    '\u0002',
    '$',
  );
  const rules = new Map<string, { needs: string[]; recipe: string }>();
  for (const [, targets = '', needs = '', recipe = ''] of plain.matchAll(
    /^([^\s#:=][^:=\n]*)::?(?!=)([^\n;]*)((?:\n(?:\t.*|[ \t]*(?:#.*)?)(?=\n|$))*)/gm,
  ))
    for (const target of targets.split(/\s+/).filter(Boolean)) rules.set(target, { needs: needs.split(/\s+/), recipe });
  const goals = words.filter((word, index) => !/^-|=/.test(word) && !/^-[Cfj]$/.test(words[index - 1] ?? ''));
  const first = [...rules.keys()].find((target) => !target.startsWith('.'));
  const reached = new Set(goals.length > 0 ? goals : [first ?? '']);
  for (const target of reached) for (const need of rules.get(target)?.needs ?? []) reached.add(need);
  return [...reached].flatMap((target) =>
    // Each line runs in a shell of its own.
    (rules.get(target)?.recipe.replace(/\\\n/g, ' ').split('\n') ?? []).flatMap((line) =>
      line.trim() ? [{ text: line.trim().replace(/^[@+-]+/, ''), folder: at }] : [],
    ),
  );
}
