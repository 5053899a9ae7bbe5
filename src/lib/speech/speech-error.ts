import { errorText } from '../error-text.ts';
import type { SpeechError, SpeechErrorCode, SpeechResult } from '../types/speech.ts';

/** The most audio that a page may send at once. */
export const MAX_SPEECH_CHUNK_BYTES = 524_288;

/** A failure whose classification is known where it happens. */
export class SpeechFailure extends Error {
  readonly error: SpeechError;

  constructor(error: SpeechError) {
    super(error.message);
    this.name = 'SpeechFailure';
    this.error = error;
  }
}

/** The first that a message contains tells its kind. */
const CODES_BY_WORDS: readonly (readonly [words: string, code: SpeechErrorCode])[] = [
  ['stale', 'capture-session-stale'],
  ['disk space', 'insufficient-disk'],
  ['checksum', 'checksum-mismatch'],
  ['not qualified', 'model-not-qualified'],
  ['not installed', 'model-unavailable'],
  ['incompatible', 'model-incompatible'],
  ['not found', 'not-found'],
  ['cancel', 'cancelled'],
  ['download', 'download-failed'],
];

/** What a page is told of a failure; `fallback` names one whose words say nothing. */
export function speechError(cause: unknown, fallback: SpeechErrorCode = 'backend-failed'): SpeechError {
  if (cause instanceof SpeechFailure) return cause.error;
  const message = errorText(cause);
  const lower = message.toLowerCase();
  const code =
    cause instanceof RangeError
      ? 'invalid-request'
      : (CODES_BY_WORDS.find(([words]) => lower.includes(words))?.[1] ?? fallback);
  return { code, message, retryable: code !== 'invalid-request' && code !== 'model-incompatible' };
}

/** Never rejects. */
export async function speechResult<Value>(operation: () => Value | Promise<Value>): Promise<SpeechResult<Value>> {
  try {
    return { ok: true, value: await operation() };
  } catch (error) {
    return { ok: false, error: speechError(error) };
  }
}
