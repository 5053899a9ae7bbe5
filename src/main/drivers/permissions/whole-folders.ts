import { globMatcher } from '../../../lib/glob-matcher.ts';
import { isWithinDirectory, parentPath, resolvePath } from '../../../lib/path-text.ts';
import type { PolicyFiles } from '../../../lib/types/permission.ts';
import { allSegments, segmentOperands, type ShellSegment } from '../../../lib/commands/shell-segments.ts';
import { SHELL } from './command-patterns.ts';
import { commandWordsOf } from './command-words.ts';
import { COPIES, ELSEWHERE, sentFiles, sentOn } from './leaving-data.ts';
import { addedPlaces, isNewToGit } from './git-repository.ts';
import { enter, type FileReader, type Step } from './script-steps.ts';
import { placesOf } from './touched-places.ts';

/** They show what is in each file that they are given. */
const SHOWS = /^(?:cat|bat|less|more|head|tail|base64|xxd|strings)$/;
/** So do these, unless they write in place. */
const PRINTS = /^(?:jq|sed|awk)$/;
const SEARCHES = /^(?:[ef]?grep|rg)$/;
/** They hold no secrets of the user's, and more files than all others. */
const OF_TOOLS = /^(?:node_modules|\.git|\.?venv|vendor|site-packages)$/;
const MAX_FOLDERS = 2_000;
/** That one step takes. */
const MAX_TAKEN = 64;

/** A folder that a command takes with the hidden files in it. */
interface WholeFolder {
  path: string;
  /** The command shows what they hold, or brings them to another machine. Else only the user's own folder counts. */
  isOpened: boolean;
  /** With the folders in it. */
  isDeep: boolean;
}

/** A folder that is shown, searched or sent as a whole, or by a pattern, with the secret files in it. */
export function openedFolder(step: Step, reader: FileReader, inScript: boolean): string | undefined {
  const { words, folder, segment, later } = step;
  const { files, home, isOutside, isSecret } = reader;
  const isMeant = (file: string): boolean => (!inScript || isOutside(file)) && isSecret(file);
  const describe = (secret: string): string =>
    `${inScript ? 'The script that this starts' : 'This command'} uses a folder with a file that may hold secrets: ${secret}`;
  const shown = placesOf(shownPatterns(segment), step, reader).find(isMeant);
  if (shown !== undefined) return describe(shown);
  const leavesOut = leftOutBy(words);
  const added = addedPlaces(words);
  const textOf = (file: string): string =>
    `${files.read(file) ?? ''}\n${(reader.written.get(file) ?? '').replace(/ >{1,2} ?\S+$/gm, '')}`;
  // With the next push it leaves.
  const isTaken = (file: string): boolean =>
    added === undefined || (isNewToGit(file, added.isForced, { files, home, textOf }) && !isPlainSetting(file, files));
  const leadsToUser = (link: string): boolean => {
    const target = files.realPath(link);
    return target !== undefined && isOutside(target) && (isSecret(target) || isWithinDirectory(target, home));
  };
  // Codex leaves some behind that have the name of one with secrets.
  const isEmptyFolder = (path: string): boolean =>
    files.list(path).length === 0 && files.folders(parentPath(path)).includes(path.slice(path.lastIndexOf('/') + 1));
  for (const followed of followedFolders(words, later[0]).slice(0, MAX_TAKEN)) {
    const path = enter(folder, followed, home);
    const link = (path === undefined ? [] : foldersIn(path, files))
      .flatMap((place) => files.links(place).map((name) => resolvePath(place, name)))
      .find(leadsToUser);
    if (link !== undefined) return describe(link);
  }
  for (const taken of wholeFolders(segment, later).slice(0, MAX_TAKEN)) {
    const named = enter(folder, taken.path, home);
    // A link in somebody else's folder may lead to all that the user has.
    const path = named && (files.realPath(named) ?? named);
    // One that is secret itself is asked for by its name.
    if (path === undefined || isSecret(path) || leavesOut(taken.path)) continue;
    const holdsHome = isWithinDirectory(path, home) && isOutside(path);
    if (!taken.isOpened && !holdsHome) continue;
    // Git takes what is in them one by one.
    const secretFolders = files
      .folders(home)
      .map((name) => resolvePath(home, name))
      .filter(isSecret);
    const places = holdsHome ? [path, home, ...secretFolders] : taken.isDeep ? foldersIn(path, files) : [path];
    const isLeftOut = (file: string): boolean =>
      file
        .slice(path.length + 1)
        .split('/')
        .some(leavesOut);
    const secret = places
      .flatMap((place) => files.list(place).map((name) => resolvePath(place, name)))
      .find((file) => isMeant(file) && !isLeftOut(file) && isTaken(file) && !isEmptyFolder(file));
    if (secret !== undefined) return describe(secret);
  }
  return undefined;
}

const IS_SHELL = new RegExp(`^(?:${SHELL})$`);
/** They print the names of files. */
const LISTS = /^(?:find|fd|ls|git (?:ls-files|diff|grep)|rg|[ef]?grep -\w*[lL]\w*)(?: |$)/;

/** As `find . -exec sh -c 'wc -l {}' ';'` and `ls | xargs -I% sh -c 'wc -l %'` do with a file called `$(date)`. */
export function nameRunBy(step: Step, { files, home }: FileReader): string | undefined {
  const { words, folder, sources } = step;
  const { tokens } = step.segment;
  const [, chosen] = / xargs (?:.* )?-\w*I ?(\S+)/.exec(` ${tokens.join(' ')}`) ?? [];
  const placed = chosen ?? '{}';
  const texts = tokens.filter(
    (token, at) =>
      IS_SHELL.test(tokens[at - 2] ?? '') && /^-\w*c$/.test(tokens[at - 1] ?? '') && token.includes(placed),
  );
  const lists = (chosen === undefined ? [words] : sources.map(commandWordsOf)).find((each) =>
    LISTS.test(each.join(' ')),
  );
  if (lists === undefined || texts.length === 0) return undefined;
  const [program = ''] = lists;
  const listed = /^(?:find|ls)$/.test(program) ? listedFolders(lists) : ['.'];
  const places = listed.flatMap((name) => enter(folder, name.replace(/[^/]*[*?].*/s, '') || '.', home) ?? []);
  const isDeep = program !== 'ls' || lists.some((word) => /^-\w*R/.test(word));
  const patterns = lists.filter((word, at) =>
    program === 'find' ? /^-i?name$/.test(lists[at - 1] ?? '') : at > 0 && /[*?]/.test(word),
  );
  const isChosen =
    patterns.length === 0 || lists.some((word) => /^(?:!|-not|-o|-or)$/.test(word))
      ? () => true
      : globMatcher(...patterns.map((pattern) => pattern.slice(pattern.lastIndexOf('/') + 1).toLowerCase()));
  const name = (isDeep ? places.flatMap((place) => foldersIn(place, files)) : places)
    .flatMap((place) => files.list(place))
    .find((each) => isChosen(each.toLowerCase()) && texts.some((text) => runsPart(text, placed, each)));
  return name && `A file's name would run as a part of this command: ${name}`;
}

/** Whether a shell finds a command in a name that is put into its text. Most signs mean nothing between quotes. */
function runsPart(text: string, placed: string, name: string): boolean {
  if (!/[$`;|&\n]/.test(name)) return false;
  const stepsWith = (each: string): number => allSegments(text.replaceAll(placed, () => each)).length;
  const isLiteral = !name.includes("'") && !text.replace(/'[^']*'/g, '').includes(placed);
  return (/\$\(|`/.test(name) && !isLiteral) || stepsWith(name) > stepsWith('name');
}

/** Many projects share one that says how to install, and holds no sign-in. */
const isPlainSetting = (file: string, files: PolicyFiles): boolean =>
  file.endsWith('/.npmrc') && !/_auth|_password/i.test(files.read(file) ?? '_auth');

/** As in `cat ~/.kube/*`. */
function shownPatterns(step: ShellSegment): string[] {
  const words = commandWordsOf(step);
  const [name = ''] = words;
  const shows = SHOWS.test(name) || (PRINTS.test(name) && !words.some((word) => /^-\w*i/.test(word)));
  return shows ? segmentOperands(words).filter((operand) => /[*?]/.test(operand)) : [];
}

/** Of one step, with those behind it. */
function wholeFolders(step: ShellSegment, later: readonly ShellSegment[]): WholeFolder[] {
  const words = commandWordsOf(step);
  const [name = ''] = words;
  const operands = segmentOperands(words);
  const has = (letters: string): boolean => words.some((word) => new RegExp(`^-\\w*[${letters}]`).test(word));
  const taken = (paths: readonly string[], isOpened: boolean, isDeep = true): WholeFolder[] =>
    paths.map((path) => ({ path, isOpened, isDeep }));

  // The first word needs no dash.
  const isCreating = words.some(
    (word, at) => /^(?:-[a-zA-Z]*c|--create$)/.test(word) || (at === 1 && /^[a-zA-Z]*c/.test(word)),
  );
  if (name === 'tar' && isCreating) {
    const from = words.indexOf('-C') + 1;
    const inside = operands.map((operand) =>
      from > 0 && !/^[~/]/.test(operand) ? `${words[from]}/${operand}` : operand,
    );
    return taken(inside, sendAway(later));
  }
  if (name === 'git') return taken(addedPlaces(words)?.places ?? [], true);
  if (name === 'zip' && has('r')) return taken(operands, sendAway(later));
  if (COPIES.test(name)) return taken(operands.slice(0, -1), ELSEWHERE.test(operands.at(-1) ?? ''));
  if (name === 'cp' && has('rRa')) return taken(operands.slice(0, -1), false);
  if (SEARCHES.test(name) && (name === 'rg' ? has('u.') || words.includes('--hidden') : has('rR')))
    return taken(operands.slice(1), false);
  if (name === 'docker' || name === 'podman')
    return taken(
      words.flatMap((word, at) =>
        /^(?:-v|--volume)$/.test(words[at - 1] ?? '')
          ? word.replace(/:.*/s, '')
          : (/\b(?:src|source)=([^,]+)/.exec(word)?.[1] ?? []),
      ),
      false,
    );
  const isListed =
    (name === 'find' && !words.some((word) => /^-i?(?:name|path|wholename|regex)$/.test(word))) ||
    (name === 'ls' && has('aA'));
  if (!isListed || !givesFilesToShow(words, later[0])) return [];
  return taken(listedFolders(words), true, name === 'find');
}

/** Those that `find` and `ls` go through. */
function listedFolders(words: readonly string[]): readonly string[] {
  const end = words.findIndex((word, at) => at > 0 && words[0] === 'find' && word.startsWith('-'));
  const listed = segmentOperands(end < 0 ? words : words.slice(0, end));
  return listed.length > 0 ? listed : ['.'];
}

/** Folders that are searched, shown or packed with all that the links in them lead to. */
function followedFolders(words: readonly string[], next: ShellSegment | undefined): readonly string[] {
  // Whatever shows a file follows the links that are found, too.
  const isListed = words[0] === 'find' ? !/ -type f\b/.test(words.join(' ')) : words[0] === 'ls';
  if (isListed && givesFilesToShow(words, next)) return listedFolders(words);
  // An archive for somebody else would hold what they lead to.
  if (words[0] === 'zip') return isZippedWithTargets(words) ? segmentOperands(words).slice(1) : [];
  const follows = /^[ef]?grep$/.test(words[0] ?? '') ? /^(?:-\w*R|--dereference-recursive$)/ : /^(?:-\w*L|--follow$)/;
  if (!SEARCHES.test(words[0] ?? '') || !words.some((word) => follows.test(word))) return [];
  const places = segmentOperands(words).slice(1);
  return places.length > 0 ? places : ['.'];
}

const isZippedWithTargets = (words: readonly string[]): boolean =>
  words.some((word) => /^-\w*r|^--recurse-paths$/.test(word)) &&
  !words.some((word) => /^-\w*y|^--symlinks$/.test(word));

/** As in `find . -type f -exec cat {} +` and `ls -A | xargs -n1 cat`. */
function givesFilesToShow(words: readonly string[], next: ShellSegment | undefined): boolean {
  const run = words.findIndex((word) => /^-(?:exec|ok)/.test(word)) + 1;
  if (run > 0) return SHOWS.test(words[run] ?? '');
  return next?.joint === '|' && next.tokens[0] === 'xargs' && next.tokens.slice(1, 5).some((word) => SHOWS.test(word));
}

/** What comes before these steps goes through a pipe, or they send a file. */
const sendAway = (later: readonly ShellSegment[]): boolean =>
  sentOn(later) !== undefined || later.some((step) => sentFiles(commandWordsOf(step), step, [], step.text).length > 0);

/** A folder with those in it, the upper ones first. */
function foldersIn(path: string, files: PolicyFiles): string[] {
  const found = [path];
  for (const folder of found) {
    if (found.length >= MAX_FOLDERS) break;
    for (const name of files.folders(folder)) if (!OF_TOOLS.test(name)) found.push(resolvePath(folder, name));
  }
  return found;
}

/** Tells which names a command leaves out. What git ignores is hardly ever named one by one. */
function leftOutBy(words: readonly string[]): (name: string) => boolean {
  if (words.some((word) => /^--(?:exclude-(?:from|vcs)|filter|files-from)/.test(word))) return () => true;
  const patterns = words.flatMap((word, at) => {
    const given = /^(?:--exclude|-x)(?:=(.*))?$/s.exec(word);
    return given === null ? [] : (given[1] ?? words[at + 1] ?? '').replace(/^\.?\/|\/$/g, '');
  });
  return globMatcher(...patterns);
}
