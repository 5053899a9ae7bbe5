// Ranking 1,000 threads by meaning, beside the time that the model takes, and reading their index after a start.
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { ConversationText } from '../src/main/search/index/conversation-text.ts';
import { ThreadEmbeddingIndex } from '../src/main/search/index/thread-embedding-index.ts';
import { encodeThreadIndex, normalizeInPlace } from '../src/main/search/index/thread-index-format.ts';
import { createBackgroundIo } from '../src/main/system/background-io.ts';
import { Logger } from '../src/main/base/logger.ts';
import { printFigures } from './figures.ts';

/**
 * Together with the two numbers below this makes 1,000 × 7 × 768, or 5,376,000 vector values in
 * the index file.
 */
const THREADS = 1_000;
const WINDOWS = 7;
const DIMENSIONS = 768;
const SEARCHES = 30;

/**
 * Gives each window and each search a random vector of its own, normalized before use.
 */
const someVector = (): Float32Array<ArrayBuffer> => {
  const vector = Float32Array.from({ length: DIMENSIONS }, () => Math.random());
  normalizeInPlace(vector);
  return vector;
};

// Background threads alone don't keep a process alive.
const alive = setInterval(() => undefined, 1_000);
const root = mkdtempSync(join(tmpdir(), 'bench-search-'));
// Everything below may throw, and the timer and the folder must go all the same.
try {
  const path = join(root, 'thread-index.bin');
  const records = Array.from({ length: THREADS }, (_, thread) => ({
    threadId: `thread-${thread}`,
    dimensions: DIMENSIONS,
    updatedAt: 1,
    windows: Array.from({ length: WINDOWS }, (_window, index) => ({ contentHash: `${index}`, vector: someVector() })),
    planned: WINDOWS,
    plannedTotal: 1,
    width: 1,
  }));
  writeFileSync(path, encodeThreadIndex(records));
  // Refuses each query, so the time of a database can't slip into the figures.
  const database = { queryViaWorker: () => Promise.reject(new Error('Ranking asks no database')) };
  const index = new ThreadEmbeddingIndex(path, {
    database,
    io: createBackgroundIo(),
    text: new ConversationText(database),
    summaries: { prune: () => Promise.resolve() },
    log: Logger,
  });
  // Starts after the index object is made. The size in the printed line is read when load has
  // ended.
  const loading = performance.now();
  await index.load();
  printFigures(`reading the index of ${index.size} threads`, [performance.now() - loading]);
  const times: number[] = [];
  for (let search = 0; search < SEARCHES; search += 1) {
    const began = performance.now();
    const matches = await index.search(someVector(), 20);
    times.push(performance.now() - began);
    // With 1,000 threads on file, a search for 20 must fill its list. A shorter one ends the run
    // before the ranking times are printed.
    if (matches.length !== 20) throw new Error('Threads are missing');
  }
  printFigures(`ranking ${index.size} threads`, times);
} finally {
  // The interval would keep the process running for good if it stayed.
  clearInterval(alive);
  rmSync(root, { recursive: true, force: true });
}
