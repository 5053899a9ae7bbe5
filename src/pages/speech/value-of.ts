import type { SpeechResult } from '../../lib/types/speech.ts';

/** What a channel of speech answered. A failure is thrown with its sentence. */
export async function valueOf<Value>(answer: Promise<SpeechResult<Value>>): Promise<Value> {
  const result = await answer;
  if (!result.ok) throw new Error(result.error.message);
  return result.value;
}
