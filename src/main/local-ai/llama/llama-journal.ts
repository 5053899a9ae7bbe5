import { join } from 'node:path';
import { OWNED_PROCESSES_FILE } from '../../base/owned-process-journal.ts';

/** Below the configuration root: the model servers that run for the app. */
export const LLAMA_JOURNAL = join('speech', OWNED_PROCESSES_FILE);
