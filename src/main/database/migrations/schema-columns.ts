import { DatabaseSync } from 'node:sqlite';
import { DATABASE_SCHEMA_SQL } from '../schema/index.ts';
import { tableColumns, tableExists } from './migration-helpers.ts';

/** The rebuild of the usage ledger adds these and fills them in the same step. */
const LEFT_TO_THE_LEDGER = new Set(['usage_events.project_id', 'usage_events.project_name']);

const SEARCH_TABLES = ['agent_messages_fts', 'history_fts', 'project_fts'];

/**
 * Gives a file the tables, columns, indexes and triggers of the schema that it lacks.
 * Answers which columns its tables received, as `table.column`.
 */
export function completeSchema(connection: DatabaseSync): ReadonlySet<string> {
  // First, since the schema's indexes name them.
  const added = addMissingColumns(connection);
  const newSearchTables = SEARCH_TABLES.filter((table) => !tableExists(connection, table));
  connection.exec(DATABASE_SCHEMA_SQL);
  // A search table that never saw the rows it covers is damaged by their first change.
  for (const table of newSearchTables) connection.exec(`INSERT INTO ${table} (${table}) VALUES ('rebuild')`);
  return added;
}

function addMissingColumns(connection: DatabaseSync): ReadonlySet<string> {
  const added = new Set<string>();
  for (const [table, definitions] of schemaColumns()) {
    const present = tableColumns(connection, table);
    if (present.size === 0) continue;
    for (const [column, definition] of definitions) {
      if (present.has(column) || LEFT_TO_THE_LEDGER.has(`${table}.${column}`)) continue;
      connection.exec(`ALTER TABLE ${table} ADD COLUMN ${definition}`);
      added.add(`${table}.${column}`);
    }
  }
  return added;
}

function schemaColumns(): Map<string, Map<string, string>> {
  const schema = new DatabaseSync(':memory:');
  try {
    schema.exec(DATABASE_SCHEMA_SQL);
    // A search table keeps its content in ordinary tables of its own, which are SQLite's to change.
    const tables = schema
      .prepare("SELECT name, sql FROM sqlite_master WHERE type = 'table' AND name NOT LIKE '%\\_fts%' ESCAPE '\\'")
      .all();
    return new Map(
      tables.map(({ name, sql }) => {
        const columns = tableColumns(schema, String(name));
        const definitions = columnDefinitions(String(sql)).map((definition): [string, string] => [
          firstName(definition),
          definition,
        ]);
        return [String(name), new Map(definitions.filter(([column]) => columns.has(column)))];
      }),
    );
  } finally {
    schema.close();
  }
}

function firstName(definition: string): string {
  return /^"?(\w+)/.exec(definition)?.[1] ?? '';
}

/** The parts of a creation text between its outermost commas. */
function columnDefinitions(sql: string): string[] {
  const body = sql.slice(sql.indexOf('(') + 1, sql.lastIndexOf(')'));
  const parts = [''];
  let depth = 0;
  for (const character of body) {
    if (character === '(') depth++;
    if (character === ')') depth--;
    if (character === ',' && depth === 0) parts.push('');
    else parts[parts.length - 1] += character;
  }
  return parts.map((part) => part.trim());
}
