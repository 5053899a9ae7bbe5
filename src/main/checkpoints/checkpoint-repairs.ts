/*
 * Goes through the stored checkpoints of turns and corrects those whose attribution, changes or
 * line counts were recorded wrongly. Every repair pairs a query for candidates with a function
 * that answers the corrected record or nothing. `runPass` drives them all: it reads each listed
 * record anew, saves what the function gives back and counts the saves. Repairs that alter the
 * list of changes go through `withChanges`, so that line counts, breakdown and tool sources keep
 * matching it.
 */
import { setImmediate as nextTurn } from 'node:timers/promises';
import type { CheckpointChange, ToolSource, TurnCheckpoint } from '../../lib/types/checkpoint.ts';
import type { Row, SqlValue } from '../../lib/types/database.ts';
import { withoutAbsent } from '../../lib/without-absent.ts';
import { isExcludedRelativePath } from '../git/change-tracking-service.ts';
import { OWN_FOLDERS } from '../git/project-listing.ts';
import { breakdownOf } from './change-breakdown.ts';
import type { CheckpointStore } from './checkpoint-store.ts';
import { diffCheckpointFiles, sourcesOfPath } from '../database/checkpoint-summary.ts';
import { calculateLineStats } from './line-stats.ts';
import { evidenceOfChanges } from './transcript-evidence.ts';
import { readTranscript, referenceTo } from './turn-completion.ts';

// Records outlive the code that wrote them. Each pass heals what one earlier rule got wrong, and finds nothing when it
// runs again. Running and interrupted turns are left alone: their own end may still write them.

const REPAIR_MAX_CHECKPOINTS = 200;
/**
 * A budget for one run, counted in files. It is looked at between records only, so the last record
 * may carry the count past it: at 1,990 files, one with 50 more is still done whole.
 */
const REPAIR_MAX_FILES = 2_000;
/**
 * Applies to a single record: with more differing paths than this it is left as it is, before its
 * transcript is read.
 */
const EVIDENCE_REPAIR_MAX_PATHS = 2_000;
/**
 * Thirty minutes. For a turn begun at 10,000,000 ms, another thread's turn counts as overlapping
 * from 8,200,000 ms on, up to the completion of the first.
 */
const OVERLAP_GRACE_MS = 1_800_000;
const LABEL_LENGTH = 80;

interface Pass {
  /** Selects `turn_id`, `project_id` and `thread_id`. */
  sql: string;
  params?: SqlValue[];
  listingFailed: string;
  rowFailed: string;
  /** The repaired record, or nothing when there is nothing to repair. */
  repair(record: TurnCheckpoint): Promise<TurnCheckpoint | undefined>;
  /** Ends the run early. */
  isSpent?(): boolean;
}

/**
 * Answers how many records were saved, not how many were looked at. A failure to list rejects the
 * whole run, while a failure at one record is logged and the next one has its go.
 */
async function runPass(
  store: CheckpointStore,
  { sql, params = [], listingFailed, rowFailed, repair, isSpent }: Pass,
): Promise<number> {
  let rows: Row[];
  try {
    rows = await store.queryRows(sql, params, REPAIR_MAX_CHECKPOINTS, { lane: 'background' });
  } catch (error) {
    store.log.error(listingFailed, error);
    // An answer of 0 would say that there is nothing left to repair.
    throw error;
  }
  let repaired = 0;
  for (const { turn_id: turnId, project_id: projectId, thread_id: threadId } of rows) {
    if (isSpent?.()) break;
    // Narrows the untyped columns; a row that lacks one of the three ids can't be looked up and is
    // passed over.
    if (typeof turnId !== 'string' || typeof projectId !== 'string' || typeof threadId !== 'string') continue;
    try {
      // The list may be out of date by now, as records are saved and turns go on between its rows.
      // So the status is judged by the record as it is at this moment.
      const record = await store.get(projectId, threadId, turnId);
      const healed =
        record && record.status !== 'active' && record.status !== 'interrupted' ? await repair(record) : undefined;
      if (!healed) continue;
      await store.save(healed);
      repaired += 1;
      // Lets waiting events have their turn after each save, so that a run of 200 records does not
      // hold up the process in one piece.
      await nextTurn();
    } catch (error) {
      store.log.error(rowFailed, error);
    }
  }
  return repaired;
}

/** Counts the lines of files that earlier versions gave up on. */
export function repairTruncatedLineStats(store: CheckpointStore): Promise<number> {
  let files = 0;
  return runPass(store, {
    sql: `SELECT DISTINCT turn_id, project_id, thread_id FROM turn_checkpoints, json_each(data, '$.lineStats') entry WHERE json_extract(entry.value, '$.truncated') = 1`,
    listingFailed: 'Line-stats repair could not list candidates (non-fatal):',
    rowFailed: 'Line-stats repair skipped a checkpoint (non-fatal):',
    isSpent: () => files >= REPAIR_MAX_FILES,
    async repair(record) {
      const { lineStats = {}, changes, projectId } = record;
      // `Object.hasOwn` keeps a file called `constructor` from finding something inherited in
      // place of its stats.
      const pending = changes.filter(
        ({ path }) => Object.hasOwn(lineStats, path) && 'truncated' in (lineStats[path] ?? {}),
      );
      const { stats } = await calculateLineStats(store.tracker(projectId), pending);
      // What is still truncated after the new count keeps its old entry and does not use up the
      // budget. Of three pending files with one still too much, two are replaced and `files` grows
      // by 2.
      const counted = Object.entries(stats).filter(([, entry]) => !('truncated' in entry));
      files += counted.length;
      return counted.length > 0
        ? { ...record, lineStats: { ...lineStats, ...Object.fromEntries(counted) } }
        : undefined;
    },
  });
}

/** Gives turns that a hidden prompt of the app's own began back to what the user had asked. */
export function repairMisattributedInternalCheckpoints(store: CheckpointStore): Promise<number> {
  return runPass(store, {
    sql: `SELECT c.turn_id, c.project_id, c.thread_id FROM turn_checkpoints c JOIN agent_messages m ON m.id = json_extract(c.data, '$.sourceMessageId')
      WHERE m.role = 'user' AND m.visibility = 'hidden' AND json_extract(c.data, '$.status') NOT IN ('active', 'interrupted')`,
    listingFailed: 'Internal-attribution repair could not list candidates (non-fatal):',
    rowFailed: 'Internal-attribution repair skipped a checkpoint (non-fatal):',
    async repair(record) {
      // The nearest visible message of the user at or before the start of the turn. Later ones
      // can't have caused it, hence the bound on `created_at` together with the descending order.
      const [message] = await store.queryRows<{ id: string; label: string | null }>(
        `SELECT id, substr(json_extract(parts, '$[0].text'), 1, ${LABEL_LENGTH}) AS label FROM agent_messages
         WHERE thread_id = ? AND role = 'user' AND visibility = 'conversation' AND created_at <= ? ORDER BY created_at DESC`,
        [record.threadId, record.createdAt],
        1,
        { lane: 'background' },
      );
      if (!message || message.id === record.sourceMessageId) return undefined;
      // A message whose first part has no text, or only blanks, still becomes the source, but the
      // label stays what it was.
      return { ...record, sourceMessageId: message.id, label: message.label?.trim() ? message.label : record.label };
    },
  });
}

/** Finds the changes again that a filter took from a turn because its commands were read in the wrong folder. */
export function repairEvidenceDroppedCheckpoints(store: CheckpointStore): Promise<number> {
  let paths = 0;
  return runPass(store, {
    sql: `SELECT turn_id, project_id, thread_id FROM turn_checkpoints
      WHERE json_extract(data, '$.status') = 'completed' AND json_array_length(data, '$.changes') = 0 AND json_extract(data, '$.changeFilterApplied') = 1
        AND json_type(data, '$.before.files') = 'object' AND json_type(data, '$.after.files') = 'object'
        AND (json_extract(data, '$.before.files') <> '{}' OR json_extract(data, '$.after.files') <> '{}')
      ORDER BY created_at DESC`,
    listingFailed: 'Evidence repair could not list candidates (non-fatal):',
    rowFailed: 'Evidence repair skipped a checkpoint (non-fatal):',
    isSpent: () => paths >= REPAIR_MAX_FILES,
    async repair(record) {
      const { before, after, threadId, projectId, status, completedAt } = record;
      if (status !== 'completed' || !after) return undefined;
      // The folder comes from the snapshot; the project's present path only stands in when the
      // snapshot names none.
      const root = before.projectRoot || (await projectPathOf(store, projectId));
      const difference = diffCheckpointFiles(before, after).filter(({ path }) => !isExcludedRelativePath(path));
      if (!root || difference.length === 0 || difference.length > EVIDENCE_REPAIR_MAX_PATHS) return undefined;
      // Only what was said between the opening snapshot and the completion counts as evidence, and
      // only for paths that really differ between the two snapshots.
      const evidence = evidenceOfChanges(
        root,
        await readTranscript(store, threadId, before.createdAt, completedAt),
        new Set(difference.map(({ path }) => path)),
      );
      const changes = difference.filter(({ path }) => evidence.has(path));
      paths += changes.length;
      if (changes.length === 0) return undefined;
      // The words of a command may stand for another file than they seem to.
      const unnamedPaths = changes.map(({ path }) => path);
      // With changes in it again, the record no longer matches the query of this pass, which asks
      // for an empty list.
      return withChanges(store, { ...record, unnamedPaths }, changes, (path) => evidence.get(path) ?? []);
    },
  });
}

async function projectPathOf(store: CheckpointStore, projectId: string): Promise<string | undefined> {
  const [project] = await store.queryRows<{ path: string | null }>(
    'SELECT path FROM projects WHERE id = ?',
    [projectId],
    1,
    { lane: 'background' },
  );
  return project?.path ?? undefined;
}

/** Takes changes in folders that are never captured off old cards. */
export function dropExcludedPathChanges(store: CheckpointStore): Promise<number> {
  // The query only narrows down: `LIKE` ignores the case of ASCII letters and takes `_` for any
  // character. Which paths go is up to `isExcludedRelativePath`. Each folder name fills two
  // placeholders, one for the top level and one for any depth below, so `params` must keep the
  // order of the conditions.
  return runPass(store, {
    sql: `SELECT DISTINCT turn_id, project_id, thread_id FROM turn_checkpoints, json_each(data, '$.changes') entry
      WHERE ${OWN_FOLDERS.map(() => "json_extract(entry.value, '$.path') LIKE ? OR json_extract(entry.value, '$.path') LIKE ?").join(' OR ')}`,
    params: OWN_FOLDERS.flatMap((name) => [`${name}/%`, `%/${name}/%`]),
    listingFailed: 'Excluded-path repair could not list candidates (non-fatal):',
    rowFailed: 'Excluded-path repair skipped a checkpoint (non-fatal):',
    async repair(record) {
      const excluded = record.changes.map(({ path }) => path).filter(isExcludedRelativePath);
      return excluded.length > 0 ? withoutPaths(store, record, new Set(excluded)) : undefined;
    },
  });
}

/** The record as if its turn had never been credited with these. */
export async function withoutPaths(
  store: CheckpointStore,
  record: TurnCheckpoint,
  paths: ReadonlySet<string>,
): Promise<TurnCheckpoint> {
  const changes = record.changes.filter(({ path }) => !paths.has(path));
  // Sources are looked up in the record as it was, for the paths that stay; those that served only
  // removed paths drop out.
  const cut = await withChanges(store, record, changes, (path) => sourcesOfPath(record, path) ?? []);
  return { ...cut, changeFilterApplied: true };
}

/** Clears cards without any proof that were recorded while another thread's turn wrote in the same folder. */
export function dropUnprovenOverlappingChanges(store: CheckpointStore): Promise<number> {
  return runPass(store, {
    sql: `SELECT a.turn_id, a.project_id, a.thread_id FROM turn_checkpoints a
      WHERE json_array_length(a.data, '$.changes') > 0 AND NOT EXISTS (SELECT 1 FROM json_each(a.data, '$.toolSources'))
        AND NOT EXISTS (SELECT 1 FROM json_each(a.data, '$.changeSourceRefs') entry WHERE json_array_length(entry.value) > 0)
        AND EXISTS (SELECT 1 FROM turn_checkpoints b WHERE b.project_id = a.project_id AND b.thread_id <> a.thread_id
          AND json_extract(b.data, '$.before.projectRoot') = json_extract(a.data, '$.before.projectRoot')
          AND b.created_at BETWEEN a.created_at - ${OVERLAP_GRACE_MS} AND json_extract(a.data, '$.completedAt') AND json_extract(b.data, '$.completedAt') IS NULL)`,
    listingFailed: 'Unproven-change repair could not list candidates (non-fatal):',
    rowFailed: 'Unproven-change repair skipped a checkpoint (non-fatal):',
    async repair(record) {
      if (record.changes.length === 0) return undefined;
      // The breakdown describes the changes that are cleared here, so it is taken out rather than
      // carried along by the spread.
      const { breakdown: _, ...rest } = record;
      return { ...rest, changes: [], toolSources: {}, changeSourceRefs: {}, lineStats: {}, changeFilterApplied: true };
    },
  });
}

/**
 * Derives everything that depends on the list of changes from that list. A tool call that touched
 * two files is stored once in `toolSources`, under its `toolPartId`, while both paths refer to it
 * in `changeSourceRefs`.
 */
async function withChanges(
  store: CheckpointStore,
  record: TurnCheckpoint,
  changes: CheckpointChange[],
  sourcesOf: (path: string) => readonly ToolSource[],
): Promise<TurnCheckpoint> {
  const { stats: lineStats } = await calculateLineStats(store.tracker(record.projectId), changes);
  return withoutAbsent({
    ...record,
    changes,
    lineStats,
    breakdown: breakdownOf(changes, lineStats),
    toolSources: Object.fromEntries(
      changes.flatMap(({ path }) => sourcesOf(path)).map((source) => [source.toolPartId, source]),
    ),
    changeSourceRefs: Object.fromEntries(changes.map(({ path }) => [path, sourcesOf(path).map(referenceTo)])),
  });
}

export interface CheckpointRepair {
  /** Marked as done in the settings once a launch finds nothing to repair. */
  key: string;
  /**
   * One run lists at most 200 records, so a longer backlog takes several runs before the answer is
   * 0.
   */
  run(store: CheckpointStore): Promise<number>;
}

export const CHECKPOINT_REPAIRS: readonly CheckpointRepair[] = [
  { key: 'checkpointRepair.internalAttribution', run: repairMisattributedInternalCheckpoints },
  { key: 'checkpointRepair.droppedEvidence', run: repairEvidenceDroppedCheckpoints },
  { key: 'checkpointRepair.excludedPaths', run: dropExcludedPathChanges },
  { key: 'checkpointRepair.unprovenOverlap', run: dropUnprovenOverlappingChanges },
  { key: 'checkpointRepair.lineStats', run: repairTruncatedLineStats },
];
