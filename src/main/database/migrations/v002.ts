/*
 * Raises a file of uncertain shape to version 2 by renaming old tables and columns, completing the
 * schema, and then filling or tidying the data. completeSchema returns the columns it has just
 * added as "table.column" names, and that set decides which fills run: a column that was there
 * before keeps its values. The remaining steps look at the rows or the table definition itself and
 * change nothing when the old form is gone. The ledger steps are only listed here and run later.
 */
import type { DatabaseSync } from 'node:sqlite';
import { parseRecord } from '../../../lib/formats/parse-json.ts';
import { parseAuthoredWorkKinds, orderAuthoredWorkKinds, serializeAuthoredWorkKinds } from '../thread-row.ts';
import { applyIndependentUsageLedger, applyUsageEventFeatures } from '../usage-ledger-repairs.ts';
import { foldPersonalityIntoKnowledge, repairCollapsedPersonality } from './assistant-personality.ts';
import { columnIsRequired, tableColumns, tableExists } from './migration-helpers.ts';
import { completeSchema } from './schema-columns.ts';
import type { Migration } from './schema-upgrade.ts';

/** Brings any file from before the version gate to today's tables and columns. Every step is harmless when already done. */
export const v002: Migration = {
  version: 2,
  summary: 'files from before the version gate receive every table and column',
  apply(connection) {
    // Must come before completeSchema. Were the new names created first, the checks in the renames
    // would find them taken and leave the old data under the old names.
    applyAssistantVocabulary(connection);
    const added = completeSchema(connection);

    fillUsageEvents(connection, added);
    fillPinTimes(connection);
    removeLegacyEngineeringFlag(connection);
    allowAssignmentsWithoutSpec(connection);
    // In this order: what the fold writes may look like what the repair mends.
    repairCollapsedPersonality(connection);
    foldPersonalityIntoKnowledge(connection);
    orderStickyNotes(connection, added);
    removeIconNames(connection);
    // Copies from the column under its new name, so it relies on the renames above. Without the
    // check, a repeat would overwrite schedule times set since.
    if (added.has('assistants.schedule_updated_at'))
      connection.exec('UPDATE assistants SET schedule_updated_at = knowledge_updated_at');
    if (added.has('threads.authored_work_kinds')) collectAuthoredWorkKinds(connection);
  },
  ledgerSteps: [applyIndependentUsageLedger, applyUsageEventFeatures],
};

/** Assistants were once called routines. Renaming in place keeps every row and every reference to it. */
function applyAssistantVocabulary(connection: DatabaseSync): void {
  // With both tables present nothing is renamed, since the new name is taken. A renamed table
  // keeps its indexes under their old names, hence the drop.
  if (tableExists(connection, 'routines') && !tableExists(connection, 'assistants')) {
    connection.exec('ALTER TABLE routines RENAME TO assistants; DROP INDEX IF EXISTS idx_routines_listing');
  }
  renameColumn(connection, 'threads', 'routine_id', 'assistant_id');
  renameColumn(connection, 'assistants', 'how_to', 'knowledge');
  renameColumn(connection, 'assistants', 'how_to_updated_at', 'knowledge_updated_at');
}

/**
 * Does nothing when the old column is missing or the new one exists. The names are put into the
 * SQL as text, so pass only constants.
 */
function renameColumn(connection: DatabaseSync, table: string, from: string, to: string): void {
  const columns = tableColumns(connection, table);
  if (columns.has(from) && !columns.has(to)) connection.exec(`ALTER TABLE ${table} RENAME COLUMN ${from} TO ${to}`);
}

/** So that no row shows a zero that nobody measured. */
function fillUsageEvents(connection: DatabaseSync, added: ReadonlySet<string>): void {
  if (added.has('usage_events.tokens_total')) {
    // A recorded raw_total wins; otherwise the parts are added, with null counting as 0. For
    // example, 100 uncached, 20 cached, 30 output and the rest null give 150. Without the inner
    // COALESCE one null part would make the whole sum null.
    connection.exec(`UPDATE usage_events SET tokens_total = COALESCE(raw_total, COALESCE(tokens_uncached_input, 0) + COALESCE(tokens_cached_input, 0)
      + COALESCE(tokens_cache_write, 0) + COALESCE(tokens_output, 0) + COALESCE(tokens_reasoning, 0)) WHERE tokens_total IS NULL`);
  }
  if (added.has('usage_events.duration_ms')) {
    // The time comes from the message of the parent turn: created at 1000 and completed at 4500
    // gives 3500. A missing message or a null completed_at yields null, which becomes 0, and a
    // negative span is also held at 0.
    connection.exec(`UPDATE usage_events SET duration_ms = COALESCE((SELECT MAX(0, message.completed_at - message.created_at)
      FROM agent_messages AS message WHERE message.id = usage_events.parent_turn_id), 0) WHERE duration_ms = 0`);
  }
}

function fillPinTimes(connection: DatabaseSync): void {
  // The first statement must precede the second, which gives the newly pinned threads their time.
  // Pin times already set are kept.
  connection.exec(`
    UPDATE threads SET pinned = 1 WHERE assistant_getting_started = 1 AND pinned = 0;
    UPDATE threads SET pinned_at = updated_at WHERE pinned = 1 AND pinned_at IS NULL;
    UPDATE assistants SET pinned_at = COALESCE(updated_at, created_at) WHERE pinned = 1 AND pinned_at IS NULL;
  `);
}

function removeLegacyEngineeringFlag(connection: DatabaseSync): void {
  const save = connection.prepare('UPDATE threads SET settings = ? WHERE id = ?');
  // The LIKE only narrows the rows to parse. It also finds the word deeper inside the settings, so
  // the parsed record is then checked for a key at its top level.
  for (const { id, settings } of connection
    .prepare(`SELECT id, settings FROM threads WHERE settings LIKE '%"engineeringMode"%'`)
    .all()) {
    const parsed = parseRecord(String(settings));
    if (!parsed || !('engineeringMode' in parsed)) continue;
    const { engineeringMode: _dropped, ...kept } = parsed;
    save.run(JSON.stringify(kept), id ?? null);
  }
}

/** SQLite can't take a NOT NULL back, so the table is written anew. Nothing refers to it. */
function allowAssignmentsWithoutSpec(connection: DatabaseSync): void {
  // After the rebuild spec_id is nullable, so a second run stops here.
  if (!columnIsRequired(connection, 'assignment_versions', 'spec_id')) return;
  const columns =
    'assignment_id, version, project_id, coordinator_thread_id, spec_id, spec_version, status, data, created_at, updated_at';
  // Both column lists are the same text, so the copy doesn't depend on the column order of the old
  // table. Dropping that table drops its indexes too, which is why the index is created after the
  // rename. A status outside the CHECK fails the copy and with it the migration.
  connection.exec(`
    CREATE TABLE assignment_versions_spec_nullable (
      assignment_id TEXT NOT NULL,
      version INTEGER NOT NULL,
      project_id TEXT NOT NULL,
      coordinator_thread_id TEXT NOT NULL REFERENCES threads(id) ON DELETE CASCADE,
      spec_id TEXT,
      spec_version INTEGER,
      status TEXT NOT NULL CHECK (status IN ('draft','approved','running','attention','completed','failed','stopped')),
      data TEXT NOT NULL,
      created_at INTEGER NOT NULL,
      updated_at INTEGER NOT NULL,
      PRIMARY KEY (assignment_id, version)
    );
    INSERT INTO assignment_versions_spec_nullable (${columns}) SELECT ${columns} FROM assignment_versions;
    DROP TABLE assignment_versions;
    ALTER TABLE assignment_versions_spec_nullable RENAME TO assignment_versions;
    CREATE INDEX IF NOT EXISTS idx_assignment_versions_coordinator ON assignment_versions (project_id, coordinator_thread_id);
  `);
}

/** Keeps the order that notes were shown in before they had one of their own. */
function orderStickyNotes(connection: DatabaseSync, added: ReadonlySet<string>): void {
  if (added.has('sticky_notes.sort_order')) {
    // Each note gets the number of notes before it, counting from 0, with rowid settling equal
    // times: notes created at 10, 20 and 20 get 0, 1 and 2.
    connection.exec(`UPDATE sticky_notes SET sort_order = (SELECT COUNT(*) FROM sticky_notes AS earlier
      WHERE earlier.created_at < sticky_notes.created_at
        OR (earlier.created_at = sticky_notes.created_at AND earlier.rowid < sticky_notes.rowid))`);
  }
}

function removeIconNames(connection: DatabaseSync): void {
  // Only a required name column leads to the rebuild, and the rebuilt table has none, so a repeat
  // leaves it alone.
  if (!columnIsRequired(connection, 'custom_icons', 'name')) return;
  connection.exec(`
    CREATE TABLE custom_icons_without_name (id TEXT PRIMARY KEY NOT NULL, svg TEXT NOT NULL, created_at INTEGER NOT NULL);
    INSERT INTO custom_icons_without_name (id, svg, created_at) SELECT id, svg, created_at FROM custom_icons;
    DROP TABLE custom_icons;
    ALTER TABLE custom_icons_without_name RENAME TO custom_icons;
  `);
}

/** A thread used to know only its current kind of work; the folders it made tell what it did before. */
function collectAuthoredWorkKinds(connection: DatabaseSync): void {
  // Maps a thread to the distinct kinds of its folders, joined by commas. Threads without a
  // matching folder have no entry. group_concat promises no order, so the kinds are put in order
  // below.
  const created = new Map(
    connection
      .prepare(`SELECT origin.thread_id, group_concat(DISTINCT folder.kind) AS kinds
    FROM design_origins AS origin JOIN authored_work_folders AS folder
      ON folder.project_id = origin.project_id AND folder.directory = origin.directory
    GROUP BY origin.thread_id`)
      .all()
      .map((row) => [row.thread_id, String(row.kinds)]),
  );
  const save = connection.prepare('UPDATE threads SET authored_work_kinds = ? WHERE id = ?');
  for (const { id, authored_work_kind: current } of connection
    .prepare('SELECT id, authored_work_kind FROM threads')
    .all()) {
    const kinds = serializeAuthoredWorkKinds(
      orderAuthoredWorkKinds([
        typeof current === 'string' ? current : null,
        ...parseAuthoredWorkKinds(created.get(id ?? null)),
      ]),
    );
    // A thread with neither a current kind nor a folder keeps what the new column holds by
    // default.
    if (kinds) save.run(kinds, id ?? null);
  }
}
