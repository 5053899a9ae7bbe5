import type { SpeechRuntime } from '../../lib/types/speech.ts';
import type { TimedTranscript } from './speech-backend.ts';
import { requireBackend, type SpeechContext } from './speech-context.ts';

export interface TranscriptionRequest {
  runtime: SpeechRuntime;
  artifactId: string;
  audioPath: string;
  /** `auto`, or a language code. */
  language: string;
}

/** Queues a transcription; fails at once when the model can't do it. */
export function enqueueTranscription(
  context: SpeechContext,
  { runtime, artifactId, audioPath, language }: TranscriptionRequest,
): { id: string; result: Promise<string> } {
  const artifact = context.models.require(artifactId, runtime, 'asr');
  const backend = requireBackend(context, runtime);
  context.eviction.clearEvict('asr');
  const job = context.queue.enqueue({
    capability: 'asr',
    runtime,
    run: (signal) => backend.transcribe({ artifact, audioPath, language }, signal),
  });
  const result = job.result
    .finally(() => context.eviction.touch('asr', runtime))
    .then((text) => {
      if (text.trim() === '') throw new Error('The speech runtime returned an empty transcript.');
      return text.trim();
    });
  // A caller may first store that it waits.
  result.catch(() => undefined);
  return { id: job.id, result };
}

/** With the time of each word, where the model tells. An empty text means that nobody speaks. */
export async function transcribeTimed(
  context: SpeechContext,
  { runtime, artifactId, audioPath, language }: TranscriptionRequest,
  signal: AbortSignal,
): Promise<TimedTranscript> {
  signal.throwIfAborted();
  const artifact = context.models.require(artifactId, runtime, 'asr');
  const backend = requireBackend(context, runtime);
  const input = { artifact, audioPath, language };
  context.eviction.clearEvict('asr');
  const job = context.queue.enqueue({
    capability: 'asr',
    runtime,
    run: async (stop) =>
      backend.transcribeTimed ? backend.transcribeTimed(input, stop) : { text: await backend.transcribe(input, stop) },
  });
  const cancel = (): void => void context.queue.cancel(job.id);
  signal.addEventListener('abort', cancel, { once: true });
  try {
    return await job.result;
  } catch (error) {
    signal.throwIfAborted();
    if (isSilence(error)) return { text: '' };
    throw error;
  } finally {
    signal.removeEventListener('abort', cancel);
    context.eviction.touch('asr', runtime);
  }
}

/** Engines refuse a recording in which they find no speech. */
function isSilence(error: unknown): boolean {
  return (
    error instanceof Error && /\b(?:no speech|empty transcript|silen(?:t|ce)|no audio samples)\b/i.test(error.message)
  );
}
