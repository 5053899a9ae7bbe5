import { parentPort, workerData } from 'node:worker_threads';
import { errorText } from '../../lib/error-text.ts';
import { makeBackup } from './backups.ts';

/** On a thread of its own, the daily backup neither waits for anybody's work nor holds it up. */
makeBackup(workerData).catch((error: unknown) => parentPort?.postMessage(errorText(error)));
