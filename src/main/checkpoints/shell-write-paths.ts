import { existsSync, readFileSync, statSync } from 'node:fs';
import { homedir } from 'node:os';
import { basename, dirname, relative, resolve } from 'node:path';
import { outputFiles } from '../../lib/commands/output-files.ts';
import { behindWrapper } from '../../lib/commands/wrapped-command.ts';
import { patchPaths } from './patch-paths.ts';
import { scriptSearches, scriptWritePaths } from './script-write-paths.ts';
import { filesMatching, mask, patternSource, plainText, shellWords } from './shell-words.ts';
import type { ShellWord } from './shell-words.ts';

export const MAX_COMMAND_LENGTH = 262_144;
const MAX_NESTED_SHELLS = 4;

const SHELLS = /^(?:ba|z|da)?sh$/;
const SCRIPT_HOSTS = /^(?:python[\d.]*|node|bun|deno)$/;
const INLINE_CODE = /^(?:-c|-e|--eval|-p|--print)$/;
const COPIES = /^(?:cp|ln|mv|install|git)$/;
/** What may stand in front of a command. */
const LEADING = new Set(['then', 'do', 'else', 'if', 'elif', 'while', 'until', '!', '{']);
/** Programs that name files to other commands, and how many words come before the places in which they look. */
const SEARCHES = new Map([
  ['find', 0],
  ['ls', 0],
  ['grep', 1],
  ['egrep', 1],
  ['fgrep', 1],
  ['rg', 1],
  ['rg --files', 0],
  ['git grep', 2],
  ['git ls-files', 1],
]);
/** As in `-name '*.md'` and `--include=*.md`. */
const ENDING = /^(?:--include=)?\*(\.[\w.]+)$/;
/** Stands for each file that `find` or `xargs` puts into a command. */
const FOUND = '${_}';
/** Its value may be edited: see `edited`. */
const VARIABLE = /\$(?:\{(\w+)(?:([#%]{1,2}|\/[/#%]?)([^}]*))?\}|(\w+))/g;
const BRACES = /(?<!\$)\{[^{}]+\}/g;
/** Nobody numbers more files by hand. */
const MOST_COUNTED = 1_000;
/** `$((n + 1))`, where names may stand without their sign. */
const SUM = /\$\(\((.*?)\)\)/g;
const NAME_IN_SUM = /(?<![\w${])[A-Za-z_]\w*/g;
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
/** As `755` and `u+x`. */
const MODE = /^(?:[0-7]{3,4}|[ugoa]*[-+=].*)$/;
/** An option of `sed` or `perl` whose value is the next word: the script, or the file that holds it. */
const SCRIPT_OPTION = /^(?:-[A-Za-z0-9]*[eEf]|--expression|--file)$/;

interface Shell {
  cwd: string;
  /** In a loop, one has a value for each round. */
  variables: Map<string, readonly string[]>;
  /** Shell scripts that were read, and where they ran. One that calls itself for each of its steps would be read without end. */
  read: Set<string>;
  files: readonly string[];
  /** The first command of a pipeline, which may name files to the others. */
  source?: readonly ShellWord[];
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
  variables: Shell['variables'] = new Map([['HOME', [homedir()]]]),
): string[] {
  if (command.length > MAX_COMMAND_LENGTH || depth > MAX_NESTED_SHELLS) return [];
  const paths = new Set<string>();
  const outer: Shell[] = [];
  let shell: Shell = { cwd, variables, read, files };
  let segment: ShellWord[] = [];
  const endSegment = () => {
    for (const path of segmentWrites(segment, shell, depth)) paths.add(path);
    segment = [];
  };
  for (const word of shellWords(command)) {
    if (!endsCommand(word)) {
      segment.push(word);
      continue;
    }
    const source = word.value === '|' ? (shell.source ?? segment) : undefined;
    endSegment();
    shell.source = source;
    // What a subshell changes ends with it.
    if (word.value === '(') outer.push({ ...shell, variables: new Map(shell.variables) });
    else if (word.value === ')') shell = outer.pop() ?? shell;
  }
  endSegment();
  return [...paths];
}

/** The words of the first command among these, the files that it writes its output to, and what it reads. */
function commandParts(segment: readonly ShellWord[]): Record<'words' | 'redirected' | 'bodies', string[]> {
  const words: string[] = [];
  const redirected: string[] = [];
  const bodies: string[] = [];
  for (let at = 0; at < segment.length; at += 1) {
    const word = segment[at];
    if (!word || endsCommand(word)) break;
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
  return { words, redirected, bodies };
}

const endsCommand = ({ value, operator }: ShellWord): boolean => operator && !/^[<>]|^&>/.test(value);

function segmentWrites(segment: readonly ShellWord[], shell: Shell, depth: number): string[] {
  const { redirected, bodies, ...parts } = commandParts(segment);
  let { words } = parts;
  const written = located(meantBy(redirected, shell), shell);

  if (words.includes('while') && words.includes('read')) {
    shell.variables.set(words.at(-1) ?? '', piped(shell));
    return written;
  }
  for (let inner = commandWithin(words, shell); inner; inner = commandWithin(words, shell)) words = inner;
  const assignments: [name: string, values: string[]][] = [];
  for (let match = ASSIGNMENT.exec(words[0] ?? ''); match; match = ASSIGNMENT.exec(words[0] ?? '')) {
    assignments.push([match[1] ?? '', expand(match[2] ?? '', shell)]);
    words.shift();
  }
  const [program, ...args] = words;
  if (program === undefined) {
    for (const [name, values] of assignments) shell.variables.set(name, values);
    return written;
  }
  const name = basename(program);
  if (name === 'export' || name === 'local' || name === 'declare' || name === 'readonly') {
    for (const arg of args) {
      const [, variable, value] = ASSIGNMENT.exec(arg) ?? [];
      if (variable !== undefined) shell.variables.set(variable, expand(value ?? '', shell));
    }
    return written;
  }
  if (name === 'for') {
    shell.variables.set(args[0] ?? '', meantBy(args.slice(2), shell));
    return written;
  }
  if (name === 'cd') {
    const [place = '~/'] = args.filter((arg) => !/^-./.test(arg));
    const [folder] = located([place === '-' ? '$OLDPWD' : place], shell);
    shell.variables.set('OLDPWD', [mask(shell.cwd)]);
    if (folder !== undefined) shell.cwd = folder;
    return written;
  }
  const code = [...inlineCode(name, args), ...bodies];
  // A program in a file may run for hours, beside somebody who writes in the same folder.
  const searches = SCRIPT_HOSTS.test(name) ? code.flatMap(scriptSearches) : [];
  if (code.length === 0 && (SHELLS.test(name) || SCRIPT_HOSTS.test(name))) {
    const called = args.slice(args.findIndex((arg) => !arg.startsWith('-'))).map((arg) => located([arg], shell)[0]);
    const script = `${called[0]} in ${shell.cwd}`;
    if (!shell.read.has(script)) code.push(...scriptInFile(called));
    if (SHELLS.test(name)) shell.read.add(script);
  }
  if (SHELLS.test(name))
    return [
      ...written,
      ...code.flatMap((text) =>
        shellWrites(text, shell.cwd, shell.files, depth + 1, shell.read, new Map(shell.variables)),
      ),
    ];
  if (SCRIPT_HOSTS.test(name))
    return [
      ...written,
      ...code.flatMap(scriptWritePaths).map((path) => resolve(shell.cwd, path)),
      ...searches.flatMap((search) => located(foundBy(search.map(mask), shell), shell)),
    ];
  if (name === 'apply_patch')
    return [
      ...written,
      ...[...args.map((arg) => plainText(arg)), ...bodies].flatMap(patchPaths).map((path) => resolve(shell.cwd, path)),
    ];
  const operands = meantBy(args, shell);
  return [
    ...written,
    ...located(writtenOperands(name, COPIES.test(name) ? withSlash(operands, shell) : operands), shell),
  ];
}

/** A folder at the end is told from a new name by what lies in it, and gets a slash. */
function withSlash(args: readonly string[], shell: Shell): readonly string[] {
  const [last = '', source = ''] = args.toReversed();
  const isFolder = located([`${last}/${nameOf(source)}`], shell).some((path) => existsSync(path));
  return isFolder && args.length > 1 ? args.with(-1, `${last}/`) : args;
}

/** What another program runs, or a word of the shell begins. */
function commandWithin(words: readonly string[], shell: Shell): string[] | undefined {
  const [first = ''] = words;
  if (first === 'find') {
    const start = words.findIndex((word) => /^-(?:exec|ok)(?:dir)?$/.test(word)) + 1;
    if (start === 0 && !words.includes('-delete')) return undefined;
    const end = words.findIndex((word, at) => at > start && /^[;+]$/.test(word));
    return withFound(start === 0 ? ['rm', '{}'] : words.slice(start, end), '{}', foundBy(words, shell), shell);
  }
  const start = LEADING.has(first) ? 1 : behindWrapper(words);
  if (start === 0) return undefined;
  const command = words.slice(start);
  if (first !== 'xargs') return command;
  const option = words.slice(0, start).findIndex((word) => word.startsWith('-I'));
  const sign = option === -1 ? undefined : words[option]?.slice(2) || words[option + 1];
  return withFound(sign ? command : [...command, '{}'], sign ?? '{}', piped(shell), shell);
}

function withFound(command: readonly string[], sign: string, found: readonly string[], shell: Shell): string[] {
  shell.variables.set('_', found);
  return command.map((word) => word.replaceAll(sign, () => FOUND).replaceAll(mask(sign), () => FOUND));
}

/** What the first command of a pipeline names to the others. */
function piped({ source = [], ...shell }: Shell): string[] {
  const { words } = commandParts(source);
  return foundBy(words.slice(words.findIndex((word) => !LEADING.has(word))), shell);
}

/** The files that a search may name: those in the places that it is given. */
function foundBy([name = '', ...args]: readonly string[], shell: Shell): string[] {
  const texts = SEARCHES.get(`${name} ${args[0]}`) ?? SEARCHES.get(name);
  if (texts === undefined) return [];
  const endings = args.flatMap((word) => ENDING.exec(plainText(word))?.[1] ?? []);
  const tests = name === 'find' ? args.findIndex((word) => word.startsWith('-')) : -1;
  const operands = args
    .slice(0, tests === -1 ? undefined : tests)
    .filter((word) => !word.startsWith('-') && !ENDING.test(plainText(word)))
    .slice(texts);
  // They may be as many as the files, as when one search gives them to another.
  const places = new Set(operands.length > 0 ? located(meantBy(operands, shell), shell) : [shell.cwd]);
  const isThere = (path: string): boolean => places.has(path) || (path !== dirname(path) && isThere(dirname(path)));
  return shell.files
    .filter((file) => endings.length === 0 || endings.some((ending) => file.endsWith(ending)))
    .filter(isThere)
    .map((file) => mask(relative(shell.cwd, file)));
}

/** The files that patterns and searches among these words stand for, and the other words. */
function meantBy(words: readonly string[], shell: Shell): string[] {
  return words.flatMap(spread).flatMap((word) => {
    const numbers = countedBy(word);
    if (numbers.length > 0) return numbers;
    const search = /^\$\((.*)\)$/s.exec(word)?.[1];
    const found = search === undefined ? matching(word, shell) : piped({ ...shell, source: shellWords(search) });
    return found.length > 0 ? found : [word];
  });
}

/** The words of `ch-{08..10}.md` and `{a,b}.txt`. */
function spread(word: string): string[] {
  const words: string[] = [];
  // What another command prints is no list.
  const open = word.includes('$(') ? [] : [word];
  for (let next = open.pop(); next !== undefined; next = open.pop()) {
    const text = next;
    const [braces = '', parts] =
      text
        .match(BRACES)
        ?.map((list) => [list, list.includes(',') ? list.slice(1, -1).split(',') : countedBy(list)] as const)
        .find(([, { length }]) => length > 0) ?? [];
    if (parts) open.push(...parts.map((part) => text.replace(braces, () => part)).toReversed());
    else words.push(text);
    if (open.length + words.length > MOST_COUNTED) return [word];
  }
  return words.length > 0 ? words : [word];
}

/** The numbers of `{01..60}`, `$(seq 60 -1 2)` and `$(seq -w 60)`, by which files get other numbers. */
function countedBy(word: string): string[] {
  const [, ...range] = /^\{(\d+)\.\.(\d+)\}$/.exec(word) ?? [];
  const [, wide, start = '1', step = '1', end = ''] =
    /^\$\(seq (-w )?(?:(\d+) )?(?:(-?\d+) )?(\d+)\)$/.exec(word) ?? [];
  const [from = start, to = end] = range;
  const by = Math.abs(Number(step));
  const count = to && by > 0 ? Math.floor(Math.abs(Number(to) - Number(from)) / by) + 1 : 0;
  const width = (wide ?? /^0\d/.test(from)) ? Math.max(from.length, to.length) : 0;
  return Array.from({ length: count > MOST_COUNTED ? 0 : count }, (_, at) =>
    String(Number(from) + (Number(to) < Number(from) ? -by : by) * at).padStart(width, '0'),
  );
}

function matching(word: string, shell: Shell): string[] {
  const { cwd, files } = shell;
  const [pattern = '', ...others] = expand(word, shell);
  // For each round of a loop, that would take too long.
  if (others.length > 0) return [];
  // By its folder, a name that begins with a dash is told from an option.
  const start = pattern.startsWith('./') ? './' : '';
  return filesMatching(resolve(mask(cwd), pattern), files).map((path) => start + mask(relative(cwd, path)));
}

function located(words: readonly string[], shell: Shell): string[] {
  return words
    .flatMap((word) => expand(word, shell))
    .flatMap((word) => {
      const path = plainText(word, true);
      return path ? [resolve(shell.cwd, path)] : [];
    });
}

/** With the values of its variables: once for each, if one of them has several. */
function expand(word: string, shell: Shell): string[] {
  const { variables } = shell;
  const text = word
    .replace(/^~(?=\/)/, '$HOME')
    .replace(SUM, (_, sum: string) => `$((${sum.replace(NAME_IN_SUM, (name) => `$${name}`)}))`);
  const names = Array.from(text.matchAll(VARIABLE), ([, braced, , , bare]) => braced ?? bare ?? '');
  const listed = names.find((name) => variables.has(name) && variables.get(name)?.length !== 1);
  return (variables.get(listed ?? '') ?? ['']).map((value) =>
    summed(
      text.replace(VARIABLE, (match, braced?: string, sign?: string, rest = '', bare?: string) => {
        const name = braced ?? bare ?? '';
        const [known, ...others] = name === listed ? [value] : (variables.get(name) ?? []);
        if (known === undefined || others.length > 0) return match;
        if (sign === undefined) return known;
        const plain = plainText(known, true);
        return plain === undefined ? match : mask(edited(plain, sign, plainText(expand(rest, shell)[0] ?? '')));
      }),
    ),
  );
}

/** With what `$((10#07 + 1))` makes, and `$(printf %02d 8)` of that. */
const summed = (text: string): string =>
  text
    .replace(/\$\(\( *(?:10#)?(\d+) *([-+]) *(\d+) *\)\)/g, (_, one: string, sign: string, other: string) =>
      String(Number(one) + Number(sign + other)),
    )
    .replace(/\$\(printf (["']?)%0(\d)d\1 (\d+)\)/g, (_, _quote: string, width: string, number: string) =>
      number.padStart(Number(width), '0'),
    );

/** What `${name#start}`, `${name%end}` or `${name/this/that}` makes of a value. */
function edited(value: string, sign: string, rest: string): string {
  const isReplaced = sign.startsWith('/');
  const [, looked = '', put = ''] = (isReplaced && /^((?:\\.|[^\\/]|^\/(?=\/))*)\/(.*)$/s.exec(rest)) || [rest, rest];
  const pattern = patternSource(looked, sign === '#' ? '.*?' : '.*');
  const kept = sign === '%' ? '.*' : sign === '%%' ? '.*?' : '';
  const start = /#|^%/.test(sign) ? '^' : '';
  const end = sign.includes('%') ? '$' : '';
  const expression = new RegExp(`${start}(${kept})${pattern}${end}`, sign === '//' ? 'gs' : 's');
  return value.replace(expression, (_, before: string) => before + put.replace(/\\(.)/gs, '$1'));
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
    case 'ln':
      return operands.length === 1 ? operands.map(nameOf) : destinations(operands);
    case 'chmod':
      return MODE.test(operands[0] ?? '') ? operands.slice(1) : operands;
    case 'git':
      return writtenByGit(args, end);
    case 'sed':
    case 'perl':
      return editedInPlace(name, args);
    default:
      if (!PACKERS.has(name)) return outputFiles(name, args);
      return args.some((arg) => PACKS_NOTHING.test(arg)) ? [] : packed(operands, PACKERS.get(name));
  }
}

function writtenByGit([command = '', ...args]: readonly string[], end: number): string[] {
  switch (command) {
    case 'mv':
    case 'rm':
      // With `--cached`, the file stays.
      return args.includes('--cached') ? [] : writtenOperands(command, args);
    case 'restore':
      return /^(?:--staged|-S)$/.test(args[0] ?? '') ? [] : args.filter((arg) => !arg.startsWith('-'));
    case 'checkout':
      // What stands before may be a branch. One that stands alone is no file, and so names none that has changed.
      return end === -1 ? args.filter((arg) => !arg.startsWith('-')) : args.slice(end);
    case 'stash':
      return end === -1 ? [] : args.slice(end);
    default:
      return [];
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
  return isFolder ? sources.toReversed().map((source) => `${last}/${nameOf(source)}`) : [last];
}

/** That of a variable is known with its value. */
const nameOf = (path: string): string => basename(path).replace(/^\$\{?(\w+)\}?$/, '${$1##*/}');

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
