import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { deserialize, serialize } from 'node:v8';
import { getProjectPath } from '../base/config-root.ts';
import { atomicWriteSync } from '../base/stored-files.ts';
import type { KnownFiles } from '../git/change-tracking-service.ts';
import type { StorageCheckpointBlobStore } from '../git/checkpoint-blob-store.ts';
import { isRecord } from '../../lib/validation.ts';
import { fileText, parseFileText } from './file-text.ts';

/** A smaller project is read again faster than it matters. */
const MANY_FILES = 2_000;
const SAVE_DELAY_MS = 10_000;

/** Lets the first turn after a start go without reading every file of a large project again. */
export class KnownFilesCache {
  readonly #pending = new Map<string, { timer: NodeJS.Timeout; save: () => void }>();

  /** A power failure may have taken contents that were stored shortly before: their files are read again. */
  load(projectId: string, blobs: Pick<StorageCheckpointBlobStore, 'lookUp'>): KnownFiles | undefined {
    try {
      const stored: unknown = deserialize(readFileSync(pathOf(projectId)));
      if (!isRecord(stored)) return undefined;
      const { root, revision, paths, contents, statuses } = stored;
      if (
        typeof root !== 'string' ||
        typeof revision !== 'string' ||
        typeof paths !== 'string' ||
        typeof contents !== 'string' ||
        !(statuses instanceof Float64Array)
      )
        return undefined;
      const names = paths.split('\0');
      const isStored = blobs.lookUp();
      const known = contents.split('\0').map((content, index) => {
        const file = content === '' ? undefined : parseFileText(names[index] ?? '', content);
        return file && isStored(file.hash, file.size) ? file : undefined;
      });
      return { root, revision, paths: names, statuses, known };
    } catch {
      return undefined;
    }
  }

  /** In a while: another turn may follow at once. */
  saveSoon(projectId: string, read: () => KnownFiles | undefined): void {
    clearTimeout(this.#pending.get(projectId)?.timer);
    const save = () => {
      this.#pending.delete(projectId);
      const known = read();
      if (known && known.paths.length >= MANY_FILES) write(pathOf(projectId), known);
    };
    this.#pending.set(projectId, { save, timer: setTimeout(save, SAVE_DELAY_MS).unref() });
  }

  flush(): void {
    for (const { timer, save } of this.#pending.values()) {
      clearTimeout(timer);
      save();
    }
  }
}

function pathOf(projectId: string): string {
  return join(getProjectPath(projectId), 'known-files');
}

function write(path: string, { root, revision, paths, statuses, known }: KnownFiles): void {
  // Never makes the folder: the project may have been deleted meanwhile.
  try {
    const contents = known.map((file) => (file ? fileText(file) : '')).join('\0');
    atomicWriteSync(
      path,
      serialize({ root, revision, paths: paths.join('\0'), contents, statuses: Float64Array.from(statuses) }),
    );
  } catch {
    // Without it the next start reads the files again.
  }
}
