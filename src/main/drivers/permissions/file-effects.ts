import { basename } from 'node:path';
import { segmentOperands } from '../../../lib/commands/shell-segments.ts';
import { writtenFiles } from '../../../lib/commands/shell-targets.ts';

/** The files that a command names, as they stand there. */
interface FileEffects {
  /** What they held is gone. */
  overwrites: readonly string[];
  /** Those of them that aren't written themselves: a new file takes their place. */
  replaces?: readonly string[];
  /** Those of them that keep the rest of their text, as by `sed -i`. */
  edits?: readonly string[];
  /** What is no longer where it was. */
  moves: readonly string[];
  /** All that it may change, the former among them. Whoever isn't known to read may write. */
  writes: readonly string[];
  /** Folders in which it writes over whatever has a name that it brings along. */
  floods?: readonly string[];
  /** What it changes in its place: of a folder, all that is in it. */
  changes?: readonly string[];
  /** Folders that get files whose names nobody can tell here. */
  fills: readonly string[];
  /** An archive that is written anew, and what goes into it. */
  packs?: { archive: string; sources: readonly string[] };
  /** Each with what it leads to. */
  links?: readonly (readonly [link: string, target: string])[];
}

/** They change nothing but what their output goes to. */
const READS =
  /^(?:\.|source|cat|bat|head|tail|less|more|nl|tac|od|xxd|strings|hexdump|[ef]?grep|rg|ag|ls|eza|stat|file|test|\[\[?|wc|diff|cmp|comm|md5sum|sha\d+sum|shasum|cut|paste|tr|uniq|column|basename|dirname|realpath|readlink|du|df|tree|which|type|jq|yq|base64|ssh|ssh-add|ssh-keygen|scp|sftp|sshfs|git|docker|docker-compose|podman|kubectl|oc|cd|pushd|find|fd|code|open|xdg-open|sqlite3?|psql|mysql)$/;
/** As `black --check a.py`. A formatter leaves what the file says. */
const CHECKS = /^(?:prettier|biome|dprint|oxfmt) | (?:--check(?: |$)|-m json\.tool \S+$)/;
/** What they are given is to be found. */
const SEARCHES = /^(?:[ef]?grep|rg|ag|git|cd|ls|test|\[\[?)$/;
/** The text that they hand on names no file. */
const TAKES_TEXT = /^(?:echo|printf|export|gh)$/;
/** They change nothing in a file. What they take away is judged elsewhere. */
const CHANGES_NO_TEXT = /^(?:mkdir|touch|chmod|chown|rm|rmdir|unlink|shred)$/;
/** The last operand is written, and the others are read. */
export const COPIES = /^(?:cp|install|ln|rsync|mv)$/;
/** They copy from and to another machine, a container or a store. */
const COPIES_FAR =
  /^(?:scp|(?:docker|docker-compose|podman|kubectl|oc|aws|gsutil)(?: -\S+(?: [^\s-]\S*)?){0,8}?(?: (?:compose|container|s3)(?: -\S+(?: [^\s-]\S*)?){0,8}?)? cp) /;
/** Of a whole folder there, all that is in it. */
const BRINGS_FOLDER =
  /^(?:aws(?: -\S+(?: [^\s-]\S*)?){0,8}? s3 sync|gsutil(?: -\S+){0,8}? rsync|rclone(?: -\S+){0,8}? (?:copy|move)) /;
/** Told so, they mean the folder that they name last, and no place in it. */
const MEANS_FOLDER = /^(?:-\w*T\w*|--no-target-directory)$/;
/** Told so, a new link takes the place of one to a folder. */
const REPLACES_LINK = /^(?:-\w*[nhT]\w*|--no-(?:target-directory|dereference))$/;
/** They write over all that they are given. */
export const FILLING_PROGRAMS = 'tee|sponge|truncate|mogrify|jpegoptim|optipng|oxipng|dos2unix|unix2dos';
const FILLS = new RegExp(`^(?:${FILLING_PROGRAMS}|ed|ex|vim?|nvim|sd)$`);
/** Told so, they leave what they are given as it is. */
const WRITES_ELSEWHERE = /^(?:-path|-format|-dir|-out|--dest.*)$/;
/** So they are by whatever program is told so. */
const TOLD_TO_FILL =
  /^(?:--in-?place.*|--over-?write.*|--replace(?:-input)?|--punch-hole|--collapse-range|--zero-range|-ow|--ext(?:=.*)?)$/i;
/** They make the last operand of the others. */
const MAKES_LAST = /^(?:convert|magick|ffmpeg)$/;
/** They change files in their place when asked to. */
const EDITS = /^(?:sed|perl|ruby|g?awk|exiftool|yq|mlr)$/;
const IN_PLACE = /^(?:-[a-zA-Z0-9]*i(?:\..*|inplace)?|-I|--in-?place.*|-overwrite_original.*)$/;
/** It changes pictures in their place unless it is given another one, or only asked about them. */
const EDITS_PICTURES =
  /^sips (?!.* (?:-o|--out) )(?:.* )?(?:-[cprszZ]|--(?:crop|pad|resample|rotate|flip|set|delete|add|embed|match)\w*) /;
const PACKS = /^(?:bsd|g)?tar (?:(?:.* )?-)?\w{0,9}c\w{0,9}f (?!-)(\S+)/;
const UNPACKS_TAR = [
  /^\S+ -?\w*x| -\w*x| --(?:extract|get)/,
  / --overwrite| -\w*C| --directory/,
  /^(?:-\w*C|--directory=?)(.+)?$/,
] as const;
/** They bring files into the folder behind an option, or into the one where they run, and may write over what lies there. */
const UNPACKS: ReadonlyMap<string, readonly [unpacks: RegExp, isTold: RegExp, target: RegExp]> = new Map(
  Object.entries({
    tar: UNPACKS_TAR,
    bsdtar: UNPACKS_TAR,
    cpio: [/ -\w*i/, / -\w*u/, /^-D(.+)?$/],
    unzip: [/^unzip(?! -\w*[lptvZ])/, / -\w*o/, /^-d(.+)?$/],
    '7z': [/ [ex] /, / -aoa/, /^-o(.+)$/],
    borg: [/ extract /, / extract /, /^$/],
    restic: [/ restore /, / restore /, /^(?:-t|--target)(?:=(.+))?$/],
  }),
);
/** The output goes to the file behind this option. */
const OUTPUT: ReadonlyMap<string, RegExp> = new Map(
  Object.entries({
    curl: /^(?:-\w*o|--output)$/,
    wget: /^(?:-\w*O|--output-document)$/,
    sort: /^(?:-o|--output)$/,
    openssl: /^-out$/,
    pg_dump: /^(?:-f|--file)$/,
    git: /^--output(?:=(.+))?$/,
    'git archive': /^(?:-o|--output(?:=(.+))?)$/,
    'git bundle': /^create$/,
  }),
);
const FETCHED_INTO = /^(?:-\w*P|--directory-prefix|--output-dir)$/;
/** As most programs call it. */
const ANY_OUTPUT = /^(?:-o|-out|-sOutputFile|output|--out(?:put)?(?:[-_]?(?:file|path|document))?)(?:=(.+))?$/i;
/** What a query or a small program in another language is told to write, as in `COPY a TO 'a.csv'`. */
const WRITTEN_IN_TEXT =
  /(?:(?<![>=-])>(?!>)|\b(?:to|outfile|tee|output|once|save(?:as)?|write)\b|(?<=\s)\.(?:backup|clone)(?:\s{1,9}main)?(?=\s))\s{0,9}["']?([\w\x80-\uffff~./-]{1,400}\.\w{1,16})(?![\w(])/gi;

/** Links may lead round in circles. */
const MAX_DEPTH = 8;

export const replacesLink = (words: readonly string[]): boolean =>
  words[0] === 'ln' && words.some((word) => REPLACES_LINK.test(word));

export function fileEffects(
  written: readonly string[],
  tokens: readonly string[],
  isFolder: (name: string) => boolean,
  list: (folder: string) => readonly string[],
  matching: (pattern: string) => readonly string[],
): FileEffects {
  const words = /^(?:\S+ mogrify|git mv)(?: |$)/.test(written.join(' ')) ? written.slice(1) : fetchedCopy(written);
  const program = basename(words[0] ?? '');
  const taken = words.filter((_, at) => words[at - 1] !== '--exclude');
  // What goes into an archive stays as it is.
  const operands = segmentOperands(taken).slice(0, program === 'zip' ? 1 : undefined);
  const redirected = writtenFiles(tokens);
  const replaced = writtenFiles(tokens, { appends: false });
  const isEdit =
    (EDITS.test(program) && words.some((word) => IN_PLACE.test(word))) || EDITS_PICTURES.test(words.join(' '));
  if (TAKES_TEXT.test(program) || CHANGES_NO_TEXT.test(program))
    return { overwrites: replaced, moves: [], writes: redirected, fills: [] };
  const told = SEARCHES.test(program)
    ? []
    : Array.from(words.slice(1).join(' ').matchAll(WRITTEN_IN_TEXT), ([, name = '']) => name);
  if (EDITS.test(program) && !isEdit)
    return { overwrites: [...replaced, ...told], moves: [], writes: [...redirected, ...told], fills: [] };
  if (COPIES.test(program)) {
    const [target = program === 'ln' ? '.' : '', given] = targetOf(words, operands);
    // What a pattern finds goes under its own names. Where it finds nothing yet, any file may come.
    const sources = given.flatMap((name) => {
      const found = /[*?]/.test(name) ? matching(name) : [];
      return found.length > 0 ? found : name;
    });
    const meansFolder = words.some((word) => (program === 'ln' ? REPLACES_LINK : MEANS_FOLDER).test(word));
    // Into a folder, each goes under its own name, or all that it holds does.
    const isOpened = (source: string): boolean =>
      source.endsWith('/.') || (program === 'rsync' ? source.endsWith('/') : meansFolder && program !== 'ln');
    const broughtBy = (source: string): readonly string[] => (isOpened(source) ? list(source) : [source]);
    // What lies on another machine, or isn't there yet, may bring anything.
    const isFilled = isFolder(target) && sources.some((source) => broughtBy(source).length === 0);
    const brought = isFolder(target) ? sources.flatMap(broughtBy) : [];
    const places = isFolder(target)
      ? [...brought.map((each) => `${target}/${basename(each.replace(/^[^/:]*:/, ''))}`), ...(isFilled ? [target] : [])]
      : [target];
    // A folder that is there already is not replaced, but what both hold.
    const within = /^(?:cp|rsync)$/.test(program)
      ? brought.flatMap((each) => filesInBoth(each, `${target}/${basename(each)}`, isFolder, list))
      : [];
    const replaces =
      program === 'ln'
        ? words.some((word) => /^(?:-\w*f|--force)/.test(word))
        : !words.some((word) => /^(?:-\w*n|--no-clobber|--dry-run|--ignore-existing)$/.test(word));
    // Nobody can tell here what a folder on another machine holds.
    const floods = sources
      .filter((source) => replaces && /^[^/]+:/.test(source))
      .map((source) => (isOpened(source) ? target : `${target}/${basename(source.replace(/^[^/:]*:/, ''))}`))
      .filter(isFolder);
    const moves = program === 'mv' ? sources : [];
    return {
      overwrites: [...replaced, ...(replaces ? [...places, ...within] : [])],
      ...(program === 'mv' && { replaces: places }),
      moves,
      writes: [...redirected, ...places, ...moves, ...(meansFolder ? [target] : [])],
      floods,
      fills: isFilled ? [target] : [],
      ...(program === 'ln' && { links: places.map((link, at) => [link, sources[at] ?? ''] as const) }),
    };
  }
  if (MAKES_LAST.test(program)) {
    const made = operands.slice(1).slice(-1);
    return { overwrites: [...replaced, ...made], moves: [], writes: [...redirected, ...made], fills: [] };
  }
  const named = OUTPUT.get(words.slice(0, 2).join(' ')) ?? OUTPUT.get(program);
  const isReader = READS.test(program);
  const option = named ?? (isReader || UNPACKS.has(program) ? undefined : ANY_OUTPUT);
  const output = words.flatMap((word, at) => {
    const found = option?.exec(word);
    return found ? (found[1] ?? words[at + 1] ?? []) : [];
  });
  const fetched = fetchedBy(program, words, operands);
  const [, archive] = PACKS.exec(words.join(' ')) ?? [];
  const unpacked = unpackedBy(program, words);
  // From a file into itself.
  const twice = isReader ? [] : operands.filter((operand, at) => operands.indexOf(operand) < at);
  const appends = program === 'tee' && words.some((word) => /^(?:-\w*a|--append)/.test(word));
  const isTold = !isReader && words.some((word) => TOLD_TO_FILL.test(word));
  const filled =
    isEdit || isTold || (FILLS.test(program) && !appends && !words.some((word) => WRITES_ELSEWHERE.test(word)))
      ? operands
      : [];
  // Alone it is mostly a sign, as in `select * from a`.
  const mayBeWritten = filled.length > 0 ? operands : operands.filter((operand) => !/^(?:\*\.)?\*$/.test(operand));
  return {
    // `wget` gives it another name where there is one.
    overwrites: [...replaced, ...output, ...(program === 'curl' ? fetched : []), ...filled, ...twice, ...told],
    ...(program === 'sed' && { replaces: filled }),
    ...(isEdit && { edits: filled }),
    moves: [],
    writes: [
      ...redirected,
      ...output,
      ...fetched,
      ...((isReader && !isEdit) || named || CHECKS.test(words.join(' ')) ? [] : mayBeWritten.flatMap(partsOf)),
    ],
    floods: unpacked?.isTold ? [unpacked.folder] : [],
    changes: filled,
    fills: unpacked ? [unpacked.folder] : [],
    ...(archive && { packs: { archive, sources: operands.filter((operand) => operand !== archive) } }),
  };
}

/** Of the files by the same names in two folders, the first that are found. */
function filesInBoth(
  source: string,
  target: string,
  isFolder: (name: string) => boolean,
  list: (folder: string) => readonly string[],
  depth = 0,
): string[] {
  if (depth > MAX_DEPTH || !isFolder(target)) return [];
  const brought = new Set(list(source));
  const both = list(target).filter((name) => brought.has(name));
  const files = both.map((name) => `${target}/${name}`).filter((path) => !isFolder(path));
  if (files.length > 0) return files;
  for (const name of both) {
    const found = filesInBoth(`${source}/${name}`, `${target}/${name}`, isFolder, list, depth + 1);
    if (found.length > 0) return found;
  }
  return [];
}

/** Files that are named as in their addresses: `curl` does so with the option by which `wget` is given a name. */
function fetchedBy(program: string, words: readonly string[], operands: readonly string[]): string[] {
  const hasOption = words.some((word) => /^(?:-\w*O|--(?:remote-name|output-document))/.test(word));
  if (program !== (hasOption ? 'curl' : 'wget')) return [];
  const at = words.findIndex((word) => FETCHED_INTO.test(word)) + 1;
  const place = at > 0 ? words[at] : '.';
  return operands
    .filter((operand) => operand.includes('/'))
    .map((address) => `${place}/${basename(address.replace(/[?#].*/s, ''))}`);
}

/** What is fetched, as the copy that it becomes here. What is sent changes nothing. */
function fetchedCopy(words: readonly string[]): readonly string[] {
  const line = words.join(' ');
  const isFolder = BRINGS_FOLDER.test(line);
  if (!isFolder && !COPIES_FAR.test(line)) return words;
  const at = words.findLastIndex((word) => word.includes(':'));
  const [source = '', target = '-'] = words.slice(at);
  if (at <= 0 || /^-|[<>]/.test(target)) return words;
  return isFolder ? ['rsync', `${source}/`, target] : ['cp', source, target];
}

function unpackedBy(program: string, words: readonly string[]): { folder: string; isTold: boolean } | undefined {
  const [unpacks, overwrites, target] = UNPACKS.get(program) ?? [];
  const line = words.join(' ');
  if (!unpacks?.test(line) || !overwrites || !target) return undefined;
  const at = words.findIndex((word) => target.test(word));
  return {
    folder: at < 0 ? '.' : (target.exec(words[at] ?? '')?.[1] ?? words[at + 1] ?? '.'),
    isTold: overwrites.test(line),
  };
}

function targetOf(words: readonly string[], operands: readonly string[]): [string | undefined, readonly string[]] {
  const at = words.findIndex((word) => /^(?:-\w*t|--target-directory)$/.test(word)) + 1;
  const given = at > 0 ? words[at] : undefined;
  if (given !== undefined) return [given, operands.filter((operand) => operand !== given)];
  return operands.length > 1 ? [operands.at(-1), operands.slice(0, -1)] : [undefined, operands];
}

/** As in `of=file`. */
const partsOf = (operand: string): string[] => [operand, ...operand.split('=').slice(1)];
