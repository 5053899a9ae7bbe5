import { basename } from 'node:path';
import { globMatcher, withoutBraces } from '../../../lib/glob-matcher.ts';
import { isWithinDirectory, parentPath, resolvePath } from '../../../lib/path-text.ts';
import { writtenFiles } from '../../../lib/commands/shell-targets.ts';
import type { PolicyFiles } from '../../../lib/types/permission.ts';
import { LANGUAGE } from './command-patterns.ts';
import { COPIES, fileEffects, replacesLink } from './file-effects.ts';
import { givesRights } from './guarded-files.ts';
import { filesBesideChanges } from './program-texts.ts';
import { followed } from './protected-paths.ts';
import { enter, type FileReader, type Step } from './script-steps.ts';

const PATCHES = /^(?:patch|git (?:-C \S+ )?(?:apply|am))(?: |$)/;
const PATCHED_FOLDER = / (?:-d|--directory)[ =]?(\S+)/;
const PATCHED = /^\+\+\+ (?:b\/)?([^\t\n]{1,400})/gm;
const RUNS_PROGRAM = new RegExp(`^(?:\\S*/)?(?:${LANGUAGE}|[gmn]?awk|rails (?:r|runner)|php artisan tinker) `);
/** A file whose name only the shell knows, as in `~/$name`, or that is yet to be found. */
const IN_FOLDER = /^([^$`*?]+)\/(?:[^/]*(?:[$`]|\{\})|\*$)/;
const MAX_MATCHES = 500;
/** What is longer is data. */
const MAX_PATTERN = 300;
const MAX_PATTERNS = 64;
const DELETES = /^(?:del-cli|shx|shred|srm|truncate)$/;

/** The removal in a command, whatever its name is, as in `/bin/r? -rf a`. */
export function removalIn(words: readonly string[]): readonly string[] {
  const [first = ''] = words;
  if (DELETES.test(first)) return ['rm', ...words.slice(words[1] === 'rm' ? 2 : 1)];
  const isHidden = /^[$`]|[*?]/.test(first) && words.some((word) => /^-(?=\w*r)(?=\w*f)\w+$/i.test(word));
  return isHidden ? ['rm', ...words.slice(1)] : words;
}

/** Where a removal takes something away. Of a pattern, some name in its folder; only the end of a path may be a link. */
export function removedPlace(
  folder: string | undefined,
  operand: string,
  { files, home }: FileReader,
): string | undefined {
  const at = operand.search(/[*?[{$`]/);
  const parent = operand.slice(0, operand.lastIndexOf('/', at) + 1);
  const named = at < 0 ? operand : operand === `${parent}*` ? parent || './' : `${parent}…`;
  const path = enter(folder, named, home);
  if (path === undefined) return undefined;
  return /(?:^|\/)\.{0,2}$/.test(named)
    ? followed(path, files)
    : resolvePath(followed(parentPath(path), files), basename(path));
}

/** The file of a name, or those of a pattern. */
export function filesNamed(
  folder: string | undefined,
  operand: string,
  { files, home }: Pick<FileReader, 'files' | 'home'>,
): string[] {
  const at = operand.search(/[*?]/);
  const start = at < 0 ? operand.length : operand.lastIndexOf('/', at) + 1;
  const path = enter(folder, operand.slice(0, start) || '.', home);
  let found = path === undefined ? [] : [path];
  for (const name of operand.slice(start).split('/').filter(Boolean)) {
    const matches = globMatcher(name);
    // Hidden names are matched by a point alone.
    const isMeant = (each: string): boolean => matches(each) && (!each.startsWith('.') || name.startsWith('.'));
    const all = found.flatMap((place) =>
      (/[*?]/.test(name) ? files.list(place).filter(isMeant) : [name])
        .map((each) => resolvePath(place, each))
        .concat(name === '**' ? foldersBelow(place, files) : []),
    );
    found = [...new Set(all)].slice(0, MAX_MATCHES);
  }
  return found;
}

/** A folder with those in it that a pattern goes through. */
function foldersBelow(path: string, files: PolicyFiles): string[] {
  const found = [path];
  for (const folder of found) {
    if (found.length >= MAX_MATCHES) break;
    for (const name of files.folders(folder))
      if (!/^(?:\..*|node_modules)$/.test(name)) found.push(resolvePath(folder, name));
  }
  return found;
}

export function effectsOf(step: Step, reader: FileReader): ReturnType<typeof fileEffects> {
  const effects = fileEffects(
    COPIES.test(step.words[0] ?? '') ? step.words.flatMap((word) => withoutBraces(word, MAX_PATTERNS)) : step.words,
    step.segment.tokens,
    (name) => {
      const path = placeOf(name, step, reader);
      if (name.endsWith('/')) return true;
      if (replacesLink(step.words) && reader.files.isLink(enter(step.folder, name, reader.home) ?? '')) return false;
      return path !== undefined && isFolder(path, reader);
    },
    (name) => reader.files.list(placeOf(name, step, reader) ?? ''),
    (pattern) => filesNamed(step.folder, pattern, reader),
  );
  const unnamed = [...effects.overwrites, ...writtenFiles(step.segment.tokens)].flatMap(
    (name) => IN_FOLDER.exec(name)?.[1] ?? [],
  );
  return {
    ...effects,
    writes: [...effects.writes, ...patchedBy(step, reader), ...namedByProgram(step)],
    fills: [...effects.fills, ...unnamed],
  };
}

/** Whether somebody's own rules are among the files that a new one may take the place of. */
export const holdsRights = (folder: string, { files, home, isAppFile }: FileReader): boolean =>
  isWithinDirectory(folder, home) ||
  files
    .list(folder)
    .map((name) => resolvePath(folder, name))
    .some((path) => givesRights(path, true) || isAppFile(path));

/**
 * Where a move puts each file. One whose new name only the shell can tell counts as keeping its own. Several go into a folder,
 * also into one that the command has yet to make, unless they go one by one.
 */
export function movedBy(step: Step, reader: FileReader, isOneByOne = false): { from: string; to: string }[] {
  const { moves, replaces = [] } = effectsOf(step, reader);
  // A link goes without what it leads to.
  const isLink = (name: string): boolean => reader.files.isLink(enter(step.folder, name, reader.home) ?? '');
  const all = moves.map((name) =>
    isLink(name) ? [] : placesOf([name], step, reader).filter((path) => exists(path, reader)),
  );
  return all.flatMap((sources, at) =>
    sources.flatMap((from) => {
      const name = replaces[at] ?? replaces[0] ?? '';
      const folder = name.replace(/[^/]*[$`*?].*$/s, '');
      const isFolder = folder !== name || (!isOneByOne && (sources.length > 1 || moves.length > replaces.length));
      const to = enter(step.folder, isFolder ? `${folder || '.'}/${basename(from)}` : name, reader.home);
      return to === undefined ? [] : { from, to };
    }),
  );
}

/** Notes for the steps behind it where the links lead that a step makes, and which only copies it moves into the project. */
export function noteLinks(step: Step, reader: FileReader): void {
  const { words, folder } = step;
  for (const { from, to } of movedBy(step, reader)) {
    if (!reader.isLost(from) || exists(to, reader)) continue;
    reader.linked.set(to, from);
    if (!reader.isOutside(to)) reader.brought.add(to);
  }
  if (words[0] !== 'ln') return;
  const isFromLink =
    words.some((word) => /^(?:-\w*s|--symbolic)/.test(word)) && !words.some((word) => /^-\w*r/.test(word));
  for (const [link, target] of effectsOf(step, reader).links ?? []) {
    const path = enter(folder, link, reader.home);
    const place = path && enter(isFromLink ? parentPath(path) : folder, target, reader.home);
    if (path !== undefined && place !== undefined) reader.linked.set(path, followed(place, reader.files));
  }
}

/** The files that a patch names, wherever it comes from. */
function patchedBy(step: Step, reader: FileReader): string[] {
  const {
    words,
    segment,
    sources: [source],
  } = step;
  if (!PATCHES.test(words.join(' '))) return [];
  const given = [...words.slice(1), ...(source?.tokens ?? [])].flatMap((word) => placeOf(word, step, reader) ?? []);
  const texts = [segment.input, source?.input, ...given.map((path) => reader.files.read(path))];
  const [, into = '.'] = PATCHED_FOLDER.exec(words.join(' ')) ?? [];
  return texts.flatMap((text = '') => Array.from(text.matchAll(PATCHED), ([, name = '']) => `${into}/${name}`));
}

/** As in `python3 -c "for f in ['a.json']: open(f, 'w')"`. Longer programs mostly change texts that name files, too. */
const namedByProgram = ({ words }: Step): string[] =>
  RUNS_PROGRAM.test(words.join(' '))
    ? words
        .slice(1)
        .filter((word) => /[\s(]/.test(word))
        .flatMap(filesBesideChanges)
    : [];

/** Where names lead, also through links. A pattern that matches nothing may stand for a new file. */
export const placesOf = (names: readonly string[], step: Step, reader: FileReader): string[] =>
  names
    .flatMap((name) => (name.length > MAX_PATTERN ? name : withoutBraces(name, MAX_PATTERNS)))
    .flatMap((name) => {
      const found = name === '' || name.startsWith('/dev/') ? [] : filesNamed(step.folder, name, reader);
      return found.length > 0
        ? found.map((path) => followed(path, reader.files))
        : (placeOf(name.replace(/[*?]/g, '…'), step, reader) ?? []);
    });

/** Where a name leads, also through links. */
export function placeOf(name: string, { folder }: Step, { files, home }: FileReader): string | undefined {
  const path = name === '' || name.startsWith('/dev/') ? undefined : enter(folder, name, home);
  return path && followed(path, files);
}

export const exists = (path: string, { files }: Pick<FileReader, 'files'>): boolean =>
  files.realPath(path) !== undefined;

/** A file with something in it. */
export const isFilled = (path: string, reader: Pick<FileReader, 'files'>): boolean =>
  exists(path, reader) && reader.files.read(path) !== '' && !isFolder(path, reader);

const isFolder = (path: string, { files }: Pick<FileReader, 'files'>): boolean =>
  files.folders(parentPath(path)).includes(basename(path));
