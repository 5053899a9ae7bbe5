import { lstatSync, mkdirSync, utimesSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { isMissing, whenMissing } from '../../lib/error-code.ts';
import { getProjectPath } from '../base/config-root.ts';
import { atomicWriteSync } from '../base/stored-files.ts';
import type { CheckpointBlobStore } from './change-tracking-service.ts';
import { captureFiles } from './file-capture.ts';
import type { Capture } from './file-capture.ts';
import type { FileScanPool } from './file-scan-pool.ts';
import { assertId } from '../database/checkpoint-summary.ts';

/** Older than this, a blob is marked as used when it is stored again. */
const FRESH_MS = 1_000;
const FEW_FILES = 50;

/** The contents of one project's captured files, each under the SHA-256 of its bytes. */
export class StorageCheckpointBlobStore implements CheckpointBlobStore {
  readonly #directory: string;
  readonly #pool: FileScanPool | undefined;

  constructor(projectId: string, pool?: FileScanPool) {
    assertId(projectId);
    this.#directory = join(getProjectPath(projectId), 'blobs');
    this.#pool = pool;
  }

  directoryPath(): string {
    return this.#directory;
  }

  async put(hash: string, content: Uint8Array): Promise<void> {
    assertBlobName(hash);
    keepBlob(this.#directory, hash, content);
  }

  /** Reads files of a project and keeps their contents, many of them on several threads. */
  async capture(root: string, paths: readonly string[], maxBytes: number): Promise<Capture[]> {
    return this.#pool && paths.length > FEW_FILES
      ? this.#pool.capture(root, paths, maxBytes, this.#directory)
      : captureFiles(root, paths, maxBytes, (hash, content) => keepBlob(this.#directory, hash, content));
  }

  async get(hash: string): Promise<Uint8Array | undefined> {
    assertBlobName(hash);
    return readOrNothing(join(this.#directory, hash));
  }

  /** Changes whenever blobs may have been deleted. */
  async revision(): Promise<string> {
    return (await readOrNothing(this.revisionPath()))?.toString('utf8') ?? '';
  }

  revisionPath(): string {
    return join(dirname(this.#directory), 'blob-revision');
  }
}

export function assertBlobName(hash: string): void {
  if (!/^[0-9a-f]{64}$/.test(hash)) throw new Error('A checkpoint blob is named by the SHA-256 of its content');
}

/** What stands under a blob's name is always whole, and never written again. */
export function keepBlob(directory: string, hash: string, content: Uint8Array): void {
  const path = join(directory, hash);
  if (isKept(path)) return;
  try {
    atomicWriteSync(path, content);
  } catch (error) {
    if (!isMissing(error)) throw error;
    mkdirSync(directory, { recursive: true });
    atomicWriteSync(path, content);
  }
}

/** Marks the blob as used, so that a prune of another process that runs right now leaves it. */
function isKept(path: string): boolean {
  const status = lstatSync(path, { throwIfNoEntry: false });
  if (!status) return false;
  const now = new Date();
  if (now.getTime() - status.mtimeMs > FRESH_MS) utimesSync(path, now, now);
  return true;
}

export async function readOrNothing(path: string): Promise<Buffer | undefined> {
  return readFile(path).catch(whenMissing(undefined));
}
