import { existsSync, lstatSync, renameSync, rmSync, statSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { isMissing } from '../../lib/error-code.ts';
import { errorText } from '../../lib/error-text.ts';
import { generateId } from '../../lib/ids.ts';
import type { TurnCheckpoint } from '../../lib/types/checkpoint.ts';
import type { Row } from '../../lib/types/database.ts';
import { atomicWrite } from '../base/stored-files.ts';
import { WorkSlices } from '../git/project-listing.ts';
import { cutToChanges } from './checkpoint-record.ts';
import type { CheckpointStore } from './checkpoint-store.ts';
import { letGo } from './held-files.ts';
import { assertId } from '../database/checkpoint-summary.ts';
import { evidenceOfChanges } from './transcript-evidence.ts';
import { readTranscript, referenceTo } from './turn-completion.ts';
import { RETRY_CONTINUATION_WINDOW_MS } from './turn-lifecycle.ts';

const HISTORICAL_MAP_MIN_ROW_BYTES = 65_536;
/** A stopped turn can't be continued without its maps. */
const HISTORICAL_MAP_KEEP_RECENT_MS = RETRY_CONTINUATION_WINDOW_MS;
const HISTORICAL_MAP_BATCH = 25;
const PROVENANCE_RECHECK_MS = 6 * 3_600_000;
const PROVENANCE_MAX_CHECKPOINTS = 25;
const BLOB_PRUNE_WINDOW = 20;
/** The first turn after a clean-up copies its project's files anew. */
const BLOB_PRUNE_EVERY_MS = 7 * 86_400_000;
const BLOB_PRUNE_WINDOW_ROWS = 4_000_000;

/** Cuts the file maps of old records to their changes, the largest first. Answers how many it rewrote. */
export async function trimHistoricalCheckpointMaps(store: CheckpointStore): Promise<number> {
  const rows = await listed(store, 'Historical checkpoint maps could not be listed (non-fatal):', () =>
    store.queryRowsStrict(
      `SELECT turn_id, project_id, thread_id FROM turn_checkpoints WHERE length(data) > ? AND created_at < ? AND json_extract(data, '$.status') <> 'active'
     ORDER BY length(data) DESC`,
      [HISTORICAL_MAP_MIN_ROW_BYTES, Date.now() - HISTORICAL_MAP_KEEP_RECENT_MS],
      HISTORICAL_MAP_BATCH,
    ),
  );
  return rewriteEach(store, rows, 'Historical checkpoint map could not be trimmed (non-fatal):', async (record) => {
    if (record.status === 'active') return undefined;
    const trimmed = cutToChanges(record);
    return Object.keys(trimmed.before.files).length < Object.keys(record.before.files).length ? trimmed : undefined;
  });
}

/** Looks once more for the tool calls behind changes that have none: some are stored after their turn was settled. */
export async function backfillChangeProvenance(store: CheckpointStore): Promise<number> {
  const rows = await listed(store, 'Change provenance could not be listed (non-fatal):', () =>
    store.queryRows(
      `SELECT turn_id, project_id, thread_id FROM turn_checkpoints
     WHERE json_extract(data, '$.status') = 'completed' AND json_array_length(data, '$.changes') > 0
       AND json_array_length(data, '$.changes') > (SELECT count(*) FROM json_each(data, '$.changeSourceRefs') entry WHERE json_array_length(entry.value) > 0)
       AND coalesce(json_extract(data, '$.provenanceCheckedAt'), 0) < ?
     ORDER BY created_at DESC`,
      [Date.now() - PROVENANCE_RECHECK_MS],
      PROVENANCE_MAX_CHECKPOINTS,
      { lane: 'background' },
    ),
  );
  return rewriteEach(store, rows, 'Change provenance could not be filled in (non-fatal):', async (record) => {
    const { status, changes, before, completedAt, changeSourceRefs = {}, toolSources = {} } = record;
    const missing = changes.filter(
      ({ path }) => !(Object.hasOwn(changeSourceRefs, path) && changeSourceRefs[path]?.length),
    );
    if (status !== 'completed' || missing.length === 0) return undefined;
    const transcript = await readTranscript(store, record.threadId, before.createdAt, completedAt ?? before.createdAt);
    const evidence = evidenceOfChanges(before.projectRoot, transcript, new Set(changes.map(({ path }) => path)));
    const found = missing.flatMap(({ path }) => {
      const sources = evidence.get(path);
      return sources ? [[path, sources] as const] : [];
    });
    return {
      ...record,
      provenanceCheckedAt: Date.now(),
      changeSourceRefs: {
        ...changeSourceRefs,
        ...Object.fromEntries(found.map(([path, sources]) => [path, sources.map(referenceTo)])),
      },
      toolSources: {
        ...toolSources,
        ...Object.fromEntries(found.flatMap(([, sources]) => sources).map((source) => [source.toolPartId, source])),
      },
    };
  });
}

async function listed(store: CheckpointStore, complaint: string, read: () => Promise<Row[]>): Promise<Row[]> {
  try {
    return await read();
  } catch (error) {
    store.log.info(complaint, error);
    return [];
  }
}

/** Reads every record afresh and writes what the change makes of it. One that fails is left as it is. */
async function rewriteEach(
  store: CheckpointStore,
  rows: readonly Row[],
  complaint: string,
  change: (record: TurnCheckpoint) => Promise<TurnCheckpoint | undefined>,
): Promise<number> {
  let rewritten = 0;
  for (const { turn_id: turnId, project_id: projectId, thread_id: threadId } of rows) {
    if (typeof turnId !== 'string' || typeof projectId !== 'string' || typeof threadId !== 'string') continue;
    try {
      const record = await store.get(projectId, threadId, turnId);
      const changed = record && (await change(record));
      if (!changed) continue;
      await store.writeCheckpoint(changed);
      rewritten += 1;
      await nextTurn();
    } catch (error) {
      store.log.info(complaint, turnId, errorText(error));
    }
  }
  return rewritten;
}

/** Deletes the contents that no checkpoint of the project names any more. Answers how many. */
export function pruneUnusedBlobs(store: CheckpointStore, projectId: string): Promise<number> {
  assertId(projectId);
  return store.withBlobLock(projectId, async () => {
    const blobs = store.blobs(projectId);
    const startedAt = Date.now();
    const folder = blobs.directoryPath();
    if (!existsSync(folder)) return 0;
    // On a full disk this makes room for the rest.
    store.openings.dropPrepared(projectId);
    // Before anything is looked at: whoever captures files from here on stores them again.
    await atomicWrite(blobs.revisionPath(), generateId());
    const names = await readdir(folder);
    await store.removeLeftOpenings(projectId);
    if ((await store.activeTurnThreadIds(projectId)).size === 0) letGo(blobs);
    const used = names.length === 0 ? undefined : await referencedHashes(store, projectId);
    if (!used) return 0;
    const slices = new WorkSlices();
    let deleted = 0;
    for (const name of names) {
      if (slices.isOver()) await slices.pause();
      if (!used.has(name) && deleteOld(join(folder, name), startedAt)) deleted += 1;
    }
    return deleted + (await blobs.pruneBatches(startedAt, used));
  });
}

/** Where nobody ever deletes a thread, contents that no turn needs gather, too. Answers how many went. */
export async function pruneNeglectedProjects(store: CheckpointStore): Promise<number> {
  const complaint = 'Projects could not be listed for a clean-up (non-fatal):';
  const projects = await listed(store, complaint, () =>
    store.queryRows('SELECT DISTINCT project_id AS id FROM turn_checkpoints', [], 0, { lane: 'background' }),
  );
  let deleted = 0;
  for (const { id } of projects) {
    const projectId = String(id);
    try {
      await store.removeLeftOpenings(projectId);
      const prunedAt = statSync(store.blobs(projectId).revisionPath(), { throwIfNoEntry: false })?.mtimeMs ?? 0;
      // The clock may have been wrong then.
      if (Math.abs(Date.now() - prunedAt) >= BLOB_PRUNE_EVERY_MS) deleted += await pruneUnusedBlobs(store, projectId);
    } catch (error) {
      store.log.info('Checkpoint contents could not be cleaned up now (non-fatal):', error);
    }
  }
  return deleted;
}

/** Leaves what another process has stored or used since: its checkpoint may come any moment. */
function deleteOld(path: string, startedAt: number): boolean {
  const isOld = (place: string) => {
    const status = lstatSync(place, { throwIfNoEntry: false });
    return status?.isFile() === true && status.mtimeMs < startedAt;
  };
  if (!isOld(path)) return false;
  // Out of its place nobody can begin to use it.
  const aside = `${path}.old`;
  try {
    renameSync(path, aside);
  } catch (error) {
    // Another process cleans up, too.
    if (isMissing(error)) return false;
    throw error;
  }
  const isUnused = isOld(aside);
  if (isUnused) rmSync(aside, { force: true });
  else renameSync(aside, path);
  return isUnused;
}

/** Nothing unless every record could be read: a blob that is still needed must not go. */
async function referencedHashes(store: CheckpointStore, projectId: string): Promise<Set<string> | undefined> {
  const hashes = new Set<string>(store.userRestores.hashes());
  const select = (
    value: string,
    path: string,
  ) => `SELECT json_extract(entry.value, '${value}') AS hash FROM turn_checkpoints r, json_each(r.data, '${path}') entry
    WHERE r.project_id = ?1 AND r.rowid > ?2 AND r.rowid <= ?3`;
  const references = [
    select('$.hash', '$.before.files'),
    select('$.hash', '$.after.files'),
    select('$.before.hash', '$.changes'),
    select('$.after.hash', '$.changes'),
    select('$.before.hash', '$.replaced'),
    select('$.after.hash', '$.replaced'),
  ].join(' UNION ');
  try {
    for (const { turnId } of store.openings.list(projectId)) {
      const record = 'SELECT 1 FROM turn_checkpoints WHERE turn_id = ? AND project_id = ?';
      // Its thread was deleted, or it is just beginning and will see that it has to store its files again.
      if ((await store.queryRowsStrict(record, [turnId, projectId], 1)).length === 0) continue;
      for (const { hash } of Object.values(store.openings.read(projectId, turnId) ?? {})) hashes.add(hash);
    }
    for (let cursor = 0; ;) {
      const ids = await store.queryRowsStrict(
        'SELECT rowid AS id FROM turn_checkpoints WHERE project_id = ? AND rowid > ? ORDER BY rowid',
        [projectId, cursor],
        BLOB_PRUNE_WINDOW,
      );
      const end = Number(ids.at(-1)?.['id'] ?? cursor);
      if (end === cursor) return hashes;
      for (const { hash } of await store.queryRowsStrict(
        references,
        [projectId, cursor, end],
        BLOB_PRUNE_WINDOW_ROWS,
        true,
      ))
        hashes.add(String(hash));
      cursor = end;
    }
  } catch (error) {
    store.log.info('Checkpoint contents could not be cleaned up now (non-fatal):', error);
    return undefined;
  }
}
