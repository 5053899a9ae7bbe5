import { stat } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { KeyedQueue } from '../../../lib/async/keyed-queue.ts';
import type { GitStatus } from '../../../lib/types/source-control/git.ts';
import type { Work } from '../../../lib/types/work.ts';
import { Logger } from '../../base/logger.ts';
import { pathIsAccessible } from '../../base/stored-files.ts';
import { GitCommandError } from '../git-runner.ts';
import { GitClient } from './git-client.ts';
import { GIT_UNAVAILABLE_MESSAGE } from './git-failures.ts';
import { primaryRemote } from './git-reads.ts';
import { readStatus } from './git-status.ts';
import { type FollowMoves, tellingMoves } from './moved-files.ts';

type Task<T> = (git: GitClient) => Promise<T>;

/**
 * Two lanes for each checkout: the local one for everything that reads or changes it, the remote one for the network.
 * A task of the local lane may enter the remote lane, never the other way round, so no two wait for each other.
 */
export class GitServiceCore {
  followMoves: FollowMoves | undefined;
  /** What goes on in a checkout. */
  workIn: ((folder: string) => Promise<readonly Work[]>) | undefined;
  readonly #queues = new KeyedQueue();
  readonly #remoteQueues = new KeyedQueue();

  read<T>(projectPath: string, task: Task<T>): Promise<T> {
    return this.#queues.run(projectPath, () => this.wrapError(projectPath, 'read', task));
  }

  change<T>(projectPath: string, task: Task<T>): Promise<T> {
    return this.#queues.run(projectPath, () =>
      this.wrapError(projectPath, 'mutation', (git) => this.telling(projectPath, git, () => task(git))),
    );
  }

  /** Whoever follows the checkout hears what the task moves there. */
  async telling<T>(projectPath: string, git: GitClient, task: () => Promise<T>): Promise<T> {
    const tell = await this.followMoves?.(projectPath);
    return tell ? tellingMoves(git, projectPath, tell, task) : task();
  }

  /** A change that answers the status it leaves. */
  mutate(projectPath: string, task: Task<unknown>): Promise<GitStatus> {
    return this.change(projectPath, async (git) => {
      await task(git);
      return readStatus(git);
    });
  }

  enqueueRemote<T>(projectPath: string, task: () => Promise<T>): Promise<T> {
    return this.#remoteQueues.run(projectPath, task);
  }

  /** Outside the lanes. */
  async wrapError<T>(projectPath: string, kind: 'read' | 'mutation', task: Task<T>): Promise<T> {
    try {
      return await task(await checkoutClient(projectPath));
    } catch (error) {
      if (!(error instanceof GitCommandError && error.isGitMissing)) throw error;
      if (kind === 'mutation') Logger.error(`Git unavailable during mutation for project ${projectPath}`);
      throw new Error(GIT_UNAVAILABLE_MESSAGE, { cause: error });
    }
  }
}

export async function validateRepositoryDirectory(projectPath: string): Promise<string> {
  if (projectPath.trim() === '') throw new TypeError('Project path is required');
  const directory = resolve(projectPath.trim());
  const entry = await stat(directory).catch(() => undefined);
  if (!entry) throw new Error(`Project directory does not exist: ${directory}`);
  if (!entry.isDirectory()) throw new Error(`Project path is not a directory: ${directory}`);
  return directory;
}

/** Git names files from the repository's root, also for a project that is a folder inside it. */
export async function checkoutClient(projectPath: string): Promise<GitClient> {
  const git = new GitClient(await validateRepositoryDirectory(projectPath));
  if (await pathIsAccessible(join(git.directory, '.git'))) return git;
  const root = await git.ask('rev-parse', '--show-toplevel');
  return root === '' ? git : new GitClient(resolve(root));
}

/** The project's token goes to the host of its primary remote and to no other, by a redirect neither. */
export async function withAuthHeader(git: GitClient, token: string | undefined): Promise<GitClient> {
  const address = token ? URL.parse((await primaryRemote(git))?.url ?? '') : null;
  const isLoopback = ['localhost', '127.0.0.1', '[::1]'].includes(address?.hostname ?? '');
  if (!address || !(address.protocol === 'https:' || (address.protocol === 'http:' && isLoopback))) return git;
  const credential = Buffer.from(`x-access-token:${token}`).toString('base64');
  return git.with({
    config: [
      [`http.${address.origin}/.extraHeader`, `Authorization: Basic ${credential}`],
      [`http.${address.origin}/.followRedirects`, 'false'],
    ],
  });
}
