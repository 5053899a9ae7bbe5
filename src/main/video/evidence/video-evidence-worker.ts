import { parentPort, workerData } from 'node:worker_threads';
import { errorText } from '../../../lib/error-text.ts';
import { digestFolder } from './digest-files.ts';

digestFolder(workerData as string).then(
  (value) => parentPort?.postMessage({ value }),
  (error: unknown) => parentPort?.postMessage({ error: errorText(error) }),
);
