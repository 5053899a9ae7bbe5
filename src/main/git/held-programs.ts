import { createHash } from 'node:crypto';
import { appendFile, mkdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { toPosixPath } from '../../lib/path-text.ts';
import { getConfigRoot } from '../base/config-root.ts';
import { atomicWrite, pathIsAccessible, readTextFile } from '../base/stored-files.ts';
import { type GitSetting, NO_PROGRAMS, settingsOf, withGitSettings } from './git-runner.ts';
import { type RepositoryProgram, sharedGitFolder } from './repository-programs.ts';

const FOLDER = 'agent-git';
/** Names the repositories whose programs are held. The settings of each lie in a folder of its project. */
const LIST = 'held.config';

const PLAIN_DIFF = 'f() { diff -u --label "a/$1" --label "b/$1" "$2" "$5"; :; }; f';
/** What git does without a program of the repository's; an empty one is as good as none for all others. */
const PLAIN_PROGRAMS: readonly (readonly [key: RegExp, program: string])[] = [
  [/^diff\.(external|.+\.command)$/s, PLAIN_DIFF],
  [/^(diff\..+\.textconv|core\.pager|pager\..+|interactive\.difffilter)$/s, 'cat'],
  [/^tar\..+\.command$/s, 'gzip -cn'],
  [/^merge\..+\.driver$/s, 'git merge-file --marker-size=%L %A %O %B'],
  [/^(core|sequence)\.editor$/, ':'],
  [/^core\.sshcommand$/, 'ssh'],
  [/^gpg\.(openpgp\.)?program$/, 'gpg'],
  [/^submodule\..+\.update$/s, 'checkout'],
];

/** They say where something lies. What they start is held by the protocol. */
const ADDRESS = /^(remote\..+url|url\..+|branch\..+)$/s;
/** No other setting outdoes this one, so git is stopped by a value that it can't read, and says it. */
const FILES_FOLDER = 'core.worktree';
const STOPS_GIT: GitSetting = ['core.filemode', 'not allowed: this repository changes the files of another folder'];
/** Of these git takes the first, which is the repository's, so nothing may be reached by them. */
const FIRST_COUNTS: readonly (readonly [key: RegExp, protocols: readonly string[]])[] = [
  [/^core\.gitproxy$/, ['git']],
  [/^remote\..+\.(upload|receive)pack$/s, ['ssh', 'file']],
];

/**
 * The environment of an agent: whatever git it starts reads the app's settings last. They lie in files, so that the user's
 * answer holds at once for agents that run already.
 */
export function withHeldPrograms(env: Readonly<Record<string, string>>): Record<string, string> {
  return withGitSettings(env, [['include.path', toPosixPath(join(getConfigRoot(), FOLDER, LIST))]]);
}

/** From now on, agents' git works without these programs in the repositories that name them. */
export async function holdPrograms(projectPath: string, programs: readonly RepositoryProgram[]): Promise<void> {
  const folder = folderOf(projectPath);
  await mkdir(folder, { recursive: true, mode: 0o700 });
  for (const [at, own] of Map.groupBy(programs, (program) => program.at)) {
    const shared = await sharedGitFolder(at);
    const file = join(folder, `${hashOf(shared)}.config`);
    await atomicWrite(file, (await settingsWithout(at, own)).map(settingText).join(''));
    const place = toPosixPath(shared).replace(/[*?[\\]/g, String.raw`\$&`);
    // Submodules and linked worktrees have theirs below it.
    const entry = [place, `${place}/`]
      .map((each) => `[includeIf ${quoted(`gitdir/i:${each}`)}]\n\tpath = ${quoted(toPosixPath(file))}\n`)
      .join('');
    const list = join(getConfigRoot(), FOLDER, LIST);
    if (!(await readTextFile(list))?.includes(entry)) await appendFile(list, entry, { mode: 0o600 });
  }
}

export function releasePrograms(projectPath: string): Promise<void> {
  return rm(folderOf(projectPath), { recursive: true, force: true });
}

/** Whoever asks about the repositories there next knows that their programs have never run. */
export async function moveHeldPrograms(from: string, to: string): Promise<void> {
  if (await areProgramsHeld(from)) await mkdir(folderOf(to), { recursive: true, mode: 0o700 });
  await releasePrograms(from);
}

export function areProgramsHeld(projectPath: string): Promise<boolean> {
  return pathIsAccessible(folderOf(projectPath));
}

async function settingsWithout(repository: string, programs: readonly RepositoryProgram[]): Promise<GitSetting[]> {
  const { trusted } = await settingsOf(repository);
  const keys = [...new Set(programs.flatMap(({ key }) => key ?? []))].filter((key) => !ADDRESS.test(key));
  if (keys.some((key) => key.includes('\uFFFD')))
    throw new Error('A program in the settings of this repository has an unreadable name, so git would start it.');
  const held = keys.flatMap((key): GitSetting[] => {
    if (key === FILES_FOLDER) return [STOPS_GIT];
    const [, protocols] = FIRST_COUNTS.find(([each]) => each.test(key)) ?? [];
    return (
      protocols?.map((protocol) => [`protocol.${protocol}.allow`, 'never']) ?? [
        // Where git takes several, an empty one ends those before it.
        [key, ''],
        [key, trusted.get(key) ?? plainProgram(key)],
      ]
    );
  });
  return [...held, ...NO_PROGRAMS, ['protocol.ext.allow', 'never']];
}

const hashOf = (text: string): string => createHash('sha256').update(text).digest('hex').slice(0, 32);
const folderOf = (projectPath: string): string => join(getConfigRoot(), FOLDER, hashOf(projectPath));

const plainProgram = (key: string): string => PLAIN_PROGRAMS.find(([keys]) => keys.test(key))?.[1] ?? '';

function settingText([key, value]: GitSetting): string {
  const [, section = '', name, variable = ''] = /^([^.]+)\.(?:(.*)\.)?([^.]+)$/s.exec(key) ?? [];
  return `[${section}${name === undefined ? '' : ` ${quoted(name)}`}]\n\t${variable} = ${quoted(value)}\n`;
}

const quoted = (text: string): string =>
  `"${text.replace(/[\\"]/g, String.raw`\$&`).replaceAll('\n', String.raw`\n`)}"`;
