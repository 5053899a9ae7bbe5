import { normalizeInPlace } from './index/thread-index-format.ts';

const DIMENSIONS = 64;

/** Stands in for a model: texts that share words lie close to each other. */
export function embedWords(text: string): Float32Array<ArrayBuffer> {
  const vector = new Float32Array(DIMENSIONS);
  for (const [word] of text.toLowerCase().matchAll(/[a-z]{3,}/g)) {
    const place = Array.from(word).reduce((hash, character) => (hash * 31 + character.charCodeAt(0)) % 9973, 7);
    vector[place % DIMENSIONS] = (vector[place % DIMENSIONS] ?? 0) + 1;
  }
  normalizeInPlace(vector);
  return vector;
}
