import { segmentOperands, shellSegments } from '../../../lib/commands/shell-segments.ts';
import { destructiveSegmentRemovals } from '../../../lib/commands/shell-targets.ts';
import { posixWord } from '../../../lib/commands/shell-words.ts';
import { isAbsolutePath, resolvePath } from '../../../lib/path-text.ts';
import type { PolicyFiles } from '../../../lib/types/permission.ts';
import { commandWordsOf } from './command-words.ts';
import { destroysElsewhere, discardsWork } from './destructive-patterns.ts';
import { removesData, startsDatabase } from './lost-data.ts';
import { withOwnValues } from './own-values.ts';
import { removalsIn, type Script, scriptsOf } from './started-scripts.ts';

const MAX_DEPTH = 6;
const MAX_SCRIPTS = 64;

const DELETING_PACKAGE = /^(?:rimraf|del-cli|shx)$/;
/** What they are given is text for people, or to look for. */
const TAKES_TEXTS = /^(?:echo|printf|git|gh|sed|awk|.*grep|rg)$/;

interface Ownership {
  /** Whether losing it is none of the project's business. */
  isOutside(path: string): boolean;
  /** Whether git may remove there what it doesn't track, and also what it ignores. */
  mayClean(folder: string | undefined, ignored: boolean): boolean;
  /** What the text of a script does with a secret that is not the project's. */
  secretIn(script: Script): string | undefined;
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
    (step, at, next) =>
      discardedFile(step, at, reader) ?? lostData(step, at, next, files) ?? removedByScript(step, at, reader, 0),
  );
}

/** The first finding in the steps of a text, each looked at in the folder where it would run. */
function readSteps(
  text: string,
  folder: string,
  { home }: ScriptReader,
  look: (words: readonly string[], folder: string | undefined, next: readonly string[]) => string | undefined,
): string | undefined {
  let at: string | undefined = folder;
  const outer: (string | undefined)[] = [];
  const written = withOwnValues(text, [['HOME', home]]);
  const segments = shellSegments(written, { posix: true }) ?? [];
  for (const [index, { tokens, text: step }] of segments.entries()) {
    if (step.startsWith('(')) outer.push(at);
    const words = commandWordsOf({ tokens });
    if (words[0] === 'cd' || words[0] === 'pushd') at = enter(at, words[1] ?? '~', home);
    const next = segments[index + 1];
    const found = look(words, at, next?.joint === '|' ? next.tokens : []);
    if (found !== undefined) return found;
    if (step.endsWith(')') && outer.length > 0) at = outer.pop();
  }
  return undefined;
}

/** Nothing when it can't be told. */
function enter(folder: string | undefined, operand: string, home: string): string | undefined {
  const path = operand.replace(/^~(?=$|\/)/, home);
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
  const isPlain = words.slice(verb + 1).every((word) => !word.startsWith('-') || /^(?:-q|--quiet)$/.test(word));
  if (name === undefined || others.length > 0 || !isPlain) return undefined;
  const moved = words.indexOf('-C');
  const from = moved > 0 && moved < verb ? enter(folder, words[moved + 1] ?? '.', home) : folder;
  return from !== undefined && files.realPath(resolvePath(from, name)) !== undefined
    ? `This discards changes that are not committed: ${name}`
    : undefined;
}

/** A database runs the text of a file that it is given, or that comes through a pipe. */
function lostData(
  words: readonly string[],
  folder: string | undefined,
  next: readonly string[],
  files: PolicyFiles,
): string | undefined {
  if (folder === undefined || !startsDatabase([...words, ...next])) return undefined;
  const named = words.flatMap((word) => word.split(/[\s<=]+/)).filter((word) => /\.(?:sql|js)$/i.test(word));
  const file = named.find((name) => removesData(files.read(resolvePath(folder, name)) ?? ''));
  return file && `The statements in this file delete data: ${file}`;
}

/** What a step removes itself, or by a script that it starts. */
function removedByStep(
  words: readonly string[],
  folder: string | undefined,
  reader: ScriptReader,
  depth: number,
): string | undefined {
  const deletes = DELETING_PACKAGE.test(words[0] ?? '');
  const plain = deletes ? ['rm', ...words.slice(words[1] === 'rm' ? 2 : 1)] : words;
  const removal = destructiveSegmentRemovals(plain);
  const mayClean =
    removal === 'working-directory' &&
    reader.mayClean(
      folder,
      words.some((word) => /^-\w*x/i.test(word)),
    );
  if (words[0] === 'git' && !mayClean && discardsWork(words.join(' ')))
    return `The script that this starts discards work that is not committed: ${words.join(' ')}`;
  const isText = TAKES_TEXTS.test(words[0] ?? '');
  const written = words.map(posixWord).join(' ');
  if ((words[0] === 'git' || !isText) && destroysElsewhere(written))
    return `The script that this starts destroys something outside the project: ${written}`;
  const outside = (typeof removal === 'object' ? removal : [])
    .map((operand) => enter(folder, operand.replace(/\/?[^/]*[*?[{].*$/s, '') || '.', reader.home))
    .find((path) => path !== undefined && reader.isOutside(path));
  if (outside !== undefined) return `The script that this starts deletes something outside the project: ${outside}`;
  // As in `concurrently "vite" "tsc -w"` and `node -e "…"`.
  const texts = isText ? [] : words.slice(1).filter((word) => /[\s(]/.test(word));
  return (
    discardedFile(words, folder, reader) ??
    removedByScript(
      words,
      folder,
      reader,
      depth,
      texts.flatMap((text) => [text, removalsIn(text)]),
    )
  );
}

function removedByScript(
  words: readonly string[],
  folder: string | undefined,
  reader: ScriptReader,
  depth: number,
  texts: readonly string[] = [],
): string | undefined {
  if (folder === undefined || depth > MAX_DEPTH) return undefined;
  for (const script of [...scriptsOf(words, folder, reader.files), ...texts.map((text) => ({ text, folder }))]) {
    const key = `${script.folder}\n${script.text}`;
    if (reader.seen.has(key) || reader.seen.size >= MAX_SCRIPTS) continue;
    reader.seen.add(key);
    const secret = reader.secretIn(script);
    if (secret !== undefined) return `The script that this starts ${secret}`;
    const found = readSteps(script.text, script.folder, reader, (step, at) =>
      removedByStep(step, at, reader, depth + 1),
    );
    if (found !== undefined) return found;
  }
  return undefined;
}
