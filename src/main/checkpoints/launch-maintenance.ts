/*
 * Runs the upkeep of stored checkpoints step after step: repairs first, then provenance and map
 * trimming in repeated small passes, then the pruning of neglected projects. Repairs remember in
 * the settings table that they are finished; the passes keep no marker here and stop once one
 * reports zero.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import {
  backfillChangeProvenance,
  pruneNeglectedProjects,
  trimHistoricalCheckpointMaps,
} from './checkpoint-maintenance.ts';
import { CHECKPOINT_REPAIRS } from './checkpoint-repairs.ts';
import type { CheckpointStore } from './checkpoint-store.ts';

const MAX_PASSES = 40;
const BUDGET_MS = 20_000;
const PAUSE_MS = 150;

/** Heals and shrinks old records in small steps. Answers how many records lost maps, which leaves free pages in the database. */
export async function maintainOnLaunch(store: CheckpointStore): Promise<number> {
  await runOneTimeRepairs(store);
  const cards = await repeat(() => backfillChangeProvenance(store));
  if (cards > 0) store.log.info('Read change provenance for file-change cards', { cards });
  const rows = await repeat(() => trimHistoricalCheckpointMaps(store));
  if (rows > 0) store.log.info('Trimmed historical checkpoint maps', { rows });
  const contents = await pruneNeglectedProjects(store);
  if (contents > 0) store.log.info('Removed copies of files that no turn needs', { contents });
  return rows;
}

/** A repair is done for good once it finds nothing to do. */
async function runOneTimeRepairs(store: CheckpointStore): Promise<void> {
  for (const { key, run } of CHECKPOINT_REPAIRS) {
    try {
      const [marker] = await store.queryRows<{ value: string }>('SELECT value FROM settings WHERE key = ?', [key], 1, {
        lane: 'background',
      });
      if (marker?.value === 'done') continue;
      // A run that repaired something leaves no marker, so the next start runs it again; only one
      // that finds nothing writes it. An error is logged, and the loop goes on to the next repair.
      const repaired = await run(store);
      if (repaired > 0) store.log.info('Repaired turn checkpoints', { repair: key, repaired });
      else await markDone(store, key);
    } catch (error) {
      store.log.error('Turn checkpoints could not be repaired; the next start tries again', { repair: key }, error);
    }
  }
}

/**
 * A marker that can't be saved costs only another run at the next start, so the error ends here.
 */
async function markDone(store: CheckpointStore, key: string): Promise<void> {
  try {
    await store.writeRow(
      "INSERT INTO settings (key, value) VALUES (?, 'done') ON CONFLICT(key) DO UPDATE SET value = excluded.value",
      [key],
    );
  } catch (error) {
    store.log.error('Checkpoint repair marker could not be saved', error);
  }
}

async function repeat(pass: () => Promise<number>): Promise<number> {
  const startedAt = Date.now();
  let total = 0;
  // The time is checked between passes, so one under way may exceed it. Forty passes spend 6
  // seconds in pauses alone, out of 20 per call.
  for (let passes = 0; passes < MAX_PASSES && Date.now() - startedAt < BUDGET_MS; passes += 1) {
    const count = await pass();
    if (count === 0) break;
    total += count;
    await sleep(PAUSE_MS);
  }
  return total;
}
