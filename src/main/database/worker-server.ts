/*
 * Carries out the requests that reach the database worker and turns each result or error into an
 * answer. `answer` passes a request to `#handle`, which picks the operation by `kind` and gives it
 * an executor, the raw connection or the `#file` object, depending on what it needs. All of them
 * share one connection, which opens on first use and again on the next use after it was closed.
 */
import type { DatabaseSync } from 'node:sqlite';
import { errorText } from '../../lib/error-text.ts';
import { summarizeCheckpointRows } from './checkpoint-summary.ts';
import { mapMessageRows, mapUserMessageRows } from './agent-message-row.ts';
import type { DamagedRowReport } from './agent-message-row.ts';
import { boundedRows, readBounded } from './bounded-query.ts';
import { executorOver, openDatabaseFile } from './database-connection.ts';
import {
  backupTo,
  checkpoint,
  deleteExpiredRows,
  forgetWords,
  fts,
  integrity,
  probeHealth,
  recoverTo,
  restoreFrom,
  sizeFigures,
  vacuum,
} from './maintenance-operations.ts';
import type { MaintainedFile } from './maintenance-operations.ts';
import { runProviderDeltaSync } from './provider-delta-sync.ts';
import { runHistoryAppend } from './repositories/history-repo.ts';
import { exportTranscript } from './transcript-export.ts';
import type { WorkerAnswer, WorkerKind, WorkerOutcome, WorkerRequest, WorkerStartData } from './worker-protocol.ts';

/** Answers requests on a connection of its own, which opens with the first request that needs it. */
export class WorkerServer {
  readonly #startData: WorkerStartData;
  readonly #file: MaintainedFile;
  readonly #reportDamagedRow: DamagedRowReport;
  /**
   * Undefined before the first use and after a close. Use `connection()` to reach it, which opens
   * it when needed.
   */
  #connection: DatabaseSync | undefined;

  constructor(startData: WorkerStartData, reportDamagedRow: DamagedRowReport) {
    this.#reportDamagedRow = reportDamagedRow;
    this.#startData = startData;
    // Gives the maintenance operations functions in place of a connection, so one that closes the
    // file gets a newly opened connection when it asks again.
    this.#file = {
      path: startData.dbPath,
      retentionDays: startData.retentionDays,
      connection: () => this.connection(),
      closeConnection: () => this.#close(),
    };
  }

  connection(): DatabaseSync {
    // If opening throws, the field stays unset and the next request tries again.
    this.#connection ??= openDatabaseFile(this.#startData.dbPath, { readOnly: this.#startData.readOnly });
    return this.#connection;
  }

  /**
   * Does not reject: a failed operation becomes `ok: false` with the text of its error, under the
   * kind that was asked for.
   */
  async answer(request: WorkerRequest): Promise<WorkerAnswer> {
    try {
      // The await has to stand inside the try, as a rejected promise from an asynchronous
      // operation would otherwise escape the catch.
      const outcome = await this.#handle(request);
      // Each branch below answers the kind it was asked for.
      return { kind: request.kind, ...outcome } as WorkerAnswer;
    } catch (error) {
      return { kind: request.kind, ok: false, error: errorText(error) };
    }
  }

  /**
   * Some operations finish at once and others return a promise; the caller awaits both alike.
   */
  #handle(request: WorkerRequest): WorkerOutcome<WorkerKind> | Promise<WorkerOutcome<WorkerKind>> {
    switch (request.kind) {
      case 'query':
        return {
          ok: true,
          ...(request.inParts ? boundedRows : readBounded)(
            this.#executor(),
            request.sql,
            request.params,
            request.maxRows,
          ),
        };
      case 'query-messages': {
        // Rows are turned into messages here, on the worker thread, so the client receives them
        // ready for use.
        const { rows, truncated } = boundedRows(this.#executor(), request.sql, request.params, request.maxRows);
        return {
          ok: true,
          messages: mapMessageRows(rows, request.includeTransport, this.#reportDamagedRow),
          truncated,
        };
      }
      case 'query-user-messages': {
        const { rows, truncated } = boundedRows(this.#executor(), request.sql, request.params, request.maxRows);
        return { ok: true, messages: mapUserMessageRows(rows, this.#reportDamagedRow), truncated };
      }
      case 'checkpoint-summaries': {
        // The rows stay here.
        const { rows } = readBounded(this.#executor(), request.sql, request.params, request.maxRows);
        // Only the summary goes back to the client, which spares copying the rows between threads.
        return { ok: true, ...summarizeCheckpointRows(rows) };
      }
      case 'sync-provider-deltas':
        return {
          ok: true,
          result: runProviderDeltaSync(this.#executor(), request.threadId, request.sessionId, request.messages),
        };
      case 'export-transcript':
        return exportTranscript(this.#executor(), request, this.#reportDamagedRow);
      case 'execute':
        this.#executor().run(request.sql, ...request.params);
        return { ok: true };
      case 'transaction': {
        const executor = this.#executor();
        executor.transaction(() => {
          // Parameters may be left out, as the ledger rebuild does with its plain SQL statements.
          for (const { sql, params = [] } of request.statements) executor.run(sql, ...params);
        });
        return { ok: true };
      }
      case 'history-append':
        return { ok: true, sequence: runHistoryAppend(this.#executor(), request) };
      case 'checkpoint':
        return checkpoint(this.connection(), request.mode);
      case 'integrity':
        return integrity(this.connection(), request.quick);
      case 'size-telemetry':
        return { ok: true, ...sizeFigures(this.#file) };
      case 'backup':
        return backupTo(this.connection(), request.targetPath);
      case 'restore':
        return restoreFrom(this.#file, request.sourcePath);
      case 'vacuum':
        return vacuum(this.connection(), request.mode, request.pages);
      case 'fts':
        return fts(this.connection(), request.action);
      case 'forget-words':
        return forgetWords(this.connection(), request.forMs);
      case 'retention':
        return deleteExpiredRows(this.#file);
      case 'recover-to':
        return recoverTo(this.connection(), request.targetPath);
      case 'health':
        return probeHealth(this.#file);
      case 'shutdown':
        // Gives up the connection only. A later request that needs the database would open it
        // again.
        this.#close();
        return { ok: true };
      case 'ping':
        return { ok: true };
    }
  }

  #executor() {
    // Made anew for each request and not kept, because a stored executor would still refer to a
    // connection that has since been closed.
    return executorOver(this.connection());
  }

  #close(): void {
    const connection = this.#connection;
    // Cleared before closing, so that even a close that throws leaves no half-closed connection
    // for the next request.
    this.#connection = undefined;
    try {
      connection?.close();
    } catch {
      // The file it belonged to is given up either way.
    }
  }
}
