import { createHash, type Hash } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { open, rm, truncate } from 'node:fs/promises';
import { retry } from '../../lib/async/timing.ts';
import { PAGE_FOR_FILE } from '../../lib/connection-failure.ts';
import { errorCode } from '../../lib/error-code.ts';
import { type Log, Logger } from './logger.ts';
import { isWebPage } from './network-error.ts';

const DOWNLOAD_CHUNK_BYTES = 262_144;
const PREFIX_READ_BYTES = 1_048_576;
const RETRY_DELAYS_MS = [1_500, 3_000, 6_000, 12_000, 24_000];

/** Trying again would not help. */
export class PermanentDownloadError extends Error {}

/** The source serves nothing. The bytes on disk are as good as before, so another source may go on from them. */
export class DownloadSourceError extends PermanentDownloadError {}

export interface DownloadRequest {
  url: string;
  /** Holds the partial file between attempts and between calls. One download at a time may write it. */
  destination: string;
  /** 0 when the size is open. */
  expectedBytes: number;
  /** The digest is compared as it stands: hexadecimal ones in lower case. */
  checksum: { algorithm: string; encoding: 'hex' | 'base64'; digest: string };
  signal: AbortSignal;
  /** The bytes of the destination that are believed to be good. */
  resumeFromBytes?: number;
  /** Counted from the file's first byte. */
  onProgress?: (receivedBytes: number) => void;
  /** For the headers of each response, never for its body. */
  responseTimeoutMs?: number;
}

/**
 * Fetches a file, goes on where a connection dropped, and proves the whole by its digest. Answers its size. After a
 * failure, what becomes of the bytes on disk is the caller's to decide.
 */
export async function downloadFileResumable(
  request: DownloadRequest,
  { delaysMs = RETRY_DELAYS_MS, log = Logger }: { delaysMs?: readonly number[]; log?: Log } = {},
): Promise<number> {
  const { signal } = request;
  const download = new Download(request, log);
  let attempt = 0;
  const retryable = (error: unknown): boolean => {
    if (signal.aborted || error instanceof PermanentDownloadError || errorCode(error) === 'ENOSPC') return false;
    attempt += 1;
    log.dev(
      `Download interrupted at ${download.received} bytes (attempt ${attempt}/${delaysMs.length + 1}); resuming:`,
      error,
    );
    return true;
  };
  try {
    return await retry(() => download.attempt(), { delaysMs, retryable, signal });
  } catch (error) {
    throw signal.aborted ? new Error('Download cancelled.', { cause: error }) : error;
  }
}

class Download {
  /** The bytes on disk that the hash covers. */
  received: number;
  /** Whether some of them are from before this call, and so may be another file's. */
  #holdsKeptBytes: boolean;
  #hash: Hash;
  readonly #request: DownloadRequest;
  readonly #log: Log;

  constructor(request: DownloadRequest, log: Log) {
    this.#request = request;
    this.#log = log;
    this.received = Math.max(0, request.resumeFromBytes ?? 0);
    this.#holdsKeptBytes = this.received > 0;
    this.#hash = createHash(request.checksum.algorithm);
  }

  async attempt(): Promise<number> {
    const { expectedBytes, checksum, onProgress } = this.#request;
    await this.#hashWhatIsOnDisk();
    // A source would refuse the range behind the end of a file that is kept whole, or is longer than it can be.
    const nothingLeft = expectedBytes > 0 && this.received >= expectedBytes;
    if (!nothingLeft) await this.#downloadRange();
    if (this.#hash.digest(checksum.encoding) === checksum.digest) {
      if (nothingLeft) onProgress?.(this.received);
      return this.received;
    }
    if (!this.#holdsKeptBytes)
      throw new PermanentDownloadError('The downloaded file does not match its expected checksum.');
    await this.#restart();
    throw new Error('The kept partial file did not match its checksum; downloading it again.');
  }

  async #hashWhatIsOnDisk(): Promise<void> {
    this.#hash = createHash(this.#request.checksum.algorithm);
    if (this.received === 0) return;
    try {
      const prefix = createReadStream(this.#request.destination, {
        end: this.received - 1,
        highWaterMark: PREFIX_READ_BYTES,
      });
      for await (const piece of prefix) this.#hash.update(piece);
      if (prefix.bytesRead < this.received) throw new Error('The partial download shrank between attempts.');
      // What lies behind is not covered by the digest, and would stand in the middle of the file.
      await truncate(this.#request.destination, this.received);
    } catch (error) {
      this.#log.dev(`Partial download at ${this.received} bytes is no longer usable; restarting from zero:`, error);
      await this.#restart();
    }
  }

  async #restart(): Promise<void> {
    this.received = 0;
    this.#holdsKeptBytes = false;
    this.#hash = createHash(this.#request.checksum.algorithm);
    await rm(this.#request.destination, { force: true }).catch(() => undefined);
  }

  async #downloadRange(): Promise<void> {
    const { expectedBytes } = this.#request;
    const response = await fetchWithResponseDeadline(this.#request, this.received);
    try {
      if (!response.ok || !response.body)
        throw new DownloadSourceError(`Download failed with HTTP ${response.status}.`);
      if (isWebPage(response)) throw new DownloadSourceError(PAGE_FOR_FILE);
      if (!isAsRequested(response, this.received, expectedBytes))
        throw new PermanentDownloadError(
          'The download source returned a different artifact size or byte range than requested.',
        );
      if (this.received > 0 && response.status !== 206) await this.#restart();
      await this.#append(response.body);
    } catch (error) {
      await response.body?.cancel().catch(() => undefined);
      throw error;
    }
    if (expectedBytes > 0 && this.received !== expectedBytes)
      throw new Error(`Downloaded ${this.received} bytes; expected ${expectedBytes}.`);
  }

  async #append(body: AsyncIterable<Uint8Array>): Promise<void> {
    const { destination, expectedBytes, onProgress } = this.#request;
    await using file = await open(destination, this.received > 0 ? 'a' : 'w', 0o600).catch((cause: unknown) => {
      throw new PermanentDownloadError('The download destination is not writable.', { cause });
    });
    for await (const buffer of body) {
      for (let at = 0; at < buffer.length; at += DOWNLOAD_CHUNK_BYTES) {
        const slice = buffer.subarray(at, at + DOWNLOAD_CHUNK_BYTES);
        if (expectedBytes > 0 && this.received + slice.length > expectedBytes)
          throw new PermanentDownloadError('The downloaded file exceeds its expected byte count.');
        await file.writeFile(slice);
        this.#hash.update(slice);
        this.received += slice.length;
        onProgress?.(this.received);
      }
    }
  }
}

async function fetchWithResponseDeadline(
  { url, signal, responseTimeoutMs = 0 }: DownloadRequest,
  offset: number,
): Promise<Response> {
  const deadline = new AbortController();
  const expire = (): void => deadline.abort(new Error('The download source did not respond in time.'));
  const timer = responseTimeoutMs > 0 ? setTimeout(expire, responseTimeoutMs) : undefined;
  try {
    return await fetch(url, {
      headers: offset > 0 ? { range: `bytes=${offset}-` } : {},
      signal: AbortSignal.any([signal, deadline.signal]),
    });
  } catch (error) {
    if (!deadline.signal.aborted) throw error;
    throw new DownloadSourceError(`The download source did not respond within ${responseTimeoutMs}ms.`, {
      cause: error,
    });
  } finally {
    clearTimeout(timer);
  }
}

function isAsRequested({ status, headers }: Response, offset: number, expectedBytes: number): boolean {
  const fits = (size: string | null | undefined): boolean =>
    !size || expectedBytes <= 0 || Number(size) === expectedBytes;
  if (status !== 206) {
    // The length of an encoded body is not the file's.
    return (headers.get('content-encoding') ?? 'identity') !== 'identity' || fits(headers.get('content-length'));
  }
  const range = /^bytes (\d+)-\d+\/(\d+)$/.exec(headers.get('content-range') ?? '');
  return range !== null && Number(range[1]) === offset && fits(range[2]);
}
