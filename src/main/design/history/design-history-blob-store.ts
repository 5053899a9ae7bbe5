import { createHash } from 'node:crypto';
import { readdir, rename, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { isMissing, whenMissing } from '../../../lib/error-code.ts';
import { getProjectPath } from '../../base/config-root.ts';
import type { CheckpointBlobStore } from '../../git/change-tracking-service.ts';
import { isWhole } from '../../git/file-capture.ts';
import { assertBlobName, keepBlob, readOrNothing } from '../../git/checkpoint-blob-store.ts';

const MAX_PRUNED = 5_000;

/** The contents of all files that one folder's history holds, each under the SHA-256 of its bytes. */
export class DesignHistoryBlobStore implements CheckpointBlobStore {
  readonly #directory: string;

  constructor(projectId: string, folder: string) {
    const name = createHash('sha256').update(folder).digest('hex').slice(0, 32);
    this.#directory = join(DesignHistoryBlobStore.projectDirectory(projectId), name);
  }

  static projectDirectory(projectId: string): string {
    return join(getProjectPath(projectId), 'design-history');
  }

  async put(hash: string, content: Uint8Array): Promise<void> {
    assertBlobName(hash);
    keepBlob(this.#directory, hash, content);
  }

  async get(hash: string): Promise<Uint8Array | undefined> {
    assertBlobName(hash);
    const content = await readOrNothing(join(this.#directory, hash));
    return content && isWhole(hash, content) ? content : undefined;
  }

  /** Removes what nothing refers to, a bounded number at a time. Answers how many that were. */
  async prune(referenced: ReadonlySet<string>, maxEntries = MAX_PRUNED): Promise<number> {
    const names = await readdir(this.#directory).catch(whenMissing([]));
    const unreferenced = names.filter((name) => !referenced.has(name)).slice(0, maxEntries);
    for (const name of unreferenced) await rm(join(this.#directory, name), { force: true });
    return unreferenced.length;
  }

  /** Takes the place of what is left of a vanished folder there. Answers whether there was anything to move. */
  async moveTo(other: DesignHistoryBlobStore): Promise<boolean> {
    await other.destroy();
    try {
      await rename(this.#directory, other.#directory);
      return true;
    } catch (error) {
      if (isMissing(error)) return false;
      throw error;
    }
  }

  destroy(): Promise<void> {
    return rm(this.#directory, { recursive: true, force: true });
  }
}
