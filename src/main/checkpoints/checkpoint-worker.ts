/*
 * Performs the checkpoint operations that the parent thread posts and answers each under its id,
 * with a value or with the words and code of an error. Log calls of the store travel over the same
 * port without an id. The database opens with the first statement and closes once no operation has
 * run for two seconds.
 */
import type { DatabaseSync } from 'node:sqlite';
import { parentPort, workerData } from 'node:worker_threads';
import { errorText } from '../../lib/error-text.ts';
import { executorOver, openDatabaseFile } from '../database/database-connection.ts';
import { sqliteCode } from '../database/sqlite-errors.ts';
import type { Log } from '../base/logger.ts';
import { CheckpointConnection } from './checkpoint-connection.ts';
import { performOperation } from './checkpoint-operations.ts';
import type { CheckpointMessage, CheckpointRequest, CheckpointWorkerData } from './checkpoint-operations.ts';
import { CheckpointStore } from './checkpoint-store.ts';

const QUIET_MS = 2_000;

const { databasePath }: CheckpointWorkerData = workerData;
let handle: DatabaseSync | undefined;
let running = 0;
let closeTimer: NodeJS.Timeout | undefined;

const post = (message: CheckpointMessage) => parentPort?.postMessage(message);
/** Of an error only its words would arrive. */
const refuse = (id: number, error: unknown) => post({ id, error: errorText(error), errcode: sqliteCode(error) });
const write =
  (log: 'dev' | 'info' | 'error') =>
  (...args: unknown[]) =>
    post({ log, args: args.map((arg) => (arg instanceof Error ? errorText(arg) : arg)) });
const log: Log = { dev: write('dev'), info: write('info'), error: write('error') };

/** Open only while there is work: a backup can be restored only into a file that nobody uses. */
const connection = () => executorOver((handle ??= openDatabaseFile(databasePath)));
const store = new CheckpointStore(
  new CheckpointConnection({
    // Each call asks for the connection anew, so the store can outlive a closed handle and the
    // next statement opens the file again.
    run: (...statement) => connection().run(...statement),
    get: (...statement) => connection().get(...statement),
    all: (...statement) => connection().all(...statement),
    transaction: (callback) => connection().transaction(callback),
  }),
  log,
);

parentPort?.on('message', ({ id, ...request }: CheckpointRequest) => {
  running += 1;
  // A request within the two quiet seconds keeps the open handle.
  clearTimeout(closeTimer);
  // The catch after the answer covers a value that cannot be cloned for posting, which would
  // otherwise leave the caller waiting.
  performOperation(store, request)
    .then(
      (value) => post({ id, value }),
      (error: unknown) => refuse(id, error),
    )
    .catch((error: unknown) => refuse(id, error))
    .finally(() => {
      running -= 1;
      // Operations can overlap, so only the last one to finish starts the timer.
      if (running === 0) closeTimer = setTimeout(close, QUIET_MS);
    });
});

function close(): void {
  handle?.close();
  handle = undefined;
}
