import { errorText } from '../../lib/error-text.ts';
import type { Log } from '../base/logger.ts';
import type { MirrorHost } from './message-search-mirror.ts';

/** The messages from this row on are indexed as `indexed_text` has it today. Another name has all of them looked at again. */
const INDEXED_FROM_KEY = 'agent_messages_respelled_from';
/** Among the newest of the last start. An older version that ran beside this one has written some since, and knows no such words. */
const SEEN_KEY = 'agent_messages_indexed_seen';
const MAX_ROW = Number.MAX_SAFE_INTEGER;
const READ_ROWS = 500;
/** Nobody else writes while they are. */
const WRITTEN_ROWS = 10;

const INDEXED_SQL = 'nullif(indexed_text(search_text), search_text)';
const NEXT_ROWS_SQL = `SELECT rowid AS id, indexed_text IS NOT ${INDEXED_SQL} AS due
  FROM agent_messages WHERE rowid < ? ORDER BY rowid DESC`;
const INDEX_SQL = `UPDATE agent_messages SET indexed_text = ${INDEXED_SQL} WHERE rowid IN (SELECT value FROM json_each(?))`;

/** Indexes what older versions stored, the newest first, and goes on where an earlier launch stopped. */
export async function indexOlderMessages(host: MirrorHost, logger: Log): Promise<void> {
  const worker = host.worker();
  const indexedFrom = Number(host.metaFlag(INDEXED_FROM_KEY) ?? MAX_ROW);
  const seen = Number(host.metaFlag(SEEN_KEY) ?? MAX_ROW);
  let from = MAX_ROW;
  let newest: number | undefined;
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
      newest ??= from;
      if (from > seen) continue;
      from = Math.min(from, indexedFrom);
      if (!host.isOpen()) return;
      host.setMetaFlag(INDEXED_FROM_KEY, String(from));
      host.setMetaFlag(SEEN_KEY, String(newest));
    }
  } catch (error) {
    logger.error('Older messages could not be indexed', { error: errorText(error) });
  }
}
