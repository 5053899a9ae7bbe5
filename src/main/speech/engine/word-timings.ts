import type { TimedWord } from '../speech-backend.ts';
import type { RecognitionResult } from './sherpa-library.ts';

/** How models mark the beginning of a word. */
const WORD_START = /^[\s\u2581\u0120]+/;
const SPECIAL_TOKEN = /^<[^<>]*>$/;

/** Puts tokens together to words with their times; undefined where the model doesn't tell them all. */
export function wordsOf(
  { text, tokens = [], timestamps = [], durations = [] }: RecognitionResult,
  chunk: { start: number; end: number },
): TimedWord[] | undefined {
  if (tokens.length === 0) return text.trim() === '' ? [] : undefined;
  if (timestamps.length !== tokens.length || durations.length !== tokens.length)
    return text.trim() === '' ? [] : undefined;
  const words: TimedWord[] = [];
  let beginsWord = true;
  for (const [index, token] of tokens.entries()) {
    if (SPECIAL_TOKEN.test(token.trim())) continue;
    const start = chunk.start + (timestamps[index] ?? NaN);
    const end = Math.min(chunk.end, start + (durations[index] ?? NaN));
    if (!(Number.isFinite(start) && end > start)) return undefined;
    const part = token.replace(WORD_START, '');
    beginsWord ||= part !== token;
    // The mark can stand alone.
    if (part === '') continue;
    const open = words.at(-1);
    if (open && !beginsWord) {
      open.text += part;
      open.end = end;
    } else {
      words.push({ text: part, start, end });
    }
    beginsWord = false;
  }
  return words;
}
