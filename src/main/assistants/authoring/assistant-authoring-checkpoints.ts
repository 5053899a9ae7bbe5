/*
 * Keeps one Markdown file per assistant, in the assistant's own folder, with the state of its
 * setup interview. Saves and removals for the same assistant go through a queue; reads do not wait
 * for it.
 */
import { join } from 'node:path';
import { KeyedQueue } from '../../../lib/async/keyed-queue.ts';
import { ASSISTANT_AUTHORING_CHECKPOINT_LIMIT } from '../../../lib/assistants/contract.ts';
import type { StorageEngine } from '../../storage/storage-engine.ts';
import { assistantFolder } from '../assistant-manager.ts';

/** What each assistant's interview has agreed so far, as its agent wrote it down. */
export class AssistantAuthoringCheckpoints {
  readonly #storage: Pick<StorageEngine, 'readRaw' | 'writeRaw' | 'removeRaw'>;
  /** By assistant. */
  readonly #changes = new KeyedQueue();

  constructor(storage: Pick<StorageEngine, 'readRaw' | 'writeRaw' | 'removeRaw'>) {
    this.#storage = storage;
  }

  /** Below the configuration root. */
  #path(assistantId: string): string {
    // The id becomes a single path segment. `a.b` passes; an empty id, `a/b`, `a\b` and `..` would
    // lead to another folder and throw.
    if (!/^[^/\\]+$/.test(assistantId) || assistantId === '.' || assistantId === '..')
      throw new Error('Invalid assistant id');
    return join(assistantFolder(assistantId), 'getting-started.md');
  }

  async read(assistantId: string): Promise<string | null> {
    // A missing and a blank file both read as null. Trimming also takes off the newline that
    // `save` adds.
    return (await this.#storage.readRaw(this.#path(assistantId)))?.trim() || null;
  }

  async save(assistantId: string, markdown: string): Promise<{ path: string }> {
    const path = this.#path(assistantId);
    // The limit applies to the trimmed text. A refused text throws before anything is queued, so
    // the former checkpoint stays.
    const text = markdown.trim();
    if (text === '' || text.length > ASSISTANT_AUTHORING_CHECKPOINT_LIMIT)
      throw new Error(
        `The Getting started checkpoint must contain 1-${ASSISTANT_AUTHORING_CHECKPOINT_LIMIT} characters`,
      );
    await this.#changes.run(assistantId, () => this.#storage.writeRaw(path, `${text}\n`));
    return { path };
  }

  async clear(assistantId: string): Promise<void> {
    const path = this.#path(assistantId);
    // Shares the queue with `save`, so an earlier write cannot land after the removal and bring
    // the file back.
    await this.#changes.run(assistantId, () => this.#storage.removeRaw(path));
  }
}
