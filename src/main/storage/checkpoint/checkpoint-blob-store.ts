import { lstat, mkdir, open, readFile, rename, rm, utimes } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { generateId } from '../../../lib/ids.ts';
import type { CheckpointBlobStore } from '../../git/change-tracking-service.ts';
import { getProjectPath, isMissing } from '../config-files.ts';
import { assertId } from './checkpoint-summary.ts';

/** Older than this, a blob is marked as used when it is stored again. */
const FRESH_MS = 1_000;

/** The contents of one project's captured files, each under the SHA-256 of its bytes. */
export class StorageCheckpointBlobStore implements CheckpointBlobStore {
  readonly #directory: string;
  #directoryReady: Promise<unknown> | undefined;

  constructor(projectId: string) {
    assertId(projectId);
    this.#directory = join(getProjectPath(projectId), 'blobs');
  }

  directoryPath(): string {
    return this.#directory;
  }

  async put(hash: string, content: Uint8Array): Promise<void> {
    const path = this.#pathOf(hash);
    await this.#ensureDirectory();
    try {
      await this.#write(path, content);
    } catch (error) {
      if (!isMissing(error)) throw error;
      // Somebody deleted the folder.
      this.#directoryReady = undefined;
      await this.#ensureDirectory();
      await this.#write(path, content);
    }
  }

  async get(hash: string): Promise<Uint8Array | undefined> {
    return readOrNothing(this.#pathOf(hash));
  }

  /** Changes whenever blobs may have been deleted. */
  async revision(): Promise<string> {
    return (await readOrNothing(this.revisionPath()))?.toString('utf8') ?? '';
  }

  revisionPath(): string {
    return join(dirname(this.#directory), 'blob-revision');
  }

  #pathOf(hash: string): string {
    if (!/^[0-9a-f]{64}$/.test(hash)) throw new Error('A checkpoint blob is named by the SHA-256 of its content');
    return join(this.#directory, hash);
  }

  #ensureDirectory(): Promise<unknown> {
    const ready = this.#directoryReady ??= mkdir(this.#directory, { recursive: true });
    ready.catch(() => {
      if (this.#directoryReady === ready) this.#directoryReady = undefined;
    });
    return ready;
  }

  async #write(path: string, content: Uint8Array): Promise<void> {
    if (await keepStored(path)) return;
    const temporary = `${path}.${generateId()}.tmp`;
    try {
      const file = await open(temporary, 'wx', 0o600);
      try {
        await file.writeFile(content);
      } finally {
        await file.close();
      }
      await rename(temporary, path);
    } catch (error) {
      await rm(temporary, { force: true }).catch(() => undefined);
      throw error;
    }
  }
}

/** Whether the blob exists. It is marked as used, so that a prune of another process that runs right now leaves it. */
async function keepStored(path: string): Promise<boolean> {
  try {
    const { mtimeMs } = await lstat(path);
    const now = new Date();
    if (now.getTime() - mtimeMs > FRESH_MS) await utimes(path, now, now);
    return true;
  } catch (error) {
    if (isMissing(error)) return false;
    throw error;
  }
}

async function readOrNothing(path: string): Promise<Buffer | undefined> {
  try {
    return await readFile(path);
  } catch (error) {
    if (isMissing(error)) return undefined;
    throw error;
  }
}
