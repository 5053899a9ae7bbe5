/*
 * Looks through a command for losses that its words alone don't show, and follows it into the
 * shell, package and make scripts that it starts. The text is split into steps while the folder in
 * which each would run is tracked; a step is tested, then the scripts it names are found and read
 * by the same loop. One reader travels through that recursion, and its set of scripts already seen
 * keeps it finite. The first finding ends the search. What can't be read or resolved counts as no
 * finding, so an undefined result is no proof of harmlessness.
 */
import { segmentOperands, type ShellSegment, shellSegments } from '../../lib/commands/shell-segments.ts';
import { destructiveSegmentRemovals } from '../../lib/commands/shell-targets.ts';
import { posixWord } from '../../lib/commands/shell-words.ts';
import { parseJson } from '../../lib/formats/parse-json.ts';
import { isAbsolutePath, parentPath, resolvePath } from '../../lib/path-text.ts';
import type { PolicyFiles } from '../../lib/types/permission.ts';
import { isRecord, type UnknownRecord } from '../../lib/validation.ts';
import { recordOf, textOf } from '../../lib/wire-readers.ts';
import { discardsWork } from './destructive-commands.ts';
import { withOwnValues } from './own-values.ts';

/**
 * The command itself is depth 0 and the test is "greater than", so a chain of seven nested scripts
 * is read and the eighth is not.
 */
const MAX_DEPTH = 6;
/**
 * Counts for the whole command, not for each level, since all levels share one set.
 */
const MAX_SCRIPTS = 64;

const SHELL = /^(?:.*\/)?(?:ba|z|da|k|a)?sh$/;
const PACKAGE_MANAGER = /^(?:npm|pnpm|yarn|bun)$/;
/** Scripts of a package that have a command of their own. */
const NAMED_SCRIPTS = /^(?:test|start|stop|restart)$/;
const INSTALLS = /^(?:i|install|ci|add)$/;
const INSTALL_SCRIPTS = ['preinstall', 'install', 'postinstall', 'prepare'];
const MAKEFILES = ['GNUmakefile', 'makefile', 'Makefile'];
/** They stand before the command that counts. */
const BEFORE_COMMAND =
  /^(?:then|do|else|if|while|until|!|\{|\(|time|sudo|env|exec|command|nohup|npx|cross-env|\w+=.*)$/;
const DELETING_PACKAGE = /^(?:rimraf|del-cli|shx)$/;
/**
 * Takes only a literal in quotes right after the parenthesis. The closing parenthesis isn't part
 * of the pattern, because commandWordsOf may have cut it from the end of a word.
 */
const DELETING_CALL = /\b(?:rm(?:dir)?Sync|unlinkSync|rmtree|removeSync|emptyDirSync)\(\s*["'`]([^"'`\n]{1,400})["'`]/g;

interface Ownership {
  /** Whether losing it is none of the project's business. */
  isOutside(path: string): boolean;
  /** Whether git may remove there what it doesn't track, and also what it ignores. */
  mayClean(folder: string | undefined, ignored: boolean): boolean;
}

interface ScriptReader extends Ownership {
  files: PolicyFiles;
  home: string;
  seen: Set<string>;
}

/**
 * What only the files tell of a command: changes that it discards, and what the scripts that it starts would discard, or
 * remove outside the project, as far as their texts can be read. The answer is a sentence for the user.
 */
export function lossByFiles(
  command: string,
  folder: string,
  files: PolicyFiles,
  ownership: Ownership,
): string | undefined {
  const home = files.realPath('~') ?? '/';
  const reader: ScriptReader = { ...ownership, files, home, seen: new Set() };
  return readSteps(
    command,
    folder,
    reader,
    (step, at) => discardedFile(step, at, reader) ?? removedByScript(step, at, reader, 0),
  );
}

/** The first finding in the steps of a text, each looked at in the folder where it would run. */
function readSteps(
  text: string,
  folder: string,
  { home }: ScriptReader,
  look: (words: readonly string[], folder: string | undefined) => string | undefined,
): string | undefined {
  // Becomes undefined after a `cd` that can't be resolved; from then on relative paths tell
  // nothing, until a `cd` to an absolute path or to the home folder.
  let at: string | undefined = folder;
  const outer: (string | undefined)[] = [];
  const written = withOwnValues(text, [['HOME', home]]);
  for (const { tokens, text: step } of shellSegments(written, { posix: true }) ?? []) {
    // In `(cd sub && rm x); rm y` the folder is kept here before `cd` changes it, and restored
    // below only after `rm x)` was looked at, as that step still runs in `sub`.
    if (step.startsWith('(')) outer.push(at);
    const words = commandWordsOf(tokens);
    if (words[0] === 'cd' || words[0] === 'pushd') at = enter(at, words[1] ?? '~', home);
    const found = look(words, at);
    if (found !== undefined) return found;
    if (step.endsWith(')') && outer.length > 0) at = outer.pop();
  }
  return undefined;
}

function commandWordsOf(tokens: ShellSegment['tokens']): string[] {
  // `(cd` becomes `cd`, while a lone `(` stays a word and is skipped as one that stands before the
  // command.
  const words = tokens.map((token, at) => (at === 0 ? token.replace(/^\(+(?=.)/, '') : token));
  const start = words.findIndex((word) => !BEFORE_COMMAND.test(word));
  // `x)` loses the end of its subshell, but `main()` keeps its pair. `sudo A=1 rm x)` thus gives
  // `rm`, `x`.
  return start < 0 ? [] : words.slice(start).map((word) => word.replace(/(?<=[^(])\)+$/, ''));
}

/** Nothing when it can't be told. */
function enter(folder: string | undefined, operand: string, home: string): string | undefined {
  const path = operand.replace(/^~(?=$|\/)/, home);
  // `~name`, variables, substitutions, wildcards and `cd -` depend on what only a running shell
  // knows.
  if (/^~|[$`*?]/.test(path) || path === '-') return undefined;
  if (isAbsolutePath(path)) return resolvePath(path, '');
  return folder && resolvePath(folder, path);
}

/** `git checkout` takes its only word for a file where there is one, unless a branch has the same name. */
function discardedFile(
  words: readonly string[],
  folder: string | undefined,
  { files, home }: ScriptReader,
): string | undefined {
  const verb = words.indexOf('checkout');
  if (words[0] !== 'git' || verb < 0) return undefined;
  const [name, ...others] = segmentOperands(words.slice(verb));
  // Any other option gives the word another meaning, as in `git checkout -b fix`, where it names a
  // new branch.
  const isPlain = words.slice(verb + 1).every((word) => !word.startsWith('-') || /^(?:-q|--quiet)$/.test(word));
  if (name === undefined || others.length > 0 || !isPlain) return undefined;
  // Counts only before the verb: `git -C sub checkout a.txt` looks for `sub/a.txt`.
  const moved = words.indexOf('-C');
  const from = moved > 0 && moved < verb ? enter(folder, words[moved + 1] ?? '.', home) : folder;
  return from !== undefined && files.realPath(resolvePath(from, name)) !== undefined
    ? `This discards changes that are not committed: ${name}`
    : undefined;
}

/** What a step removes itself, or by a script that it starts. */
function removedByStep(
  words: readonly string[],
  folder: string | undefined,
  reader: ScriptReader,
  depth: number,
): string | undefined {
  const deletes = DELETING_PACKAGE.test(words[0] ?? '');
  // Rewritten as `rm`, so that one check serves all: `rimraf dist` becomes `rm dist`, and `shx rm
  // -rf dist` becomes `rm -rf dist`.
  const plain = deletes ? ['rm', ...words.slice(words[1] === 'rm' ? 2 : 1)] : words;
  const removal = destructiveSegmentRemovals(plain);
  // Both `-x` and `-X` reach ignored files, hence the test without regard to case: `git clean
  // -fdx` asks with true. A yes spares the step only the check for discarded work.
  const mayClean =
    removal === 'working-directory' &&
    reader.mayClean(
      folder,
      words.some((word) => /^-\w*x/i.test(word)),
    );
  if (words[0] === 'git' && !mayClean && discardsWork(words.join(' ')))
    return `The script that this starts discards work that is not committed: ${words.join(' ')}`;
  const called = words.flatMap((word) => Array.from(word.matchAll(DELETING_CALL), ([, path = '']) => path));
  const removed = [...(typeof removal === 'object' ? removal : []), ...called];
  const outside = removed
    .map((operand) => enter(folder, operand.replace(/\/?[^/]*[*?[{].*$/s, '') || '.', reader.home))
    .find((path) => path !== undefined && reader.isOutside(path));
  return outside === undefined
    ? (discardedFile(words, folder, reader) ?? removedByScript(words, folder, reader, depth))
    : `The script that this starts deletes something outside the project: ${outside}`;
}

function removedByScript(
  words: readonly string[],
  folder: string | undefined,
  reader: ScriptReader,
  depth: number,
): string | undefined {
  if (folder === undefined || depth > MAX_DEPTH) return undefined;
  for (const script of scriptsOf(words, folder, reader)) {
    // The folder belongs to the key because the same relative paths mean other files elsewhere. It
    // is added before the text is read, so a script that starts itself ends here.
    const key = `${script.folder}\n${script.text}`;
    if (reader.seen.has(key) || reader.seen.size >= MAX_SCRIPTS) continue;
    reader.seen.add(key);
    const found = readSteps(script.text, script.folder, reader, (step, at) =>
      removedByStep(step, at, reader, depth + 1),
    );
    if (found !== undefined) return found;
  }
  return undefined;
}

interface Script {
  text: string;
  folder: string;
}

function scriptsOf(words: readonly string[], folder: string, { files }: ScriptReader): Script[] {
  const [program = '', ...rest] = words;
  const operands = rest.filter((word) => !word.startsWith('-'));
  if (PACKAGE_MANAGER.test(program)) return packageScripts(rest, folder, files);
  if (program === 'make' || program === 'gmake') return makeScripts(rest, folder, files);
  // For `bash -lc 'rm x'` the first word that is no option is itself the script.
  if (SHELL.test(program) && rest.some((word) => /^-\w*c$/.test(word)))
    return operands[0] === undefined ? [] : [{ text: operands[0], folder }];
  const isShell = SHELL.test(program) || program === 'source' || program === '.';
  const file = isShell ? operands[0] : program.includes('/') ? program : undefined;
  if (file === undefined) return [];
  const path = resolvePath(folder, file);
  const text = files.read(path);
  // A file handed to a shell is read whatever it begins with; one started by its path needs a
  // first line that names a shell. Either runs in the caller's folder, not in its own.
  if (text !== undefined && (isShell || /^#!.*\b(?:ba|z|da|k|a)?sh\b/.test(text))) return [{ text, folder }];
  // Another language's file, or a program, which does the same by the name of a link.
  const name = !isShell && files.isLink(path) ? files.realPath(path)?.split('/').at(-1) : undefined;
  // With `./tidy` a link to `/bin/rm`, `./tidy -rf /data` is read as `rm -rf /data`. The words are
  // quoted again because the text will be split once more.
  return name ? [{ text: [name, ...rest].map(posixWord).join(' '), folder }] : [];
}

function packageScripts(words: readonly string[], folder: string, files: PolicyFiles): Script[] {
  const within = /^(?:-C|--prefix|--cwd|--dir)$/;
  const moved = words.findIndex((word) => within.test(word));
  // Drops the folder option along with its value: `npm --prefix web run build` leaves `run` and
  // `build`, and the search starts in `web`.
  const rest = words.filter((word, at) => !word.startsWith('-') && !within.test(words[at - 1] ?? ''));
  const start = moved < 0 ? folder : resolvePath(folder, words[moved + 1] ?? '.');
  const [verb = '', name = ''] = rest;
  // Climbs to the nearest package.json that parses to an object and stops there, even if it lacks
  // the script. Scripts run in that folder, not where the command was given.
  for (let at = start; ; at = parentPath(at)) {
    const parsed = parseJson(files.read(resolvePath(at, 'package.json')) ?? '');
    if (isRecord(parsed)) {
      const scripts: UnknownRecord = recordOf(parsed, 'scripts') ?? {};
      const script = /^(?:run|run-script|rum|urn)$/.test(verb) ? name : verb;
      const isScript = script !== verb || NAMED_SCRIPTS.test(verb) || Object.hasOwn(scripts, verb);
      // `npm run build` yields `prebuild`, `build` and `postbuild`, in the order in which they
      // would run; those without a text drop out.
      const names = INSTALLS.test(verb) ? INSTALL_SCRIPTS : isScript ? [`pre${script}`, script, `post${script}`] : [];
      return names.flatMap((each) => {
        const text = textOf(scripts, each);
        return text ? [{ text, folder: at }] : [];
      });
    }
    if (parentPath(at) === at) return [];
  }
}

function makeScripts(words: readonly string[], folder: string, files: PolicyFiles): Script[] {
  // The value may be attached or follow as the next word: `-Csub` and `-C sub` both give `sub`.
  const given = (option: RegExp): string | undefined => {
    const at = words.findIndex((word) => option.test(word));
    return at < 0 ? undefined : words[at]?.replace(option, '') || words[at + 1];
  };
  const at = resolvePath(folder, given(/^(?:-C|--directory=?)/) ?? '.');
  // Resolved against the folder that `-C` names, since make goes there before it opens the file.
  const named = given(/^(?:-f|--file=?|--makefile=?)/);
  const text = (named ? [named] : MAKEFILES).map((name) => files.read(resolvePath(at, name))).find(Boolean);
  if (!text) return [];
  const assignments = [...text.matchAll(/^(?:export\s+)?([\w.-]+)\s*[:?+]{0,2}=[ \t]*(.*)$/gm)];
  const values = [
    ...assignments.map(([, name = '', value = '']) => [name, value.trim()] as const),
    ...words.flatMap((word) =>
      Array.from(word.matchAll(/^(\w+)=(.*)$/g), ([, name = '', value = '']) => [name, value] as const),
    ),
  ];
  // `$$` is set aside first, so that make's escaped dollar isn't taken for a variable of its own.
  // With `OUT = /srv/out`, `rm -rf $(OUT)/$$NAME` becomes `rm -rf /srv/out/$NAME`, which is what
  // the shell gets.
  const plain = withOwnValues(text.replaceAll('$$', '\u0002').replace(/\$\((\w+)\)/g, '$${$1}'), values).replaceAll(
    '\u0002',
    '$',
  );
  const rules = new Map<string, { needs: string[]; recipe: string }>();
  for (const [, targets = '', needs = '', recipe = ''] of plain.matchAll(
    /^([^\s#:=][^:=\n]*)::?(?!=)([^\n;]*)((?:\n(?:\t.*|[ \t]*(?:#.*)?)(?=\n|$))*)/gm,
  ))
    for (const target of targets.split(/\s+/).filter(Boolean)) rules.set(target, { needs: needs.split(/\s+/), recipe });
  // Leaves out options, assignments, and the word after a bare `-C`, `-f` or `-j`, which would
  // otherwise pass for a target.
  const goals = words.filter((word, index) => !/^-|=/.test(word) && !/^-[Cfj]$/.test(words[index - 1] ?? ''));
  const first = [...rules.keys()].find((target) => !target.startsWith('.'));
  const reached = new Set(goals.length > 0 ? goals : [first ?? '']);
  // A set also visits what is added during the loop, and each entry once, so needs of needs are
  // reached and circular ones come to an end.
  for (const target of reached) for (const need of rules.get(target)?.needs ?? []) reached.add(need);
  // Lines continued by a backslash are joined before the split, and the marks `@`, `+` and `-` are
  // removed, as make doesn't pass them to the shell.
  return [...reached].flatMap((target) =>
    // Each line runs in a shell of its own.
    (rules.get(target)?.recipe.replace(/\\\n/g, ' ').split('\n') ?? []).flatMap((line) =>
      line.trim() ? [{ text: line.trim().replace(/^[@+-]+/, ''), folder: at }] : [],
    ),
  );
}
