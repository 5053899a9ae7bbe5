import { lstat, rm } from 'node:fs/promises';
import { uptime } from 'node:os';
import { resolve } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { Logger } from '../../base/logger.ts';
import { GitCommandError, gitText, guardOf, hasSucceeded, runGitProgram } from '../git-runner.ts';
import type { GitRun, GitRunOptions, RepositoryGuard } from '../git-runner.ts';

/** A commit may hold the lock while its message is written or its hooks run. */
const STALE_INDEX_LOCK_AGE_MS = 2 * 60 * 60_000;
const INDEX_LOCK_RETRY_DELAYS_MS = [100, 300, 800];
/** A hook may run the project's tests. */
export const ASKED_TIMEOUT_MS = 30 * 60_000;

/** Shared by the clients of one operation. */
interface KnownRepository {
  /** Forgotten when a command may have changed the configuration. */
  guard?: Promise<RepositoryGuard>;
  /** Whether its programs may run, as a command of this operation has shown. Nobody is asked where that is known. */
  isAllowed?: boolean;
}

/**
 * Runs git in one directory, for one operation. `read` runs none of the repository's programs; `run` does what the
 * user asked for.
 */
export class GitClient {
  readonly directory: string;
  readonly #options: GitRunOptions;
  readonly #known: KnownRepository;

  constructor(directory: string, options: GitRunOptions = {}, known: KnownRepository = {}) {
    this.directory = directory;
    this.#options = { ...options, guard: () => (known.guard ??= guardOf(directory)) };
    this.#known = known;
  }

  /** A client whose commands carry more. */
  with({ env, config = [], ...rest }: GitRunOptions): GitClient {
    const own = this.#options;
    return new GitClient(
      this.directory,
      {
        ...own,
        ...rest,
        env: { ...own.env, ...env },
        config: [...(own.config ?? []), ...config],
      },
      this.#known,
    );
  }

  read(...args: string[]): Promise<string> {
    return gitText(this.directory, args, this.#options);
  }

  /** The trimmed answer; empty when git fails. */
  ask(...args: string[]): Promise<string> {
    return this.read(...args).then(
      (text) => text.trim(),
      () => '',
    );
  }

  /** The start of an answer of any length. */
  async readStart(maxBytes: number, ...args: string[]): Promise<{ text: string; bytes: Buffer; truncated: boolean }> {
    const run = await runGitProgram(this.directory, args, { ...this.#options, maxBytes });
    const truncated = run.end === 'limit';
    if (!truncated && !hasSucceeded(run)) throw new GitCommandError(args, run);
    return { text: decodeStart(run.stdout, truncated), bytes: run.stdout, truncated };
  }

  /** A command that loses the race for the index is tried again. */
  async run(...args: string[]): Promise<string> {
    for (const delays = INDEX_LOCK_RETRY_DELAYS_MS.values(); ;) {
      const run = await this.#withoutEmptyMerge(
        await runGitProgram(this.directory, args, {
          timeoutMs: ASKED_TIMEOUT_MS,
          ...this.#options,
          asked: this.#known.isAllowed !== false,
          isAllowed: this.#known.isAllowed === true,
        }),
      );
      delete this.#known.guard;
      if (hasSucceeded(run)) this.#known.isAllowed ??= true;
      if (hasSucceeded(run)) return run.stdout.toString('utf8');
      const lock = await this.#lockInTheWay(run);
      const delay = lock && delays.next().value;
      if (!lock || !delay) throw new GitCommandError(args, lock?.changedAt ? namingTheLock(run, lock.path) : run);
      if (lock.changedAt && Date.now() - lock.changedAt > Math.min(STALE_INDEX_LOCK_AGE_MS, uptime() * 1000))
        await breakStaleIndexLock(lock.path);
      await pause(delay);
    }
  }

  /** Any number of paths, each taken letter for letter. */
  runOn(paths: readonly string[], ...args: string[]): Promise<string> {
    return this.with({ input: paths.map(literalPath).join('\0') }).run(
      ...args,
      '--pathspec-from-file=-',
      '--pathspec-file-nul',
    );
  }

  /**
   * A merge that can't write the index brings nothing, yet git leaves it as one that only waits for its commit, which would
   * then drop all that the other side has changed.
   */
  async #withoutEmptyMerge(run: GitRun): Promise<GitRun> {
    if (!run.stderr.includes('Unable to write index') || !run.stdout.includes('Automatic merge failed')) return run;
    await runGitProgram(this.directory, ['merge', '--quit']);
    return { ...run, stdout: Buffer.alloc(0) };
  }

  /** The lock's time is absent where it has gone meanwhile. */
  async #lockInTheWay({ stdout, stderr }: GitRun): Promise<{ path: string; changedAt?: number } | undefined> {
    // Some commands fail on the lock without naming it, or without a word.
    const isSilent = stdout.length + stderr.length === 0;
    if (!isSilent && !/index\.lock'?: File exists|(unable to|could not) write index/i.test(stderr.toString()))
      return undefined;
    const answer = await this.ask('rev-parse', '--git-path', 'index.lock');
    if (answer === '') return undefined;
    const path = resolve(this.directory, answer);
    const lock = await lstat(path).catch(() => undefined);
    if (lock?.isFile()) return { path, changedAt: lock.mtimeMs };
    return isSilent ? undefined : { path };
  }
}

/** Git takes a path for a pattern otherwise, and `app/[id]` would mean `app/i` too. */
export function literalPath(path: string): string {
  return `:(literal)${path || '.'}`;
}

/** Bytes as text, without the half character that a cut may leave at their end. */
export function decodeStart(bytes: Uint8Array, isCut: boolean): string {
  return new TextDecoder('utf-8', { ignoreBOM: true }).decode(bytes, { stream: isCut });
}

function namingTheLock(run: GitRun, path: string): GitRun {
  if (run.stderr.includes('index.lock')) return run;
  return { ...run, stderr: Buffer.concat([run.stderr, Buffer.from(`Another git process holds ${path}`)]) };
}

async function breakStaleIndexLock(path: string): Promise<void> {
  try {
    await rm(path, { force: true });
    Logger.dev(`Removed stale git index lock: ${path}`);
  } catch {
    // The next try tells the user about the lock.
  }
}
