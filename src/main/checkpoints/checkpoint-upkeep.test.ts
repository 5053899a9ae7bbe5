/*
 * Checks the upkeep of stored checkpoints: trimming old records, adding late tool calls, the
 * single repairs, and the routine that runs at a start. The tests write turns and messages through
 * the helpers, run the upkeep and read the result back. Where a pass runs twice, the counts 1 and
 * 0 show that the second finds nothing left. Database and store are made anew before each test,
 * and an error noted along the way fails the test at its end.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { CheckpointFile, CheckpointSnapshot, ToolSource, TurnCheckpoint } from '../../lib/types/checkpoint.ts';
import type { Database } from '../database/database.ts';
import { testDatabase } from '../database/test-database.ts';
import { describeContent } from '../git/file-capture.ts';
import { CheckpointConnection } from './checkpoint-connection.ts';
import { backfillChangeProvenance, trimHistoricalCheckpointMaps } from './checkpoint-maintenance.ts';
import { CHECKPOINT_REPAIRS } from './checkpoint-repairs.ts';
import { CheckpointStore } from './checkpoint-store.ts';
import { maintainOnLaunch } from './launch-maintenance.ts';

const DAY_MS = 86_400_000;
const errors: unknown[][] = [];

let root: string;
let database: Database & Disposable;
let store: CheckpointStore;

beforeEach(async () => {
  root = mkdtempSync(join(tmpdir(), 'upkeep-'));
  vi.stubEnv('RERORUV_CONFIG_ROOT', root);
  errors.length = 0;
  database = await testDatabase();
  // The helpers insert turns and messages without adding a project or thread for them to point to.
  database.run('PRAGMA foreign_keys = OFF');
  const note = (...args: unknown[]) => void errors.push(args);
  store = new CheckpointStore(new CheckpointConnection(database), {
    dev: () => {},
    info: (text, ...rest) => {
      // Messages with this word count as errors too, so a failure that the upkeep survives still
      // fails the test.
      if (String(text).includes('non-fatal')) note(text, ...rest);
    },
    error: note,
  });
});
afterEach(() => {
  // A test that provokes errors has to empty the list itself, as the last one does with splice.
  expect(errors).toEqual([]);
  database[Symbol.dispose]();
  vi.unstubAllEnvs();
  rmSync(root, { recursive: true, force: true });
});

/**
 * Stores the text in project 'p' under its hash and returns the entry for a snapshot. The path is
 * only part of the entry, so one stored copy can serve several paths.
 */
async function file(path: string, text: string): Promise<CheckpointFile> {
  const content = Buffer.from(text);
  const { hash, size, binary } = describeContent(content);
  await store.blobs('p').put(hash, content);
  return { path, hash, size, binary };
}
const snapshot = (...files: CheckpointFile[]): CheckpointSnapshot => ({
  id: 's',
  projectRoot: '/p',
  createdAt: 1000,
  files: Object.fromEntries(files.map((entry) => [entry.path, entry])),
});

/**
 * Writes a completed turn that lasts from 1000 to 2000, unless the fields say otherwise. The times
 * of the messages in the tests are chosen around this span.
 */
async function record(fields: Partial<TurnCheckpoint>): Promise<TurnCheckpoint> {
  const made: TurnCheckpoint = {
    id: 'turn',
    projectId: 'p',
    threadId: 't',
    label: 'Label',
    status: 'completed',
    before: snapshot(),
    after: snapshot(),
    changes: [],
    createdAt: 1000,
    completedAt: 2000,
    ...fields,
  };
  await store.writeCheckpoint(made);
  return made;
}
const stored = (id = 'turn', thread = 't') => store.get('p', thread, id);
/**
 * Runs one repair directly, without the bookkeeping of a start. A key that matches nothing gives
 * undefined, which fails the expected counts.
 */
const repair = (key: string) => CHECKPOINT_REPAIRS.find((entry) => entry.key.endsWith(key))?.run(store);

function message(id: string, role: string, createdAt: number, parts: unknown[], visibility = 'conversation'): void {
  database.run(
    'INSERT INTO agent_messages (id, thread_id, role, visibility, parts, created_at) VALUES (?, ?, ?, ?, ?, ?)',
    id,
    't',
    role,
    visibility,
    JSON.stringify(parts),
    createdAt,
  );
}
const writeCall = (id: string, path: string) => ({
  type: 'tool',
  id,
  messageID: 'm',
  callID: id,
  tool: 'Write',
  state: { status: 'completed', input: { file_path: path } },
});

test('old records keep only the files of their changes, and then nothing is left to do', async () => {
  const [a, b] = [await file('a', 'a'), await file('a', 'b')];
  // With 'a' itself each snapshot holds 801 files, of which only 'a' changed.
  const others = Array.from({ length: 800 }, (_, index) => ({ ...a, path: `other-${index}` }));
  const maps = {
    before: snapshot(a, ...others),
    after: snapshot(b, ...others),
    changes: [{ path: 'a', kind: 'modified' as const, before: a, after: b }],
  };
  await record(maps);
  // Half a day old, so the trimming has to leave all 801 files in place.
  await record({ ...maps, id: 'recent', createdAt: Date.now() - DAY_MS / 2 });
  expect([await trimHistoricalCheckpointMaps(store), await trimHistoricalCheckpointMaps(store)]).toEqual([1, 0]);
  expect([
    Object.keys((await stored())?.before.files ?? {}),
    Object.keys((await stored('recent'))?.before.files ?? {}).length,
  ]).toEqual([['a'], 801]);
});

test('changes get the tool calls that were stored after their turn was settled', async () => {
  const a = await file('a', 'a');
  const source = {
    tool: 'Edit',
    toolPartId: 'known',
    messageId: 'm',
    callId: 'c',
    status: 'completed',
    verification: 'tool-target-and-content',
  } satisfies ToolSource;
  await record({
    changes: ['a', 'b', 'c'].map((path) => ({ path, kind: 'created', after: { ...a, path } })),
    toolSources: { known: source },
    changeSourceRefs: { a: [{ toolPartId: 'known', verification: source.verification }], b: [], c: [] },
  });
  // At 1500 this call falls within the turn, and /p/b is 'b' below the project root /p, so 'b'
  // gets it as its source.
  message('m1', 'assistant', 1500, [writeCall('late', '/p/b')]);
  // At 2500 the turn has been over since 2000, so 'c' stays without a source although the path
  // fits.
  message('m2', 'assistant', 2500, [writeCall('next turn', '/p/c')]);
  expect([await backfillChangeProvenance(store), await backfillChangeProvenance(store)]).toEqual([1, 0]);
  const { changeSourceRefs = {} } = (await stored()) ?? {};
  expect(Object.values(changeSourceRefs).map((references) => references.map(({ toolPartId }) => toolPartId))).toEqual([
    ['known'],
    ['late'],
    [],
  ]);
});

test('each repair heals its own records and leaves the others', async () => {
  // The second text adds one line and removes none, which gives the additions of 1 and deletions
  // of 0 expected below.
  const [a, b] = [await file('a', 'one\n'), await file('a', 'one\ntwo\n')];
  const change = { path: 'a', kind: 'modified' as const, before: a, after: b };
  await record({ changes: [change], lineStats: { a: { truncated: true } } });
  // The same change in an interrupted turn, which has to keep its truncated entry.
  await record({ id: 'stopped', status: 'interrupted', changes: [change], lineStats: { a: { truncated: true } } });
  expect([await repair('lineStats'), await repair('lineStats')]).toEqual([1, 0]);
  expect([(await stored())?.lineStats, (await stored('stopped'))?.lineStats]).toEqual([
    { a: { additions: 1, deletions: 0 } },
    { a: { truncated: true } },
  ]);

  // The text has 140 characters, of which the repaired label keeps the first 80.
  message('asked', 'user', 500, [{ type: 'text', text: `${'Please '.repeat(20)}` }]);
  // Nearer to the start of the turn than the visible message, but hidden, so the turn has to go to
  // 'asked' instead.
  message('nudge', 'user', 900, [{ type: 'text', text: 'Search for it' }], 'hidden');
  await record({ sourceMessageId: 'nudge', label: 'Search for it', changes: [change] });
  expect([await repair('internalAttribution'), await repair('internalAttribution')]).toEqual([1, 0]);
  expect(await stored()).toMatchObject({ sourceMessageId: 'asked', label: 'Please '.repeat(20).slice(0, 80) });

  const other = { ...a, path: 'web/other' };
  // Both files differ between the snapshots, yet the turn lists no changes. Only 'web/other' has a
  // tool call to show for it, so 'a' stays out and the total is 1.
  await record({ before: snapshot(a), after: snapshot(b, other), changeFilterApplied: true });
  // The call names /p/other while the snapshot has web/other; the repair is expected to match them
  // all the same.
  message('proof', 'assistant', 1500, [writeCall('part', '/p/other')]);
  expect(await repair('droppedEvidence')).toBe(1);
  expect(await stored()).toMatchObject({
    changes: [{ path: 'web/other', kind: 'created' }],
    changeSourceRefs: { 'web/other': [{ toolPartId: 'part' }] },
    breakdown: { totalFiles: 1 },
  });

  await record({
    changes: [change, { path: '.tdl/a', kind: 'created', after: a }, { path: 'dist/a', kind: 'created', after: a }],
  });
  expect([await repair('excludedPaths'), await repair('excludedPaths')]).toEqual([1, 0]);
  expect((await stored())?.changes.map(({ path }) => path)).toEqual(['a', 'dist/a']);

  // The helper fills in completedAt, so the record is written once more without it. This leaves a
  // turn in another thread that began at 500, never ended and therefore overlaps the one from 1000
  // to 2000.
  const { completedAt: _, ...unfinished } = await record({
    id: 'other',
    threadId: 'other',
    status: 'active',
    createdAt: 500,
  });
  await store.writeCheckpoint(unfinished);
  expect([await repair('unprovenOverlap'), await repair('unprovenOverlap')]).toEqual([1, 0]);
  // No tool call is recorded for the changes of this turn, so with the overlap none of them may
  // stay.
  expect(await stored()).toMatchObject({ changes: [], changeFilterApplied: true });
});

test('once a week a start removes the copies that no turn needs, also where no thread was deleted', async () => {
  const [kept, old] = [await file('a', 'a'), await file('b', 'b')];
  await record({ changes: [{ path: 'a', kind: 'created', after: kept }] });
  const blobs = store.blobs('p');
  const has = () => Promise.all([kept, old].map(async ({ hash }) => Boolean(await blobs.get(hash))));
  // Only Date is faked, so real timers and file access go on working. The faked clock stands still
  // between the calls that set it, which makes the steps of days below exact.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 1_000 });
  await maintainOnLaunch(store);
  expect(await has()).toEqual([true, false]);
  // Puts back the copy that was just removed. No turn refers to it, so only the weekly interval
  // decides how long it stays.
  await file('b', 'b');
  vi.setSystemTime(Date.now() + 6 * DAY_MS);
  await maintainOnLaunch(store);
  expect(await has()).toEqual([true, true]);
  // Six days and one more make seven since the first start, so the removal is due again.
  vi.setSystemTime(Date.now() + DAY_MS);
  await maintainOnLaunch(store);
  vi.useRealTimers();
  expect(await has()).toEqual([true, false]);
});

test('a repair that finds nothing never runs again, and one that could not look does', async () => {
  const done = () => database.all<{ key: string }>("SELECT key FROM settings WHERE value = 'done'").length;
  // Without its table no repair can read the turns, so none may be marked as done.
  database.run('ALTER TABLE turn_checkpoints RENAME TO away');
  await maintainOnLaunch(store);
  database.run('ALTER TABLE away RENAME TO turn_checkpoints');
  // Taking the errors out of the list also lets the check after the test pass.
  expect([done(), errors.splice(0).length > CHECKPOINT_REPAIRS.length]).toEqual([0, true]);

  await maintainOnLaunch(store);
  expect(done()).toBe(CHECKPOINT_REPAIRS.length);
  const a = await file('a', 'a');
  // The lineStats repair would have work here, but it was marked as done while there were no
  // turns, so the entry stays truncated.
  await record({ changes: [{ path: 'a', kind: 'created', after: a }], lineStats: { a: { truncated: true } } });
  await maintainOnLaunch(store);
  expect((await stored())?.lineStats).toEqual({ a: { truncated: true } });
});
