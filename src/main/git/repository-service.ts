/*
 * Answers questions about a folder by running git in it and reading the output. Each path is first
 * turned into an absolute, link-free directory path, and git then runs in that folder. A git
 * failure travels as a value inside the class, so each caller picks its own reaction. preflight
 * reports it as a status, initialize throws unless git is unavailable, and the two getters give
 * undefined. A bad path makes preflight and initialize throw, while the getters swallow it.
 */
import { realpath, stat } from 'node:fs/promises';
import { resolve } from 'node:path';
import type { RepositoryPreflight } from '../../lib/types/source-control/repository.ts';
import type { Log } from '../base/logger.ts';
import { Logger } from '../base/logger.ts';
import { readBranch, UNREADABLE_BRANCH } from './git-folder.ts';
import { GitCommandError, hasSucceeded, runGitProgram } from './git-runner.ts';

type GitAnswer = { ok: true; output: string } | { ok: false; unavailable: boolean; detail: string; cause?: Error };

/** Small questions about a folder that may lie in a git repository. */
export class RepositoryService {
  readonly #log: Log;

  constructor(log: Log = Logger) {
    this.#log = log;
  }

  async preflight(path: string): Promise<RepositoryPreflight> {
    const projectPath = await this.#validateLocalDirectory(path);
    const answer = await this.#git(projectPath, 'rev-parse', '--show-toplevel');
    if (answer.ok)
      return {
        status: 'git',
        projectPath,
        repositoryRoot: answer.output ? await realpath(answer.output) : projectPath,
      };
    // A bare repository has no work tree, so --show-toplevel fails there although the folder is a
    // repository. This second question must come before the failure is reported as 'not_git'.
    if ((await this.#textOf(projectPath, 'rev-parse', '--is-bare-repository')) === 'true')
      return { status: 'git', projectPath, repositoryRoot: projectPath, isBare: true };
    if (answer.unavailable) this.#log.info('Git is unavailable during repository preflight:', projectPath);
    return { status: answer.unavailable ? 'git_unavailable' : 'not_git', projectPath, detail: answer.detail };
  }

  async initialize(path: string): Promise<RepositoryPreflight> {
    const projectPath = await this.#validateLocalDirectory(path);
    const answer = await this.#git(projectPath, 'init');
    if (answer.ok) {
      this.#log.info('Initialized Git repository:', projectPath);
      // Asking again after the init gives the caller the same shape of answer, with the root that
      // git itself reports.
      return this.preflight(projectPath);
    }
    const { unavailable, detail, cause } = answer;
    if (unavailable) {
      this.#log.info('Git is unavailable during repository initialization:', projectPath);
      return { status: 'git_unavailable', projectPath, detail };
    }
    this.#log.error('Repository initialization failed:', projectPath, detail);
    throw new Error(`Unable to initialize Git repository: ${detail}`, { cause });
  }

  /** "HEAD" for a detached checkout. */
  async getCurrentBranch(path: string): Promise<string | undefined> {
    const folder = await this.#validateLocalDirectory(path).catch(() => undefined);
    // The branch is read from the folder first, and git is started only where that gives
    // UNREADABLE_BRANCH. A folder that fails validation ends as undefined.
    const branch = folder && (await readBranch(folder));
    return branch === UNREADABLE_BRANCH ? this.#textOf(path, 'rev-parse', '--abbrev-ref', 'HEAD') : branch;
  }

  getRemoteOrigin(path: string): Promise<string | undefined> {
    return this.#textOf(path, 'remote', 'get-url', 'origin');
  }

  /** The folder itself, with the links that lead to it followed. */
  async #validateLocalDirectory(path: string): Promise<string> {
    const trimmed = path.trim();
    if (trimmed === '') throw new Error('Project path is required');
    const absolute = resolve(trimmed);
    // stat follows links, so a link to a directory passes the check below.
    const info = await stat(absolute).catch(() => undefined);
    if (!info) throw new Error(`Project directory does not exist: ${absolute}`);
    if (!info.isDirectory()) throw new Error(`Project path is not a directory: ${absolute}`);
    return realpath(absolute);
  }

  async #textOf(path: string, ...args: string[]): Promise<string | undefined> {
    const folder = await this.#validateLocalDirectory(path).catch(() => undefined);
    if (folder === undefined) return undefined;
    const answer = await this.#git(folder, ...args);
    // Empty output counts as no answer, so callers have a single case to handle.
    return answer.ok && answer.output !== '' ? answer.output : undefined;
  }

  async #git(folder: string, ...args: string[]): Promise<GitAnswer> {
    const run = await runGitProgram(folder, args);
    if (hasSucceeded(run)) return { ok: true, output: run.stdout.toString().trim() };
    const detail = new GitCommandError(args, run).message;
    // Only a run that ended as 'failed' counts as git being unavailable; other unsuccessful ends
    // are git's own refusal. The cause is left out entirely when the run carries no error.
    return { ok: false, unavailable: run.end === 'failed', detail, ...(run.error && { cause: run.error }) };
  }
}
