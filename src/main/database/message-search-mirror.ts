/*
 * Copies the messages' narrow columns into the search table in rising rowid order, one batch after
 * another through the database worker. Two meta flags outlive a restart: the cursor says how far
 * the copy came, the ready flag that it reached the end. A failed or stopped run leaves the mirror
 * not ready, and the next backfill takes up the stored cursor.
 */
import { errorText } from '../../lib/error-text.ts';
import type { Log } from '../base/logger.ts';
import type { DatabaseWorker } from './worker-client.ts';

const READY_KEY = 'agent_message_search_ready';
const CURSOR_KEY = 'agent_message_search_cursor';
const BATCH_ROWS = 5_000;

const NEXT_ROWS_SQL = 'SELECT rowid AS id FROM agent_messages WHERE rowid > ? ORDER BY rowid';
/**
 * The range leaves out its lower end and takes in its upper: after (0, 5000] comes (5000, 10000],
 * with no row twice or missed. IGNORE passes over rows the table has already, as when a run ended
 * between copy and cursor.
 */
const COPY_SQL = `INSERT OR IGNORE INTO agent_message_search_meta (rowid, thread_id, role, visibility, session_id, created_at)
  SELECT rowid, thread_id, role, visibility, session_id, created_at FROM agent_messages WHERE rowid > ? AND rowid <= ?`;

export interface MirrorHost {
  isOpen(): boolean;
  worker(): DatabaseWorker | undefined;
  metaFlag(key: string): string | undefined;
  setMetaFlag(key: string, value: string): void;
}

/** Fills the narrow table that message search ranks by, once; triggers keep it in step from then on. */
export class AgentMessageSearchMirror {
  readonly #host: MirrorHost;
  readonly #logger: Log;
  #ready = false;

  constructor(host: MirrorHost, logger: Log) {
    this.#host = host;
    this.#logger = logger;
  }

  isReady(): boolean {
    return this.#ready;
  }

  /** Goes on where an earlier launch stopped. */
  async backfill(): Promise<void> {
    this.#ready = false;
    try {
      const worker = this.#host.worker();
      if (!worker?.isRunning()) return;
      this.#ready = this.#host.metaFlag(READY_KEY) !== undefined || (await this.#copyAll(worker));
    } catch (error) {
      this.#logger.error('Search mirror backfill failed', { error: errorText(error) });
    }
  }

  async #copyAll(worker: DatabaseWorker): Promise<boolean> {
    let cursor = Number(this.#host.metaFlag(CURSOR_KEY) ?? 0);
    while (worker.isRunning() && this.#host.isOpen()) {
      const batch = await worker.query(NEXT_ROWS_SQL, [cursor], BATCH_ROWS);
      if (!batch.ok) {
        this.#logger.error('Search mirror backfill read failed', { error: batch.error });
        return false;
      }
      const last = batch.rows.at(-1);
      if (!last) {
        this.#host.setMetaFlag(READY_KEY, '1');
        this.#logger.info('Agent message search mirror ready', { throughRowid: cursor });
        return true;
      }
      const through = Number(last.id);
      const copy = await worker.execute(COPY_SQL, [cursor, through]);
      if (!copy.ok) {
        this.#logger.error('Search mirror backfill write failed', { error: copy.error });
        return false;
      }
      cursor = through;
      // Stored only after the copy succeeded; stored sooner, a failed copy would leave its rows
      // out for good.
      this.#host.setMetaFlag(CURSOR_KEY, String(cursor));
    }
    return false;
  }
}
