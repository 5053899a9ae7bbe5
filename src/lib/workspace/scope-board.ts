/*
 * Creates, reads, checks and writes the board that holds a project's scopes. Stored text is parsed
 * as JSON, each bucket is rebuilt field by field, the Default bucket is put right, the order is
 * renumbered, and the finished board must pass the same assertion that is exported for other
 * callers. Reading is strict about a bucket's identity and its worktree descriptor, which raise
 * ScopeManagerError, and lenient about display fields and setup details, which fall back to
 * defaults or are left out. The helpers return new objects and leave their arguments unchanged.
 */
import { isRecord } from '../validation.ts';
import { DEFAULT_SCOPE_BUCKET_ID, isManagedScopeRoot, SCOPE_BOARD_VERSION } from '../types/scope.ts';
import type {
  ScopeBoard,
  ScopeBucket,
  ScopeRoot,
  ScopeSetupStatus,
  ScopeWorktreeDefaults,
  SetupCommandRecord,
  SetupCommandSpec,
} from '../types/scope.ts';

export class ScopeManagerError extends Error {
  override readonly name = 'ScopeManagerError';
}

const DEFAULT_SCOPE_NAME = 'Default';

const DEFAULT_SCOPE_WORKTREE_DEFAULTS: ScopeWorktreeDefaults = {
  setupCommands: [],
  runSetupByDefault: true,
  environmentMode: 'copy',
};

export function projectBucket(id: string, name: string, sortOrder = 0): ScopeBucket {
  return { id, name, sortOrder, collapsed: false, collapsedSlices: [], root: { kind: 'project' } };
}

/**
 * The defaults are copied so that a change to one board's setup commands can't reach the shared
 * constant.
 */
export function freshBoard(): ScopeBoard {
  return {
    version: SCOPE_BOARD_VERSION,
    buckets: [projectBucket(DEFAULT_SCOPE_BUCKET_ID, DEFAULT_SCOPE_NAME)],
    worktreeDefaults: copyWorktreeDefaults(DEFAULT_SCOPE_WORKTREE_DEFAULTS),
  };
}

/** The one text of a board: two boards are equal when their texts are. */
export function serializeBoard(board: ScopeBoard): string {
  // The fields are picked by name to fix their order, since JSON.stringify follows the order in
  // which an object got its keys. Fields that are undefined are left out, so an absent colour and
  // an undefined one give the same text. A new bucket field must be added here too, or it is lost
  // on writing and ignored in comparisons.
  return JSON.stringify({
    version: board.version,
    buckets: board.buckets.map(
      ({ id, name, sortOrder, collapsed, collapsedSlices, root, color, iconType, archivedAt, pinned }) => ({
        id,
        name,
        sortOrder,
        collapsed,
        collapsedSlices,
        root,
        color,
        iconType,
        archivedAt,
        pinned,
      }),
    ),
    worktreeDefaults: board.worktreeDefaults,
  });
}

/** Reads a stored board of any known version; a damaged one fails, so that no scope is ever dropped in silence. */
export function parseBoard(text: string): ScopeBoard {
  const stored = parseJson(text);
  if (!isRecord(stored)) throw new ScopeManagerError('Stored scope board must be an object');
  if (stored.version !== 1 && stored.version !== SCOPE_BOARD_VERSION) {
    throw new ScopeManagerError(`Unsupported scope board version: ${String(stored.version)}`);
  }
  const buckets = (Array.isArray(stored.buckets) ? stored.buckets : []).map(parseBucket);
  // Put in front before the renumbering below, so an added Default gets place 0 and the others
  // move up by one.
  if (!buckets.some(isDefault)) buckets.unshift(projectBucket(DEFAULT_SCOPE_BUCKET_ID, DEFAULT_SCOPE_NAME));
  const board: ScopeBoard = {
    version: SCOPE_BOARD_VERSION,
    buckets: renumber(
      buckets.map((bucket) => (isDefault(bucket) ? { ...withoutArchive(bucket), root: { kind: 'project' } } : bucket)),
    ),
    // The first version had no defaults.
    worktreeDefaults:
      stored.version === 1
        ? copyWorktreeDefaults(DEFAULT_SCOPE_WORKTREE_DEFAULTS)
        : parseWorktreeDefaults(stored.worktreeDefaults),
  };
  // After the repairs above, what this can still find is two buckets with the same ID.
  assertBoard(board);
  return board;
}

export function assertBoard(board: ScopeBoard): void {
  const seen = new Set<string>();
  for (const { id } of board.buckets) {
    if (seen.has(id)) throw new ScopeManagerError(`Duplicate scope bucket ID: ${id}`);
    seen.add(id);
  }
  const fallback = board.buckets.find(isDefault);
  if (!fallback) throw new ScopeManagerError('The Default scope bucket cannot be removed');
  // Callers that changed a board get an error here, where reading would have repaired the bucket
  // instead.
  if (isManagedScopeRoot(fallback.root) || fallback.archivedAt !== undefined) {
    throw new ScopeManagerError('The Default scope must remain project-rooted and active');
  }
}

/**
 * The place in the list is the order: buckets with sortOrder 5, 2 and 2 come out as 0, 1 and 2
 * without being moved. Whoever wants another order must rearrange the list first.
 */
export function renumber(buckets: readonly ScopeBucket[]): ScopeBucket[] {
  return buckets.map((bucket, sortOrder) => ({ ...bucket, sortOrder }));
}

export function withoutArchive(bucket: ScopeBucket): ScopeBucket {
  // The key is taken out, not set to undefined, so no archivedAt is left on the object.
  const { archivedAt: _, ...active } = bucket;
  return active;
}

/**
 * Copies down to each argument list, so neither side sees later changes to the other's commands.
 */
export function copyWorktreeDefaults({
  setupCommands,
  runSetupByDefault,
  environmentMode,
}: ScopeWorktreeDefaults): ScopeWorktreeDefaults {
  return {
    setupCommands: setupCommands.map(({ executable, args }) => ({ executable, args: [...args] })),
    runSetupByDefault,
    environmentMode,
  };
}

function isDefault(bucket: ScopeBucket): boolean {
  return bucket.id === DEFAULT_SCOPE_BUCKET_ID;
}

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch (cause) {
    throw new ScopeManagerError('Stored scope board is not valid JSON', { cause });
  }
}

function parseBucket(value: unknown): ScopeBucket {
  if (!isRecord(value) || typeof value.id !== 'string' || typeof value.name !== 'string') {
    throw new ScopeManagerError('Scope bucket is missing its identity');
  }
  return {
    id: value.id,
    name: value.name,
    sortOrder: 0,
    collapsed: value.collapsed === true,
    collapsedSlices: Array.isArray(value.collapsedSlices) ? value.collapsedSlices : [],
    root: value.root === undefined ? { kind: 'project' } : parseRoot(value.root),
    ...(typeof value.color === 'string' && { color: value.color }),
    ...(typeof value.iconType === 'string' && { iconType: value.iconType }),
    ...(typeof value.archivedAt === 'number' && { archivedAt: value.archivedAt }),
    ...(value.pinned === true && { pinned: true as const }),
  };
}

function parseRoot(value: unknown): ScopeRoot {
  if (!isRecord(value)) throw new ScopeManagerError('Scope root descriptor must be an object');
  if (value.kind === 'project') return { kind: 'project' };
  // An unknown kind fails instead of falling back to the project root, which would make the scope
  // work in another folder.
  if (value.kind !== 'worktree') throw new ScopeManagerError(`Unsupported scope root kind: ${String(value.kind)}`);
  const { directoryName, branch, baseBranch, baseCommit, createdAt, environmentMode } = value;
  // TypeScript narrows the constants through this condition, so after the check below they have
  // their exact types without casts.
  const complete =
    typeof directoryName === 'string' &&
    typeof branch === 'string' &&
    typeof baseBranch === 'string' &&
    typeof baseCommit === 'string' &&
    typeof createdAt === 'number' &&
    (environmentMode === 'copy' || environmentMode === 'symlink');
  if (!complete) throw new ScopeManagerError('Managed scope root descriptor is incomplete');
  return {
    kind: 'worktree',
    directoryName,
    branch,
    baseBranch,
    baseCommit,
    createdAt,
    environmentMode,
    setup: parseSetupStatus(value.setup),
  };
}

function parseSetupStatus(value: unknown): ScopeSetupStatus {
  // Without a readable state, nothing is known of the setup, and it counts as not run; the stored
  // commands and times are then dropped as well.
  if (!isRecord(value) || !isSetupState(value.state)) return { state: 'not_run', commands: [] };
  return {
    state: value.state,
    commands: Array.isArray(value.commands) ? value.commands.filter(isCommandRecord) : [],
    ...(typeof value.startedAt === 'number' && { startedAt: value.startedAt }),
    ...(typeof value.finishedAt === 'number' && { finishedAt: value.finishedAt }),
    ...(Array.isArray(value.pending) && { pending: parseCommands(value.pending) }),
  };
}

// Only the app writes these two, so their kind alone is looked at.
function isSetupState(value: unknown): value is ScopeSetupStatus['state'] {
  return typeof value === 'string';
}

function isCommandRecord(value: unknown): value is SetupCommandRecord {
  return isRecord(value);
}

function parseWorktreeDefaults(value: unknown): ScopeWorktreeDefaults {
  if (!isRecord(value)) return copyWorktreeDefaults(DEFAULT_SCOPE_WORKTREE_DEFAULTS);
  return {
    setupCommands: Array.isArray(value.setupCommands) ? parseCommands(value.setupCommands) : [],
    runSetupByDefault: value.runSetupByDefault !== false,
    environmentMode: value.environmentMode === 'symlink' ? 'symlink' : 'copy',
  };
}

function parseCommands(values: readonly unknown[]): SetupCommandSpec[] {
  return values.flatMap((value) => {
    if (!isRecord(value) || typeof value.executable !== 'string' || !Array.isArray(value.args)) return [];
    const args = value.args.filter((argument) => typeof argument === 'string');
    // A command with one argument that isn't text is dropped whole: ["ci", 1] would otherwise run
    // as ["ci"], which is a different command. Commands before and after it are kept.
    return args.length === value.args.length ? [{ executable: value.executable, args }] : [];
  });
}
