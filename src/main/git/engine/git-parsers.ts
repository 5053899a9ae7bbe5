/*
 * Holds the format strings for git's log, branch, reflog and stash listings beside the parsers
 * that read such output into typed records. Format and parser are coupled by position: a field
 * that is added or moved in one must be in the other too. Incomplete records are mostly skipped
 * rather than thrown on, and missing values fall back to zero, null or the current time.
 */
import type {
  GitBranch,
  GitCommit,
  GitCommitRef,
  GitMergeResult,
  GitRemoteUpdate,
  GitStash,
} from '../../../lib/types/source-control/git.ts';

const COMMIT_FIELDS = ['%H', '%P', '%aI', '%aN', '%aE', '%D', '%s', '%b'];
/** Goes with `-z`, so that every field ends in the one character that no message holds. */
export const COMMIT_FORMAT = `--format=${COMMIT_FIELDS.join('%x00')}`;
/**
 * Tabs can separate the fields because git allows no control characters in ref names.
 */
export const BRANCH_FORMAT =
  '--format=%(refname)%09%(refname:short)%09%(HEAD)%09%(upstream:short)%09%(upstream:remotename)%09%(upstream:track)%09%(symref)';
export const REMOTE_UPDATE_FORMAT = '--format=%H%x1f%gD%x1f%gs';
export const STASH_FORMAT = '--format=%gd%x00%gs%x00%ct%x00%H';

/** Such as `[ahead 2, behind 1]`. */
export function parseDrift(text: string): { ahead: number; behind: number } {
  // A part that is missing counts as 0, so an empty text or `[gone]` gives 0 and 0.
  return { ahead: Number(/ahead (\d+)/.exec(text)?.[1] ?? 0), behind: Number(/behind (\d+)/.exec(text)?.[1] ?? 0) };
}

export function parseCommits(text: string): GitCommit[] {
  const fields = text.split('\0');
  const commits: GitCommit[] = [];
  // Two commits give 16 fields and an empty piece after the last NUL, 17 in all. The loop stops at
  // 16, since 16 + 8 exceeds 17, so neither that piece nor a record cut short becomes a commit.
  for (let at = 0; at + COMMIT_FIELDS.length <= fields.length; at += COMMIT_FIELDS.length) {
    commits.push(mapCommit(fields.slice(at, at + COMMIT_FIELDS.length)));
  }
  return commits;
}

/**
 * The parameters follow the order of COMMIT_FIELDS. A first commit has an empty parents field,
 * which becomes an empty list.
 */
function mapCommit([
  hash = '',
  parents = '',
  date = '',
  name,
  email,
  refs = '',
  message = '',
  body = '',
]: string[]): GitCommit {
  return {
    hash,
    shortHash: hash.slice(0, 7),
    author: name || email || 'unknown',
    date: date === '' ? Date.now() : Date.parse(date),
    message,
    body: body.trimEnd(),
    parents: parents.split(' ').filter(Boolean),
    refs: parseCommitRefs(refs),
  };
}

/** Such as `HEAD -> dev, origin/dev, tag: v2`. */
function parseCommitRefs(text: string): GitCommitRef[] {
  // The example gives `dev` as the head, `origin/dev` as a branch and `v2` as a tag. A detached
  // HEAD stands as a piece of its own and comes out as a branch named HEAD.
  return text
    .split(', ')
    .filter(Boolean)
    .map((piece) => ({
      name: piece.replace(/^(HEAD -> |tag: )/, ''),
      kind: piece.startsWith('tag: ') ? 'tag' : 'branch',
      head: piece === 'HEAD' || piece.startsWith('HEAD -> '),
    }));
}

export function parseBranchRefs(
  text: string,
  remoteNames: readonly string[],
  worktreePaths: ReadonlyMap<string, string>,
): GitBranch[] {
  // A remote's name may hold a slash, so the longest that fits is the one.
  const remotes = remoteNames.toSorted((a, b) => b.length - a.length);
  return text.split('\n').flatMap((line): GitBranch[] => {
    const [full = '', ref, head, upstream, upstreamRemote, drift = '', symbolic] = line.split('\t');
    if (!ref) return [];
    if (full.startsWith('refs/heads/')) {
      // Cut from the full name, because the short one can read `heads/<name>` when a tag shares
      // the name. The worktree map is keyed the same way.
      const name = full.slice('refs/heads/'.length);
      return [
        {
          kind: 'local',
          name,
          ref,
          current: head === '*',
          remote: upstreamRemote || null,
          upstream: upstream || null,
          ...parseDrift(drift),
          worktreePath: worktreePaths.get(name) ?? null,
        },
      ];
    }
    // With remotes `a` and `a/b`, `refs/remotes/a/b/c` belongs to `a/b` and is named `c`.
    const remote = remotes.find((name) => full.startsWith(`refs/remotes/${name}/`));
    const name = full.slice(`refs/remotes/${remote}/`.length);
    // This check must come before the name is used: without a remote, the slice above was measured
    // with the word "undefined". A remote's HEAD merely points to another branch and is left out.
    if (remote === undefined || symbolic || name === 'HEAD') return [];
    return [
      { kind: 'remote', name, ref, current: false, remote, upstream: null, ahead: 0, behind: 0, worktreePath: null },
    ];
  });
}

export function parseRemoteUpdates(ref: string, text: string): GitRemoteUpdate[] {
  return text.split('\n').flatMap((line) => {
    const [sha, selector, message] = line.split('\u001F');
    if (!sha || !selector || message === undefined) return [];
    // The selector holds a time in its braces only if the reflog was read with a date format; an
    // index there or an unreadable date may not parse, and failure gives 0.
    const at = Date.parse(/@\{(.+)\}$/.exec(selector)?.[1] ?? '') || 0;
    return [{ ref, sha, at, kind: classifyRemoteUpdate(message), message }];
  });
}

function classifyRemoteUpdate(message: string): GitRemoteUpdate['kind'] {
  // Tested first, since a forced fetch also begins with `fetch` and would pass for an ordinary
  // one.
  if (message.includes('forced-update')) return 'forced';
  if (message.startsWith('update by push')) return 'push';
  return /^(fetch|pull|clone)\b/.test(message) ? 'fetch' : 'other';
}

export function parseStashes(text: string): GitStash[] {
  return text.split('\n').flatMap((line) => {
    const [id, message = '', seconds, commit = ''] = line.split('\0');
    if (!id) return [];
    // A stash made on a detached HEAD says `(no branch)`, whose space keeps the pattern from
    // matching, so the branch is null.
    const branch = /^(?:WIP on|On) ([^ :]+):/.exec(message)?.[1] ?? null;
    return [{ id, commit, message, branch, date: Number(seconds) * 1000 || Date.now() }];
  });
}

export function mapMergeResult(text: string, conflicted: GitMergeResult['conflicted'] = []): GitMergeResult {
  const result = conflicted.length > 0 ? `${text} (${conflicted.length} conflicted)` : text;
  return { conflicted, merged: [], result, aborted: false };
}
