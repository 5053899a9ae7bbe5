/*
 * Lists the steps that bring an older database file up to the newest version, each with its
 * number, a summary and the change it applies to the connection. Steps that only add to the schema
 * share one function, which adds everything lacking at once: a file of version 5 gets the columns
 * of version 20 in step 6, and step 20 then finds nothing to add. Steps that change rows carry
 * their own SQL or call a repair, and rely on the state that the steps before them left.
 */
import { repairRecordedTokens, repairUnpricedUsageCosts } from '../usage-ledger-repairs.ts';
import { indexEveryScript } from './indexed-messages.ts';
import { completeSchema } from './schema-columns.ts';
import { totalThreadsFromRecords } from './thread-totals.ts';
import type { Migration } from './schema-upgrade.ts';
import { v002 } from './v002.ts';
import { v008 } from './v008.ts';

const ORVO_ACCENT_COLOR = '#71717a';

/** A thread's lifecycle row shows that somebody engaged it. */
const ENGAGED = "(selection <> 'none' OR started_at IS NOT NULL)";

/**
 * In order and without gaps; the last version is that of new files. Tables and columns stand in the schema alone, from where
 * `completeSchema` brings an older file all that it lacks, also what only later versions added: no step can tell by a column
 * which version the file had.
 */
export const DATABASE_MIGRATIONS: readonly Migration[] = [
  v002,
  {
    version: 3,
    summary: 'usage rows recorded with tokens and no price are repriced once',
    apply: (connection, { logger, pricing }) => void repairUnpricedUsageCosts(connection, logger, pricing),
  },
  { version: 4, summary: 'the orchestration dispatch ledger is created', apply: completeSchema },
  {
    version: 5,
    summary: 'ghost engineering markers are cleared from threads that never engaged',
    // Cleared are threads without a lifecycle row and those whose row says selection 'none' and
    // has no start. A thread with an engaged row keeps its marker.
    apply: (connection) =>
      connection.exec(`UPDATE threads SET engineering = 0
      WHERE engineering = 1 AND id NOT IN (SELECT thread_id FROM engineering_lifecycle WHERE ${ENGAGED})`),
  },
  {
    version: 6,
    summary: 'threads record the project scope they run in, their run base, and their dispatch origin',
    apply: completeSchema,
  },
  {
    version: 7,
    summary: 'threads that own an engineering artifact carry the engineering marker',
    apply(connection) {
      // Both project and thread must match, so a thread id under another project counts for
      // nothing. `thread` names the column that holds the owner, and `condition` defaults to 1,
      // which is true for each row.
      const owns = (table: string, thread = 'thread_id', condition = '1') => `EXISTS (SELECT 1 FROM ${table} AS owned
        WHERE owned.project_id = threads.project_id AND owned.${thread} = threads.id AND ${condition})`;
      // Only sets markers and clears none: one owned row in one of the five tables is enough.
      connection.exec(`UPDATE threads SET engineering = 1 WHERE engineering = 0 AND (
        ${owns('assignment_workflow', 'coordinator_thread_id')} OR ${owns('spec_versions')} OR ${owns('brainstorm_versions')}
        OR ${owns('prd_versions')} OR ${owns('engineering_lifecycle', 'thread_id', ENGAGED)})`);
    },
  },
  v008,
  { version: 9, summary: 'group threads, per-message speakers and built-in assistants', apply: completeSchema },
  {
    version: 10,
    summary: "Orvo's accent colour is set to the app's neutral",
    apply: (connection) =>
      void connection.prepare("UPDATE assistants SET color = ? WHERE id = 'orvo'").run(ORVO_ACCENT_COLOR),
  },
  { version: 11, summary: 'an Achievement goal that does not need an approved specification', apply: completeSchema },
  {
    version: 12,
    summary: 'drop the model ranking stores',
    apply: (connection) =>
      connection.exec('DROP TABLE IF EXISTS model_ranking_snapshots; DROP TABLE IF EXISTS model_rankings'),
  },
  { version: 13, summary: 'index thread scope membership per project', apply: completeSchema },
  { version: 14, summary: 'messages tell whether their agent has read them', apply: completeSchema },
  {
    version: 15,
    summary: 'threads tell since when they have their status, and with whom their latest turn began',
    apply: completeSchema,
  },
  { version: 16, summary: 'threads count the turns that came to nothing', apply: completeSchema },
  { version: 17, summary: 'threads know what was undone since their agent last heard of it', apply: completeSchema },
  {
    version: 18,
    summary: "recorded output holds thinking for every agent, and a thread's totals are those of its records",
    // The order counts: the columns have to exist before the repair and the sums use them, and the
    // records are put right before the totals are taken from them.
    apply(connection) {
      completeSchema(connection);
      repairRecordedTokens(connection);
      totalThreadsFromRecords(connection);
    },
  },
  { version: 19, summary: 'assistants count the runs that were deleted to make room', apply: completeSchema },
  { version: 20, summary: 'threads tell what their work still waits for', apply: completeSchema },
  { version: 21, summary: 'messages are indexed by the words of every script', apply: indexEveryScript },
  {
    version: 22,
    summary: 'search forgets the words of deleted threads, also of those that are long gone',
    apply(connection) {
      completeSchema(connection);
      // REPLACE sets the value also where the key already has one, which a plain INSERT would
      // refuse.
      connection.exec("INSERT OR REPLACE INTO maintenance_meta (key, value) VALUES ('deleted_words', 'indexed')");
    },
  },
];
