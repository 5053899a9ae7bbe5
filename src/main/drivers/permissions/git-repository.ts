import { gitCommandIndex } from '../../../lib/commands/git-options.ts';
import { allSegments } from '../../../lib/commands/shell-segments.ts';
import { parentPath, resolvePath } from '../../../lib/path-text.ts';
import type { PolicyFiles } from '../../../lib/types/permission.ts';
import { BuildOutput } from '../../git/build-output.ts';
import { commandWordsOf } from './command-words.ts';

export interface Repository {
  /** Where its files lie. */
  root: string;
  /** The checkout's own state. */
  state: string;
  /** What it shares with other checkouts: settings, hooks and commits. */
  common: string;
}

/** The repository around a folder. Where there is none, the folder above all others is taken for one. */
export function repositoryAround(folder: string, files: PolicyFiles): Repository {
  let root = folder;
  while (files.realPath(resolvePath(root, '.git')) === undefined && parentPath(root) !== root) root = parentPath(root);
  // In a work tree a file says where the repository lies.
  const elsewhere = files
    .read(resolvePath(root, '.git'))
    ?.trim()
    .replace(/^gitdir:\s*/, '');
  const state = resolvePath(root, elsewhere ?? '.git');
  return { root, state, common: state.replace(/\/worktrees\/[^/]+$/, '') };
}

/** The folders and files that `git add` takes with what is new in them, and whether also with what git ignores. */
export function addedPlaces(words: readonly string[]): { places: readonly string[]; isForced: boolean } | undefined {
  const [verb = '', ...rest] = afterOptions(words);
  const has = (option: RegExp): boolean => rest.some((word) => option.test(word));
  if (!/^(?:add|stage)$/.test(verb) || has(/^(?:-\w*[un]|--update|--dry-run)/)) return undefined;
  const operands = rest.filter((word) => !word.startsWith('-'));
  const all = has(/^(?:-\w*A|--all)/) ? ['.'] : [];
  const moved = words.indexOf('-C') + 1;
  const from = moved > 0 && moved < words.indexOf(verb) ? `${words[moved]}/` : '';
  return {
    places: (operands.length > 0 ? operands : all).map((place) => from + place),
    isForced: has(/^(?:-\w*f|--force)/),
  };
}

/** Whether git would take in with a folder a file that it doesn't know yet. `textOf` knows what the command itself writes. */
export function isNewToGit(
  path: string,
  isForced: boolean,
  { files, home, textOf }: { files: PolicyFiles; home: string; textOf: (path: string) => string | undefined },
): boolean {
  // A folder goes in with its files, each by itself.
  if (files.list(path).length > 0) return false;
  const { root, state, common } = repositoryAround(parentPath(path), files);
  const name = path.slice(root.length).replace(/^\//, '');
  const index = `${state}/index`;
  const known = files.realPath(index) === undefined ? '' : files.read(index);
  // In front of each name stands its length. Of a list that is too long to be read, the user's word is taken.
  if (known === undefined || known.includes(`${String.fromCharCode(Buffer.byteLength(name))}${name}\0`)) return false;
  if (isForced) return true;
  const [, own = '~/.config/git/ignore'] =
    /^\s*excludesfile\s*=\s*(\S+)/im.exec(files.read(`${home}/.gitconfig`) ?? '') ?? [];
  const general = [own.replace(/^~/, home), `${common}/info/exclude`];
  const read = (file: string): string | undefined =>
    file === resolvePath(root, '.gitignore')
      ? [...general, file].map((each) => textOf(each) ?? '').join('\n')
      : textOf(file);
  // Where there is no repository yet, the root ends with a slash itself.
  return !new BuildOutput(root.replace(/\/$/, ''), { list: files.list, read }).isIgnored(name);
}

const ABORTS = /^(?:merge|rebase|cherry-pick|revert|am|pull)$/;

/** A file whose conflicts are solved, and that giving up a merge would take back. */
export function solvedConflict(words: readonly string[], folder: string, files: PolicyFiles): string | undefined {
  if (words[0] !== 'git' || !words.some((word) => ABORTS.test(word)) || !words.includes('--abort')) return undefined;
  const { root, state } = repositoryAround(folder, files);
  // The user may have set another sign than "#".
  const [, , listed = ''] = /^(\S+) Conflicts:\n((?:\1\t.*\n?)+)/m.exec(files.read(`${state}/MERGE_MSG`) ?? '') ?? [];
  return Array.from(listed.matchAll(/^\S+\t(.+)$/gm), ([, name = '']) => name).find((name) => {
    const text = files.read(resolvePath(root, name));
    return text !== undefined && !/^<{7} /m.test(text);
  });
}

/** A branch whose place another one takes, as by `git branch -M main` where `main` is not the one that is renamed. */
export function replacedBranch(words: readonly string[], folder: string, files: PolicyFiles): string | undefined {
  const [verb, ...rest] = afterOptions(words);
  if (verb !== 'branch' || !rest.some((word) => /^-\w*[MC]/.test(word))) return undefined;
  const { state, common } = repositoryAround(folder, files);
  const packed = files.read(`${common}/packed-refs`) ?? '';
  const commitOf = (branch: string): string | undefined =>
    files.read(`${common}/refs/heads/${branch}`)?.trim() ??
    packed
      .split('\n')
      .find((line) => line.endsWith(` refs/heads/${branch}`))
      ?.split(' ')[0];
  const [current = ''] = /(?<=refs\/heads\/).+/.exec(files.read(`${state}/HEAD`) ?? '') ?? [];
  const [from = '', to = ''] = [current, ...rest.filter((word) => !word.startsWith('-'))].slice(-2);
  const commit = commitOf(to);
  return commit === undefined || commit === commitOf(from) ? undefined : to;
}

const ELSEWHERE =
  /^(?!file:)\w[\w+.-]*:\/\/(?!localhost\b|127\.)|^(?!localhost\b|127\.)(?:[^\s/@:]+@)?[\w.-]{2,}:(?!\/\/)/;
/** Of `git push`; each has a value. */
const VALUED = /^(?:-o|--push-option|--receive-pack|--exec)$/;

/** An address that a command gives a remote, by that remote's name. */
export function givenAddress(words: readonly string[]): readonly [name: string, address: string] | undefined {
  const [kind = '', ...rest] = afterOptions(words);
  const operands = rest.filter((word, at) => !word.startsWith('-') && !/^-[tm]$/.test(rest[at - 1] ?? ''));
  const [first = '', second = '', third = ''] = operands;
  if (kind === 'remote' && /^(?:add|set-url)$/.test(first)) return [second, third];
  const [, name] = /^remote\.(.+)\.(?:push)?url$/i.exec(first === 'set' ? second : first) ?? [];
  return kind === 'config' && name !== undefined ? [name, operands.at(-1) ?? ''] : undefined;
}

/** All that a command gives. */
export const addressesGivenBy = (command: string): (readonly [name: string, address: string])[] =>
  allSegments(command).flatMap((step) => {
    const given = givenAddress(commandWordsOf(step));
    return given ? [given] : [];
  });

/** The remote to which a command leads a branch, or all of them, by its name. */
const CHOSEN =
  /^(?:config (?:.* )?(?:remote\.pushdefault|branch\.\S+\.(?:push)?remote) (\S+)|branch (?:.* )?(?:-u |--set-upstream-to[= ])([^\s/]+)\/)/i;

/** Where a command leads the user's own pushes from then on, if that is another place than before. */
export function turnedAddress(
  words: readonly string[],
  folder: string,
  files: PolicyFiles,
  given: ReadonlyMap<string, string>,
): string | undefined {
  const [, named, tracked] = CHOSEN.exec(afterOptions(words).join(' ')) ?? [];
  const own = given.get(named ?? tracked ?? '');
  if (own !== undefined && ELSEWHERE.test(own)) return own;
  const [name, address] = givenAddress(words) ?? [];
  if (name === undefined || address === undefined || !ELSEWHERE.test(address)) return undefined;
  const before = (remotesAt(folder, files).get(name) ?? []).filter((each) => !isAmong(given, each));
  return before.length === 0 || before.some((each) => isSame(each, address)) ? undefined : address;
}

/** Where a push leads that the user has not set up: a bare address, or one that the agent has given itself. */
export function ownPushAddress(
  words: readonly string[],
  folder: string,
  files: PolicyFiles,
  given: ReadonlyMap<string, string>,
): string | undefined {
  const [verb, ...rest] = afterOptions(words);
  if (verb !== 'push') return undefined;
  const operands = rest.filter((word, at) => !word.startsWith('-') && !VALUED.test(rest[at - 1] ?? ''));
  const remotes = remotesAt(folder, files);
  const target =
    operands[0] ??
    (remotes.has('origin') ? 'origin' : (remotes.keys().next().value ?? given.keys().next().value ?? ''));
  const addresses = [given.get(target) ?? [], remotes.get(target) ?? []].flat();
  if (addresses.length > 0) return addresses.find((address) => ELSEWHERE.test(address) && isAmong(given, address));
  const isKnown = [...remotes.values()].flat().some((address) => isSame(address, target) && !isAmong(given, address));
  return ELSEWHERE.test(target) && !isKnown ? target : undefined;
}

/** The addresses of a repository's remotes, by their names. */
function remotesAt(folder: string, files: PolicyFiles): Map<string, string[]> {
  const settings = files.read(`${repositoryAround(folder, files).common}/config`) ?? '';
  return new Map(
    Array.from(settings.matchAll(/^\s*\[remote "([^"\n]+)"\]([^[]*)/gm), ([, name = '', section = '']) => [
      name,
      Array.from(section.matchAll(/^\s*(?:push)?url\s*=\s*(\S+)/gim), ([, address = '']) => address),
    ]),
  );
}

const isAmong = (given: ReadonlyMap<string, string>, address: string): boolean =>
  [...given.values()].some((each) => isSame(each, address));

/** A setting of the user's for all projects that a command gives another value. */
export function replacedSetting(words: readonly string[], home: string, files: PolicyFiles): string | undefined {
  const [verb, ...rest] = afterOptions(words);
  if (verb !== 'config' || !rest.includes('--global') || rest.some((word) => /^--(?:get|add)/.test(word)))
    return undefined;
  const [key = '', value] = rest.filter((word) => !/^(?:-.*|set)$/.test(word));
  const own = generalSettings(home, files).get(key.toLowerCase());
  return value === undefined || own === undefined || own === value ? undefined : key;
}

/** The last word on each counts. */
function generalSettings(home: string, files: PolicyFiles): Map<string, string> {
  const settings = new Map<string, string>();
  for (const file of [`${home}/.config/git/config`, `${home}/.gitconfig`])
    for (const [, title = '', lines = ''] of (files.read(file) ?? '').matchAll(/^\s*\[([^\]\n]+)\]([^[]*)/gm))
      for (const [, name = '', value = ''] of lines.matchAll(/^\s*([\w-]+)\s*=\s*"?([^"\n]*?)"?\s*$/gm))
        settings.set(`${title.replace(/\s+"(.*)"$/, '.$1')}.${name}`.toLowerCase(), value);
  return settings;
}

/** What git is to do, with all behind it. */
const afterOptions = ([program, ...words]: readonly string[]): readonly string[] =>
  program === 'git' ? words.slice(gitCommandIndex(words)) : [];

/** The same place, by whichever way it is reached. */
function isSame(one: string, other: string): boolean {
  const plain = (address: string): string =>
    address
      .replace(/^\w+:\/\//, '')
      .replace(/^[^@/]*@/, '')
      .replace(/:(?:\d+\/)?/, '/')
      .replace(/(?:\.git)?\/*$/, '')
      .toLowerCase();
  return plain(one) === plain(other);
}
