import { readFileSync, statSync } from 'node:fs';
import { homedir } from 'node:os';
import { basename, resolve } from 'node:path';
import { patchPaths } from './patch-paths.ts';
import { scriptWritePaths } from './script-write-paths.ts';
import { filesMatching, mask, plainText, shellWords } from './shell-words.ts';
import type { ShellWord } from './shell-words.ts';

export const MAX_COMMAND_LENGTH = 262_144;
const MAX_NESTED_SHELLS = 4;

const SHELLS = /^(?:ba|z|da)?sh$/;
const SCRIPT_HOSTS = /^(?:python[\d.]*|node|bun|deno)$/;
const INLINE_CODE = /^(?:-c|-e|--eval|-p|--print)$/;
/** What may stand in front of a command. */
const LEADING = new Set([
  'then',
  'do',
  'else',
  'if',
  'elif',
  'while',
  'until',
  '!',
  '{',
  'time',
  'sudo',
  'command',
  'exec',
  'nohup',
  'env',
]);
const ASSIGNMENT = /^([A-Za-z_]\w*)=(.*)$/s;
/** Programs that put a packed file in the place of another or the other way round, and how the packed one ends. */
const PACKERS = new Map([
  ['gzip', '.gz'],
  ['gunzip', '.gz'],
  ['pigz', '.gz'],
  ['bzip2', '.bz2'],
  ['bunzip2', '.bz2'],
  ['xz', '.xz'],
  ['unxz', '.xz'],
  ['zstd', '.zst'],
  ['unzstd', '.zst'],
]);
/** They only print or look then. */
const PACKS_NOTHING = /^(?:-[A-Za-z0-9]*[clt]|--(?:stdout|to-stdout|list|test)$)/;
/** An option of `sed` or `perl` whose value is the next word: the script, or the file that holds it. */
const SCRIPT_OPTION = /^(?:-[A-Za-z0-9]*[eEf]|--expression|--file)$/;

interface Shell {
  cwd: string;
  variables: Map<string, string>;
  /** Shell scripts that were read, and where they ran. One that calls itself for each of its steps would be read without end. */
  read: Set<string>;
  files: readonly string[];
}

/**
 * The absolute paths of the files that a command line writes or removes, as far as its words tell. Patterns stand for those of the
 * given files that they match, which must have been there when it began.
 */
export function shellWrites(
  command: string,
  cwd: string,
  files: readonly string[] = [],
  depth = 0,
  read = new Set<string>(),
): string[] {
  if (command.length > MAX_COMMAND_LENGTH || depth > MAX_NESTED_SHELLS) return [];
  const paths: string[] = [];
  const outer: Shell[] = [];
  let shell: Shell = { cwd, variables: new Map([['HOME', homedir()]]), read, files };
  let segment: ShellWord[] = [];
  const endSegment = () => {
    paths.push(...segmentWrites(segment, shell, depth));
    segment = [];
  };
  for (const word of shellWords(command)) {
    if (!word.operator || /^[<>]|^&>/.test(word.value)) {
      segment.push(word);
      continue;
    }
    endSegment();
    // What a subshell changes ends with it.
    if (word.value === '(') outer.push({ ...shell, variables: new Map(shell.variables) });
    else if (word.value === ')') shell = outer.pop() ?? shell;
  }
  endSegment();
  return paths;
}

function segmentWrites(segment: readonly ShellWord[], shell: Shell, depth: number): string[] {
  const words: string[] = [];
  const redirected: string[] = [];
  const bodies: string[] = [];
  for (let at = 0; at < segment.length; at += 1) {
    const word = segment[at];
    if (!word) continue;
    if (!word.operator) {
      words.push(word.value);
      continue;
    }
    at += 1;
    const target = segment[at]?.value;
    if (word.body !== undefined) bodies.push(word.body);
    // `>&2` and `>&-` name a stream.
    if (word.value.includes('>') && target !== undefined && !(word.value === '>&' && /^(?:\d+|-)$/.test(target)))
      redirected.push(target);
  }
  const expand = (word: string) => substitute(word.replace(/^~(?=\/)/, '$HOME'), shell.variables);
  const locate = (operands: readonly string[]) =>
    operands.flatMap((operand) => {
      const path = plainText(expand(operand), true);
      return path ? [resolve(shell.cwd, path)] : [];
    });
  const matching = (word: string) => {
    const found = shell.files.length > 0 ? filesMatching(resolve(mask(shell.cwd), expand(word)), shell.files) : [];
    return found.length > 0 ? found.map(mask) : [word];
  };
  const written = locate(redirected.flatMap(matching));

  while (words[0] !== undefined && LEADING.has(words[0])) words.shift();
  const assignments: [name: string, value: string][] = [];
  for (let match = ASSIGNMENT.exec(words[0] ?? ''); match; match = ASSIGNMENT.exec(words[0] ?? '')) {
    assignments.push([match[1] ?? '', substitute(match[2] ?? '', shell.variables)]);
    words.shift();
  }
  const [program, ...args] = words;
  if (program === undefined) {
    for (const [name, value] of assignments) shell.variables.set(name, value);
    return written;
  }
  const name = basename(program);
  if (name === 'export' || name === 'local' || name === 'declare' || name === 'readonly') {
    for (const arg of args) {
      const [, variable, value] = ASSIGNMENT.exec(arg) ?? [];
      if (variable !== undefined) shell.variables.set(variable, substitute(value ?? '', shell.variables));
    }
    return written;
  }
  if (name === 'cd') {
    const [folder] = locate(args.filter((arg) => !arg.startsWith('-')).slice(0, 1));
    if (folder !== undefined) shell.cwd = folder;
    return written;
  }
  const code = [...inlineCode(name, args), ...bodies];
  if (code.length === 0 && (SHELLS.test(name) || SCRIPT_HOSTS.test(name))) {
    const called = args.slice(args.findIndex((arg) => !arg.startsWith('-'))).map((arg) => locate([arg])[0]);
    const script = `${called[0]} in ${shell.cwd}`;
    if (!shell.read.has(script)) code.push(...scriptInFile(called));
    if (SHELLS.test(name)) shell.read.add(script);
  }
  if (SHELLS.test(name))
    return [...written, ...code.flatMap((text) => shellWrites(text, shell.cwd, shell.files, depth + 1, shell.read))];
  if (SCRIPT_HOSTS.test(name))
    return [...written, ...code.flatMap(scriptWritePaths).map((path) => resolve(shell.cwd, path))];
  if (name === 'apply_patch')
    return [
      ...written,
      ...[...args.map((arg) => plainText(arg)), ...bodies].flatMap(patchPaths).map((path) => resolve(shell.cwd, path)),
    ];
  return [...written, ...locate(writtenOperands(name, args.flatMap(matching)))];
}

function inlineCode(name: string, args: readonly string[]): string[] {
  const option = SHELLS.test(name) ? /^-[a-z]*c$/ : INLINE_CODE;
  const at = args.findIndex((arg) => option.test(arg));
  const code = at === -1 ? undefined : args[at + 1];
  return code === undefined ? [] : [plainText(code)];
}

/** What a script's file says, with the words that it was called with in their places. */
function scriptInFile([path = '', ...operands]: readonly (string | undefined)[]): string[] {
  try {
    const entry = statSync(path, { throwIfNoEntry: false });
    // To read from a pipe would take until somebody writes.
    if (!entry?.isFile() || entry.size > MAX_COMMAND_LENGTH) return [];
    const text = readFileSync(path, 'utf8');
    return [text.replace(/\bsys\.argv\[(\d+)\]/g, (word, at) => JSON.stringify(operands[Number(at) - 1]) ?? word)];
  } catch {
    return [];
  }
}

function writtenOperands(name: string, args: readonly string[]): string[] {
  const end = args.indexOf('--');
  const operands = args.filter((arg, at) => (end !== -1 && at > end) || !/^-./.test(arg));
  switch (name) {
    case 'touch':
    case 'rm':
    case 'unlink':
    case 'tee':
      return operands;
    case 'cp':
    case 'install':
      return destinations(operands);
    case 'mv':
      return [...destinations(operands), ...operands.slice(0, -1)];
    case 'git':
      // With `--cached`, the file stays.
      return /^(?:mv|rm)$/.test(args[0] ?? '') && !args.includes('--cached')
        ? writtenOperands(args[0] ?? '', args.slice(1))
        : [];
    case 'sed':
    case 'perl':
      return editedInPlace(name, args);
    default:
      return args.some((arg) => PACKS_NOTHING.test(arg)) ? [] : packed(operands, PACKERS.get(name));
  }
}

function packed(operands: readonly string[], end: string | undefined): string[] {
  if (end === undefined) return [];
  return operands.flatMap((path) => [path, path.endsWith(end) ? path.slice(0, -end.length) : path + end]);
}

/** Into a folder, files go under their own names. */
function destinations(operands: readonly string[]): string[] {
  const [last, ...sources] = operands.toReversed();
  if (last === undefined || sources.length === 0) return [];
  const isFolder = sources.length > 1 || /(?:^|\/)\.{0,2}$/.test(last);
  return isFolder ? sources.toReversed().map((source) => `${last}/${basename(source)}`) : [last];
}

function editedInPlace(name: string, args: readonly string[]): string[] {
  const inPlace = name === 'sed' ? /^(?:-[nrEsuz]*i|--in-place(?:=|$))(.*)$/s : /^-[plnawsF0-9]*i(.*)$/s;
  const suffix = args.map((arg) => inPlace.exec(arg)?.[1]).find((match) => match !== undefined);
  if (suffix === undefined) return [];
  const operands: string[] = [];
  let hasScript = false;
  for (let at = 0; at < args.length; at += 1) {
    const arg = args[at] ?? '';
    if (SCRIPT_OPTION.test(arg) && !inPlace.test(arg)) {
      hasScript = true;
      at += 1;
    } else if (/^--(?:expression|file)=/.test(arg)) hasScript = true;
    // An empty word is the suffix that some versions of `sed` take apart from their option.
    else if (arg !== '' && !arg.startsWith('-')) operands.push(arg);
  }
  const files = hasScript ? operands : operands.slice(1);
  return /^[.~_-][\w.~-]*$/.test(suffix) ? [...files, ...files.map((file) => `${file}${suffix}`)] : files;
}

function substitute(word: string, variables: ReadonlyMap<string, string>): string {
  return word.replace(
    /\$(?:\{(\w+)\}|(\w+))/g,
    (match, braced: string | undefined, bare: string | undefined) => variables.get(braced ?? bare ?? '') ?? match,
  );
}
