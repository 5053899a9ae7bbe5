import { createHash } from 'node:crypto';
import { appendFile, mkdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { toPosixPath } from '../../lib/path-text.ts';
import { getConfigRoot } from '../base/config-root.ts';
import { atomicWrite, pathIsAccessible, readTextFile } from '../base/stored-files.ts';
import { type GitSetting, NO_PROGRAMS, settingsOf } from './git-runner.ts';
import { type RepositoryProgram, sharedGitFolder } from './repository-programs.ts';

const FOLDER = 'agent-git';
/** Names the repositories whose programs are held, each with a file of settings beside this one. */
const LIST = 'held.config';

const PLAIN_DIFF = 'f() { diff -u --label "a/$1" --label "b/$1" "$2" "$5"; :; }; f';
/** What git does without a program of the repository's; an empty one is as good as none for all others. */
const PLAIN_PROGRAMS: readonly (readonly [key: RegExp, program: string])[] = [
  [/^diff\.(external|.+\.command)$/s, PLAIN_DIFF],
  [/^(diff\..+\.textconv|core\.pager|pager\..+)$/s, 'cat'],
  [/^merge\..+\.driver$/s, 'git merge-file --marker-size=%L %A %O %B'],
  [/^(core|sequence)\.editor$/, ':'],
  [/^core\.sshcommand$/, 'ssh'],
  [/^gpg\.(openpgp\.)?program$/, 'gpg'],
  [/^submodule\..+\.update$/s, 'checkout'],
  [/^remote\..+\.uploadpack$/s, 'git-upload-pack'],
  [/^remote\..+\.receivepack$/s, 'git-receive-pack'],
];

/** They say where something lies. What they start is held by the protocol. */
const ADDRESS = /^(remote\..+url|url\..+|branch\..+|core\.worktree)$/s;
const NO_PROTOCOLS: readonly GitSetting[] = [
  ['protocol.ext.allow', 'never'],
  // It takes the first program that speaks for it, and not the last.
  ['protocol.git.allow', 'never'],
];

/**
 * The environment of an agent: whatever git it starts reads the app's settings last. They lie in files, so that the user's
 * answer holds at once for agents that run already.
 */
export function withHeldPrograms(env: Readonly<Record<string, string>>): Record<string, string> {
  const list = toPosixPath(join(getConfigRoot(), FOLDER, LIST)).replaceAll("'", String.raw`'\''`);
  const { GIT_CONFIG_PARAMETERS: others } = env;
  return { ...env, GIT_CONFIG_PARAMETERS: `${others ? `${others} ` : ''}'include.path=${list}'` };
}

/** From now on, agents' git works without these programs in the repository around the folder. */
export async function holdPrograms(directory: string, programs: readonly RepositoryProgram[]): Promise<void> {
  const { trusted } = await settingsOf(directory);
  const keys = [...new Set(programs.flatMap(({ key }) => key ?? []))].filter((key) => !ADDRESS.test(key));
  if (keys.some((key) => key.includes('\uFFFD')))
    throw new Error('A program in the settings of this repository has an unreadable name, so git would start it.');
  const settings: GitSetting[] = [
    // Where git takes several, an empty one ends those before it.
    ...keys.flatMap((key): GitSetting[] => [
      [key, ''],
      [key, trusted.get(key) ?? plainProgram(key)],
    ]),
    ...NO_PROGRAMS,
    ...NO_PROTOCOLS,
  ];
  const shared = await sharedGitFolder(directory);
  const [file, list] = [fileOf(shared), join(getConfigRoot(), FOLDER, LIST)];
  await mkdir(join(getConfigRoot(), FOLDER), { recursive: true, mode: 0o700 });
  await atomicWrite(file, settings.map(settingText).join(''));
  const place = toPosixPath(shared).replace(/[*?[\\]/g, String.raw`\$&`);
  // Submodules and linked worktrees have theirs below it.
  const entry = [place, `${place}/`]
    .map((each) => `[includeIf ${quoted(`gitdir/i:${each}`)}]\n\tpath = ${quoted(toPosixPath(file))}\n`)
    .join('');
  if (!(await readTextFile(list))?.includes(entry)) await appendFile(list, entry, { mode: 0o600 });
}

export async function releasePrograms(directory: string): Promise<void> {
  if (await pathIsAccessible(join(getConfigRoot(), FOLDER, LIST)))
    await rm(fileOf(await sharedGitFolder(directory)), { force: true });
}

export async function areProgramsHeld(directory: string): Promise<boolean> {
  return pathIsAccessible(fileOf(await sharedGitFolder(directory)));
}

function fileOf(shared: string): string {
  return join(getConfigRoot(), FOLDER, `${createHash('sha256').update(shared).digest('hex').slice(0, 32)}.config`);
}

const plainProgram = (key: string): string => PLAIN_PROGRAMS.find(([keys]) => keys.test(key))?.[1] ?? '';

function settingText([key, value]: GitSetting): string {
  const [, section = '', name, variable = ''] = /^([^.]+)\.(?:(.*)\.)?([^.]+)$/s.exec(key) ?? [];
  return `[${section}${name === undefined ? '' : ` ${quoted(name)}`}]\n\t${variable} = ${quoted(value)}\n`;
}

const quoted = (text: string): string =>
  `"${text.replace(/[\\"]/g, String.raw`\$&`).replaceAll('\n', String.raw`\n`)}"`;
