import type { CheckpointChangeSummary, CheckpointFileDiff, TurnCheckpointSummary } from '../../lib/types/checkpoint.ts';

// The app may let an agent go on with what a message asked for, and a failed turn may be tried again. Each time has changes
// of its own, and together they are the turn that people see.

/** Of all that is known, newest first, what makes up one turn. */
export function partsOf(
  { id, sourceMessageId }: TurnCheckpointSummary,
  known: readonly TurnCheckpointSummary[],
): TurnCheckpointSummary[] {
  return known.filter(
    (each) => each.id === id || (sourceMessageId !== undefined && each.sourceMessageId === sourceMessageId),
  );
}

/** One for each message, in the place of its newest part. */
export function wholeTurns(known: readonly TurnCheckpointSummary[]): TurnCheckpointSummary[] {
  return [...Map.groupBy(known, ({ id, sourceMessageId }) => sourceMessageId ?? id).values()]
    .map(joined)
    .filter(({ changes, notKept = [] }) => changes.length + notKept.length > 0);
}

function joined(parts: readonly TurnCheckpointSummary[]): TurnCheckpointSummary {
  const [newest, oldest] = [parts[0], parts.at(-1)] as [TurnCheckpointSummary, TurnCheckpointSummary];
  if (newest === oldest) return newest;
  const changes = new Map<string, CheckpointChangeSummary>();
  for (const change of parts.toReversed().flatMap((part) => part.changes)) {
    const earlier = changes.get(change.path);
    if (earlier?.kind === 'created' && change.kind === 'deleted') changes.delete(change.path);
    else changes.set(change.path, earlier ? followed(earlier, change) : change);
  }
  return {
    ...newest,
    createdAt: oldest.createdAt,
    changes: [...changes.values()],
    sharedPaths: parts.flatMap(({ sharedPaths = [] }) => sharedPaths),
    unnamedPaths: parts.flatMap(({ unnamedPaths = [] }) => unnamedPaths),
    notKept: parts.flatMap(({ notKept = [] }) => notKept),
    rolledBackPaths: [...changes.keys()].filter((path) =>
      parts.every((part) => isUndone(part, path) || part.changes.every((change) => change.path !== path)),
    ),
  };
}

function followed(earlier: CheckpointChangeSummary, later: CheckpointChangeSummary): CheckpointChangeSummary {
  const { beforeSize: _, ...rest } = later;
  const { beforeSize, additions = 0, deletions = 0 } = earlier;
  return {
    ...rest,
    ...(beforeSize !== undefined && { beforeSize }),
    kind: later.kind === 'deleted' ? 'deleted' : earlier.kind === 'created' ? 'created' : 'modified',
    additions: additions + (later.additions ?? 0),
    deletions: deletions + (later.deletions ?? 0),
  };
}

export interface TurnFileDiff extends CheckpointFileDiff {
  /** One part of the turn took back what another had written. */
  isAsFound?: true;
}

/** From how the first part found a file to how the last one left it. */
export function wholeDiff(first: TurnFileDiff, last: TurnFileDiff): TurnFileDiff {
  // Pieces of a long text need not fit each other.
  if ([first, last].some(({ binary, truncated, contentUnavailable }) => binary || truncated || contentUnavailable))
    return last;
  const { before: _, beforeStartLine: __, isRecoded: ___, ...rest } = last;
  const { before, beforeStartLine } = first;
  const isRecoded = first.isRecoded !== last.isRecoded;
  return {
    ...rest,
    ...(before !== undefined && { before }),
    ...(beforeStartLine !== undefined && { beforeStartLine }),
    ...(isRecoded && { isRecoded }),
    ...(before === last.after && !isRecoded && (before !== first.after || first.isRecoded) && { isAsFound: true }),
  };
}

const undoneOf = new WeakMap<readonly string[], ReadonlySet<string>>();

export function isUndone({ rolledBackPaths }: TurnCheckpointSummary, path: string): boolean {
  if (!rolledBackPaths) return false;
  const undone = undoneOf.get(rolledBackPaths) ?? new Set(rolledBackPaths);
  undoneOf.set(rolledBackPaths, undone);
  return undone.has(path);
}
