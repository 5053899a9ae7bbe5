import { lstatSync, mkdirSync, readFileSync, utimesSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { succeeds } from '../../lib/async/succeeds.ts';
import { isMissing, whenMissing } from '../../lib/error-code.ts';
import { getConfigRoot, getProjectPath } from '../base/config-root.ts';
import { freeSpace } from '../base/disk-space.ts';
import { atomicWriteSync } from '../base/stored-files.ts';
import type { CheckpointBlobStore } from './change-tracking-service.ts';
import { BlobBatches, keepBatch } from './blob-batches.ts';
import { captureFiles, isWhole } from './file-capture.ts';
import type { Capture } from './file-capture.ts';
import type { FileScanPool } from './file-scan-pool.ts';
import { assertId } from '../database/checkpoint-summary.ts';

const FEW_FILES = 50;
/** So many are written faster when small ones lie together. */
const MANY_FILES = 2_000;
/** What fits into memory many times over. */
const SMALL_BYTES = 64 * 1024;

/** The contents of one project's captured files, each under the SHA-256 of its bytes. */
export class StorageCheckpointBlobStore implements CheckpointBlobStore {
  readonly #directory: string;
  readonly #batches: BlobBatches;
  readonly #pool: FileScanPool | undefined;

  constructor(projectId: string, pool?: FileScanPool) {
    assertId(projectId);
    this.#directory = join(getProjectPath(projectId), 'blobs');
    this.#batches = new BlobBatches(batchesIn(this.#directory));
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
  async capture(root: string, paths: readonly string[], maxBytes: number, signal?: AbortSignal): Promise<Capture[]> {
    if (!this.#pool || paths.length <= FEW_FILES)
      return captureFiles(root, paths, maxBytes, (hash, content) => keepBlob(this.#directory, hash, content));
    const together = paths.length > MANY_FILES;
    const startedAt = Date.now();
    const captures = await this.#pool.capture(root, paths, maxBytes, { blobs: this.#directory, together }, signal);
    // Other checkouts of the project have most of their files in common with this one.
    if (together) await succeeds(this.pruneBatches(startedAt));
    return captures;
  }

  async get(hash: string): Promise<Uint8Array | undefined> {
    assertBlobName(hash);
    const content = readIfThere(join(this.#directory, hash));
    return content && isWhole(hash, content) ? content : this.#batches.read(hash);
  }

  freeSpace(): Promise<number> {
    return freeSpace(getConfigRoot()).catch(() => Infinity);
  }

  placeAside(hash: string): string {
    assertBlobName(hash);
    return join(this.#directory, hash);
  }

  /** Tells of every content whether it is there as a whole. */
  lookUp(): (hash: string, size: number) => boolean {
    const together = this.#batches.hashes();
    return (hash, size) => together.has(hash) || sizeOf(join(this.#directory, hash)) === size;
  }

  /** Of the small contents that lie together, those that nobody needs go, or only what is there twice. Answers how many. */
  pruneBatches(startedAt: number, needed?: ReadonlySet<string>): Promise<number> {
    return this.#batches.prune(startedAt, (hash) => needed?.has(hash) ?? true);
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

/** Reads files of a project that has many, and keeps the contents of small ones together. */
export function captureBatch(directory: string, root: string, paths: readonly string[], maxBytes: number): Capture[] {
  const small = new Map<string, Uint8Array>();
  const captures = captureFiles(root, paths, maxBytes, (hash, content) => {
    if (content.length <= SMALL_BYTES) small.set(hash, content);
    else keepBlob(directory, hash, content);
  });
  try {
    if (small.size > 0) keepBatch(batchesIn(directory), small);
  } catch {
    for (const capture of captures) if (typeof capture === 'object' && small.has(capture.hash)) capture.stored = false;
  }
  return captures;
}

function batchesIn(directory: string): string {
  return join(directory, 'batches');
}

/** What stands under a blob's name is whole, save after a power failure, and never written again. */
export function keepBlob(directory: string, hash: string, content: Uint8Array): void {
  const path = join(directory, hash);
  if (isKept(path, content.length)) return;
  try {
    atomicWriteSync(path, content);
  } catch (error) {
    if (!isMissing(error)) throw error;
    mkdirSync(directory, { recursive: true });
    atomicWriteSync(path, content);
  }
}

/** Marks the blob as used, so that a prune of another process that runs right now leaves it. */
function isKept(path: string, size: number): boolean {
  if (sizeOf(path) !== size) return false;
  const now = new Date();
  try {
    utimesSync(path, now, now);
    return true;
  } catch (error) {
    // It went this very moment.
    if (isMissing(error)) return false;
    throw error;
  }
}

function sizeOf(path: string): number | undefined {
  return lstatSync(path, { throwIfNoEntry: false })?.size;
}

/** Thousands are read one after the other, on a thread of their own. */
function readIfThere(path: string): Buffer | undefined {
  try {
    return readFileSync(path);
  } catch (error) {
    if (isMissing(error)) return undefined;
    throw error;
  }
}

export async function readOrNothing(path: string): Promise<Buffer | undefined> {
  return readFile(path).catch(whenMissing(undefined));
}
