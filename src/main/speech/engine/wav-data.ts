/*
 * Finds the sample data of a WAV file by walking from chunk to chunk within its first 64 KiB, so
 * that the samples can then be read in pieces.
 */
import type { FileHandle } from 'node:fs/promises';

const MAX_HEADER_BYTES = 65_536;

/** Where the samples of a WAV file lie. */
export async function parseWavDataRegion(file: FileHandle): Promise<{ start: number; length: number }> {
  const { size } = await file.stat();
  const buffer = Buffer.alloc(Math.min(size, MAX_HEADER_BYTES));
  const { bytesRead } = await file.read(buffer, 0, buffer.length, 0);
  const header = buffer.subarray(0, bytesRead);
  const nameAt = (offset: number): string => header.toString('latin1', offset, offset + 4);
  if (header.length < 12 || nameAt(0) !== 'RIFF' || nameAt(8) !== 'WAVE')
    throw new Error('The decoded recording is not a valid WAV file.');
  for (let offset = 12; offset + 8 <= header.length;) {
    const length = header.readUInt32LE(offset + 4);
    const start = offset + 8;
    // The stated length can exceed what the file holds, so it is cut at the file's end.
    if (nameAt(offset) === 'data') return { start, length: Math.min(length, size - start) };
    // Chunks are padded to even lengths: one of 5 bytes starting at 20 is followed by the next at
    // 26.
    offset = start + length + (length % 2);
  }
  throw new Error('The decoded recording has no PCM data chunk.');
}
