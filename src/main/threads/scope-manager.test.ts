/*
 * Exercises `ScopeManager` against a real database, made anew for each test. The helpers read and
 * plant the raw board text of project `p` behind the manager's back, which shows what a read
 * repairs, what it stores and what it leaves alone. Both ways of reading, on the main thread and
 * through the worker, are held to the same results. One test uses a database file with a second
 * connection, to see what another instance would see.
 */
import { mkdtempDisposableSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { WorktreeScopeRoot } from '../../lib/types/scope.ts';
import { Database } from '../database/database.ts';
import { testDatabase } from '../database/test-database.ts';
import { ScopeManager } from './scope-manager.ts';

/**
 * A complete descriptor. The damaged boards below change only its `environmentMode` to get it
 * refused.
 */
const ROOT: WorktreeScopeRoot = {
  kind: 'worktree',
  directoryName: 'feature',
  branch: 'tdl/feature',
  baseBranch: 'main',
  baseCommit: 'abc1234',
  createdAt: 1,
  environmentMode: 'copy',
  setup: { state: 'not_run', commands: [] },
};

const SILENT = { dev: () => {}, info: () => {}, error: () => {} };

let database: Awaited<ReturnType<typeof testDatabase>>;
let scopes: ScopeManager;
beforeEach(async () => {
  database = await testDatabase();
  scopes = new ScopeManager(database, SILENT);
});
afterEach(() => database.close());

/**
 * Goes past the manager, because `getBoard` would itself write a missing or outdated board.
 */
const stored = () => database.get<{ data: string }>("SELECT data FROM scope_boards WHERE project_id='p'")?.data;
/**
 * Strings go in as they are, so text that is not JSON can be planted; everything else is
 * serialized first.
 */
const store = (board: unknown) =>
  database.run(
    "INSERT OR REPLACE INTO scope_boards(project_id, data, updated_at) VALUES('p',?,1)",
    typeof board === 'string' ? board : JSON.stringify(board),
  );
const ids = () => scopes.getBoard('p').buckets.map((bucket) => bucket.id);

test('a project begins with the Default scope, which a snapshot does not store', async () => {
  const snapshot = await scopes.getBoardSnapshot('p');
  expect(stored()).toBeUndefined();
  // This call stores the board, so the check that nothing is stored has to come before it.
  expect(scopes.getBoard('p')).toEqual(snapshot);
  // Compared as exact text, since the manager decides by text whether a board needs writing. A new
  // key order would make it rewrite boards whose content is the same.
  expect(stored()).toBe(
    '{"version":2,"buckets":[{"id":"default","name":"Default","sortOrder":0,"collapsed":false,"collapsedSlices":[],"root":{"kind":"project"}}],' +
      '"worktreeDefaults":{"setupCommands":[],"runSetupByDefault":true,"environmentMode":"copy"}}',
  );
});

test('scopes are made, placed, dressed and deleted', () => {
  // The blanks around the name are trimmed, and the new scope goes behind Default, which holds
  // position 0.
  const { bucket } = scopes.createBucket('p', { name: ' Search ', color: '#112233' });
  expect(bucket).toMatchObject({ name: 'Search', sortOrder: 1, color: '#112233' });
  // The last part may be shorter than six characters, because a random fraction can have few
  // digits in base 36.
  expect(bucket.id).toMatch(/^scope-[0-9a-z]+-[0-9a-z]{1,6}$/);
  const other = scopes.createBucket('p', { name: 'Other' }).bucket.id;

  // Sort orders follow the given sequence, not the order in which the scopes were made.
  expect(scopes.updateLayout('p', [other, bucket.id, 'default']).buckets.map((entry) => entry.sortOrder)).toEqual([
    0, 1, 2,
  ]);
  // A null colour takes the colour away, while the name, missing from the patch, stays.
  expect(scopes.updateAppearance('p', bucket.id, { color: null, iconType: 'star' }).buckets[1]).toEqual({
    id: bucket.id,
    name: 'Search',
    sortOrder: 1,
    collapsed: false,
    collapsedSlices: [],
    root: { kind: 'project' },
    iconType: 'star',
  });
  scopes.setArchive('p', bucket.id, true);
  expect(scopes.getBoard('p').buckets[1]?.archivedAt).toBeGreaterThan(0);
  scopes.deleteBucket('p', bucket.id);
  expect(ids()).toEqual([other, 'default']);
  // Default was third with sort order 2; deleting the scope before it closes the gap.
  expect(scopes.getBoard('p').buckets[1]?.sortOrder).toBe(1);
  const setupCommands = [{ executable: 'make', args: [] }];
  scopes.setWorktreeDefaults('p', { setupCommands });
  // The second patch names only `runSetupByDefault`, so the commands of the first must survive it.
  expect(scopes.setWorktreeDefaults('p', { runSetupByDefault: false }).worktreeDefaults).toEqual({
    setupCommands,
    runSetupByDefault: false,
    environmentMode: 'copy',
  });

  // The board now holds `other` and `default`. One ID fails on the length; `other` twice has the
  // right length but fails at its second lookup.
  for (const [attempt, message] of [
    [() => scopes.updateLayout('p', [other]), 'Layout update must include every scope exactly once'],
    [() => scopes.updateLayout('p', [other, other]), 'Layout update contains an unknown or duplicate scope ID'],
    [() => scopes.createBucket('p', { name: ' ' }), 'Scope name must not be empty'],
    [() => scopes.setPinned('p', 'x', true), 'Unknown scope bucket: x'],
    [() => scopes.deleteBucket('p', 'default'), 'The Default scope cannot be deleted'],
    [() => scopes.attachManagedRoot('p', 'default', ROOT), 'The Default scope cannot become a managed worktree'],
  ] as const)
    expect(attempt).toThrow(message);
});

test('older and disordered boards are brought into form, damaged ones are never replaced', async () => {
  // A version 1 board without a Default scope, and with a gap in its sort orders. Reading puts
  // Default in front and numbers all three from 0, so `a` goes from 5 to 1.
  store({
    version: 1,
    buckets: [
      { id: 'a', name: 'A', sortOrder: 5 },
      { id: 'b', name: 'B', root: ROOT },
    ],
  });
  const board = await scopes.getBoardViaWorker('p');
  expect(board.buckets.map(({ id, sortOrder }) => [id, sortOrder])).toEqual([
    ['default', 0],
    ['a', 1],
    ['b', 2],
  ]);
  expect(board.buckets[2]?.root).toEqual(ROOT);
  // The repaired board was also written back, not just returned.
  expect(JSON.parse(stored() ?? '')).toEqual(board);

  // Default may be renamed but has to keep the project folder and stay unarchived. Of the setup
  // commands only the first is complete: the second has no `args`, the third a number among them.
  store({
    version: 2,
    buckets: [{ id: 'default', name: 'Main', root: ROOT, archivedAt: 3 }],
    worktreeDefaults: {
      setupCommands: [{ executable: 'npm', args: ['ci'] }, { executable: 'make' }, { executable: 'x', args: [1] }],
    },
  });
  expect(scopes.getBoard('p')).toMatchObject({
    buckets: [{ name: 'Main', root: { kind: 'project' } }],
    worktreeDefaults: { setupCommands: [{ executable: 'npm', args: ['ci'] }], runSetupByDefault: true },
  });
  // `toMatchObject` ignores surplus properties, so the missing `archivedAt` needs a check of its
  // own.
  expect(scopes.getBoard('p').buckets[0]).not.toHaveProperty('archivedAt');

  for (const [text, message] of [
    ['{', 'Stored scope board is not valid JSON'],
    ['[]', 'Stored scope board must be an object'],
    ['{"version":3}', 'Unsupported scope board version: 3'],
    ['{"version":2,"buckets":[{"id":"a"}]}', 'Scope bucket is missing its identity'],
    ['{"version":2,"buckets":[{"id":"a","name":"A"},{"id":"a","name":"B"}]}', 'Duplicate scope bucket ID: a'],
    [
      JSON.stringify({ version: 2, buckets: [{ id: 'a', name: 'A', root: { ...ROOT, environmentMode: 'move' } }] }),
      'Managed scope root descriptor is incomplete',
    ],
  ] as const) {
    store(text);
    expect(() => scopes.getBoard('p')).toThrow(message);
    // A change reads the board first, so it fails with the same message instead of starting afresh
    // over the damaged text.
    expect(() => scopes.createBucket('p', { name: 'New' })).toThrow(message);
    await expect(scopes.getBoardViaWorker('p')).rejects.toThrow(message);
    expect(stored()).toBe(text);
  }
  // The last damaged text is still stored. Here it is passed over and gives an empty set, so one
  // bad board can't fail the query for all projects.
  expect(await scopes.scopedBucketIds()).toEqual(new Set());
});

test.each(['getBoard', 'getBoardViaWorker'] as const)(
  '%s moves threads of deleted scopes to the Default scope',
  async (read) => {
    database.run("INSERT INTO projects (id, name, created_at, updated_at) VALUES ('p', 'P', 1, 1)");
    // Asks the schema which columns must be given a value, so a new required column doesn't break
    // the insert below. `id` and `project_id` are left out because the insert names them itself.
    const columns = database
      .all<{ name: string; notnull: number; dflt_value: string | null; type: string }>('PRAGMA table_info(threads)')
      .filter((column) => column.notnull && column.dflt_value === null && !['id', 'project_id'].includes(column.name));
    for (const [id, scope] of [
      ['lost', 'gone'],
      ['plain', null],
    ] as const) {
      database.run(
        `INSERT INTO threads (id, project_id, scope_bucket_id, ${columns.map((column) => column.name).join(', ')})
      VALUES (?, 'p', ?, ${columns.map((column) => (column.name === 'status' ? "'idle'" : column.type === 'TEXT' ? "'x'" : '1')).join(', ')})`,
        id,
        scope,
      );
    }
    // No board is stored, so the fresh one knows only `default`. The scope `gone` is therefore
    // stranded, while a null scope names nothing and must stay null.
    await scopes[read]('p');
    expect(
      database.all('SELECT id, scope_bucket_id AS scope FROM threads ORDER BY id').map((row) => ({ ...row })),
    ).toEqual([
      { id: 'lost', scope: 'default' },
      { id: 'plain', scope: null },
    ]);
  },
);

test('another instance can read a change as soon as it hears of it', async () => {
  // `using` disposes in reverse order, so the second connection closes before the folder is
  // removed.
  using folder = mkdtempDisposableSync(join(tmpdir(), 'reroruv-scopes-'));
  const path = join(folder.path, 'shared.db');
  const own = new Database(path, { logger: SILENT });
  // Has to come before the second connection, which is read-only and can't create the file.
  await own.init();
  using other = new DatabaseSync(path, { readOnly: true });
  const heard: unknown[] = [];
  const shared = new ScopeManager(own, SILENT, {
    // Reads through the other connection at the very moment of the call. Inside an open
    // transaction it would not find the new row yet.
    changed: () => heard.push(other.prepare('SELECT data FROM scope_boards').get()),
  });
  shared.createBucket('p', { name: 'Audit' });
  // One call only, although the first change of a project writes twice: the fresh board, then the
  // one with the new scope.
  expect(heard).toEqual([{ data: expect.stringContaining('Audit') }]);
  await own.close();
});

test('pinned and work tree scopes of every project have a capacity of their own', async () => {
  const [pin = '', tree = ''] = ['Pin', 'Tree', 'Plain'].map((name) => scopes.createBucket('p', { name }).bucket.id);
  const other = scopes.createBucket('q', { name: 'Other' }).bucket.id;
  scopes.setPinned('p', pin, true);
  scopes.setPinned('q', other, true);
  scopes.attachManagedRoot('p', tree, ROOT);
  // `Plain` and the Default scopes are missing from the set, being neither pinned nor work trees.
  expect(await scopes.scopedBucketIds()).toEqual(new Set([pin, tree, other]));
});
