/*
 * Turns a folder's recorded history, and optionally the line of one page, into the plain objects
 * an agent reads, and resolves the number or id an agent sends back into a revision id. Revisions
 * are expected oldest first: the newest are taken from the end of the list, and the last change of
 * a screen is searched from the end. A folder's current revision is found by matching ids with the
 * cursor, a page's by its index. Nothing is written, and no state is kept between calls.
 */
import type { PageHistory, WorkHistory, WorkRevision } from '../../../lib/types/design.ts';

/** An agent reads the newest ones; the others are still there. */
const MAX_POINTS = 40;
/**
 * Shortens only the list of paths. changedFiles is passed on as the revision has it.
 */
const MAX_CHANGED_PATHS = 20;

export interface HistoryPoint {
  revision: number;
  revisionId: string;
  cause: string;
  createdAt: number;
  changedFiles: number;
  changedPaths: string[];
  current: boolean;
  label?: string;
  entry?: string;
}

export interface PagePoints {
  path: string;
  currentRevision: number | null;
  modified: boolean;
  canUndo: boolean;
  canRedo: boolean;
  revisions: {
    revision: number;
    revisionId: string;
    label?: string;
    createdAt: number;
    present: boolean;
    current: boolean;
  }[];
}

export interface HistorySummary {
  directory: string;
  gitBacked: boolean;
  modified: boolean;
  currentRevision: number | null;
  totalRevisions: number;
  /**
   * With 55 revisions the newest 40 are listed and this is 15; with 40 or fewer it is 0.
   */
  omittedOlderRevisions: number;
  revisions: HistoryPoint[];
  screens: {
    name: string;
    path: string;
    changeCount: number;
    present: boolean;
    /**
     * Searched over the whole history, so it can name a revision that `revisions` leaves out. Null
     * when no revision lists exactly this path.
     */
    lastChangedRevision: number | null;
  }[];
  note: string;
  page?: PagePoints;
}

/** A folder's history as agents read it. */
export function summarizeDesignHistory(state: WorkHistory, page?: PageHistory): HistorySummary {
  const { directory, gitBacked, modified, revisions, cursorId } = state;
  const points = revisions.slice(-MAX_POINTS).map((revision) => pointOf(revision, cursorId));
  return {
    directory,
    gitBacked,
    modified,
    currentRevision: currentRevision(state),
    totalRevisions: revisions.length,
    omittedOlderRevisions: revisions.length - points.length,
    revisions: points,
    screens: state.files.map(({ name, path, changeCount, present }) => ({
      name,
      path,
      changeCount,
      present,
      lastChangedRevision: revisions.findLast(({ changedPaths }) => changedPaths.includes(path))?.sequence ?? null,
    })),
    note: noteFor(state, page !== undefined),
    ...(page && { page: pagePointsOf(page) }),
  };
}

/** A number is the revision's own, as histories show it. */
export function resolveDesignRevisionId(revisions: readonly WorkRevision[], reference: unknown): string | undefined {
  const numbered = (sequence: number): string | undefined =>
    revisions.find((revision) => revision.sequence === sequence)?.id;
  // A fraction is cut off, so 3.7 finds revision 3. NaN equals no sequence and gives undefined.
  if (typeof reference === 'number') return numbered(Math.trunc(reference));
  const name = typeof reference === 'string' ? reference.trim() : '';
  // Ids are tried before numbers, so an id made of digits wins over the revision with that number.
  const named = revisions.find(({ id }) => id === name)?.id;
  // " 12 " is trimmed and finds revision 12, while "-3" and "1.5" fail the pattern and give
  // undefined.
  return named ?? (/^\d+$/.test(name) ? numbered(Number(name)) : undefined);
}

function pointOf(revision: WorkRevision, cursorId: string | null): HistoryPoint {
  const { id, sequence, cause, createdAt, changedFiles, changedPaths, label, checkpointEntry } = revision;
  return {
    revision: sequence,
    revisionId: id,
    cause,
    createdAt,
    changedFiles,
    changedPaths: changedPaths.slice(0, MAX_CHANGED_PATHS),
    current: id === cursorId,
    ...(label !== undefined && { label }),
    ...(checkpointEntry !== undefined && { entry: checkpointEntry }),
  };
}

function pagePointsOf({ path, revisions, cursorIndex, modified, canUndo, canRedo }: PageHistory): PagePoints {
  return {
    path,
    currentRevision: revisions[cursorIndex]?.sequence ?? null,
    modified,
    canUndo,
    canRedo,
    revisions: revisions.map(({ sequence, revisionId, label, createdAt, present }, index) => ({
      revision: sequence,
      revisionId,
      ...(label !== undefined && { label }),
      createdAt,
      present,
      current: index === cursorIndex,
    })),
  };
}

/**
 * Null both when the cursor is null and when its id is not among the revisions.
 */
function currentRevision({ revisions, cursorId }: WorkHistory): number | null {
  return revisions.find(({ id }) => id === cursorId)?.sequence ?? null;
}

function noteFor(state: WorkHistory, isOfPage: boolean): string {
  // Git is checked before the empty list, since a folder under Git must not be told to make
  // checkpoints.
  if (state.gitBacked)
    return 'Git already tracks this folder, so the app keeps no timeline of its own. Read the folder history with Git and rewind with Git, never with this operation.';
  if (state.revisions.length === 0)
    return 'This folder has no history yet. A checkpoint, or any read of the timeline, is what makes the current state a point to return to.';
  const current = currentRevision(state);
  const rewind =
    'Rewind with restore, passing the revision number or the revisionId you want back. It records the current state first, so the rewind is itself undoable.';
  const pages = isOfPage
    ? ' Restoring with page rewrites only that page, so every other screen stays where it is.'
    : ' Every screen also has its own line: screens lists them, page reads one of them, and restoring with page rewinds that screen alone.';
  // Compared with null and not by truthiness, so that a revision 0 would still be named.
  return `${current === null ? '' : `The folder sits at revision ${current}. `}${rewind}${pages}`;
}
