import { constants } from 'node:fs';
import { access, lstat, readdir, realpath } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, dirname, join, relative, resolve } from 'node:path';
import { succeeds } from '../../lib/async/succeeds.ts';
import { mapConcurrent } from '../../lib/async/work-queue.ts';
import { toPosixPath } from '../../lib/path-text.ts';
import type { ProjectProgram } from '../../lib/types/permission.ts';
import { lookBelow } from '../base/look-below.ts';
import { pathIsAccessible } from '../base/stored-files.ts';
import { gitFolderAround, ownConfigurationOf, sharedFolderOf, stampOfIndex } from './git-folder.ts';
import {
  FILTER_KEY,
  GitCommandError,
  gitText,
  type GitSetting,
  INCLUDE_KEY,
  settingsOf,
  TRANSPORT_KEY,
} from './git-runner.ts';
import { listSubmodules } from './unpushed-submodules.ts';

export interface RepositoryProgram extends ProjectProgram {
  /** The repository whose git starts it. */
  at: string;
  /** The setting that names it; a hook has none. */
  key?: string;
}

/** An empty value ends a list of programs, and git watches files by itself, too. */
const NO_PROGRAM = /^(?:|true|false|yes|no|on|off|\d)$/i;
const HOOKS_FOLDER = 'core.hookspath';
const FILES_FOLDER = 'core.worktree';
const PROGRAM_KEYS: readonly RegExp[] = [
  FILTER_KEY,
  TRANSPORT_KEY,
  /^(core\.fsmonitor|diff\.external|sequence\.editor|gc\.recentobjectshook|gpg\.ssh\.defaultkeycommand)$/,
  /^(gpg\.(.+\.)?program|diff\..+\.(command|textconv)|merge\..+\.driver|hook\..+\.command)$/s,
  /^(interactive\.difffilter|tar\..+\.command|trailer\..+\.(command|cmd)|(diff|merge)tool\..+\.cmd)$/s,
  /^(remote\..+\.(receivepack|vcs)|lfs\.customtransfer\..+\.path|core\.(pager|editor)|pager\..+)$/s,
];
/** What people set for a project of theirs: programs of the system, with nothing that could start another. */
const SYSTEM_PROGRAM =
  /^((core\.)?pager(\..+)?=(cat|less|more)|credential\.(.+\.)?helper=[\w-]+|core\.sshcommand=ssh( -i [\w~./-]+| -o IdentitiesOnly=yes)*)$/is;
/** In a setting as a whole: the address of a remote names the program that speaks with it, or one has the name of a command. */
const PROGRAM_VALUE = /^((remote|url|branch|submodule)\.((.*[.=])?[a-z][\w+-]*::|.+\.update=!)|alias\..+=!)/is;
const PUSH_TARGET = /^(remote\.pushdefault|branch\..+\.(push)?remote)$/s;
/** Samples and helpers have other names. */
const HOOK_NAME = /^[a-z\d-]+$/;
const BELOW_LIFETIME_MS = 600_000;
const ABSENT = { ctimeNs: undefined, birthtimeNs: undefined };

const AT_A_TIME = 8;

interface Look {
  programs: Omit<RepositoryProgram, 'at'>[];
  /** Where git may start as well: submodules and the targets of a push. */
  others: string[];
}

/** By folder: the state in which its repository named no program, and what it led to. */
const harmless = new Map<string, { state: string; others: string[] }>();

const below = new Map<string, { found: string[]; until: number }>();

/**
 * What git runs when its user changes something, because the repository's own `.git` says so: a clone never brings that, but
 * an archive does. Git also starts in submodules, and at the other end of a push to this machine.
 */
export async function repositoryPrograms(directory: string): Promise<RepositoryProgram[]> {
  const places = new Set([directory]);
  const programs: RepositoryProgram[] = [];
  for (let next = [directory]; next.length > 0;) {
    const looks = await mapConcurrent(next, AT_A_TIME, (place) =>
      lookAt(place).catch((error: unknown) => {
        if (place === directory || isUnread(error)) throw error;
      }),
    );
    for (const [index, place] of next.entries())
      for (const program of looks[index]?.programs ?? [])
        programs.push({ ...program, at: place, file: toPosixPath(relative(directory, program.file)) });
    next = [...new Set(looks.flatMap((look) => look?.others ?? [])).difference(places)];
    for (const place of next) places.add(place);
  }
  return programs;
}

/** Asks git only where something has changed: there may be many submodules, and each turn looks. */
async function lookAt(place: string): Promise<Look> {
  const state = await stateOf(place);
  const known = harmless.get(place);
  const isKnown = known !== undefined && known.state === state;
  const { programs, others } = isKnown ? { programs: [], others: known.others } : await programsAt(place);
  if (state !== undefined && programs.length === 0) harmless.set(place, { state, others });
  return { programs, others: await keep(others, isRepository) };
}

const isRepository = async (path: string): Promise<boolean> =>
  (await pathIsAccessible(join(path, 'HEAD'))) || pathIsAccessible(join(path, '.git'));

/** Where git itself fails it starts nothing, but what is too long or too slow to be read may name anything. */
export const isUnread = (error: unknown): boolean =>
  error instanceof GitCommandError && /^(?:limit|timeout)$/.test(error.run.end);

function nothingUnlessUnread(error: unknown): string {
  if (isUnread(error)) throw error;
  return '';
}

/** What tells without a git process that nothing has changed; undefined where only git can say that. */
async function stateOf(directory: string): Promise<string | undefined> {
  const [own, configuration, index] = await Promise.all([
    gitFolderAround(directory),
    ownConfigurationOf(directory),
    stampOfIndex(directory),
  ]);
  if (own === undefined || configuration === undefined || /\[\s*include/i.test(configuration)) return undefined;
  return JSON.stringify([configuration, index, await hooksIn(join(await sharedFolderOf(own), 'hooks'))]);
}

/**
 * Whether git has written down the files of the repository since they came to this machine: an archive brings the list of
 * another. Whatever hooks it names have run here by then.
 */
export async function hasWorkedHere(directory: string): Promise<boolean> {
  const shared = await sharedGitFolder(directory);
  const top = dirname(shared);
  if (basename(shared) !== '.git') return false;
  const listed = await gitText(top, ['ls-files', '--debug', '--', ':(top,glob)*']);
  const files = listed.matchAll(/^(.+)\n {2}ctime: (\d+):(\d+)$/gm);
  for (const [, name = '', seconds = '', nanoseconds = ''] of files) {
    const { ctimeNs, birthtimeNs } = await lstat(join(top, name), { bigint: true }).catch(() => ABSENT);
    const noted = BigInt(seconds) * 1_000_000_000n + BigInt(nanoseconds);
    // Windows has no other time that nobody can set.
    if (noted === ctimeNs || noted === birthtimeNs) return true;
  }
  return false;
}

/**
 * Repositories below a folder, as far as their folders are not too many. An archive can bring any, and even a clone one
 * without files of its own.
 */
export async function repositoriesBelow(top: string): Promise<string[]> {
  const known = below.get(top);
  if (known && known.until > Date.now()) return known.found;
  const found: string[] = [];
  await lookBelow(top, (folder, entries) => {
    const names = new Set(entries.map(({ name }) => name));
    const isBare = ['HEAD', 'objects', 'refs'].every((name) => names.has(name));
    if (folder !== top && (isBare || names.has('.git'))) found.push(folder);
    return !isBare;
  });
  below.set(top, { found, until: Date.now() + BELOW_LIFETIME_MS });
  return found;
}

/** What all checkouts of the repository around a folder have in common. */
export async function sharedGitFolder(directory: string): Promise<string> {
  return realpath(resolve(directory, await answerOf(directory, '--git-common-dir')));
}

/** Names the others whether or not they are there. */
async function programsAt(place: string): Promise<Look> {
  const [{ own, trusted }, top, gitFolder] = await Promise.all([
    settingsOf(place),
    // Without files of its own, the place itself.
    answerOf(place, '--show-toplevel').then(resolve, () => place),
    answerOf(place, '--git-common-dir'),
  ]);
  const later = own.some(([key]) => INCLUDE_KEY.test(key)) ? await includedSettings(place, gitFolder) : [];
  const isNew = ([key, value]: GitSetting): boolean => !own.some((each) => each[0] === key && each[1] === value);
  const settings = [...later.filter(isNew), ...own].filter(([key, value]) => trusted.get(key) !== value);
  // The files of a submodule belong to it: git, started among them, finds it again. Any others are somebody else's.
  const isElsewhere =
    settings.some(([key]) => key === FILES_FOLDER) &&
    (await sharedGitFolder(top).catch(() => undefined)) !== (await sharedGitFolder(place));
  const named = settings.filter(([key, value]) => isProgram(key, value) || (isElsewhere && key === FILES_FOLDER));
  const ownFolder = settings.findLast(([key]) => key === HOOKS_FOLDER)?.[1];
  const folder =
    ownFolder === undefined
      ? resolve(place, gitFolder, 'hooks')
      : resolve(top, ownFolder.replace(/^~(?=\/)/, homedir()));
  // One without files of its own has its settings among the rest.
  const file = join(place, gitFolder === '.' ? '' : '.git', 'config');
  return {
    programs: [
      ...named.map(([key, value]) => ({ file, command: `${key}=${value}`, key })),
      ...(await hooksIn(folder)).map((hook) => ({ file: join(folder, hook), command: hook })),
    ],
    others: (await Promise.all([submodulesOf(top), pushTargetsOf(place, top, settings)])).flat(),
  };
}

/** All that the repository's settings include, also what only counts on another branch: an agent may go there at any time. */
async function includedSettings(place: string, gitFolder: string): Promise<GitSetting[]> {
  const own = await answerOf(place, '--git-dir');
  const files = new Set([resolve(place, gitFolder, 'config'), resolve(place, own, 'config.worktree')]);
  const settings: GitSetting[] = [];
  for (const file of files) {
    const listed = await gitText(place, ['config', '--file', file, '--list', '-z']).catch(nothingUnlessUnread);
    const includes = new Set<string>();
    for (const [, key = '', value = 'true'] of listed.matchAll(/([^\n\0]+)(?:\n([^\0]*))?\0/g)) {
      if (INCLUDE_KEY.test(key)) includes.add(key);
      else settings.push([key, value]);
    }
    // Git alone knows where a path such as `%(prefix)/…` leads.
    for (const key of includes) {
      const question = ['config', '--file', file, '--type=path', '-z', '--get-all', key];
      const paths = (await gitText(place, question).catch(nothingUnlessUnread)).split('\0').filter(Boolean);
      for (const path of paths) files.add(resolve(dirname(file), path));
    }
  }
  return settings;
}

function isProgram(key: string, value: string): boolean {
  // Hooks that lie in the project come with a new checkout, be they in this one or not.
  if (key === HOOKS_FOLDER || PROGRAM_VALUE.test(`${key}=${value}`)) return true;
  return (
    PROGRAM_KEYS.some((each) => each.test(key)) && !NO_PROGRAM.test(value) && !SYSTEM_PROGRAM.test(`${key}=${value}`)
  );
}

async function answerOf(directory: string, question: string): Promise<string> {
  return (await gitText(directory, ['rev-parse', question])).replace(/\r?\n$/, '');
}

async function hooksIn(folder: string): Promise<string[]> {
  const names = (await readdir(folder).catch(() => [])).filter((name) => HOOK_NAME.test(name)).sort();
  return keep(names, (name) => succeeds(access(join(folder, name), constants.X_OK)));
}

async function submodulesOf(top: string): Promise<string[]> {
  return (await listSubmodules(top).catch(() => [])).map((path) => join(top, path));
}

/** Where a push may go on this machine. */
async function pushTargetsOf(place: string, top: string, settings: readonly GitSetting[]): Promise<string[]> {
  // Where git can't read them, it pushes nothing.
  const remotes = await gitText(place, ['remote', '-v']).catch(nothingUnlessUnread);
  const addresses = [
    ...[...remotes.matchAll(/\t(.+) \(push\)$/gm)].map(([, address = '']) => address),
    ...settings.flatMap(([key, value]) => (PUSH_TARGET.test(key) ? [value] : [])),
  ];
  return addresses.flatMap((address) => {
    const path = resolve(top, address.replace(/^file:\/\//, ''));
    return path === top ? [] : [path, `${path}.git`];
  });
}

async function keep(paths: readonly string[], isMeant: (path: string) => Promise<boolean>): Promise<string[]> {
  const answers = await Promise.all(paths.map(isMeant));
  return paths.filter((_path, index) => answers[index]);
}
