import { parentPort, Worker, workerData } from 'node:worker_threads';
import { errorText } from '../../lib/error-text.ts';
import { entryUrl } from '../entry-url.ts';
import { takeDueBackup, takeDueTask } from './periodic-maintenance.ts';
import type { RequestMessage, WorkerMessage, WorkerRequest, WorkerStartData } from './worker-protocol.ts';
import { WorkerServer } from './worker-server.ts';

/** Many have the app open for minutes at a time, and need a backup as well. */
const MAINTENANCE_POLL_MS = 3 * 60_000;
const FORGET_POLL_MS = 60_000;
const FORGET_GAP_MS = 100;
/** All maintenance but the backup waits until nobody has asked for anything for this long. */
const MAINTENANCE_QUIET_MS = 30_000;

const startData: WorkerStartData = workerData;
const server = new WorkerServer(startData, (messageId, error) => {
  post({ type: 'log', level: 'error', message: `message ${messageId} cannot be read: ${errorText(error)}` });
});
let jobs: Promise<void> = Promise.resolve();
let lastRequestAt = Date.now();
let maintenanceTimer: NodeJS.Timeout | undefined;
let forgetTimer: NodeJS.Timeout | undefined;
let isClosed = false;

function post(message: WorkerMessage): void {
  parentPort?.postMessage(message);
}

function enqueue(job: () => Promise<void>): void {
  jobs = jobs
    .then(job)
    .catch((error: unknown) =>
      post({ type: 'log', level: 'error', message: `database worker request failed: ${errorText(error)}` }),
    );
}

/** Behind the last request it would open the file again. */
function enqueueUpkeep(job: () => Promise<void>): void {
  enqueue(async () => {
    if (!isClosed) await job();
  });
}

parentPort?.on('message', (message: Partial<RequestMessage>) => {
  const { type, id, request } = message;
  if (type !== 'request' || id === undefined || !request) return;
  lastRequestAt = Date.now();
  enqueue(() => serve(id, request));
});

async function serve(id: number, request: WorkerRequest): Promise<void> {
  if (request.kind === 'shutdown') {
    isClosed = true;
    clearInterval(maintenanceTimer);
    clearTimeout(forgetTimer);
  }
  try {
    post({ type: 'response', id, result: await server.answer(request) });
  } catch (error) {
    // An answer that can't be copied to the main thread must not leave its caller waiting.
    post({ type: 'response', id, result: { kind: 'ping', ok: false, error: errorText(error) } });
    throw error;
  } finally {
    if (request.kind === 'shutdown') setImmediate(() => parentPort?.close());
  }
}

function startBackup(): void {
  const report = (error: unknown) => post({ type: 'log', level: 'error', message: `backup: ${errorText(error)}` });
  const thread = new Worker(entryUrl('./database/backup-worker.ts'), { workerData: startData, name: 'backup' });
  thread.on('message', report).on('error', report);
  // The app need not wait for it to end.
  thread.unref();
}

async function maintain(): Promise<void> {
  if (takeDueBackup(server.connection())) startBackup();
  if (Date.now() - lastRequestAt < MAINTENANCE_QUIET_MS) return;
  const request = takeDueTask(server.connection());
  if (!request) return;
  const answer = await server.answer(request);
  if (!answer.ok) post({ type: 'log', level: 'error', message: `${request.kind}: ${answer.error}` });
}

/** Also while others work: each step is short. */
async function forget(): Promise<void> {
  const answer = await server.answer({ kind: 'forget-words', forMs: 0 });
  forgetAfter('left' in answer && answer.left ? FORGET_GAP_MS : FORGET_POLL_MS);
}

function forgetAfter(delayMs: number): void {
  forgetTimer = setTimeout(() => enqueueUpkeep(forget), delayMs);
}

if (startData.maintenanceEnabled) {
  maintenanceTimer = setInterval(() => enqueueUpkeep(maintain), MAINTENANCE_POLL_MS);
  forgetAfter(FORGET_POLL_MS);
}
