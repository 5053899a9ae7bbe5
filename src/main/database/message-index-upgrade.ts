import { errorText } from '../../lib/error-text.ts';
import type { Log } from '../base/logger.ts';
import type { MirrorHost } from './message-search-mirror.ts';

/** The messages from this row on are indexed by the words of their script. */
const INDEXED_FROM_KEY = 'agent_messages_indexed_from';
const READ_ROWS = 500;
/** Nobody else writes while they are. */
const WRITTEN_ROWS = 10;

const NEXT_ROWS_SQL = `SELECT rowid AS id, indexed_text IS NULL AND indexed_text(search_text) <> search_text AS due
  FROM agent_messages WHERE rowid < ? ORDER BY rowid DESC`;
const INDEX_SQL =
  'UPDATE agent_messages SET indexed_text = indexed_text(search_text) WHERE rowid IN (SELECT value FROM json_each(?))';

/** Indexes what older versions stored, the newest first, and goes on where an earlier launch stopped. */
export async function indexOlderMessages(host: MirrorHost, logger: Log): Promise<void> {
  const worker = host.worker();
  let from = Number(host.metaFlag(INDEXED_FROM_KEY) ?? Number.MAX_SAFE_INTEGER);
  try {
    while (from > 0 && worker?.isRunning() && host.isOpen()) {
      const batch = await worker.query(NEXT_ROWS_SQL, [from], READ_ROWS, 'background');
      if (!batch.ok) throw new Error(batch.error);
      const due = batch.rows.filter((row) => row.due).map(({ id }) => id);
      while (due.length > 0) {
        if (!host.isOpen()) return;
        const written = await worker.execute(INDEX_SQL, [JSON.stringify(due.splice(0, WRITTEN_ROWS))], 'background');
        if (!written.ok) throw new Error(written.error);
      }
      from = Number(batch.rows.at(-1)?.id ?? 0);
      if (host.isOpen()) host.setMetaFlag(INDEXED_FROM_KEY, String(from));
    }
  } catch (error) {
    logger.error('Older messages could not be indexed', { error: errorText(error) });
  }
}
