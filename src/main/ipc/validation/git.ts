/*
 * Checks untrusted values for git work and hands back typed arguments, throwing at the first one
 * that breaks a rule. Branch and remote names go through `refName`, and lists of paths through
 * `pathList` before each path is tested by itself. Option objects are taken apart by `recordOf`,
 * which refuses unknown fields, and are rebuilt field by field, so what comes out is a new object
 * rather than the one sent. No state is kept between calls.
 */
import { GIT_RESET_MODES, PULL_STRATEGIES, SYNC_DIRECTIONS } from '../../../lib/types/source-control/git.ts';
import type {
  GitPullOptions,
  GitPushOptions,
  GitResetMode,
  GitSyncOptions,
  SyncPeer,
} from '../../../lib/types/source-control/git.ts';
import { assertEnum, validateBoolean, validateBoundedString, validateEntityId } from '../../../lib/validation.ts';
import { optional, recordOf } from './fields.ts';

const MAX_COMMIT_MESSAGE_LENGTH = 65_536;
const MAX_PATHS = 200_000;
/** Others can start programs or read local files. */
const GIT_URL_SCHEMES = new Set(['https', 'http', 'ssh', 'git']);

export function validateBranchName(value: unknown, label = 'Branch name'): string {
  return refName(value, label);
}

export function validateRemoteName(value: unknown): string {
  return refName(value, 'Remote name');
}

/** A path inside the repository, whichever way its separators are written. Blanks at its ends belong to the name. */
export function validateGitRelativePath(value: unknown, label = 'Git file path'): string {
  // Only the check is wanted here: its result is dropped and the path is taken from the input
  // itself, so blanks at either end survive.
  validateBoundedString(value, label, 1, 4_096);
  const path = String(value);
  if (/\p{Cc}/u.test(path))
    throw new TypeError(`${label} must not contain control characters: ${JSON.stringify(path)}`);
  // Backslashes are turned only for the test, and the path is returned with its own separators.
  // `..\x` is tested as `../x` and `C:\x` as `C:/x`, and both are refused; `a..b` passes, since
  // only a whole part equal to `..` counts.
  const portable = path.replaceAll('\\', '/');
  if (/^([A-Za-z]:)?\//.test(portable) || portable.split('/').includes('..')) {
    throw new TypeError(`${label} must not escape the repository root`);
  }
  return path;
}

export function validateGitPaths(value: unknown): string[] {
  return pathList(value).map((path) => validateGitRelativePath(path));
}

/** For work that does what it can: names that no page can pass on stand apart. */
export function sortGitPaths(value: unknown): { paths: string[]; unusual: string[] } {
  // `Object.groupBy` makes no key for a group without members, hence the empty defaults. Entries
  // that are not strings go to `paths` on purpose, so that the strict check below throws on them.
  // U+FFFD is what decoders put in place of bytes they cannot read, so such a name no longer
  // matches the one on disk.
  const { paths = [], unusual = [] } = Object.groupBy(pathList(value), (path) =>
    typeof path === 'string' && /[\p{Cc}\uFFFD]/u.test(path) ? 'unusual' : 'paths',
  );
  // Only control characters and U+FFFD are tolerated: a path such as `../x` still fails the whole
  // call here.
  return { paths: validateGitPaths(paths), unusual: unusual.map(String) };
}

/**
 * Checks the list alone and leaves its entries unknown, so callers must test each one. An empty
 * array passes.
 */
function pathList(value: unknown): unknown[] {
  if (!Array.isArray(value) || value.length > MAX_PATHS)
    throw new TypeError(`Git file paths must be an array of at most ${MAX_PATHS} paths`);
  return value;
}

export function validateResetMode(value: unknown): GitResetMode {
  return assertEnum(value, GIT_RESET_MODES, 'reset mode');
}

export function validateCommitMessage(value: unknown): string {
  if (typeof value !== 'string') throw new TypeError('Commit message must be a string');
  // The length counts UTF-16 units and is taken before line ends are folded, so each CRLF counts
  // as two here.
  if (value === '' || value.length > MAX_COMMIT_MESSAGE_LENGTH || value.includes('\0')) {
    throw new TypeError(`Commit message must be between 1 and ${MAX_COMMIT_MESSAGE_LENGTH} characters`);
  }
  return value.replaceAll('\r\n', '\n');
}

/** The limit is that of the conflicted file, so whatever the editor took can be written back. */
export function validateConflictResolutionContent(value: unknown, maximumBytes: number): string {
  if (typeof value !== 'string' || value.includes('\0')) {
    throw new TypeError('Conflict resolution must be a string without NUL characters');
  }
  // Counts UTF-8 bytes, not characters: `é` weighs two. An empty text passes, because a conflict
  // may be resolved by leaving nothing.
  if (Buffer.byteLength(value) > maximumBytes)
    throw new TypeError(`Conflict resolution must be at most ${maximumBytes} bytes`);
  return value.replaceAll('\r\n', '\n');
}

export function validateGitIdentity(value: unknown): { name: string; email: string } {
  const identity = recordOf(value, 'Git identity', ['name', 'email']);
  return {
    name: validateBoundedString(identity['name'], 'Git identity name', 1, 256),
    email: validateBoundedString(identity['email'], 'Git identity email', 1, 256),
  };
}

export function validateRemoteUrl(value: unknown): string {
  const url = validateBoundedString(value, 'Remote URL', 1, 4_096);
  // Git would read a leading "-" as an option, and some of its options run programs.
  if (url.startsWith('-') || (!url.includes(':') && !url.startsWith('/')))
    throw new TypeError('Remote URL must be a valid git remote URL');
  const scheme = /^([a-z][a-z0-9+.-]*):/i.exec(url)?.[1];
  if (scheme !== undefined && !GIT_URL_SCHEMES.has(scheme.toLowerCase()))
    throw new TypeError(`Remote URL scheme "${scheme}" is not supported`);
  if (/[\r\n]/.test(url)) throw new TypeError('Remote URL must not contain control characters');
  return url;
}

/**
 * The label given for the branch makes an error speak of the push branch, though the rules are
 * those of any branch name.
 */
export function validatePushOptions(value: unknown): GitPushOptions {
  const options = recordOf(value, 'Push options', ['setUpstream', 'remote', 'branch', 'strands']);
  return {
    setUpstream: validateBoolean(options['setUpstream'], 'Set upstream'),
    ...optional(options, 'remote', validateRemoteName),
    ...optional(options, 'branch', (branch) => validateBranchName(branch, 'Push branch')),
    ...optional(options, 'strands', (strands) => validateBoolean(strands, 'Strands')),
  };
}

export function validatePullIntegrateOptions(value: unknown): GitPullOptions {
  const options = recordOf(value, 'Pull integrate options', ['strategy', 'remote', 'branch', 'leavesOut']);
  return {
    strategy: assertEnum(options['strategy'], PULL_STRATEGIES, 'pull strategy'),
    ...optional(options, 'remote', validateRemoteName),
    ...optional(options, 'branch', (branch) => validateBranchName(branch, 'Pull branch')),
    ...optional(options, 'leavesOut', (leavesOut) => validateBoolean(leavesOut, 'Leaves out')),
  };
}

/**
 * The strategy is checked whatever the direction is, so a caller has to send both.
 */
export function validateSyncWithOptions(value: unknown): GitSyncOptions {
  const options = recordOf(value, 'Sync options', ['direction', 'strategy', 'peer', 'rewrites']);
  return {
    direction: assertEnum(options['direction'], SYNC_DIRECTIONS, 'sync direction'),
    strategy: assertEnum(options['strategy'], PULL_STRATEGIES, 'pull strategy'),
    peer: validateSyncPeer(options['peer']),
    ...optional(options, 'rewrites', (rewrites) => validateBoolean(rewrites, 'Rewrites')),
  };
}

/** The fields allowed depend on the kind, so that a scope and a branch never arrive together. */
export function validateSyncPeer(value: unknown): SyncPeer {
  // The first pass allows the fields of every kind, just to learn which kind it is; the chosen
  // case then runs `recordOf` again with its own shorter list. `{ kind: 'root', branch: 'x' }`
  // gets through the first pass and fails in the second.
  const { kind } = recordOf(value, 'Sync peer', ['kind', 'scopeBucketId', 'branch']);
  switch (assertEnum(kind, ['root', 'worktree', 'branch'], 'sync peer kind')) {
    case 'root':
      recordOf(value, 'Sync peer', ['kind']);
      return { kind: 'root' };
    case 'worktree': {
      const { scopeBucketId } = recordOf(value, 'Sync peer', ['kind', 'scopeBucketId']);
      return { kind: 'worktree', scopeBucketId: validateEntityId(scopeBucketId, 'Scope bucket ID') };
    }
    case 'branch': {
      const { branch } = recordOf(value, 'Sync peer', ['kind', 'branch']);
      return { kind: 'branch', branch: validateBranchName(branch, 'Sync branch') };
    }
  }
}

/**
 * Undefined and null both mean that no stash was named. An empty string is not treated so: it
 * fails the pattern and throws.
 */
export function validateStashId(value: unknown): string | undefined {
  if (value === undefined || value === null) return undefined;
  if (typeof value !== 'string' || value.length > 64)
    throw new TypeError('Stash id must be a string of at most 64 characters');
  // Trimmed before the anchored pattern, so ` stash@{2} ` comes back as `stash@{2}`; the length
  // limit above still counts the blanks.
  const id = value.trim();
  if (!/^stash@\{\d+\}$/.test(id)) throw new TypeError('Stash id must look like stash@{0}');
  return id;
}

/** What git takes as the name of a branch or remote, and never as an option. */
function refName(value: unknown, label: string): string {
  // The pattern looks at the whole name: forbidden characters, `..`, `@{` or `//` anywhere, a
  // leading `-` or `/`, a trailing `.` or `/`. The split then looks at each part, as git does, so
  // `topic/.x` and `a.lock/b` fail although their ends look fine. `release/1.2` passes both.
  const name = validateBoundedString(value, label, 1, 250);
  const valid =
    !/[\p{Cc} ~^:?*[\\]|\.\.|@\{|\/\/|^[-/]|[./]$/u.test(name) &&
    name !== '@' &&
    name.split('/').every((part) => !part.startsWith('.') && !part.endsWith('.lock'));
  if (!valid)
    throw new TypeError(`${label} is not a valid git name${name.includes(' ') ? ', which takes no spaces' : ''}`);
  return name;
}
