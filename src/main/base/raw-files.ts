import { appendFileSync } from 'node:fs';
import { appendFile, type FileHandle, open, rm, stat } from 'node:fs/promises';
import { dirname } from 'node:path';
import { KeyedQueue } from '../../lib/async/keyed-queue.ts';
import { isMissing } from '../../lib/error-code.ts';
import { atomicWrite, ensureDir } from './stored-files.ts';

const NEWLINE = 10;

/** The complete lines after an offset. */
export interface RawTail {
  content: string;
  /** Where the next read goes on. */
  nextByte: number;
  /** The file's length now; smaller than before when it was rewritten. */
  size: number;
}

export interface RawChunk {
  buffer: Buffer;
  bytesRead: number;
  nextByte: number;
  size: number;
}

/**
 * Text files that grow. All writes to one file form one queue: no append overtakes another, and neither a rewrite nor
 * a deletion races an append. Paths are absolute.
 */
export class RawFiles {
  private readonly appendQueues = new KeyedQueue();
  private readonly waitingAppends = new Map<string, { text: string; written: Promise<void> }>();
  /** Folders created by this process, so that a busy log doesn't create its own with every line. */
  private readonly createdDirectories = new Set<string>();

  /** What comes while the file is busy is written in one go. */
  append(path: string, text: string): Promise<void> {
    const waiting = this.waitingAppends.get(path);
    if (waiting) {
      waiting.text += text;
      return waiting.written;
    }
    const batch = { text, written: Promise.resolve() };
    this.waitingAppends.set(path, batch);
    batch.written = this.appendQueues.run(path, () => {
      if (this.waitingAppends.get(path) === batch) this.waitingAppends.delete(path);
      return this.appendNow(path, batch.text);
    });
    return batch.written;
  }

  /** Like `append`, but answers nothing when the system has the text already, as it has unless the file is busy. */
  appendAtOnce(path: string, text: string): Promise<void> | undefined {
    if (this.appendQueues.has(path)) return this.append(path, text);
    try {
      appendFileSync(path, text, { mode: 0o600 });
      return undefined;
    } catch (error) {
      if (!isMissing(error)) throw error;
      return this.append(path, text);
    }
  }

  replace(path: string, text: string): Promise<void> {
    return this.runAfterAppends(path, () => this.write(path, text));
  }

  remove(path: string): Promise<void> {
    return this.runAfterAppends(path, () => rm(path, { force: true }));
  }

  /** Settles once every write given so far is over. */
  drain(path: string): Promise<void> {
    return this.appendQueues.settled(path);
  }

  /** `build` gets the complete lines after the offset and answers the whole new file, or null to leave it alone. */
  rewriteFrom(
    path: string,
    offset: number,
    build: (tail: string) => string | null | Promise<string | null>,
  ): Promise<void> {
    return this.runAfterAppends(path, async () => {
      const text = await build((await this.readTail(path, offset))?.content ?? '');
      if (text !== null) await this.write(path, text);
    });
  }

  readTail(path: string, offset: number): Promise<RawTail | null> {
    return withFile(path, async (file, size) => {
      if (offset >= size) return { content: '', nextByte: size, size };
      const bytes = await readRange(file, offset, size - offset);
      const complete = bytes.subarray(0, bytes.lastIndexOf(NEWLINE) + 1);
      return { content: complete.toString('utf8'), nextByte: offset + complete.length, size };
    });
  }

  readChunk(path: string, offset: number, length: number): Promise<RawChunk | null> {
    return withFile(path, async (file, size) => {
      const buffer =
        length <= 0 || offset >= size
          ? Buffer.alloc(0)
          : await readRange(file, offset, Math.min(length, size - offset));
      return { buffer, bytesRead: buffer.length, nextByte: offset + buffer.length, size };
    });
  }

  async size(path: string): Promise<number | null> {
    try {
      return (await stat(path)).size;
    } catch (error) {
      if (isMissing(error)) return null;
      throw error;
    }
  }

  /** An append that comes later must not join those before the job. */
  private runAfterAppends(path: string, job: () => Promise<void>): Promise<void> {
    this.waitingAppends.delete(path);
    return this.appendQueues.run(path, job);
  }

  private async appendNow(path: string, text: string): Promise<void> {
    const folder = dirname(path);
    if (!this.createdDirectories.has(folder)) await this.createFolder(folder);
    try {
      await appendFile(path, text, { mode: 0o600 });
    } catch (error) {
      if (!isMissing(error)) throw error;
      await this.createFolder(folder);
      await appendFile(path, text, { mode: 0o600 });
    }
  }

  private async write(path: string, text: string): Promise<void> {
    await ensureDir(dirname(path));
    await atomicWrite(path, text);
  }

  private async createFolder(folder: string): Promise<void> {
    await ensureDir(folder);
    this.createdDirectories.add(folder);
  }
}

async function withFile<T>(path: string, read: (file: FileHandle, size: number) => Promise<T>): Promise<T | null> {
  let file: FileHandle;
  try {
    file = await open(path, 'r');
  } catch (error) {
    if (isMissing(error)) return null;
    throw error;
  }
  try {
    return await read(file, (await file.stat()).size);
  } finally {
    await file.close();
  }
}

/** Fewer bytes only when the file has shrunk meanwhile. */
export async function readRange(file: FileHandle, start: number, length: number): Promise<Buffer> {
  const buffer = Buffer.allocUnsafe(length);
  let filled = 0;
  while (filled < length) {
    const { bytesRead } = await file.read(buffer, filled, length - filled, start + filled);
    if (bytesRead === 0) break;
    filled += bytesRead;
  }
  return buffer.subarray(0, filled);
}
