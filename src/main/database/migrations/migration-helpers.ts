import type { DatabaseSync } from 'node:sqlite';

/** Empty for a table that does not exist. */
export function tableColumns(connection: DatabaseSync, table: string): Set<string> {
  return new Set(
    connection
      .prepare(`PRAGMA table_info(${table})`)
      .all()
      .map((column) => String(column.name)),
  );
}

/** Whether the table has the column and refuses NULL in it. */
export function columnIsRequired(connection: DatabaseSync, table: string, column: string): boolean {
  return connection
    .prepare(`PRAGMA table_info(${table})`)
    .all()
    .some(({ name, notnull }) => name === column && notnull === 1);
}

export function tableSql(connection: DatabaseSync, table: string): string | undefined {
  const row = connection.prepare("SELECT sql FROM sqlite_master WHERE type = 'table' AND name = ?").get(table);
  return typeof row?.sql === 'string' ? row.sql : undefined;
}

export function tableExists(connection: DatabaseSync, table: string): boolean {
  return tableSql(connection, table) !== undefined;
}
