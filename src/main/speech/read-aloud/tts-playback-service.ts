import { randomUUID } from 'node:crypto';
import { readFile, rm } from 'node:fs/promises';
import type { PlaybackSession, SpeechSegment } from '../../../lib/types/speech.ts';

/** The one message that is being read aloud. */
export class TtsPlaybackService {
  #session: PlaybackSession | undefined;

  /** Ends what was read before. */
  prepare(messageId: string, segments: readonly SpeechSegment[]): PlaybackSession {
    this.#session = { sessionId: randomUUID(), messageId, segments: structuredClone([...segments]) };
    return structuredClone(this.#session);
  }

  assertActive(sessionId: string): void {
    if (this.#session?.sessionId !== sessionId) throw new Error('Playback session is stale.');
  }

  segment(sessionId: string, index: number): SpeechSegment {
    this.assertActive(sessionId);
    const segment = this.#session?.segments[index];
    if (!segment) throw new Error('Playback segment was not found.');
    return { ...segment };
  }

  /** Answers whether there was one to end. */
  cancel(sessionId?: string): boolean {
    if (!this.#session || (sessionId !== undefined && sessionId !== this.#session.sessionId)) return false;
    this.#session = undefined;
    return true;
  }

  /** The file's content; the file is gone afterwards. */
  async consumeAudio(path: string): Promise<Uint8Array> {
    try {
      return await readFile(path);
    } finally {
      await rm(path, { force: true });
    }
  }
}
