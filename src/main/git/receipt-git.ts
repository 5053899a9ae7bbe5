/*
 * Answers questions about a checkout by running git in its folder and parsing the text it prints.
 * Each method binds a runner to the project path through `gitIn`, and nothing is kept between
 * calls. A failed command means a missing answer for the branch and for the commit before a
 * moment, while `rangeFiles` leaves failures to its caller.
 */
import { type GitRangeFile, rangeFiles, type RunGit } from './engine/git-ranges.ts';
import { gitText } from './git-runner.ts';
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

const MAX_LOG = 200;

export const receiptGit: ReceiptGit = {
  async getStatus(projectPath) {
    // A detached HEAD makes the command fail, and so gives a status without a branch. A branch
    // without a commit still has its name here.
    const branch = (await gitIn(projectPath)('symbolic-ref', '--short', '-q', 'HEAD').catch(() => '')).trim();
    return branch === '' ? {} : { branch };
  },
  async log(projectPath, limit) {
    const git = gitIn(projectPath);
    // `git log` fails where HEAD names no commit yet, so this asks first and answers with an empty
    // list.
    if (
      await git('rev-parse', '-q', '--verify', 'HEAD').then(
        () => false,
        () => true,
      )
    )
      return [];
    // The limit is held between 1 and 200: 0 asks for one commit, 500 for 200.
    const text = await git(
      'log',
      `--max-count=${Math.min(Math.max(limit, 1), MAX_LOG)}`,
      '-z',
      '-c',
      '--name-only',
      '--no-renames',
      '--relative',
      '--format=%x1e%H%x1f%aI%x1f%aN%x1f%aE%x1f%s',
      'HEAD',
      '--',
    );
    return text
      .split('\u001E')
      .slice(1)
      .map((entry) => {
        // Git puts a line break between the header and the first path, which would otherwise
        // become part of that name.
        const [about = '', ...paths] = entry.split('\0').map((part) => part.replace(/^\n/, ''));
        const [hash = '', date = '', name = '', email = '', ...message] = about.split('\u001F');
        return {
          hash,
          author: name || email,
          date: Date.parse(date),
          message: message.join(' '),
          paths: paths.filter(Boolean),
        };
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
  return (...args) => gitText(folder, args);
}
