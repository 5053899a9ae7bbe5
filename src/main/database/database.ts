import { existsSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { errorText } from '../../lib/error-text.ts';
import type { AgentMessage, ProviderDeltaOutcome, UserMessageSummary } from '../../lib/types/agent-message.ts';
import type {
  HistoryAppendResult,
  PreparedStatement,
  Row,
  SqlValue,
  Statement,
  StatementExecutor,
  WorkerQueryResult,
  WorkerReadOptions,
  WorkerWriteOptions,
  WorkerWriteResult,
} from '../../lib/types/database.ts';
import type { MissingBackup } from '../../lib/types/storage-area.ts';
import { getConfigRoot } from '../base/config-root.ts';
import { Logger } from '../base/logger.ts';
import type { Log } from '../base/logger.ts';
import { findMissingBackup, listBackups } from './backups.ts';
import { reconcileLegacyContextUsageCosts } from './context-cost-repair.ts';
import { DatabaseConnection, MEMORY_PATH } from './database-connection.ts';
import { DatabaseMaintenance } from './database-maintenance.ts';
import type { RestoreResult, SizeTelemetry } from './database-maintenance.ts';
import { DatabaseAsyncReads, DatabaseQueries } from './database-reads.ts';
import type { CheckpointSummariesResult, MessagesResult, TranscriptExport } from './database-reads.ts';
import { DatabaseWrites } from './database-writes.ts';
import { indexOlderMessages } from './message-index-upgrade.ts';
import { AgentMessageSearchMirror } from './message-search-mirror.ts';
import type { MirrorHost } from './message-search-mirror.ts';
import { fts, integrity } from './maintenance-operations.ts';
import { applyDatabaseSchema, runLedgerMigrations } from './migrations/schema-upgrade.ts';
import type { MigrationContext, Program } from './migrations/schema-upgrade.ts';
import { describeOpenFailure } from './open-failure.ts';
import { DamagedDatabaseError, isDamage, isDiskFull } from './sqlite-errors.ts';
import type { LedgerStep, UsagePricing } from './usage-ledger-repairs.ts';
import type { CreateWorker } from './worker-client.ts';
import type { WorkerOutcome } from './worker-protocol.ts';

export interface DatabaseOptions {
  logger?: Log;
  createWorker?: CreateWorker;
  /** Prices for the usage of older files. */
  pricing?: UsagePricing;
  /** Noted in files that this one creates or upgrades, for older ones that are started later. */
  program?: Program;
}

export interface DatabaseWatcher {
  /** Part of the file can't be read any more. Told once. */
  damaged(error: unknown): void;
  /** Something could not be saved for want of space. */
  diskFull(): void;
}

/** Lies beside a file in which damage was met, until a start has looked into it. */
export const DAMAGE_MARK = '-damaged';

/**
 * The app's database. `run`, `get`, `all`, `prepare` and `transaction` block the main thread and are for small statements;
 * whatever may be large, or a person waits on, goes through the operations that end in `ViaWorker`. Those never throw.
 */
export class Database implements StatementExecutor {
  readonly #path: string;
  readonly #logger: Log;
  readonly #upgrade: Pick<MigrationContext, 'pricing' | 'program'>;
  readonly #connection: DatabaseConnection;
  readonly #maintenance: DatabaseMaintenance;
  readonly #asyncReads: DatabaseAsyncReads;
  readonly #queries: DatabaseQueries;
  readonly #writes: DatabaseWrites;
  readonly #searchHost: MirrorHost;
  readonly #searchMirror: AgentMessageSearchMirror;
  #closing = false;
  #damage: unknown;
  #watcher: DatabaseWatcher | undefined;
  /** What `init` started and did not wait for. */
  #backgroundWork: Promise<unknown> = Promise.resolve();

  constructor(
    path = join(getConfigRoot(), 'reroruv.db'),
    { logger = Logger, createWorker, ...upgrade }: DatabaseOptions = {},
  ) {
    this.#path = path;
    this.#logger = logger;
    this.#upgrade = upgrade;
    this.#connection = new DatabaseConnection(path, logger, (error) => this.#noteFailure(error));
    this.#maintenance = new DatabaseMaintenance(path, logger, createWorker);
    this.#asyncReads = new DatabaseAsyncReads(path, logger, (error) => this.#noteDamage(error), createWorker);
    const worker = () => this.#maintenance.getWorker();
    this.#queries = new DatabaseQueries(
      {
        maintenanceWorker: worker,
        asyncWorker: () => this.#asyncReads.getWorker(),
        primary: this.#connection,
      },
      logger,
    );
    this.#writes = new DatabaseWrites({ worker, primary: this.#connection }, logger);
    this.#searchHost = {
      isOpen: () => this.isOpen() && !this.#closing,
      worker,
      metaFlag: (key) => this.metaFlag(key),
      setMetaFlag: (key, value) => this.setMetaFlag(key, value),
    };
    this.#searchMirror = new AgentMessageSearchMirror(this.#searchHost, logger);
  }

  /** Opens the file, creating or upgrading it. Fails with a sentence that says what to do. */
  async init(): Promise<void> {
    if (this.isOpen()) return;
    const began = performance.now();
    this.#closing = false;
    const ledgerSteps = this.#openWithSchema();
    this.#maintenance.start();
    this.#asyncReads.start();
    await this.#upgradeLedger(ledgerSteps);
    this.#backgroundWork = Promise.all([
      this.#searchMirror.backfill().then(() => indexOlderMessages(this.#searchHost, this.#logger)),
      reconcileLegacyContextUsageCosts(
        {
          isClosing: () => this.#closing,
          queryViaWorker: (sql, params, maxRows) => this.queryViaWorker(sql, params, maxRows),
          executeViaWorker: (sql, params) => this.executeViaWorker(sql, params),
        },
        this.#logger,
      ),
    ]);
    this.#logger.info('SQLite database initialised', {
      path: this.#path,
      durationMs: Math.round((performance.now() - began) * 10) / 10,
    });
  }

  async close(): Promise<void> {
    this.#closing = true;
    await this.#backgroundWork;
    // A read that still runs would hold up the last checkpoint.
    await this.#asyncReads.stop();
    await this.#maintenance.stop();
    this.#connection.close();
  }

  isOpen(): boolean {
    return this.#connection.isOpen();
  }

  /** Who tells the person of troubles that only they can end. */
  watch(watcher: DatabaseWatcher): void {
    this.#watcher = watcher;
    if (this.#damage !== undefined) watcher.damaged(this.#damage);
  }

  /** For threads with a connection of their own; nothing for a database in memory. */
  filePath(): string | undefined {
    return this.#path === MEMORY_PATH ? undefined : this.#path;
  }

  run(sql: string, ...params: SqlValue[]): void {
    this.#connection.run(sql, ...params);
  }

  get<T extends object = Row>(sql: string, ...params: SqlValue[]): T | undefined {
    return this.#connection.get<T>(sql, ...params);
  }

  all<T extends object = Row>(sql: string, ...params: SqlValue[]): T[] {
    return this.#connection.all<T>(sql, ...params);
  }

  /** For a statement that runs often, or whose number of changed rows matters. */
  prepare(sql: string): PreparedStatement {
    return this.#connection.prepare(sql);
  }

  /** All or nothing. The callback is synchronous; a transaction inside it joins this one. */
  transaction<T>(callback: () => T): T {
    return this.#connection.transaction(callback);
  }

  /** At most `maxRows` rows, 0 for no bound. */
  queryViaWorker<T extends object = Row>(
    sql: string,
    params: SqlValue[] = [],
    maxRows = 0,
    options: WorkerReadOptions = {},
  ): Promise<WorkerQueryResult<T>> {
    return this.#queries.query<T>(sql, params, maxRows, options);
  }

  /** The statement selects every column of `agent_messages`. */
  queryMessagesViaWorker(
    sql: string,
    params: SqlValue[],
    maxRows: number,
    includeTransport = false,
  ): Promise<MessagesResult<AgentMessage>> {
    return this.#queries.queryMessages(sql, params, maxRows, includeTransport);
  }

  /** The statement selects `id`, `parts` and `created_at` of user messages. */
  queryUserMessagesViaWorker(
    sql: string,
    params: SqlValue[],
    maxRows: number,
  ): Promise<MessagesResult<UserMessageSummary>> {
    return this.#queries.queryUserMessages(sql, params, maxRows);
  }

  /** The statement selects `turn_id` and `data` of turn checkpoints. */
  queryCheckpointSummariesViaWorker(
    sql: string,
    params: SqlValue[],
    maxRows: number,
  ): Promise<CheckpointSummariesResult> {
    return this.#queries.queryCheckpointSummaries(sql, params, maxRows);
  }

  /** Copies a harness's transcript into the thread. Throws when even the main thread's connection can't. */
  syncProviderDeltasViaWorker(
    threadId: string,
    sessionId: string,
    messages: AgentMessage[],
  ): Promise<ProviderDeltaOutcome> {
    return this.#queries.syncProviderDeltas(threadId, sessionId, messages);
  }

  exportTranscriptViaWorker(
    threadId: string,
    includeTrace: boolean,
    destinationPath: string,
  ): Promise<TranscriptExport> {
    return this.#queries.exportTranscript(threadId, includeTrace, destinationPath);
  }

  executeViaWorker(sql: string, params: SqlValue[] = [], options: WorkerWriteOptions = {}): Promise<WorkerWriteResult> {
    return this.#writes.execute(sql, params, options);
  }

  /** Runs the statements in order, all or nothing. */
  transactionViaWorker(
    statements: Statement[],
    options: Pick<WorkerWriteOptions, 'lane'> = {},
  ): Promise<WorkerWriteResult> {
    return this.#writes.transaction(statements, options);
  }

  appendHistoryViaWorker(
    id: string,
    threadId: string,
    role: string,
    content: string,
    metadata: unknown,
    timestamp: number,
  ): Promise<HistoryAppendResult> {
    return this.#writes.appendHistory({ id, threadId, role, content, metadata, timestamp });
  }

  /** Whether thread search may use the narrow copy of the messages table. */
  isSearchMetaReady(): boolean {
    return this.#searchMirror.isReady();
  }

  hasMaintenanceWorker(): boolean {
    return this.#maintenance.isRunning();
  }

  sizeTelemetry(): Promise<SizeTelemetry> {
    return this.#maintenance.sizeTelemetry();
  }

  /** Nothing while backups are made as they should be. */
  missingBackup(): MissingBackup | undefined {
    return findMissingBackup(this);
  }

  incrementalVacuum(pages?: number): Promise<WorkerOutcome<'vacuum'>> {
    return this.#maintenance.incrementalVacuum(pages);
  }

  /** Takes the words of deleted texts out of the search tables, for about so long. */
  forgetWords(forMs: number): Promise<WorkerOutcome<'forget-words'>> {
    return this.#maintenance.forgetWords(forMs);
  }

  /** Once for each file, clears the remains of what older versions deleted. */
  rewriteAtQuit(): Promise<void> {
    return this.#maintenance.rewriteAtQuit();
  }

  truncateCheckpoint(): Promise<WorkerOutcome<'checkpoint'>> {
    return this.#maintenance.truncateCheckpoint();
  }

  /** Replaces the whole content by a backup. Refused while another instance uses the file. */
  async restoreFromBackup(sourcePath: string): Promise<RestoreResult> {
    if (!this.hasMaintenanceWorker()) return { ok: false, reason: 'io', error: 'no maintenance worker' };
    this.#closing = true;
    await this.#backgroundWork;
    await this.#asyncReads.stop();
    this.#connection.close();
    const result = await this.#maintenance.restore(sourcePath);
    try {
      await this.init();
    } catch (error) {
      if (result.ok)
        return {
          ok: false,
          reason: 'io',
          error: `restore completed but reopening the database failed: ${errorText(error)}`,
        };
      this.#logger.error('Failed to reopen the database after a failed restore', { error: errorText(error) });
    }
    return result;
  }

  metaFlag(key: string): string | undefined {
    return this.get<{ value: string }>('SELECT value FROM db_meta WHERE key = ?', key)?.value;
  }

  setMetaFlag(key: string, value: string): void {
    this.run(
      'INSERT INTO db_meta (key, value) VALUES (?, ?) ON CONFLICT(key) DO UPDATE SET value = excluded.value',
      key,
      value,
    );
  }

  #openWithSchema(): LedgerStep[] {
    try {
      this.#refuseLostContent();
      this.#connection.open();
      const { ledgerMigrations } = applyDatabaseSchema(this.#connection.raw(), {
        logger: this.#logger,
        ...this.#upgrade,
      });
      this.#lookIntoDamage();
      return ledgerMigrations;
    } catch (error) {
      this.#connection.close();
      throw describeOpenFailure(error, this.#path, this.#maintenance.backupDirectory());
    }
  }

  /** Without its content it would pass for a new database, and the backups that are made from then on would take the place of the good ones. */
  #refuseLostContent(): void {
    const size = statSync(this.#path, { throwIfNoEntry: false })?.size;
    if (size || listBackups(this.#maintenance.backupDirectory()).length === 0) return;
    throw new DamagedDatabaseError(size === undefined ? 'the file is missing' : 'the file is empty');
  }

  /** Indexes are built anew without a question; for anything else a person chooses the way out. */
  #lookIntoDamage(): void {
    const mark = this.#path + DAMAGE_MARK;
    if (!existsSync(mark)) return;
    fts(this.#connection.raw(), 'rebuild');
    try {
      this.#connection.raw().exec('REINDEX');
    } catch {
      // The rows themselves are damaged, which shows now.
    }
    const found = integrity(this.#connection.raw(), true);
    if (!found.ok) throw new DamagedDatabaseError(found.text);
    rmSync(mark);
  }

  #noteFailure(error: unknown): void {
    if (isDamage(error)) this.#noteDamage(error);
    else if (isDiskFull(error)) this.#watcher?.diskFull();
  }

  #noteDamage(error: unknown): void {
    if (this.#damage !== undefined) return;
    this.#damage = error;
    try {
      if (this.#path !== MEMORY_PATH) writeFileSync(this.#path + DAMAGE_MARK, '', { mode: 0o600 });
    } catch (failure) {
      this.#logger.error('Damage of the database could not be noted for the next start', { error: errorText(failure) });
    }
    this.#watcher?.damaged(error);
  }

  /** A ledger that can't be rebuilt now keeps working as it was, and the next start tries again. */
  async #upgradeLedger(steps: LedgerStep[]): Promise<void> {
    try {
      await runLedgerMigrations(
        steps,
        {
          logger: this.#logger,
          execute: (sql) => this.executeViaWorker(sql),
          transaction: (statements) => this.transactionViaWorker(statements),
        },
        this.#connection.raw(),
      );
    } catch (error) {
      this.#logger.error('The usage ledger could not be upgraded; the next start tries again', {
        error: errorText(error),
      });
    }
  }
}
