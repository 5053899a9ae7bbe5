import { buildProcessEnvironmentAsync } from '../base/process-environment.ts';
import { runProgram } from '../base/run-program.ts';
import { type GitRangeFile, rangeFiles, type RunGit } from './git/git-ranges.ts';
import type { ReceiptLogEntry } from './run-receipt.ts';

/** What a receipt reads of a checkout. */
export interface ReceiptGit {
  getStatus(projectPath: string): Promise<{ branch?: string }>;
  /** Newest first; nothing on a branch without a commit. */
  log(projectPath: string, limit: number): Promise<ReceiptLogEntry[]>;
  rangeFiles(projectPath: string, from: string, to?: string): Promise<GitRangeFile[]>;
  /** The newest commit of the branch that is not younger than the moment. */
  commitBefore(projectPath: string, moment: number): Promise<string | undefined>;
}

const TIMEOUT_MS = 60_000;
const MAX_OUTPUT_BYTES = 32 * 1024 * 1024;
const MAX_LOG = 200;

export const receiptGit: ReceiptGit = {
  async getStatus(projectPath) {
    const branch = (await gitIn(projectPath)('symbolic-ref', '--short', '-q', 'HEAD').catch(() => '')).trim();
    return branch === '' ? {} : { branch };
  },
  async log(projectPath, limit) {
    const git = gitIn(projectPath);
    if (
      await git('rev-parse', '-q', '--verify', 'HEAD').then(
        () => false,
        () => true,
      )
    )
      return [];
    const text = await git(
      'log',
      `--max-count=${Math.min(Math.max(limit, 1), MAX_LOG)}`,
      '-z',
      '--format=%H%x1f%aI%x1f%aN%x1f%aE%x1f%s',
      'HEAD',
      '--',
    );
    return text
      .split('\0')
      .filter(Boolean)
      .map((entry) => {
        const [hash = '', date = '', name = '', email = '', ...message] = entry.split('\u001F');
        return { hash, author: name || email, date: Date.parse(date), message: message.join(' ') };
      });
  },
  rangeFiles: (projectPath, from, to) => rangeFiles(gitIn(projectPath), from, to),
  async commitBefore(projectPath, moment) {
    const found = await gitIn(projectPath)(
      'rev-list',
      '-1',
      `--before=${new Date(moment).toISOString()}`,
      'HEAD',
      '--',
    ).catch(() => '');
    return found.trim() || undefined;
  },
};

function gitIn(folder: string): RunGit {
  return async (...args) => {
    const env = await buildProcessEnvironmentAsync();
    const { end, code, stdout, stderr, error } = await runProgram('git', ['-C', folder, ...args], {
      env,
      timeoutMs: TIMEOUT_MS,
      maxBytes: MAX_OUTPUT_BYTES,
    });
    if (end === 'exit' && code === 0) return stdout.toString('utf8');
    throw new Error(stderr.toString('utf8').trim() || (error?.message ?? `git ended with ${code ?? end}`));
  };
}
