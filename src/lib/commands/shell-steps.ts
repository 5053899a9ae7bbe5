import { isWindowsPath } from '../path-text.ts';
import { entersFolder, type PossibleFolders, type ResolveOperand, segmentFolders } from './shell-folders.ts';
import { commandWords, segmentReferences, type ShellSegment, shellSegments } from './shell-segments.ts';
import { commandName, destructiveSegmentRemovals } from './shell-targets.ts';
import { WRAPPER_NAMES } from './wrapped-command.ts';

/** What one command of a chain does, as far as its words prove it. */
export type StepEffect =
  | { kind: 'enters'; operands: readonly string[] }
  | { kind: 'removes'; operands: readonly string[]; found?: FoundFiles }
  /** Git removes what it doesn't track, also what it ignores when asked to. */
  | { kind: 'cleans'; ignored: boolean }
  /** `moves` can put a link in the place of a folder. */
  | { kind: 'writes'; operands: readonly string[]; moves: boolean }
  /** Without operands, in its folder. */
  | { kind: 'reads'; operands: readonly string[] }
  /** A program of its own: it can do anything, but leaves the shell as it is. `strays` when an option can lead it elsewhere. */
  | { kind: 'runs'; strays: boolean }
  /** What runs is hidden, or changes the meaning of what follows. `isProgram` when it is a file in a process of its own. */
  | { kind: 'hides'; isProgram?: boolean };

/** What `find` looks for in these folders, if that has one name or ending. */
export interface FoundFiles {
  folders: readonly string[];
  name: string;
}

export interface ShellStep {
  segment: ShellSegment;
  folders: PossibleFolders;
  effect: StepEffect;
  redirectTargets: readonly string[];
}

const SHELL_INTERPRETERS: ReadonlySet<string> = new Set([
  'sh',
  'bash',
  'zsh',
  'dash',
  'ksh',
  'fish',
  'ash',
  'csh',
  'tcsh',
  'cmd',
  'pwsh',
  'powershell',
  'python',
  'python2',
  'python3',
  'node',
  'nodejs',
  'bun',
  'deno',
  'ruby',
  'perl',
  'php',
  'lua',
  'osascript',
  'awk',
  'gawk',
  'sed',
]);
const RUNS_FILE =
  /^(?:(?:ba|z)?sh|node|bun|deno|ruby|perl|php|python[\d.]*) (?:-m \w|[\w\x80-\uffff./][\w\x80-\uffff./-]*\.\w+(?: |$))/;
const OTHER_WRAPPERS = ['su', 'script', 'nsenter', 'ssh', 'at', 'batch', 'start'];
/** They change the shell itself or begin a construct that goes on in the next step. */
const SHELL_WORDS = [
  'eval',
  'source',
  '.',
  'trap',
  'alias',
  'unalias',
  'export',
  'declare',
  'typeset',
  'local',
  'readonly',
  'unset',
  'set',
  'shopt',
  'setopt',
  'unsetopt',
  'enable',
  'hash',
  'read',
  'mapfile',
  'readarray',
  'getopts',
  'let',
  'popd',
  'dirs',
  'chdir',
  'autoload',
  'emulate',
  'zmodload',
  'noglob',
  'nocorrect',
  'compgen',
  'complete',
  'fc',
  'and',
  'or',
  'not',
  'begin',
  'end',
  'functions',
  'abbr',
  '!',
  '[[',
  'coproc',
  'if',
  'then',
  'elif',
  'else',
  'fi',
  'for',
  'foreach',
  'select',
  'while',
  'until',
  'do',
  'done',
  'case',
  'esac',
  'function',
  'repeat',
];
const HIDING: ReadonlySet<string> = new Set([
  ...SHELL_INTERPRETERS,
  ...WRAPPER_NAMES,
  ...OTHER_WRAPPERS,
  ...SHELL_WORDS,
]);

/** Variables that no command below takes a path, a program or another meaning from. */
const HARMLESS_VARIABLE = /^(?:CI|DEBUG|NODE_ENV|NO_COLOR|FORCE_COLOR|TERM|TZ|LANG|LC_[A-Z]+)=/;

const MAX_STEPS = 256;

interface KnownCommand {
  kind: 'writes' | 'reads';
  /** Options that name no file, follow no link and run nothing. */
  options: RegExp;
  /** So many first operands are texts. */
  texts: number;
}

const ANY = /^-/;
const flags = (letters: string, ...words: string[]): RegExp =>
  new RegExp(`^-(?:[${letters}\\d,]+|-(?:${['help', 'version', ...words].join('|')}))$`);
const reads = (options: RegExp, texts = 0): KnownCommand => ({ kind: 'reads', options, texts });
const writes = (options: RegExp): KnownCommand => ({ kind: 'writes', options, texts: 0 });
const GREP = reads(
  /^-(?:[EFGPabchHilLnoqrsvwxzABCm\d]+|-(?:color|colour|include|exclude|exclude-dir)(?:=.*)?|-(?:count|ignore-case|line-number|recursive))$/,
  1,
);

const KNOWN_COMMANDS: ReadonlyMap<string, KnownCommand> = new Map([
  ...['echo', 'printf', 'true', 'false', ':', 'sleep', 'pwd', 'whoami', 'seq', 'tr'].map(
    (name) => [name, reads(name === 'printf' ? /^(?!)/ : ANY, Infinity)] as const,
  ),
  ...[
    'cat',
    'head',
    'tail',
    'cut',
    'nl',
    'tac',
    'rev',
    'stat',
    'cmp',
    'basename',
    'dirname',
    'realpath',
    'readlink',
    'test',
    '[',
  ].map((name) => [name, reads(ANY)] as const),
  ...['grep', 'egrep', 'fgrep'].map((name) => [name, GREP] as const),
  ...['md5sum', 'sha1sum', 'sha256sum', 'sha512sum'].map((name) => [name, reads(flags('bctwz'))] as const),
  ['ls', reads(flags('aAbBcCdfFghiklmnopqrRsStuUvwxXZ', 'all', 'almost-all', 'recursive', 'human-readable'))],
  ['du', reads(flags('abchkmsSx', 'max-depth=\\d+'))],
  ['tree', reads(flags('adfhpsugDFCiL'))],
  ['wc', reads(flags('clmwL'))],
  ['sort', reads(flags('bdfghinruVcszMRk'))],
  ['file', reads(flags('bikLz'))],
  ['mkdir', writes(flags('pv', 'parents'))],
  ['touch', writes(flags('acm'))],
  ['tee', writes(flags('ai', 'append'))],
  ['cp', writes(flags('finpuv', 'force'))],
  ['mv', writes(flags('finuv', 'force'))],
]);

/**
 * The steps of a command line, for proofs about them. Nothing when any part could mean something else to some shell:
 * variables, substitutions, braces, subshells, line breaks and escapes.
 */
export function shellSteps(written: string, cwd: string, resolve: ResolveOperand): ShellStep[] | undefined {
  // The end of what `find` runs for each file.
  const command = isWindowsPath(cwd) ? written : written.replace(/(?<=\s\{\}\s{1,9})\\;(?=\s|$)/g, '+');
  if (/[$`()]|\{(?!\}\s)|(?<!\s\{)\}|(?!\t)\p{Cc}/u.test(command)) return undefined;
  // On Windows a backslash parts folders, but some shells there drop it, and others expand or join by these signs.
  if (isWindowsPath(cwd) ? /[%^,!']|\\(?![\w-])/.test(command) : command.includes('\\')) return undefined;
  // An empty word is in no token, so the file behind it would pass for the pattern.
  if (/grep.*(?:""|'')/.test(command)) return undefined;
  const segments = shellSegments(command);
  if (segments === undefined || segments.length === 0 || segments.length > MAX_STEPS) return undefined;
  const folders = segmentFolders(segments, cwd, resolve);
  const steps: ShellStep[] = [];
  for (const [index, segment] of segments.entries()) {
    const references = segmentReferences(segment.tokens);
    const effect = references && stepEffect(references.tokens);
    if (effect === undefined) return undefined;
    // After it, every name could mean something else.
    const last = steps.at(-1)?.effect;
    const isHidden = last?.kind === 'hides' && !last.isProgram;
    steps.push({
      segment,
      folders: folders[index] ?? [],
      effect: isHidden ? { kind: 'hides' } : effect,
      redirectTargets: references?.redirectTargets ?? [],
    });
  }
  return steps;
}

/** What a simple command does; nothing when it has no command word. */
export function stepEffect(tokens: readonly string[]): StepEffect | undefined {
  const { words: written, variables } = commandWords(tokens);
  const words = written[0] === 'npx' && /^(?:rimraf|del-cli)$/.test(written[1] ?? '') ? written.slice(1) : written;
  if (words.length === 0) return undefined;
  if (!variables.every((variable) => HARMLESS_VARIABLE.test(variable))) return { kind: 'hides' };
  const name = commandName(words);
  if (HIDING.has(name) || /^python[\d.]*$/.test(name))
    return { kind: 'hides', isProgram: RUNS_FILE.test(`${name} ${words.slice(1, 3).join(' ')}`) };
  if (entersFolder(words)) return { kind: 'enters', operands: words.slice(1).filter((word) => !word.startsWith('-')) };
  const removal = destructiveSegmentRemovals(words);
  if (removal === 'unknown') return { kind: 'hides' };
  if (removal === 'working-directory') return { kind: 'cleans', ignored: words.some((word) => /^-\w*x/i.test(word)) };
  if (removal !== undefined) {
    const found = name === 'find' ? foundFiles(words) : undefined;
    return { kind: 'removes', operands: removal, ...(found && { found }) };
  }
  return name === 'find' ? { kind: 'reads', operands: findFolders(words) } : knownEffect(name, words);
}

function knownEffect(name: string, words: readonly string[]): StepEffect {
  const known = KNOWN_COMMANDS.get(name);
  if (known === undefined) return { kind: 'runs', strays: false };
  const end = words.includes('--') ? words.indexOf('--') : words.length;
  const options = words.slice(1, end).filter((word) => /^-./.test(word));
  // `printf -v` sets a variable.
  if (!options.every((option) => known.options.test(option)))
    return name === 'printf' ? { kind: 'hides' } : { kind: 'runs', strays: true };
  const named = [...words.slice(1, end).filter((word) => !word.startsWith('-')), ...words.slice(end + 1)].slice(
    known.texts,
  );
  if (known.kind === 'reads') return { kind: 'reads', operands: named };
  // Into a folder, a file goes under its own name, and a link of that name would be followed.
  const copies =
    name === 'cp'
      ? named
          .slice(0, -1)
          .map((source) => `${named.at(-1)}/${source.split(/[\\/]/).findLast((part) => part !== '') ?? ''}`)
      : [];
  return { kind: 'writes', operands: [...named, ...copies], moves: name === 'mv' };
}

function foundFiles(words: readonly string[]): FoundFiles | undefined {
  const at = words.findIndex((word) => /^-(?:i?name|delete|exec\w*)$/.test(word));
  const [before = '', test = '', name = ''] = words.slice(at - 1);
  const folders = findFolders(words);
  return !test.endsWith('name') || /^(?:!|-not)$/.test(before) || words.some((word) => /^(?:-P|-or?|,)$/.test(word))
    ? undefined
    : { folders: folders.length > 0 ? folders : ['.'], name };
}

function findFolders(words: readonly string[]): string[] {
  const options = words.findIndex((word, index) => index > 0 && word.startsWith('-'));
  return words.slice(1, options < 0 ? words.length : options);
}
