import { createHash } from 'node:crypto';
import { open, rm } from 'node:fs/promises';
import { PAGE_FOR_FILE } from '../../lib/connection-failure.ts';
import { explainSilence, isNetworkError, isWebPage } from './network-error.ts';
import type { DownloadRequest } from './resumable-download.ts';

interface VerifiedDownload extends Pick<DownloadRequest, 'url' | 'destination' | 'checksum'> {
  /** More than this is not what was asked for. */
  maxBytes: number;
  /** What to say of a file that is too large, and of one with another digest. */
  messages: { tooLarge: string; mismatch: string };
  signal?: AbortSignal | undefined;
  onProgress?: ((received: number) => void) | undefined;
}

/** Fetches a file in one go. One that is not as expected does not stay on the disk. */
export async function fetchVerified(download: VerifiedDownload): Promise<void> {
  const { url, destination, checksum, maxBytes, messages, signal, onProgress } = download;
  const response = await fetch(url, signal ? { signal } : {}).catch((error: unknown) => {
    if (signal?.aborted || !isNetworkError(error)) throw error;
    const words = `${new URL(url).host} could not be reached. Check the connection and try again.`;
    throw new Error(explainSilence(error, words), { cause: error });
  });
  if (!response.ok || !response.body) {
    await response.body?.cancel();
    throw new Error(`Download failed (${response.status}).`);
  }
  if (isWebPage(response)) {
    await response.body.cancel();
    throw new Error(PAGE_FOR_FILE);
  }
  const hash = createHash(checksum.algorithm);
  let received = 0;
  try {
    await using file = await open(destination, 'w', 0o600);
    for await (const chunk of response.body) {
      received += chunk.length;
      if (received > maxBytes) throw new Error(messages.tooLarge);
      hash.update(chunk);
      await file.writeFile(chunk);
      onProgress?.(received);
    }
    if (hash.digest(checksum.encoding) !== checksum.digest) throw new Error(messages.mismatch);
  } catch (error) {
    await rm(destination, { force: true });
    throw error;
  }
}
