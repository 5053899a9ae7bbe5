import { existsSync } from 'node:fs';
import { DatabaseSync } from 'node:sqlite';

/** A sign-in that a harness keeps in a database of its own. */
export interface CredentialRow {
  id: string;
  integrationId: string;
  label?: string | null;
  method?: string | null;
  // As stored, and only for who asks for the values.
  value?: unknown;
  active?: unknown;
  updatedAt?: unknown;
}

const BUSY_TIMEOUT_MS = 100;
const MAX_ROWS = 10_000;

/** None where the file can't be read: a sign-in that isn't seen is asked for again. */
export function readCredentialRows(databasePath: string, values: boolean): CredentialRow[] {
  const columns = values ? 'value, active, time_updated AS updatedAt' : 'label, method_id AS method';
  const text = (value: unknown) => (typeof value === 'string' ? value : null);
  try {
    const rows =
      withDatabase(databasePath, true, (database) =>
        database
          .prepare(`SELECT id, integration_id AS integrationId, ${columns} FROM credential LIMIT ${MAX_ROWS}`)
          .all(),
      ) ?? [];
    return rows.flatMap(({ id, integrationId, label, method, value, active, updatedAt }) => {
      if (!text(id) || !text(integrationId)) return [];
      return [
        {
          id: String(id),
          integrationId: String(integrationId),
          ...(values ? { value, active, updatedAt } : { label: text(label), method: text(method) }),
        },
      ];
    });
  } catch {
    return [];
  }
}

/** Answers how many there were. Fails when that can't be told, so that nobody is taken for signed out who is not. */
export function deleteCredentialRows(databasePath: string, candidates: readonly string[]): number {
  if (candidates.length === 0) return 0;
  return (
    withDatabase(databasePath, false, (database) => {
      const hasTable =
        database.prepare("SELECT 1 FROM sqlite_master WHERE type = 'table' AND name = 'credential'").get() !==
        undefined;
      if (!hasTable) return 0;
      const names = candidates.map(() => '?').join(', ');
      return Number(
        database
          .prepare(`DELETE FROM credential WHERE lower(integration_id) IN (${names})`)
          .run(...candidates.map((name) => name.toLowerCase())).changes,
      );
    }) ?? 0
  );
}

function withDatabase<T>(path: string, readOnly: boolean, work: (database: DatabaseSync) => T): T | undefined {
  if (!existsSync(path)) return undefined;
  const database = new DatabaseSync(path, { readOnly, timeout: BUSY_TIMEOUT_MS });
  try {
    return work(database);
  } finally {
    database.close();
  }
}
