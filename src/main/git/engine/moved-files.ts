import { join, relative } from 'node:path';
import { errorText } from '../../../lib/error-text.ts';
import type { GitConflictState } from '../../../lib/types/source-control/git.ts';
import { canonicalPath, isInside } from '../../base/contained-path.ts';
import { Logger } from '../../base/logger.ts';
import { hasSucceeded, runGitProgram } from '../git-runner.ts';
import { GitClient } from './git-client.ts';
import { commitOf, gitDirPath, isAncestor } from './git-reads.ts';
import { detectConflictState } from './git-status.ts';

/** Asked before each command that changes a checkout. Whoever wants to know which files it moves there answers a listener. */
export type FollowMoves = (projectPath: string) => Promise<((paths: string[]) => Promise<void>) | undefined>;

/** Runs a command, and tells which files of the project it brought, replaced or took away. */
export async function tellingMoves<T>(
  git: GitClient,
  projectPath: string,
  tell: (paths: string[]) => Promise<void>,
  command: () => Promise<T>,
): Promise<T> {
  const before = await lookAt(git).catch(() => undefined);
  try {
    return await command();
  } finally {
    try {
      const paths = before ? await movedFiles(git, before) : [];
      const [root, top] = await Promise.all([canonicalPath(projectPath), canonicalPath(git.directory)]);
      const own = paths.map((path) => join(top, path)).filter((path) => isInside(root, path));
      if (own.length > 0) await tell(own.map((path) => relative(root, path)));
    } catch (error) {
      Logger.error(`What git moved in ${projectPath} is not known: ${errorText(error)}`);
    }
  }
}

interface Look {
  head: string | undefined;
  state: GitConflictState;
  /** Tracked files that are not as the commit has them. */
  changed: string[];
}

async function lookAt(git: GitClient): Promise<Look> {
  const [head, state, changed] = await Promise.all([
    commitOf(git, 'HEAD'),
    gitDirPath(git).then(detectConflictState),
    namesOf(git, 'HEAD'),
  ]);
  return { head, state, changed };
}

/** Git writes over no work that is in no commit: what differed before or does so now was only committed, or taken out of a commit. */
async function movedFiles(git: GitClient, before: Look): Promise<string[]> {
  const after = await lookAt(git);
  const isMerging = after.state === 'merge' && before.state === 'none';
  // A rebase that stands still lacks the branch's own commits, which come back later.
  if ([before.state, after.state].includes('rebase')) return [];
  // A stash, for one, leaves files as the commit has them.
  if (!isMerging && before.head === after.head) return before.changed.filter((path) => !after.changed.includes(path));
  const moved = await namesOf(git, isMerging ? 'HEAD...MERGE_HEAD' : `${before.head}..HEAD`);
  const others = new Set([...before.changed, ...(isMerging ? await namesOf(git, '--diff-filter=U') : after.changed)]);
  return moved.filter((path) => !others.has(path));
}

/** A rebase also notes the branch's own commits, which it makes anew. */
const PULL = /^pull\b(?![^:]*\(pick\))/;
const SWITCH = /^checkout: moving from /;
/** Without a pull, what was fetched comes in so. */
const MERGE = /^merge .*: Merge made by /;
const FORWARD = /^(?:merge .*: Fast-forward|rebase \(start\): )/;
/** With the name that was asked for. */
const MERGED = /^(?:merge|rebase \(start\): checkout) (?:refs\/remotes\/)?([^:]+)/;
/** A merge that stopped on conflicts is noted only as the commit that ends it, under whatever message. */
const SETTLED_MERGE = /^commit \(merge\): /;
const COMMIT = /^commit: /;
const MOST_MOVES = 200;

/** Where a checkout was. Whoever works on another branch may come back to that commit later. */
interface Start {
  head: string;
  since: number;
}

interface Moved {
  /** Nobody else has changed these. */
  paths: string[];
  /** Somebody has gone on from these as they came, each with the commit that has it so. */
  edited: [path: string, commit: string][];
}

/** Files of a folder that a remote has brought, replaced or taken away since then. */
export function pulledSince(folder: string, start: Start): Promise<Moved> {
  return movedSince(folder, start, (what) => PULL.test(what));
}

/** The same of switches to another branch, each asked about by its time. */
export async function switchedSince(folder: string, start: Start, isMeant: (at: number) => boolean): Promise<string[]> {
  return (await movedSince(folder, start, (what, at) => SWITCH.test(what) && isMeant(at))).paths;
}

/** A file of a folder as a commit has it, written as git would write it there. */
export async function committedContent(folder: string, commit: string, path: string): Promise<Buffer | undefined> {
  const run = await runGitProgram(folder, ['cat-file', '--filters', `${commit}:./${path}`]);
  return hasSucceeded(run) ? run.stdout : undefined;
}

async function movedSince(
  folder: string,
  { head, since }: Start,
  isMeant: (what: string, at: number) => boolean,
): Promise<Moved> {
  const git = new GitClient(folder);
  const log = await git.ask('reflog', `--max-count=${MOST_MOVES}`, '--date=unix', '--format=%H %gd %gs', 'HEAD');
  const moves = log.split('\n').map((line) => {
    const [, commit = '', seconds, what = ''] = /^(\S+) \S*@\{(\d+)\} (.*)$/.exec(line) ?? [];
    return { commit, what, at: Number(seconds) * 1000 };
  });
  const start = moves.findIndex(({ commit, at }) => commit === head && at <= since);
  const later = await Promise.all(
    moves.slice(0, Math.max(start, 0)).map(async ({ commit, what, at }, index) => {
      const isSettled = SETTLED_MERGE.test(what);
      const isBrought =
        isSettled || MERGE.test(what)
          ? await isFetched(git, what, `${commit}^2`)
          : FORWARD.test(what) && (await isFetched(git, what, commit, moves[index + 1]?.commit));
      return { commit, what, isSettled: isSettled && isBrought, isMove: isBrought || isMeant(what, at) };
    }),
  );
  if (!later.some(({ isMove }) => isMove)) return { paths: [], edited: [] };
  const moved = new Map<string, string>();
  // What git took away may have been made anew.
  const others = new Set((await git.read('ls-files', '--others', '--exclude-standard', '-z')).split('\0'));
  const edited = new Set(await namesOf(git, '--relative', 'HEAD'));
  // The newest first.
  for (const [index, { commit, what, isMove, isSettled }] of later.entries()) {
    // What differs from the remote's side, too, was written here.
    const written = new Set(isSettled ? await namesOf(git, '--relative', `${commit}^2..${commit}`) : []);
    for (const path of await namesOf(git, '--relative', `${moves[index + 1]?.commit}..${commit}`)) {
      if (isMove && !written.has(path)) moved.set(path, moved.get(path) ?? commit);
      else (COMMIT.test(what) && !moved.has(path) ? edited : others).add(path);
    }
  }
  const brought = [...moved].filter(([path]) => !others.has(path));
  return {
    paths: brought.flatMap(([path]) => (edited.has(path) ? [] : path)),
    edited: brought.filter(([path]) => edited.has(path)),
  };
}

/** Whether a remote brought a commit. One that was made and pushed here is there, too, but comes from there only by the remote's name. */
async function isFetched(git: GitClient, what: string, commit: string, after?: string): Promise<boolean> {
  // A rebase may also go back to an earlier commit, which brings nothing.
  if (after !== undefined && (await isAncestor(git, commit, after))) return false;
  if ((await git.read('for-each-ref', '--count=1', `--contains=${commit}`, 'refs/remotes')) === '') return false;
  const [, name] = MERGED.exec(what) ?? [];
  if (name && (await git.read('for-each-ref', '--count=1', `refs/remotes/${name}`)) !== '') return true;
  const made = ['--grep-reflog=^commit', '--grep-reflog=(pick)'];
  const committed = await git.read('log', '-g', '--all', ...made, '--format=%H');
  return !committed.split('\n').includes((await commitOf(git, commit)) ?? '');
}

async function namesOf(git: GitClient, ...range: string[]): Promise<string[]> {
  const names = await git.read('diff', '--name-only', '--no-renames', '-z', ...range, '--');
  return names.split('\0').filter(Boolean);
}
