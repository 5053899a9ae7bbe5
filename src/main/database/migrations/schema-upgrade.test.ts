/*
 * Makes database files of older versions, upgrades them and checks what comes out. A file starts
 * with today's schema; then what each later version brought is taken back, and rows are put in as
 * that version stored them. The upgrade runs through `Database`, as in the app, or through
 * `applyDatabaseSchema` where a test needs its answer. Each test has a folder of its own, and the
 * helpers share `path`, `logger` and `lines`. A test calls `createFile` first and closes the
 * database that `upgrade` hands it.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { toFtsQuery } from '../../../lib/search/query-evidence.ts';
import type { Statement, WorkerWriteResult } from '../../../lib/types/database.ts';
import { Database } from '../database.ts';
import { openDatabaseFile } from '../database-connection.ts';
import { fts } from '../maintenance-operations.ts';
import { DATABASE_SCHEMA_SNAPSHOT_INDEXES_SQL, DATABASE_SCHEMA_SQL } from '../schema/index.ts';
import { COUNTERS } from '../schema/usage.ts';
import { applyIndependentUsageLedger } from '../usage-ledger-repairs.ts';
import type { UsagePricing } from '../usage-ledger-repairs.ts';
import { DATABASE_MIGRATIONS } from './later-versions.ts';
import { CURRENT_VERSION, applyDatabaseSchema, readSchemaVersion } from './schema-upgrade.ts';

let folder: string;
let path: string;
const lines: string[] = [];
const note = (message: unknown) => void lines.push(String(message));
const logger = { dev: note, info: note, error: note };

beforeEach(() => {
  lines.length = 0;
  folder = mkdtempSync(join(tmpdir(), 'reroruv-upgrade-'));
  path = join(folder, 'reroruv.db');
});

afterEach(() => rmSync(folder, { recursive: true, force: true }));

/** What each version brought, taken back: a file of version 5 has everything but what 6 and later added. */
const UNDO: [version: number, sql: string][] = [
  [22, 'DROP TRIGGER threads_forget_words'],
  [
    21,
    `DROP TRIGGER agent_messages_search_insert; DROP TRIGGER agent_messages_search_delete; DROP TRIGGER agent_messages_search_update;
    DROP TABLE agent_messages_fts; DROP VIEW indexed_messages; ${dropColumns('agent_messages', 'indexed_text')}
    CREATE VIRTUAL TABLE agent_messages_fts USING fts5 (search_text, content='agent_messages', content_rowid='rowid', prefix='1 2');
    CREATE TRIGGER agent_messages_search_insert AFTER INSERT ON agent_messages BEGIN
      INSERT INTO agent_messages_fts (rowid, search_text) VALUES (new.rowid, new.search_text);
    END;`,
  ],
  [20, dropColumns('threads', 'waits_for')],
  [19, dropColumns('assistants', 'deleted_runs')],
  [
    18,
    dropColumns(
      'harness_usage_messages',
      'harness_id',
      'provider_id',
      'model_id',
      'thinking_level',
      'cost_status',
      ...COUNTERS,
      'first_used_at',
      'last_used_at',
    ),
  ],
  [17, dropColumns('threads', 'undone_files')],
  [16, dropColumns('threads', 'lost_turns', 'free_waits')],
  [15, dropColumns('threads', 'status_at', 'turn_model')],
  [14, `DROP INDEX idx_agent_messages_unread; ${dropColumns('agent_messages', 'unread')}`],
  [13, 'DROP INDEX idx_threads_project_scope'],
  [12, 'CREATE TABLE model_rankings (id TEXT); CREATE TABLE model_ranking_snapshots (id TEXT)'],
  [11, dropColumns('threads', 'achievement_goal')],
  [
    9,
    dropColumns('threads', 'group_participants', 'group_title') +
      dropColumns('agent_messages', 'author') +
      dropColumns('assistants', 'builtin'),
  ],
  [
    6,
    dropColumns(
      'threads',
      'bound_scope_project_id',
      'bound_scope_scope_id',
      'bound_scope_home_project_id',
      'run_base',
      'dispatch_origin',
      'park_reason',
    ),
  ],
  [4, 'DROP TABLE orchestration_dispatches'],
];

/** A file from before the version gate, when assistants were routines and messages had no search tables. */
const BEFORE_THE_GATE = `
  DROP TRIGGER IF EXISTS agent_messages_search_insert; DROP TRIGGER IF EXISTS agent_messages_search_delete;
  DROP TRIGGER IF EXISTS agent_messages_search_update; DROP TRIGGER agent_messages_meta_update;
  DROP TABLE agent_messages_fts; DROP TABLE agent_message_search_meta;
  DROP TABLE assistant_knowledge_revisions; DROP TABLE work_groups; DROP TABLE design_revisions; DROP TABLE archives;
  DROP INDEX idx_threads_assistant_task; DROP INDEX idx_sticky_notes_sort; DROP INDEX idx_assistants_listing;
  ${dropColumns(
    'threads',
    'independent_audit',
    'independent_audit_initialized',
    'engineering',
    'session_account_id',
    'drafting',
    'draft_json',
    'bookmarked',
    'last_error',
    'last_error_at',
    'last_outcome',
    'pinned_at',
    'authored_work_kind',
    'authored_work_kinds',
    'assistant_task_id',
    'scheduled',
  )}
  ${dropColumns('agent_messages', 'generation_ms', 'account_id', 'account_label', 'vantle_id', 'vantle_label', 'vantle_appearance_json', 'context_estimated', 'normalized_usage_json')}
  ${dropColumns('assistants', 'agents', 'paused', 'pinned', 'pinned_at', 'color', 'icon', 'icon_type', 'description', 'delivery', 'priority', 'custom_svg', 'schedule_updated_at', 'execution', 'scheduled')}
  ${dropColumns('projects', 'custom_svg', 'vantle_id')}
  ${dropColumns('sticky_notes', 'sort_order', 'custom_svg', 'image_path')}
  ${dropColumns('engineering_lifecycle', 'selected_stages_json', 'autopilot')}
  ${dropColumns('active_turns', 'owner_pid')}
  ${dropColumns('thread_designs', 'kind')}
  ALTER TABLE threads RENAME COLUMN assistant_id TO routine_id;
  ALTER TABLE assistants RENAME COLUMN knowledge TO how_to;
  ALTER TABLE assistants RENAME COLUMN knowledge_updated_at TO how_to_updated_at;
  ALTER TABLE assistants ADD COLUMN personality TEXT;
  ALTER TABLE assistants RENAME TO routines;
  CREATE INDEX idx_routines_listing ON routines (created_at);
  DROP TABLE custom_icons; CREATE TABLE custom_icons (id TEXT PRIMARY KEY NOT NULL, name TEXT NOT NULL, svg TEXT NOT NULL, created_at INTEGER NOT NULL);
  DROP TABLE assignment_versions;
  CREATE TABLE assignment_versions (assignment_id TEXT NOT NULL, version INTEGER NOT NULL, project_id TEXT NOT NULL,
    coordinator_thread_id TEXT NOT NULL REFERENCES threads(id) ON DELETE CASCADE, spec_id TEXT NOT NULL, spec_version INTEGER NOT NULL,
    status TEXT NOT NULL, data TEXT NOT NULL, created_at INTEGER NOT NULL, updated_at INTEGER NOT NULL, PRIMARY KEY (assignment_id, version));
  DROP TABLE usage_events;
  CREATE TABLE usage_events (id TEXT PRIMARY KEY NOT NULL, thread_id TEXT NOT NULL REFERENCES threads(id) ON DELETE CASCADE, parent_turn_id TEXT NOT NULL,
    feature_call_id TEXT NOT NULL, attempt INTEGER NOT NULL, feature TEXT NOT NULL CHECK (feature IN ('main','title')),
    harness_id TEXT, provider_id TEXT, model_id TEXT, thinking_level TEXT, utility_id TEXT, raw_provider_usage_json TEXT NOT NULL DEFAULT '{}',
    tokens_uncached_input INTEGER, tokens_cached_input INTEGER, tokens_cache_write INTEGER, tokens_output INTEGER, tokens_reasoning INTEGER,
    raw_total INTEGER, total_semantics TEXT NOT NULL, cost_usd REAL, cost_status TEXT NOT NULL, pricing_provenance_json TEXT, tool_fee_usd REAL,
    success INTEGER NOT NULL, retry_cause TEXT, created_at INTEGER NOT NULL);
`;

/**
 * Gives one statement for each column, since SQLite's ALTER TABLE drops one at a time, each closed
 * by a semicolon so that results can be joined as for version 9. It has to stay a function
 * declaration: the constants above call it while the module loads, when an arrow function in a
 * const would not exist yet.
 */
function dropColumns(table: string, ...columns: string[]): string {
  return columns.map((column) => `ALTER TABLE ${table} DROP COLUMN ${column};`).join('\n');
}

/**
 * `rows` runs last, on the schema of that version, so it has to use the names of its time, such as
 * `routines` and `how_to` in a file of version 1.
 */
function createFile(version: number, rows = ''): void {
  const file = openDatabaseFile(path);
  file.exec(DATABASE_SCHEMA_SQL + DATABASE_SCHEMA_SNAPSHOT_INDEXES_SQL);
  // The list goes from newest to oldest, so a change is taken back before the ones it was built
  // on. For version 16 the entries 22 to 17 run, and 16 itself stays.
  for (const [added, sql] of UNDO) if (version < added) file.exec(sql);
  if (version < 2) file.exec(BEFORE_THE_GATE);
  file.prepare("INSERT INTO db_meta (key, value) VALUES ('schema_version', ?)").run(String(version));
  file.exec(rows);
  file.close();
}

/** Tables with their columns, indexes and triggers; the order of columns may differ. */
function shapeOf(file: DatabaseSync) {
  const objects = file
    .prepare("SELECT type, name FROM sqlite_master WHERE name NOT LIKE 'sqlite_%' ORDER BY type, name")
    .all();
  // Columns are sorted because ALTER TABLE adds them at the end, wherever the schema has them.
  // Indexes, triggers and views are compared by type and name.
  return objects.map(({ type, name }) => ({
    type,
    name,
    columns:
      type === 'table'
        ? file
            .prepare(`PRAGMA table_info(${String(name)})`)
            .all()
            .map((column) => [column.name, column.type, column.notnull, column.dflt_value].join(' '))
            .sort()
        : [],
  }));
}

/**
 * Goes through `init`, which also carries out the ledger rebuilds that `applyDatabaseSchema` only
 * offers. The caller closes the database.
 */
async function upgrade(pricing?: UsagePricing): Promise<Database> {
  const database = new Database(path, { logger, pricing });
  await database.init();
  return database;
}

// The version before each step: the step to 2 starts from 1, that to 22 from 21. So every step is
// once the first to run, with all later ones after it.
it.each(DATABASE_MIGRATIONS.map(({ version }) => version - 1))(
  'a file of version %i ends like a new one',
  async (version) => {
    createFile(version);
    const database = await upgrade();
    await database.close();
    const upgraded = new DatabaseSync(path);
    const created = new DatabaseSync(':memory:');
    expect(applyDatabaseSchema(created, { logger })).toEqual({ appliedVersions: [], ledgerMigrations: [] });
    // The fold reads this column and leaves it in place, so a file from before the gate has one
    // more than a new one. The text is name, type, notnull and default; a default of null joins as
    // nothing, hence the space at the end.
    const personality = version < 2 ? ['personality TEXT 0 '] : [];
    expect(shapeOf(upgraded)).toEqual(
      shapeOf(created).map((object) =>
        object.name === 'assistants' ? { ...object, columns: [...object.columns, ...personality].sort() } : object,
      ),
    );
    expect([readSchemaVersion(upgraded), readSchemaVersion(created)]).toEqual([CURRENT_VERSION, CURRENT_VERSION]);
    // A second pass over the finished file has to find nothing left to do, or each launch would
    // repeat work.
    expect(applyDatabaseSchema(upgraded, { logger })).toEqual({ appliedVersions: [], ledgerMigrations: [] });
    upgraded.close();
  },
);

it("leaves a newer version's file as it is, and says by what to open it", async () => {
  const newer = join(folder, 'Newer.AppImage');
  writeFileSync(newer, '');
  // No entry of `UNDO` applies above the current version, so the tables are those of a new file.
  // The extra key `more` must not disturb the reading of the program's record.
  createFile(
    CURRENT_VERSION + 1,
    `INSERT INTO db_meta VALUES ('schema_program', '{"version":"9.1.0","file":"${newer}","more":1}')`,
  );
  // Compared byte by byte below: a refused file must not be touched, not even by a write that
  // leaves its rows as they were.
  const before = readFileSync(path);
  await expect(upgrade()).rejects.toThrow(
    `Version 9.1.0 of Reroruv has upgraded your data, and this one is older. Start ${newer}, or`,
  );
  expect(readFileSync(path)).toEqual(before);

  // Or one that is upgraded by a newer instance while this one is at it.
  rmSync(path);
  createFile(CURRENT_VERSION - 2);
  using sibling = new DatabaseSync(path);
  // The logger is the way into the middle of the upgrade: at this message the sibling raises the
  // version to 999, as a newer instance would, and `init` has to notice it afterwards.
  const info = (message: unknown) => {
    if (message === 'Database schema migrated')
      sibling.exec("UPDATE db_meta SET value = '999' WHERE key = 'schema_version'");
  };
  // The sibling changes the version and not the recorded program, so the error names the 1.0.0
  // given here.
  const database = new Database(path, { logger: { ...logger, info }, program: { version: '1.0.0' } });
  await expect(database.init()).rejects.toThrow('Version 1.0.0 of Reroruv has upgraded');
});

it('carries the content of a file from before the version gate over', async () => {
  // The first statement removes the version that `createFile` has just written, so the file tells
  // none. Assistant a has both texts, b a personality that had swallowed the instructions, c a
  // personality of two paragraphs and no instructions.
  createFile(
    1,
    `
    DELETE FROM db_meta;
    INSERT INTO projects (id, name, created_at, updated_at) VALUES ('p', 'Project', 1, 1);
    INSERT INTO routines (id, name, how_to, how_to_updated_at, personality, created_at, updated_at) VALUES
      ('a', 'Ada', 'Do the work.', 5, 'Calm.', 1, 1), ('b', 'Bo', '## Personality' || char(10) || 'Brisk.' || char(10, 10) || 'Sort the mail.', 6, NULL, 1, 1),
      ('c', 'Cy', '', 7, 'Kind.' || char(10, 10) || 'Patient.', 1, 1);
    INSERT INTO threads (id, project_id, routine_id, settings, pinned, assistant_getting_started, created_at, updated_at, last_activity) VALUES
      ('t', 'p', 'a', '{"engineeringMode":true,"permissionLevel":"ask"}', 1, 0, 1, 7, 1), ('host', 'p', 'a', 'engineeringMode', 0, 1, 1, 8, 1);
    INSERT INTO agent_messages (id, thread_id, role, search_text, created_at, completed_at) VALUES ('m', 't', 'assistant', 'findable words', 100, 350);
    INSERT INTO sticky_notes (id, title, color, created_at, updated_at) VALUES ('2', 'b', '', 5, 5), ('1', 'a', '', 5, 5), ('0', 'c', '', 4, 4);
    INSERT INTO custom_icons VALUES ('i', 'Name', '<svg/>', 1);
    INSERT INTO usage_events (id, thread_id, parent_turn_id, feature_call_id, attempt, feature, tokens_uncached_input, tokens_output, total_semantics, cost_status, success, created_at)
      VALUES ('u', 't', 'm', 'c', 1, 'main', 30, 12, 'unavailable', 'unavailable', 1, 1);`,
  );
  const database = await upgrade();
  // For a, the two texts get a heading each. For b, the text is cut at its first blank line. The
  // text of c stays whole although it has a blank line too, which holds only while the repair runs
  // before the fold. The old `how_to_updated_at` is found again as `schedule_updated_at`.
  expect(database.all('SELECT id, knowledge, schedule_updated_at FROM assistants')).toEqual([
    { id: 'a', knowledge: '## Personality\nCalm.\n\n## Instructions\nDo the work.', schedule_updated_at: 5 },
    { id: 'b', knowledge: '## Personality\nBrisk.\n\n## Instructions\nSort the mail.', schedule_updated_at: 6 },
    { id: 'c', knowledge: '## Personality\nKind.\n\nPatient.', schedule_updated_at: 7 },
  ]);
  // Thread t loses `engineeringMode` from its settings and keeps the rest. The settings of host
  // are no JSON and have to come through unchanged instead of stopping the upgrade. Both had no
  // pin time and take it from `updated_at`, 7 and 8.
  expect(database.all('SELECT id, assistant_id, settings, pinned, pinned_at FROM threads ORDER BY id DESC')).toEqual([
    { id: 't', assistant_id: 'a', settings: '{"permissionLevel":"ask"}', pinned: 1, pinned_at: 7 },
    { id: 'host', assistant_id: 'a', settings: 'engineeringMode', pinned: 1, pinned_at: 8 },
  ]);
  expect(database.all('SELECT id FROM sticky_notes ORDER BY sort_order')).toEqual([
    { id: '0' },
    { id: '2' },
    { id: '1' },
  ]);
  expect(database.all('SELECT svg FROM custom_icons')).toEqual([{ svg: '<svg/>' }]);
  // The message was stored when the file had no search table, so it is found only if the upgrade
  // fills the new index from the existing rows.
  expect(database.all("SELECT rowid FROM agent_messages_fts WHERE agent_messages_fts MATCH 'findable'")).toHaveLength(
    1,
  );
  // The total is 30 + 12 = 42 tokens. The duration comes from message m, which the event names as
  // its turn: 350 - 100 = 250.
  const event = { project_id: 'p', project_name: 'Project', tokens_total: 42, duration_ms: 250 };
  expect(database.all('SELECT project_id, project_name, tokens_total, duration_ms FROM usage_events')).toEqual([event]);

  // In the old table the event hung on its thread by ON DELETE CASCADE; after the rebuild it has
  // to outlive the thread, project name included.
  database.run("DELETE FROM threads WHERE id = 't'");
  expect(database.all('SELECT project_id, project_name, tokens_total, duration_ms FROM usage_events')).toEqual([event]);
  // The old CHECK allows only main and title, so this update passes only on the rebuilt table.
  database.run("UPDATE usage_events SET feature = 'image_descriptor'");
  expect(lines.filter((line) => line.includes('failed'))).toEqual([]);
  await database.close();
});

it('offers a ledger rebuild again until it succeeds', async () => {
  createFile(1);
  const file = openDatabaseFile(path);
  const first = applyDatabaseSchema(file, { logger });
  // Index 0 is version 2, so this also holds the list to be in order and without gaps.
  expect(first.appliedVersions).toEqual(DATABASE_MIGRATIONS.map((_migration, index) => index + 2));
  expect(first.ledgerMigrations).toHaveLength(2);
  const refused = async (_statements: string | Statement[]): Promise<WorkerWriteResult> => ({
    ok: false,
    error: 'disk full',
  });
  await expect(applyIndependentUsageLedger({ logger, execute: refused, transaction: refused }, file)).rejects.toThrow(
    'disk full',
  );
  // All versions were applied by the first call, yet both rebuilds are offered again: the offer
  // must hang on what the file still lacks and not on its version number.
  expect(applyDatabaseSchema(file, { logger }).ledgerMigrations).toHaveLength(2);
  file.close();
  await (await upgrade()).close();
  const upgraded = new DatabaseSync(path);
  expect(applyDatabaseSchema(upgraded, { logger }).ledgerMigrations).toEqual([]);
  upgraded.close();
});

it('prices old usage from the catalog on disk and clears video sessions of scratch clips', async () => {
  createFile(
    2,
    `
    INSERT INTO projects (id, name, created_at, updated_at) VALUES ('p', 'Project', 1, 1);
    INSERT INTO threads (id, project_id, authored_work_kind, authored_work_kinds, created_at, updated_at, last_activity) VALUES
      ('clip', 'p', 'video', 'design,video', 1, 1, 1), ('film', 'p', 'video', 'video', 1, 1, 1);
    INSERT INTO thread_designs (thread_id, project_id, directory, kind, updated_at) VALUES
      ('clip', 'p', '.tdl/work/a', 'video', 1), ('film', 'p', '.tdl/work/b', 'video', 1);
    INSERT INTO design_origins VALUES ('p', '.tdl/videos/film', 'film', 1);
    INSERT INTO authored_work_folders (project_id, directory, kind, created_at, updated_at) VALUES ('p', '.tdl/videos/film', 'video', 1, 1);
    INSERT INTO usage_events (id, thread_id, parent_turn_id, feature_call_id, attempt, feature, model_id, tokens_output, total_semantics, cost_status, success, created_at) VALUES
      ('priced', 'clip', 'm', 'c', 1, 'main', 'known', 12, 'unavailable', 'unavailable', 1, 9), ('free', 'clip', 'm', 'c', 2, 'main', 'free', 12, 'unavailable', 'unavailable', 1, 9);`,
  );
  const rates = {
    inputUsdPer1M: 1,
    outputUsdPer1M: 2,
    cacheReadUsdPer1M: 0,
    cacheWriteUsdPer1M: 0,
    reasoningUsdPer1M: 0,
  };
  const registered: unknown[] = [];
  const database = await upgrade({
    cachedPriceEntries: () => [{ id: 'maker/known', ...rates }, { id: 'broken' }],
    registerModelPricing: (entries) => void registered.push(...entries),
    needsCatalogPrice: () => true,
    // Knows a price for one model. The other row then keeps null and unavailable, as a cost of 0
    // would pass for a known price.
    catalogCostForRun: (row) =>
      row.modelId === 'known'
        ? { costUsd: 0.5, pricingProvenance: { source: 'model_catalog', currency: 'USD', capturedAt: row.createdAt } }
        : undefined,
  });
  expect(registered).toEqual([{ id: 'maker/known', ...rates }]);
  expect(database.all('SELECT id, cost_usd, cost_status FROM usage_events ORDER BY id')).toEqual([
    { id: 'free', cost_usd: null, cost_status: 'unavailable' },
    { id: 'priced', cost_usd: 0.5, cost_status: 'estimated' },
  ]);
  // Only film has a folder in `design_origins` and `authored_work_folders`, so it stays a video.
  // Clip loses video from both columns, and of 'design,video' the design is left.
  expect(database.all('SELECT id, authored_work_kind, authored_work_kinds FROM threads ORDER BY id')).toEqual([
    { id: 'clip', authored_work_kind: null, authored_work_kinds: 'design' },
    { id: 'film', authored_work_kind: 'video', authored_work_kinds: 'video' },
  ]);
  expect(database.all('SELECT thread_id FROM thread_designs')).toEqual([]);
  await database.close();
});

it('puts right what was recorded of thinking, and leaves a thread the sums that it had', async () => {
  const rates =
    '{"rates":{"inputUsdPer1M":1,"outputUsdPer1M":10,"cacheReadUsdPer1M":0,"cacheWriteUsdPer1M":0,"reasoningUsdPer1M":10}}';
  // Version 17, so that the step to 18 runs. Record a counts thinking apart from the output,
  // record b has it within the output and once more in the total; codex has sums and no records at
  // all.
  createFile(
    17,
    `
    INSERT INTO projects (id, name, created_at, updated_at) VALUES ('p', 'Project', 1, 1);
    INSERT INTO threads (id, project_id, created_at, updated_at, last_activity) VALUES ('t', 'p', 1, 1, 1);
    INSERT INTO usage_events (id, thread_id, parent_turn_id, feature_call_id, attempt, feature, harness_id, provider_id, model_id, raw_provider_usage_json,
      tokens_uncached_input, tokens_output, tokens_reasoning, tokens_total, raw_total, total_semantics, cost_usd, cost_status, pricing_provenance_json, success, created_at) VALUES
      ('message:a', 't', 'a', 'a', 1, 'main', 'opencode', 'x', 'm', '{"cache":{"read":0}}', 1000000, 200000, 800000, 2000000, 2000000, 'provider_defined', 9, 'estimated', '${rates}', 1, 9),
      ('message:b', 't', 'b', 'b', 1, 'main', 'claude-code', 'y', 'm', '{}', 1000, 500, 300, 1800, NULL, 'unavailable', 2, 'known', '{}', 1, 9);
    INSERT INTO harness_usage (project_id, thread_id, harness_id, provider_id, model_id, message_count, cost_usd, tokens_in, tokens_out, tokens_reasoning, tokens_total, first_used_at, last_used_at) VALUES
      ('p', 't', 'opencode', 'x', 'm', 4, 0, 1000000, 1000000, 800000, 2000000, 1, 9),
      ('p', 't', 'claude-code', 'y', 'm', 2, 3, 2000, 1000, 600, 3000, 1, 9),
      ('p', 't', 'codex', 'z', 'n', 1, 4, 10, 20, 0, 30, 1, 2);
    INSERT INTO harness_usage_models (thread_id, harness_id, provider_id, model_id, cost_usd, tokens_in, tokens_out, tokens_total, first_used_at, last_used_at) VALUES
      ('t', 'codex', 'z', 'm', 3, 9, 11, 20, 1, 1), ('t', 'codex', 'z', 'n', 1, 1, 9, 10, 2, 2);
    INSERT INTO harness_usage_messages (thread_id, message_id) VALUES ('t', 'answer');`,
  );
  const database = await upgrade();
  // For a, 200,000 + 800,000 = 1,000,000 output, which at 10 per million, with 1,000,000 input at
  // 1, costs 11 and not 9. For b, the output holds the thinking already, so the total falls from
  // 1,800 to 1,000 + 500 = 1,500, and its known cost stays.
  expect(database.all('SELECT id, tokens_output, tokens_total, cost_usd FROM usage_events ORDER BY id')).toEqual([
    { id: 'message:a', tokens_output: 1_000_000, tokens_total: 2_000_000, cost_usd: 11 },
    { id: 'message:b', tokens_output: 500, tokens_total: 1_500, cost_usd: 2 },
  ]);
  const totals = 'harness_id, model_id, cost_usd, tokens_in, tokens_out, tokens_total';
  // The records cover only part of the work, so sums are not cut down to them: claude-code keeps
  // 3,000 tokens although its record has 1,500, and codex keeps its row without any. For opencode
  // the cost of 0 becomes the 11 of its record.
  const expected = [
    { harness_id: 'claude-code', model_id: 'm', cost_usd: 3, tokens_in: 2_000, tokens_out: 1_000, tokens_total: 3_000 },
    { harness_id: 'codex', model_id: 'n', cost_usd: 4, tokens_in: 10, tokens_out: 20, tokens_total: 30 },
    // Its work had no price.
    { harness_id: 'opencode', model_id: 'm', cost_usd: 11, tokens_in: 1e6, tokens_out: 1e6, tokens_total: 2e6 },
  ];
  expect(database.all(`SELECT ${totals} FROM harness_usage ORDER BY harness_id`)).toEqual(expected);
  // Before the upgrade this table had rows for codex alone. Those stay, and add up to the codex
  // row above: 3 + 1 = 4 in cost, 20 + 10 = 30 tokens. The other two harnesses get a row each.
  expect(database.all(`SELECT ${totals} FROM harness_usage_models ORDER BY harness_id, model_id`)).toEqual([
    expected[0],
    { harness_id: 'codex', model_id: 'm', cost_usd: 3, tokens_in: 9, tokens_out: 11, tokens_total: 20 },
    { harness_id: 'codex', model_id: 'n', cost_usd: 1, tokens_in: 1, tokens_out: 9, tokens_total: 10 },
    expected[2],
  ]);
  await database.close();
});

it('finds the words of every script in what older versions stored, also when it was ended before it was through', async () => {
  // Odd numbers get the Japanese text and even ones the English, 750 each. At 500 rows a read,
  // 1,500 messages take several batches, so that closing can fall between two.
  createFile(
    20,
    `INSERT INTO projects (id, name, created_at, updated_at) VALUES ('p', 'Project', 1, 1);
    INSERT INTO threads (id, project_id, created_at, updated_at, last_activity) VALUES ('t', 'p', 1, 1, 1);
    WITH RECURSIVE n (i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 1500)
      INSERT INTO agent_messages (id, thread_id, role, search_text, created_at)
      SELECT i, 't', 'user', iif(i % 2, '設定画面を開いてください', 'Open the settings'), i FROM n;`,
  );
  let database = await upgrade();
  const count = (query: string) =>
    database.get('SELECT count(*) AS n FROM agent_messages_fts WHERE agent_messages_fts MATCH ?', toFtsQuery(query))?.[
      'n'
    ];
  // Holds at once: the step keeps the old index, and the words of this text are in it already.
  expect(count('settings')).toBe(750);
  await vi.waitFor(() => expect(count('画面')).toBeGreaterThan(0));
  await database.close();
  database = await upgrade();
  await vi.waitFor(() => expect(count('画面')).toBe(750), 10_000);
  // An older version beside this one writes as it knows.
  database.run("UPDATE agent_messages SET search_text = '検索結果を見てください' WHERE id = '1499'");
  // This row and message 1499 lie above the mark of the last start, row 1001 as the oldest of its
  // first 500, so the next start looks at them again although the indexing had reached the end.
  database.run(
    "INSERT INTO agent_messages (id, thread_id, role, search_text, created_at) VALUES ('new', 't', 'user', '検索結果です', 1)",
  );
  await database.close();
  database = await upgrade();
  // 結果 is in message 1499 and in the new one, so 2; 画面 has lost 1499, so 750 - 1 = 749.
  await vi.waitFor(() => expect([count('結果'), count('画面')]).toEqual([2, 749]), 10_000);
  expect(fts(openDatabaseFile(path), 'integrity-check')).toMatchObject({ ok: true });
  // The thread takes its messages along, and their words have to leave the index too, those of
  // both scripts.
  database.run("DELETE FROM threads WHERE id = 't'");
  expect([count('画面'), count('settings')]).toEqual([0, 0]);
  await database.close();
});
