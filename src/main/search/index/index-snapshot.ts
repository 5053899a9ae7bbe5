/*
 * Stores the embedding index in one file and reads it back page by page, leaving decoding and
 * encoding to background jobs. Reading follows a token from page to page until there is none.
 * Writing is merged: requests that arrive during a write share its promise and cause one more
 * round with fresh records.
 */
import { mkdir, open, rm } from 'node:fs/promises';
import { dirname } from 'node:path';
import type { ThreadIndexPage, ThreadIndexRecord } from '../../../lib/types/thread-index.ts';
import type { Log } from '../../base/logger.ts';
import { writeWhole } from '../../base/stored-files.ts';
import type { BackgroundIo } from '../../system/background-io.ts';
import { embeddingBatches, encodeIndexHeader, recordsThatFit } from './thread-index-format.ts';

/** The index on disk, which a background thread decodes and encodes. */
export class IndexSnapshot {
  readonly #path: string;
  readonly #io: BackgroundIo;
  readonly #log: Log;
  #writer: Promise<void> | undefined;
  #isDirty = false;
  /** 0 for never. */
  writtenAt = 0;

  constructor(path: string, io: BackgroundIo, log: Log) {
    this.#path = path;
    this.#io = io;
    this.#log = log;
  }

  async *pages(): AsyncGenerator<ThreadIndexPage> {
    let page = await this.#io({ kind: 'index-read', path: this.#path });
    yield page;
    // Each page names the snapshot that the next request must present; null marks the end.
    while (page.snapshot !== null) {
      page = await this.#io({ kind: 'index-read', path: this.#path, snapshot: page.snapshot });
      yield page;
    }
  }

  /** Once what `records` answers now is stored. Writes never overlap, and a failed one is logged only. */
  save(records: () => ThreadIndexRecord[]): Promise<void> {
    this.#isDirty = true;
    // A running writer keeps the `records` function it was started with, so callers should pass
    // functions that read the same live state.
    return (this.#writer ??= this.#writeAll(records).finally(() => (this.#writer = undefined)));
  }

  async remove(): Promise<void> {
    // Waits first, or a write still running could put the file back after its removal.
    await this.#writer;
    this.writtenAt = 0;
    await rm(this.#path, { force: true }).catch(() => undefined);
  }

  async #writeAll(records: () => ThreadIndexRecord[]): Promise<void> {
    while (this.#isDirty) {
      // Cleared before the records are taken, so a `save` during the write sets it again and
      // brings another round.
      this.#isDirty = false;
      try {
        await this.#write(records());
        this.writtenAt = Date.now();
      } catch (error) {
        this.#log.error('Failed to persist the thread embedding index:', error);
      }
    }
  }

  async #write(records: ThreadIndexRecord[]): Promise<void> {
    await mkdir(dirname(this.#path), { recursive: true });
    await writeWhole(this.#path, async (temporary) => {
      // `wx` refuses a file that already exists, and the mode leaves access to the owner alone.
      await using file = await open(temporary, 'wx', 0o600);
      // Chosen before anything is written, because the header states how many records follow.
      const kept = recordsThatFit(records);
      await file.writeFile(encodeIndexHeader(kept.length));
      for (const page of embeddingBatches(kept))
        await file.writeFile(await this.#io({ kind: 'index-encode', records: page }));
    });
  }
}
