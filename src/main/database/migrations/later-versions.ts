import { ORCHESTRATION_DISPATCHES_SQL } from '../schema/assistants.ts';
import { repairUnpricedUsageCosts } from '../usage-ledger-repairs.ts';
import { addColumn, tableColumns } from './migration-helpers.ts';
import type { Migration } from './schema-upgrade.ts';

const ORVO_ACCENT_COLOR = '#71717a';

/** A thread's lifecycle row shows that somebody engaged it. */
const ENGAGED = "(selection <> 'none' OR started_at IS NOT NULL)";

export const v003: Migration = {
  version: 3,
  summary: 'usage rows recorded with tokens and no price are repriced once',
  apply: (connection, { logger, pricing }) => void repairUnpricedUsageCosts(connection, logger, pricing),
};

export const v004: Migration = {
  version: 4,
  summary: 'the orchestration dispatch ledger is created',
  apply: (connection) => connection.exec(ORCHESTRATION_DISPATCHES_SQL),
};

export const v005: Migration = {
  version: 5,
  summary: 'ghost engineering markers are cleared from threads that never engaged',
  apply: (connection) =>
    connection.exec(`UPDATE threads SET engineering = 0
    WHERE engineering = 1 AND id NOT IN (SELECT thread_id FROM engineering_lifecycle WHERE ${ENGAGED})`),
};

export const v006: Migration = {
  version: 6,
  summary: 'threads record the project scope they run in, their run base, and their dispatch origin',
  apply(connection) {
    const columns = tableColumns(connection, 'threads');
    for (const column of [
      'bound_scope_project_id',
      'bound_scope_scope_id',
      'bound_scope_home_project_id',
      'run_base',
      'dispatch_origin',
      'park_reason',
    ]) {
      addColumn(connection, columns, 'threads', column, 'TEXT');
    }
  },
};

export const v007: Migration = {
  version: 7,
  summary: 'threads that own an engineering artifact carry the engineering marker',
  apply(connection) {
    const owns = (table: string, thread = 'thread_id', condition = '1') => `EXISTS (SELECT 1 FROM ${table} AS owned
      WHERE owned.project_id = threads.project_id AND owned.${thread} = threads.id AND ${condition})`;
    connection.exec(`UPDATE threads SET engineering = 1 WHERE engineering = 0 AND (
      ${owns('assignment_workflow', 'coordinator_thread_id')} OR ${owns('spec_versions')} OR ${owns('brainstorm_versions')}
      OR ${owns('prd_versions')} OR ${owns('engineering_lifecycle', 'thread_id', ENGAGED)})`);
  },
};

export const v009: Migration = {
  version: 9,
  summary: 'group threads, per-message speakers and built-in assistants',
  apply(connection) {
    const threads = tableColumns(connection, 'threads');
    addColumn(connection, threads, 'threads', 'group_participants', 'TEXT');
    addColumn(connection, threads, 'threads', 'group_title', 'TEXT');
    addColumn(connection, tableColumns(connection, 'agent_messages'), 'agent_messages', 'author', 'TEXT');
    addColumn(
      connection,
      tableColumns(connection, 'assistants'),
      'assistants',
      'builtin',
      'INTEGER NOT NULL DEFAULT 0',
    );
  },
};

export const v010: Migration = {
  version: 10,
  summary: "Orvo's accent colour is set to the app's neutral",
  apply: (connection) =>
    void connection.prepare("UPDATE assistants SET color = ? WHERE id = 'orvo'").run(ORVO_ACCENT_COLOR),
};

export const v011: Migration = {
  version: 11,
  summary: 'an Achievement goal that does not need an approved specification',
  apply: (connection) =>
    addColumn(connection, tableColumns(connection, 'threads'), 'threads', 'achievement_goal', 'TEXT'),
};

export const v012: Migration = {
  version: 12,
  summary: 'drop the model ranking stores',
  apply: (connection) =>
    connection.exec('DROP TABLE IF EXISTS model_ranking_snapshots; DROP TABLE IF EXISTS model_rankings'),
};

export const v013: Migration = {
  version: 13,
  summary: 'index thread scope membership per project',
  apply: (connection) =>
    connection.exec('CREATE INDEX IF NOT EXISTS idx_threads_project_scope ON threads (project_id, scope_bucket_id)'),
};

export const v014: Migration = {
  version: 14,
  summary: 'messages tell whether their agent has read them',
  apply(connection) {
    addColumn(
      connection,
      tableColumns(connection, 'agent_messages'),
      'agent_messages',
      'unread',
      "TEXT CHECK (unread IN ('step','turn','stopped'))",
    );
    connection.exec(
      'CREATE INDEX IF NOT EXISTS idx_agent_messages_unread ON agent_messages (thread_id) WHERE unread IS NOT NULL',
    );
  },
};

export const v015: Migration = {
  version: 15,
  summary: 'threads tell since when they have their status, and with whom their latest turn began',
  apply(connection) {
    const threads = tableColumns(connection, 'threads');
    addColumn(connection, threads, 'threads', 'status_at', 'INTEGER');
    addColumn(connection, threads, 'threads', 'turn_model', 'TEXT');
  },
};
