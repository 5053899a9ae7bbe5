/*
 * Reads and changes what is not committed yet: diffs, line counts, staging, unstaging, restoring,
 * ignoring and discarding. Reading methods go through `read` of the core. Changing ones go through
 * `#onPaths`, which checks the paths, runs the task inside `mutate` and hands back the resulting
 * status. The class keeps no state but the core. The functions below it do the work that one git
 * command can't, such as staging around refused files, and turn git's refusals into a
 * `GitRefusal`.
 */
import { appendFile, lstat } from 'node:fs/promises';
import { join } from 'node:path';
import { cutText } from '../../../lib/text-bounds.ts';
import type {
  GitFileDiff,
  GitLineCounts,
  GitRestoreTarget,
  GitStageAnswer,
  GitStatus,
} from '../../../lib/types/source-control/git.ts';
import { readTextFile } from '../../base/stored-files.ts';
import { GitCommandError } from '../git-runner.ts';
import { type GitClient, literalPath } from './git-client.ts';
import { stagedDiff, unstagedDiff } from './git-diffs.ts';
import { GitRefusal } from './git-failures.ts';
import { parseNumstat } from './git-ranges.ts';
import { assertRelativePath, assertTreeIsh, coveredBy, settledStages, writablePath } from './git-reads.ts';
import type { GitServiceCore } from './git-service-core.ts';
import { readStatus } from './git-status.ts';
import { assertFoldersStay, deletedFiles } from './unversioned-files.ts';

/** `git clean` takes paths on its command line alone, which is short on Windows. */
const PATHS_PER_COMMAND = 100;
/**
 * Bounds the whole message, the words in front of the reasons included, since a failed `add` can
 * name thousands of files.
 */
const MOST_REASONS = 1_000;

/** What is not committed yet. */
export class GitServiceChanges {
  /**
   * Every git command of this class runs inside a callback of its `read` or `mutate`.
   */
  readonly #core: GitServiceCore;

  constructor(core: GitServiceCore) {
    this.#core = core;
  }

  /**
   * The path is checked inside the callback because `git.directory`, which it is checked against,
   * is known only there.
   */
  getDiff(projectPath: string, path: string, staged: boolean): Promise<GitFileDiff> {
    return this.#core.read(projectPath, (git) =>
      (staged ? stagedDiff : unstagedDiff)(git, assertRelativePath(git.directory, path)),
    );
  }

  lineCounts(projectPath: string): Promise<GitLineCounts> {
    return this.#core.read(projectPath, async (git) => {
      // Without a side, git compares the working tree with the index, so untracked files are in
      // neither count. `-M` counts a renamed file's changed lines instead of its whole text twice,
      // and `-z` leaves unusual paths unquoted.
      const count = async (...side: string[]) => parseNumstat(await git.read('diff', ...side, '--numstat', '-M', '-z'));
      const [staged, unstaged] = await Promise.all([count('--staged'), count()]);
      return { staged, unstaged };
    });
  }

  async stage(projectPath: string, paths: readonly string[]): Promise<GitStageAnswer> {
    // Filled by the task, as `#onPaths` passes on nothing but the status. Without paths the task
    // never runs, and `ages` is empty.
    let times: [path: string, at: number | undefined][] = [];
    const status = await this.#onPaths(projectPath, paths, async (git, checked) => {
      await stagePaths(git, checked);
      // The change time also moves when a file is renamed or its modification time is set by hand.
      // `lstat` takes the time of a link itself.
      const timeOf = (path: string) =>
        lstat(join(git.directory, path)).then(
          ({ ctimeMs }) => ctimeMs,
          () => undefined,
        );
      times = await Promise.all(checked.map(async (path) => [path, await timeOf(path)]));
    });
    // With a change time of 4,200 and a `now` of 5,000 the age is 800 ms. A path with no file,
    // such as a staged deletion, has no age and is left out.
    const now = Date.now();
    return { ...status, ages: times.flatMap(([path, at]) => (at === undefined ? [] : [[path, now - at]])) };
  }

  unstage(projectPath: string, paths: readonly string[]): Promise<GitStatus> {
    return this.#onPaths(projectPath, paths, async (git, checked) => {
      // A `reset` would turn a settled conflict into an ordinary edit and lose its sides. Such
      // files are therefore conflicted again, and the rest is reset. They match by their exact
      // path, not through a folder.
      const { changes } = await readStatus(git);
      const unsettled = changes.flatMap(({ path, hasMarkers }) => (hasMarkers && checked.includes(path) ? [path] : []));
      if (unsettled.length > 0) await reopenConflicts(git, unsettled);
      const others = checked.filter((path) => !unsettled.includes(path));
      if (others.length > 0) await git.runOn(others, 'reset', '--quiet');
    });
  }

  restoreFiles(
    projectPath: string,
    source: string,
    paths: readonly string[],
    target: GitRestoreTarget,
  ): Promise<GitStatus> {
    // Restoring the working tree writes the index too; otherwise the file would show a change
    // between the two right away.
    const places = target === 'staged' ? ['--staged'] : ['--staged', '--worktree'];
    return this.#onPaths(projectPath, paths, async (git, checked) => {
      const revision = assertTreeIsh(source);
      // Only this target touches the disk, so only it can have a folder in its way. The check
      // comes before the command, while nothing has been replaced.
      if (target === 'worktree') await assertFoldersStay(git, checked, revision);
      await git.runOn(checked, 'restore', ...places, '--source', revision);
    });
  }

  /** The files leave the index and stay on disk. */
  ignore(projectPath: string, paths: readonly string[]): Promise<GitStatus> {
    return this.#onPaths(projectPath, paths, async (git, checked) => {
      // The lines come first: if they can't be written, the files are still in the index.
      await addIgnoreLines(git.directory, checked);
      // `--force` is needed where the staged content differs from both the file and HEAD, and
      // `--ignore-unmatch` where a path was never tracked.
      await git.runOn(checked, 'rm', '-r', '--cached', '--force', '--ignore-unmatch', '--quiet');
    });
  }

  /** Tracked files take the index's content again and untracked ones are deleted; ignored files stay. */
  discard(projectPath: string, paths: readonly string[]): Promise<GitStatus> {
    return this.#onPaths(projectPath, paths, async (git, checked) => {
      const isChosen = coveredBy(checked);
      // Staged entries are left alone, except conflicts, which have no settled content on either
      // side.
      const changesHere = async () =>
        (await readStatus(git)).changes.filter(
          ({ path, staged, status }) => isChosen(path) && (!staged || status === 'conflicted'),
        );
      let chosen = await changesHere();
      // Git was told that these will come, and has nothing of them to put back.
      const announced = chosen.filter(({ status }) => status === 'added' || status === 'renamed');
      // After the reset an announced file is plainly untracked, so the status is read again:
      // 'renamed old > new' becomes a deleted `old` and an untracked `new`, each handled below if
      // the paths cover it.
      if (announced.length > 0) {
        await git.runOn(
          announced.map(({ path }) => path),
          'reset',
          '--quiet',
        );
        chosen = await changesHere();
      }
      const untracked = chosen.filter(({ status }) => status === 'untracked').map(({ path }) => path);
      const tracked = chosen.filter(({ status }) => status !== 'untracked').map(({ path }) => path);
      // Untracked files are listed one by one, so a slash at the end marks a folder that git won't
      // look into. The refusal comes before any file on disk has changed.
      const nested = untracked.find((path) => path.endsWith('/'));
      if (nested) throw new GitRefusal(`${nested} is a repository of its own. Delete it by hand, or ignore it`);
      const deleted = deletedFiles(chosen);
      // Has to precede the `clean`, so that a refusal leaves the untracked files in place. The
      // last argument covers the chosen paths other than the deleted files themselves.
      await assertFoldersStay(git, deleted, '', coveredBy(checked.filter((path) => !deleted.includes(path))));
      // 250 untracked files make three commands, with 100, 100 and 50 paths.
      for (let at = 0; at < untracked.length; at += PATHS_PER_COMMAND) {
        await git.run(
          'clean',
          '--force',
          '--quiet',
          '--',
          ...untracked.slice(at, at + PATHS_PER_COMMAND).map(literalPath),
        );
      }
      // A file may come back where the others had a folder.
      if (tracked.length > 0) await git.runOn(tracked, 'checkout', '--quiet');
      // A submodule is listed as modified like a file, but is a folder on disk. That tells which
      // entries may have outlasted the checkout.
      const modified = chosen.filter(({ status }) => status === 'modified').map(({ path }) => path);
      const entries = await Promise.all(
        modified.map((path) => lstat(join(git.directory, path)).catch(() => undefined)),
      );
      const inner = modified.filter((_, index) => entries[index]?.isDirectory());
      if (inner.length === 0) return;
      // Git may be set to move submodules, too.
      const left = await git.read('diff', '--name-only', '-z', '--', ...inner.map(literalPath));
      // The other chosen files are restored by now, so the refusal speaks of the rest alone. Git
      // ends each name with a zero byte, and the filter drops the empty piece after the last.
      if (left)
        throw new GitRefusal(
          `Git leaves a submodule on its commit. Check out another one in ${left.split('\0').filter(Boolean).join(', ')} itself`,
        );
    });
  }

  /** Without a path git would act on everything, so nothing runs then. */
  #onPaths(
    projectPath: string,
    paths: readonly string[],
    task: (git: GitClient, paths: string[]) => Promise<unknown>,
  ): Promise<GitStatus> {
    return this.#core.mutate(projectPath, async (git) => {
      // All paths are checked before the task starts, so one bad path stops the call with nothing
      // changed. An empty list still answers with the status.
      const checked = paths.map((path) => assertRelativePath(git.directory, path));
      if (checked.length > 0) await task(git, checked);
    });
  }
}

/** The files stay as they are, and are conflicted again. */
async function reopenConflicts(git: GitClient, paths: readonly string[]): Promise<void> {
  const settled = await settledStages(git);
  const input = paths.map((path) => {
    const entries = Object.entries(settled.get(path) ?? {});
    // A line with mode 0 removes the path's settled entry, which must happen before its stages are
    // added. It is made from the first entry to get a hash of the right length: '100644 e69de2'
    // becomes '0 e69de2' and then '0 000000'.
    const none = entries[0]?.[1].replace(/^\d+/, '0').replaceAll(/\w/g, '0') ?? '';
    return [`${none}\t${path}\0`, ...entries.map(([stage, entry]) => `${entry} ${stage}\t${path}\0`)].join('');
  });
  await git.with({ input: input.join('') }).run('update-index', '-z', '--index-info');
}

/** Git refuses a whole `add` for one path that is neither in the index nor on disk, as after a staged deletion. */
export async function stagePaths(git: GitClient, paths: readonly string[]): Promise<void> {
  const isChosen = coveredBy(paths);
  const tracked = new Set((await git.read('ls-files', '-z')).split('\0').filter((path) => path && isChosen(path)));
  // A folder is never in the index itself, so it lands here for its new files, while its tracked
  // ones are in the set above. What is also missing on disk has nothing left to stage and is
  // dropped.
  const others = paths.filter((path) => !tracked.has(path));
  const entries = await Promise.all(others.map((path) => lstat(join(git.directory, path)).catch(() => undefined)));
  const onDisk = others.filter((_, index) => entries[index]);
  // A plain `add` complains about a tracked file in an ignored folder.
  const refused = (await stageReadable(git, [...tracked], '--update')) + (await stageReadable(git, onDisk));
  // If nothing was refused, the split gives one empty line, the joined reasons are empty and
  // nothing is thrown. By then whatever git accepted is staged already.
  const lines = refused
    .replaceAll(/^error: /gm, '')
    .trim()
    .split('\n');
  // A full disk is the same reason for each file.
  const reasons = [...new Set(lines)].join('; ');
  if (reasons) throw new GitRefusal(cutText(`Git could not stage all of it: ${reasons}`, MOST_REASONS));
}

/** Answers what git says of the others. */
async function stageReadable(git: GitClient, paths: readonly string[], ...options: string[]): Promise<string> {
  if (paths.length === 0) return '';
  try {
    await git.runOn(paths, 'add', '--ignore-errors', ...options);
    return '';
  } catch (error) {
    // With `--ignore-errors` git goes on past files that it can't add and ends with code 1. Any
    // other failure means that the command as a whole did not work.
    if (!(error instanceof GitCommandError) || error.run.code !== 1) throw error;
    return error.run.stderr.toString();
  }
}

async function addIgnoreLines(directory: string, paths: readonly string[]): Promise<void> {
  if (paths.includes('')) throw new GitRefusal('The whole repository cannot be ignored');
  const file = await writablePath(directory, '.gitignore');
  // A missing ignore file counts as an empty one and is created by the append.
  const text = (await readTextFile(file)) ?? '';
  const patterns = new Set<string>();
  for (const path of paths) {
    // The slash for a folder keeps the pattern from matching a file of that name. For example, the
    // file 'app/[id]/x' becomes '/app/\[id\]/x', and a space at the end is escaped because git
    // would drop it.
    const isFolder = (await lstat(join(directory, path)).catch(() => undefined))?.isDirectory();
    // Without the first slash it would mean each file of that name, in whichever folder.
    patterns.add(`/${path.replaceAll(/[\\*?[\]]| $/g, String.raw`\$&`)}${isFolder ? '/' : ''}`);
  }
  // Lines that are there already are not added again, also in a file with Windows line ends.
  const added = patterns.difference(new Set(text.split(/\r?\n/)));
  if (added.size > 0)
    await appendFile(file, `${text === '' || text.endsWith('\n') ? '' : '\n'}${[...added].join('\n')}\n`);
}
