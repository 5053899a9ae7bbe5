/*
 * Splits a message into segments and turns them into audio one at a time, on request. prepare
 * comes first: it opens the session whose id synthesize needs, and a later prepare or a cancel
 * makes that id stale. Synthesis goes through the shared job queue into a staging file, whose
 * bytes are returned and which is then deleted.
 */
import { randomUUID } from 'node:crypto';
import { rm } from 'node:fs/promises';
import { errorText } from '../../../lib/error-text.ts';
import { normalizeSpeechMarkdown } from '../../../lib/speech/speech-segments.ts';
import type { PlaybackSession, SpeechRuntime, SynthesizedSegment } from '../../../lib/types/speech.ts';
import { Logger } from '../../base/logger.ts';
import { requireBackend, type SpeechContext } from '../speech-context.ts';
import { TtsPlaybackService } from './tts-playback-service.ts';

const SYNTHESIS_TIMEOUT_MS = 45_000;

interface SegmentRequest {
  sessionId: string;
  segmentIndex: number;
  runtime: SpeechRuntime;
  artifactId: string;
  voiceId: string;
}

/** Reads one message aloud, a sentence or two at a time. */
export class ReadAloud {
  readonly #context: SpeechContext;
  readonly #playback = new TtsPlaybackService();

  constructor(context: SpeechContext) {
    this.#context = context;
  }

  /** Ends what was read before. */
  prepare(messageId: string, markdown: string, includeCodeBlocks: boolean): PlaybackSession {
    const segments = normalizeSpeechMarkdown(markdown, includeCodeBlocks);
    // Thrown before the playback is touched, so a message without text leaves the former session
    // as it was.
    if (segments.length === 0) throw new Error('This response has no readable text.');
    const session = this.#playback.prepare(messageId, segments);
    const { sessionId } = session;
    this.#context.emit({ kind: 'playback', playback: { state: 'preparing', sessionId, messageId } });
    return session;
  }

  /**
   * Ends the session only and leaves the queue alone: a waiting job fails once its turn comes, a
   * running one after its synthesis. Without an id it ends whichever session is there.
   */
  cancel(sessionId?: string): boolean {
    return this.#playback.cancel(sessionId);
  }

  async synthesize(request: SegmentRequest): Promise<SynthesizedSegment> {
    const { sessionId, segmentIndex, runtime, artifactId, voiceId } = request;
    const { queue, eviction, models, storage } = this.#context;
    const { text } = this.#playback.segment(sessionId, segmentIndex);
    const artifact = models.require(artifactId, runtime, 'tts');
    const backend = requireBackend(this.#context, runtime);
    // The random part keeps two requests for the same segment from writing to one file.
    const outputPath = storage.stagingFile(`${sessionId}.${segmentIndex}.${randomUUID()}.wav`);
    // Stops the idle timer while there is work; the touch at the end starts it again, after a
    // failure too.
    eviction.clearEvict('tts');
    const facts = { sessionId, segmentIndex, runtime, artifactId };
    Logger.dev('Speech synthesis started', { ...facts, characters: text.length });
    const job = queue.enqueue({
      capability: 'tts',
      runtime,
      run: async (signal) => {
        // It may have been stopped while it waited.
        this.#playback.assertActive(sessionId);
        await backend.synthesize({ artifact, text, voiceId, outputPath }, signal);
      },
    });
    // Counts from the enqueueing, so time spent waiting behind other jobs uses up the 45 seconds
    // as well.
    const timer = setTimeout(
      () => queue.cancel(job.id, 'The synthesis took too long and was cancelled.'),
      SYNTHESIS_TIMEOUT_MS,
    );
    try {
      await job.result;
      // The session may have ended during the synthesis; throwing here also has the audio file
      // removed below.
      this.#playback.assertActive(sessionId);
      return { sessionId, segmentIndex, audio: await this.#playback.consumeAudio(outputPath) };
    } catch (error) {
      // A failed removal is ignored so that the caller gets the error of the synthesis.
      await rm(outputPath, { force: true }).catch(() => undefined);
      Logger.error('Speech synthesis failed', { ...facts, jobId: job.id }, errorText(error));
      throw error;
    } finally {
      clearTimeout(timer);
      eviction.touch('tts', runtime);
    }
  }
}
