import { rm } from 'node:fs/promises';
import { runFfmpeg } from '../run-ffmpeg.ts';

export const decodedPathOf = (source: string): string => `${source}.decoded.wav`;

/** Writes a recording beside itself as what the engines read: one channel, 16,000 samples a second, 16 bits each. */
export async function decodeToWav(source: string, signal?: AbortSignal): Promise<string> {
  const output = decodedPathOf(source);
  try {
    await runFfmpeg(['-i', source, '-ac', '1', '-ar', '16000', '-c:a', 'pcm_s16le', output], signal);
  } catch (error) {
    await rm(output, { force: true });
    if (signal?.aborted) throw new Error('Speech operation cancelled.', { cause: error });
    throw error;
  }
  return output;
}
