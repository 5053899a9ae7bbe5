import type { GitCommit, GitFileChange, GitFileDiff, GitStatus } from '../../src/lib/types/source-control/git.ts';
import { diffOf, runningFiles } from './changes-fixtures.ts';
import type { Handlers, StandIn } from './stand-in.ts';

const HOUR = 3_600_000;
const STATUSES = { created: 'added', modified: 'modified', deleted: 'deleted' } as const;

/**
 * The index gives the hash, the age and the parent at once: 1 makes a hash of forty ones, a date
 * five hours back and a parent of forty twos. It has to be a single digit, or the hashes get too
 * long.
 */
const commit = (message: string, index: number, unpushed = false): GitCommit => ({
  hash: `${index}`.repeat(40),
  shortHash: `${index}`.repeat(7),
  author: 'Maria Lindqvist',
  date: Date.now() - index * 5 * HOUR,
  message,
  body: '',
  parents: [`${index + 1}`.repeat(40)],
  refs: [],
  unpushed,
});

/** One repository, whatever project or scope is asked about. */
export function gitAnswers(standIn: StandIn): Handlers {
  let changes = runningFiles.map(({ path, kind }): GitFileChange => ({
    path,
    status: STATUSES[kind as keyof typeof STATUSES],
    staged: false,
  }));
  // Counting starts at 1 here, which leaves 0 for a commit made during the test; its parent is
  // then the hash of ones. The first of the three isn't pushed, so `ahead` begins at 1.
  let commits = ['Ask for the endpoint once per job', 'Read the time limit from the settings', 'Version 4.12'].map(
    (message, index) => commit(message, index + 1, index === 0),
  );
  // An empty list of conflicts still counts as a merge, since an array is truthy; it has to be
  // absent for 'none'.
  const status = (): GitStatus => ({
    repositoryRoot: '/home/maria/code/ledger-api',
    branch: 'main',
    detached: false,
    upstream: 'origin/main',
    conflictState: standIn.world.conflicted ? 'merge' : 'none',
    ...(standIn.world.conflicted && { mergeMessage: 'Merge the senders' }),
    clean: changes.length === 0,
    changes,
    stagedChanges: changes.filter(({ staged }) => staged).length,
    unstagedChanges: changes.filter(({ staged }) => !staged).length,
    untrackedChanges: 0,
    conflicted: standIn.world.conflicted ?? [],
    ahead: commits.filter(({ unpushed }) => unpushed).length,
    behind: 0,
    prResolveSession: null,
  });
  // Builds the handler for either direction. Paths that aren't among the changes are passed over.
  const mark = (staged: boolean) => (_projectId: string, paths: string[]) => {
    changes = changes.map((change) => (paths.includes(change.path) ? { ...change, staged } : change));
    return status();
  };
  const countsOf = (staged: boolean) =>
    changes
      .filter((change) => change.staged === staged)
      .map(({ path }) => runningFiles.find((file) => file.path === path))
      .map((file) => ({
        path: file?.path ?? '',
        additions: file?.additions ?? 0,
        deletions: file?.deletions ?? 0,
        binary: false,
      }));
  // The counts are the same for each file. A side that is empty or missing is left out of the
  // answer altogether.
  const diff = (path: string, staged: boolean): GitFileDiff => {
    const { before, after } = diffOf(path);
    const common = { path, staged, content: '', binary: false, additions: 1, deletions: 1, truncated: false };
    return { ...common, ...(before && { before }), ...(after && { after }) };
  };
  return {
    'git:status': status,
    'git:lineCounts': () => ({ staged: countsOf(true), unstaged: countsOf(false) }),
    'git:diff': (_projectId, path, staged) => diff(path, staged),
    'git:stage': mark(true),
    'git:unstage': mark(false),
    'git:commit': (_projectId, message) => {
      // What wasn't staged stays behind as a change.
      changes = changes.filter(({ staged }) => !staged);
      commits = [commit(message, 0, true), ...commits];
      return status();
    },
    'git:log': (_projectId, limit, offset = 0) => commits.slice(offset, limit && offset + limit),
    'git:commitDiff': () => runningFiles.slice(0, 2).map(({ path }) => ({ path, status: 'modified', staged: false })),
    'git:commitFileDiff': (_projectId, _hash, path) => diff(path, false),
    'git:branches': () =>
      (['local', 'remote'] as const).map((kind) => ({
        kind,
        name: 'main',
        ref: kind === 'local' ? 'main' : 'origin/main',
        current: kind === 'local',
        remote: kind === 'local' ? null : 'origin',
        upstream: kind === 'local' ? 'origin/main' : null,
        ahead: 0,
        behind: 0,
        worktreePath: null,
      })),
    'git:defaultBranch': () => 'main',
    'git:fetch': () => ({ ok: true, value: status() }),
    'git:push': () => {
      // Afterwards `ahead` is 0 in the status that is returned.
      commits = commits.map((each) => ({ ...each, unpushed: false }));
      return { ok: true, value: status() };
    },
    'git:listStashes': () => [],
    'git:remotes': () => [{ name: 'origin', url: 'git@example.org:fennec/ledger-api.git' }],
    'git:getIdentity': () => ({ name: 'Maria Lindqvist', email: 'maria@example.org', configured: true }),
  };
}
