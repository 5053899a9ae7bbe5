import { constants } from 'node:fs';
import { access, readdir } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join, relative, resolve } from 'node:path';
import { succeeds } from '../../lib/async/succeeds.ts';
import { toPosixPath } from '../../lib/path-text.ts';
import type { ProjectProgram } from '../../lib/types/permission.ts';
import { pathIsAccessible } from '../base/stored-files.ts';
import { FILTER_KEY, gitText, type GitSetting, ownSettings, TRANSPORT_KEY } from './git-runner.ts';

/** An empty value ends a list of programs, and git watches files by itself, too. */
const NO_PROGRAM = /^(?:|true|false|yes|no|on|off|\d)$/i;
const HOOKS_FOLDER = 'core.hookspath';
const PROGRAM_KEYS: readonly RegExp[] = [
  FILTER_KEY,
  TRANSPORT_KEY,
  /^(core\.fsmonitor|diff\.external|sequence\.editor|gc\.recentobjectshook|gpg\.ssh\.defaultkeycommand)$/,
  /^(gpg\.(.+\.)?program|diff\..+\.(command|textconv)|merge\..+\.driver|hook\..+\.command)$/s,
  /^(remote\..+\.(receivepack|vcs)|lfs\.customtransfer\..+\.path)$/s,
];
/** In a setting as a whole: the address of a remote names the program that speaks with it, or a submodule is updated by one. */
const PROGRAM_VALUE = /^(remote|url|branch|submodule)\.((.*[.=])?[a-z][\w+-]*::|.+\.update=!)/is;
const PUSH_TARGET = /^(remote\.pushdefault|branch\..+\.(push)?remote)$/s;
/** Samples and helpers have other names. */
const HOOK_NAME = /^[a-z\d-]+$/;
const MAX_INDEX_BYTES = 512 * 1024 * 1024;

/**
 * What git runs when its user changes something, because the repository's own `.git` says so: a clone never brings that, but
 * an archive does. Git also starts in submodules, and at the other end of a push to this machine.
 */
export async function repositoryPrograms(directory: string): Promise<ProjectProgram[]> {
  const places = new Set([directory]);
  const programs: ProjectProgram[] = [];
  for (const place of places) {
    // Git fails in a broken submodule, too, and then runs nothing there.
    const found = await programsAt(place).catch((error: unknown) => {
      if (place === directory) throw error;
    });
    for (const { file, command } of found?.programs ?? [])
      programs.push({ file: toPosixPath(relative(directory, file)), command });
    for (const other of found?.others ?? []) places.add(other);
  }
  return programs;
}

async function programsAt(place: string): Promise<{ programs: ProjectProgram[]; others: string[] }> {
  const [settings, top, gitFolder] = await Promise.all([
    ownSettings(place),
    // Without files of its own, the place itself.
    answerOf(place, '--show-toplevel').then(resolve, () => place),
    answerOf(place, '--git-common-dir'),
  ]);
  const isElsewhere = !(await pathIsAccessible(join(top, '.git')));
  const named = settings.filter(([key, value]) => isProgram(key, value) || (isElsewhere && key === 'core.worktree'));
  const ownFolder = settings.findLast(([key]) => key === HOOKS_FOLDER)?.[1];
  const folder =
    ownFolder === undefined
      ? resolve(place, gitFolder, 'hooks')
      : resolve(top, ownFolder.replace(/^~(?=\/)/, homedir()));
  return {
    programs: [
      ...named.map(([key, value]) => ({ file: join(place, '.git/config'), command: `${key}=${value}` })),
      ...(await hooksIn(folder)).map((hook) => ({ file: join(folder, hook), command: hook })),
    ],
    others: (await Promise.all([submodulesOf(top), pushTargetsOf(top, settings)])).flat(),
  };
}

function isProgram(key: string, value: string): boolean {
  // Hooks that lie in the project come with a new checkout, be they in this one or not.
  if (key === HOOKS_FOLDER || PROGRAM_VALUE.test(`${key}=${value}`)) return true;
  return PROGRAM_KEYS.some((each) => each.test(key)) && !NO_PROGRAM.test(value);
}

async function answerOf(directory: string, question: string): Promise<string> {
  return (await gitText(directory, ['rev-parse', question])).replace(/\r?\n$/, '');
}

async function hooksIn(folder: string): Promise<string[]> {
  const names = (await readdir(folder).catch(() => [])).filter((name) => HOOK_NAME.test(name)).sort();
  return keep(names, (name) => succeeds(access(join(folder, name), constants.X_OK)));
}

async function submodulesOf(top: string): Promise<string[]> {
  const index = await gitText(top, ['ls-files', '--stage', '-z'], { maxBytes: MAX_INDEX_BYTES }).catch(() => '');
  const paths = [...index.matchAll(/(?:^|\0)160000 [^\t]*\t([^\0]+)/g)].map(([, path = '']) => join(top, path));
  return keep(paths, (path) => pathIsAccessible(join(path, '.git')));
}

/** The repositories of this machine that a push may go to. */
async function pushTargetsOf(top: string, settings: readonly GitSetting[]): Promise<string[]> {
  const remotes = await gitText(top, ['remote', '-v']);
  const addresses = [
    ...[...remotes.matchAll(/\t(.+) \(push\)$/gm)].map(([, address = '']) => address),
    ...settings.flatMap(([key, value]) => (PUSH_TARGET.test(key) ? [value] : [])),
  ];
  const paths = addresses.flatMap((address) => {
    const path = resolve(top, address.replace(/^file:\/\//, ''));
    return path === top ? [] : [path, `${path}.git`];
  });
  return keep(
    paths,
    async (path) => (await pathIsAccessible(join(path, 'HEAD'))) || pathIsAccessible(join(path, '.git')),
  );
}

async function keep(paths: readonly string[], isMeant: (path: string) => Promise<boolean>): Promise<string[]> {
  const answers = await Promise.all(paths.map(isMeant));
  return paths.filter((_path, index) => answers[index]);
}
