import type { DatabaseSync } from 'node:sqlite';
import { completeSchema } from './schema-columns.ts';

/**
 * The index reads its texts from a view from now on, and stays as it is: in most languages its words are the same. Building it anew
 * would take a large file minutes, so SQLite is told of the view where it keeps the table's definition.
 */
export function indexEveryScript(connection: DatabaseSync): void {
  for (const event of ['insert', 'delete', 'update'])
    connection.exec(`DROP TRIGGER IF EXISTS agent_messages_search_${event}`);
  completeSchema(connection);
  connection.enableDefensive(false);
  connection.exec(`PRAGMA writable_schema = ON;
    UPDATE sqlite_schema SET sql = replace(sql, 'content=''agent_messages''', 'content=''indexed_messages''') WHERE name = 'agent_messages_fts';
    PRAGMA writable_schema = RESET`);
  connection.enableDefensive(true);
}
