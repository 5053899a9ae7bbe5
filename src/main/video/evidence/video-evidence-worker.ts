import { parentPort, workerData } from 'node:worker_threads';
import { errorText } from '../../../lib/error-text.ts';
import { digestFile, digestFolder } from './digest-files.ts';
import type { EvidenceSource } from './video-evidence.ts';

const source = workerData as EvidenceSource;
(typeof source === 'string' ? digestFolder(source) : digestFile(source.file)).then(
  (value) => parentPort?.postMessage({ value }),
  (error: unknown) => parentPort?.postMessage({ error: errorText(error) }),
);
