import { existsSync } from 'node:fs';
import type { DatabaseSync } from 'node:sqlite';
import { APP_NAME } from '../../../lib/brand.ts';
import { parseRecord } from '../../../lib/formats/parse-json.ts';
import type { Log } from '../../base/logger.ts';
import { executorOver } from '../database-connection.ts';
import { DATABASE_SCHEMA_SNAPSHOT_INDEXES_SQL, DATABASE_SCHEMA_SQL } from '../schema/index.ts';
import type { LedgerHost, LedgerStep, UsagePricing } from '../usage-ledger-repairs.ts';
import { DATABASE_MIGRATIONS } from './later-versions.ts';
import { tableExists } from './migration-helpers.ts';

export interface MigrationContext {
  logger: Log;
  pricing?: UsagePricing;
  program?: Program | undefined;
}

/** An installed app. */
export interface Program {
  version: string;
  /** What it is started by, if that is one file. */
  file?: string | undefined;
}

/** Only the version that upgraded the file, or one after it, knows what it holds. */
export class NewerDataError extends Error {
  constructor(newer: Program | undefined, own: Program | undefined) {
    const { version, file } = newer ?? {};
    const start = file !== undefined && file !== own?.file && existsSync(file) ? `Start ${file}, or update` : 'Update';
    super(
      `${version === undefined ? 'A newer version' : `Version ${version}`} of ${APP_NAME} has upgraded your data, and this one is older. ` +
        `${start} this one. Nothing was changed.`,
    );
  }
}

export interface Migration {
  version: number;
  /** Written to the log when the migration is applied. */
  summary: string;
  /** Runs in one transaction with the writing of its version. */
  apply(connection: DatabaseSync, context: MigrationContext): void;
  /** Work too long for the main thread, done on the maintenance worker once it runs. */
  ledgerSteps?: LedgerStep[];
}

export const CURRENT_VERSION = DATABASE_MIGRATIONS.at(-1)!.version;

/** Stands while a ledger step has not succeeded, so that the next start tries again. */
const LEDGER_PENDING_KEY = 'usage_ledger_pending';
/** What brought the file to its version. */
const PROGRAM_KEY = 'schema_program';

export interface SchemaUpgrade {
  appliedVersions: number[];
  ledgerMigrations: LedgerStep[];
}

/** Null for an empty file, 0 for one whose tables carry no usable version. */
export function readSchemaVersion(connection: DatabaseSync): number | null {
  if (tableExists(connection, 'db_meta')) {
    return Number.parseInt(String(metaValue(connection, 'schema_version')), 10) || 0;
  }
  const tables = connection
    .prepare("SELECT COUNT(*) AS count FROM sqlite_master WHERE type = 'table' AND name NOT LIKE 'sqlite_%'")
    .get();
  return tables?.count === 0 ? null : 0;
}

export function applyDatabaseSchema(connection: DatabaseSync, context: MigrationContext): SchemaUpgrade {
  const { logger } = context;
  const stored = readSchemaVersion(connection);
  let appliedVersions: number[] = [];
  if (stored === null) {
    const created = executorOver(connection).transaction(() => createSchema(connection, context));
    if (created) logger.info('Database schema created', { version: CURRENT_VERSION });
  } else if (stored < CURRENT_VERSION) {
    appliedVersions = upgradeSchema(connection, stored, context);
  }
  // Looked at last: an instance of a newer version may have been at the file at the same moment.
  if ((readSchemaVersion(connection) ?? 0) > CURRENT_VERSION) {
    throw new NewerDataError(readProgram(connection), context.program);
  }
  return { appliedVersions, ledgerMigrations: pendingLedgerSteps(connection) };
}

/** False when another instance, started at the same moment, was first. */
function createSchema(connection: DatabaseSync, { program }: MigrationContext): boolean {
  if (readSchemaVersion(connection) !== null) return false;
  connection.exec(DATABASE_SCHEMA_SQL + DATABASE_SCHEMA_SNAPSHOT_INDEXES_SQL);
  setVersion(connection, CURRENT_VERSION, program);
  return true;
}

function upgradeSchema(connection: DatabaseSync, stored: number, context: MigrationContext): number[] {
  const appliedVersions: number[] = [];
  for (const migration of DATABASE_MIGRATIONS.filter(({ version }) => version > stored)) {
    const applied = executorOver(connection).transaction(() => applyMigration(connection, migration, context));
    if (!applied) continue;
    appliedVersions.push(migration.version);
    context.logger.info('Database schema migrated', { version: migration.version, summary: migration.summary });
  }
  context.logger.info('Database schema upgraded', { fromVersion: stored, toVersion: CURRENT_VERSION });
  return appliedVersions;
}

function applyMigration(connection: DatabaseSync, migration: Migration, context: MigrationContext): boolean {
  // Read again under the write lock: another instance may have upgraded the file meanwhile.
  if ((readSchemaVersion(connection) ?? 0) >= migration.version) return false;
  migration.apply(connection, context);
  setVersion(connection, migration.version, context.program);
  if (migration.ledgerSteps) setMetaValue(connection, LEDGER_PENDING_KEY, '1');
  return true;
}

function pendingLedgerSteps(connection: DatabaseSync): LedgerStep[] {
  if (metaValue(connection, LEDGER_PENDING_KEY) === undefined) return [];
  return DATABASE_MIGRATIONS.flatMap(({ ledgerSteps = [] }) => ledgerSteps);
}

/** In order, each awaited: the second step copies only the columns that the first one leaves. */
export async function runLedgerMigrations(
  steps: LedgerStep[],
  host: LedgerHost,
  connection: DatabaseSync,
): Promise<void> {
  if (steps.length === 0) return;
  for (const step of steps) await step(host, connection);
  await host.execute(`DELETE FROM db_meta WHERE key = '${LEDGER_PENDING_KEY}'`);
}

function setVersion(connection: DatabaseSync, version: number, program: Program | undefined): void {
  setMetaValue(connection, 'schema_version', String(version));
  if (program) setMetaValue(connection, PROGRAM_KEY, JSON.stringify(program));
}

function readProgram(connection: DatabaseSync): Program | undefined {
  const { version, file } = parseRecord(metaValue(connection, PROGRAM_KEY) ?? '') ?? {};
  if (typeof version !== 'string') return undefined;
  return { version, file: typeof file === 'string' ? file : undefined };
}

function metaValue(connection: DatabaseSync, key: string): string | undefined {
  const row = connection.prepare('SELECT value FROM db_meta WHERE key = ?').get(key);
  return row ? String(row.value) : undefined;
}

function setMetaValue(connection: DatabaseSync, key: string, value: string): void {
  connection
    .prepare('INSERT INTO db_meta (key, value) VALUES (?, ?) ON CONFLICT(key) DO UPDATE SET value = excluded.value')
    .run(key, value);
}
