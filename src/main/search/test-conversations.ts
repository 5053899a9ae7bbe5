import type { Database } from '../database/database.ts';
import { testDatabase } from '../database/test-database.ts';

/** A database with one project, to which a test adds threads and what was said in them. */
export async function testConversations() {
  const database = await testDatabase();
  database.run(
    "INSERT INTO projects (id, name, path, thread_limit, created_at, updated_at) VALUES ('p', 'p', '/p', 2, 0, 0)",
  );
  let clock = 1000;
  const say = (
    threadId: string,
    id: string,
    text: string,
    fields: { role?: string; at?: number; trace?: boolean } = {},
  ) =>
    database.run(
      `INSERT INTO agent_messages (id, thread_id, role, visibility, search_text, indexed_text, created_at)
        VALUES (?1, ?2, ?3, ?4, ?5, indexed_text(?5), ?6)`,
      id,
      threadId,
      fields.role ?? 'user',
      fields.trace ? 'working_trace' : 'conversation',
      text,
      fields.at ?? (clock += 1),
    );
  const addThread = (id: string, ...texts: string[]) => {
    clock += 1;
    database.run(
      "INSERT INTO threads (id, project_id, title, created_at, updated_at, last_activity) VALUES (?, 'p', ?, ?, ?, ?)",
      id,
      id,
      clock,
      clock,
      clock,
    );
    for (const [index, text] of texts.entries()) say(id, `${id}-${index}`, text);
    return { id, projectId: 'p', title: id, stamp: clock };
  };
  return {
    database: answeringWorkerReads(database),
    addThread,
    say,
    [Symbol.dispose]: () => database[Symbol.dispose](),
  };
}

/** A database in memory has no worker threads, so reads that insist on one are answered all the same. */
function answeringWorkerReads(database: Database): Database {
  const query = database.queryViaWorker.bind(database);
  database.queryViaWorker = (sql, params, maxRows) => query(sql, params, maxRows);
  return database;
}
