import { copyFile } from 'node:fs/promises';
import { join } from 'node:path';
import { errorText } from '../../../lib/error-text.ts';
import type { GitFileChange, GitFileDiff, GitStash, GitStatus } from '../../../lib/types/source-control/git.ts';
import type { GitClient } from './git-client.ts';
import { diffVsParent, fileDiffVsParent } from './git-diffs.ts';
import { GitRefusal } from './git-failures.ts';
import { parseStashes, STASH_FORMAT } from './git-parsers.ts';
import { assertRelativePath, assertTreeIsh, coveredBy, gitDirPath, refExists } from './git-reads.ts';
import type { GitServiceCore } from './git-service-core.ts';
import { assertNothingOpen } from './git-status.ts';
import { withIndexApart } from './index-apart.ts';

const NEWEST = 'stash@{0}';

export class GitServiceStashes {
  readonly #core: GitServiceCore;

  constructor(core: GitServiceCore) {
    this.#core = core;
  }

  /** Everything tracked, or the given paths alone. */
  stash(projectPath: string, message?: string, paths: readonly string[] = []): Promise<GitStatus> {
    return this.#core.mutate(projectPath, async (git) => {
      const args = ['stash', 'push', ...(message ? ['-m', message] : [])];
      const checked = paths.map((path) => assertRelativePath(git.directory, path));
      if (checked.length === 0) {
        // Git would forget what is merged, or whose commit is picked, and it would come back as changes of one's own.
        await assertNothingOpen(git, 'before stashing all changes');
        return git.run(...args);
      }
      const isChosen = coveredBy(checked);
      const staged = async (...kind: string[]) =>
        (await git.read('diff', '--staged', '--name-only', '--no-renames', ...kind, '-z')).split('\0').filter(Boolean);
      // The other branch would count as merged without it.
      if ((await staged()).some(isChosen)) await assertNothingOpen(git, 'before stashing what is staged');
      // Git refuses a path that has left the index, as the old name of a staged rename has.
      const removed = (await staged('--diff-filter=D')).filter(isChosen);
      if (removed.length > 0) await git.runOn(removed, 'reset', '--quiet');
      const others = (await staged()).filter((path) => !isChosen(path));
      if (others.length === 0) return git.runOn(checked, ...args);
      // Git would put what is staged of others into the stash, too, and bring it back with these.
      await withIndexApart(git, async (apart, index) => {
        await copyFile(join(await gitDirPath(git), 'index'), index);
        await apart.runOn(others, 'reset', '--quiet');
        await apart.runOn(checked, ...args);
      });
      return git.runOn(checked, 'reset', '--quiet');
    });
  }

  listStashes(projectPath: string): Promise<GitStash[]> {
    return this.#core.read(projectPath, readStashes);
  }

  /** Of files that git did not know yet, too: it keeps those in a third parent. */
  stashDiff(projectPath: string, id: string): Promise<GitFileChange[]> {
    return this.#core.read(projectPath, async (git) => {
      const changes = await diffVsParent(git, id);
      const untracked = `${id}^3`;
      if (!(await refExists(git, untracked))) return changes;
      return [
        ...changes,
        ...(await diffVsParent(git, untracked)).map((file) => ({ ...file, status: 'untracked' as const })),
      ];
    });
  }

  stashFileDiff(projectPath: string, id: string, path: string): Promise<GitFileDiff> {
    return this.#core.read(projectPath, async (git) => {
      const file = assertRelativePath(git.directory, path);
      const untracked = `${assertTreeIsh(id)}^3`;
      return fileDiffVsParent(git, (await refExists(git, `${untracked}:${file}`)) ? untracked : id, file);
    });
  }

  /** Fails on conflicts; git keeps the stash then, and the files wait to be resolved. */
  popStash(projectPath: string, id = NEWEST): Promise<GitStatus> {
    return this.#core.mutate(projectPath, async (git) => {
      const stash = await numberOf(git, id);
      // Beside what is staged by now git can't stage anything again, and would unstage that.
      const staged = await git.read('diff', '--staged', '--name-only');
      if (staged !== '') return git.run('stash', 'pop', stash);
      return git.run('stash', 'pop', '--index', stash).catch((error: unknown) => {
        // What was staged doesn't fit any more; the files themselves may.
        if (!errorText(error).includes('Try without --index')) throw error;
        return git.run('stash', 'pop', stash);
      });
    });
  }

  dropStash(projectPath: string, id = NEWEST): Promise<GitStatus> {
    return this.#core.mutate(projectPath, async (git) => git.run('stash', 'drop', await numberOf(git, id)));
  }
}

/** Git takes stashes out by their numbers alone, which are others as soon as anybody stashes. */
async function numberOf(git: GitClient, id: string): Promise<string> {
  if (id.startsWith('stash@')) return assertTreeIsh(id);
  const stash = (await readStashes(git)).find(({ commit }) => commit === id);
  if (!stash) throw new GitRefusal('This stash is not there any more');
  return stash.id;
}

const readStashes = async (git: GitClient): Promise<GitStash[]> =>
  parseStashes(await git.read('stash', 'list', STASH_FORMAT));
