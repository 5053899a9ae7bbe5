import { randomUUID } from 'node:crypto';
import { readFile, stat } from 'node:fs/promises';
import type { ThreadIndexPage, ThreadIndexRecord } from '../../../lib/types/thread-index.ts';
import { decodeThreadIndex, embeddingBatches, MAX_INDEX_BYTES } from './thread-index-format.ts';

interface IndexLoad {
  token: string;
  pages: Iterator<ThreadIndexRecord[]>;
  modifiedAt: number;
}

/** Answers an index file page by page; a new load ends the one before. */
export class IndexLoads {
  #load: IndexLoad | undefined;

  /** `token` is what the page before named; without one the file is read afresh. */
  async readPage(path: string, token?: string): Promise<ThreadIndexPage> {
    const load = token === undefined ? (this.#load = await start(path)) : this.#load;
    if (load === undefined || (token !== undefined && load.token !== token))
      throw new Error('Search index load expired');
    const { done, value } = load.pages.next();
    if (done) this.#load = undefined;
    return { records: done ? [] : value, snapshot: done ? null : load.token, modifiedAt: load.modifiedAt };
  }
}

async function start(path: string): Promise<IndexLoad> {
  const { size, mtimeMs } = await stat(path);
  if (size > MAX_INDEX_BYTES) throw new Error('Search index cache exceeds 64 MiB');
  const records = decodeThreadIndex(await readFile(path));
  if (records === null) throw new Error('Search index cache is unreadable');
  return { token: randomUUID(), pages: embeddingBatches(records), modifiedAt: mtimeMs };
}

/** The one load of a worker thread. */
export const indexLoads = new IndexLoads();
