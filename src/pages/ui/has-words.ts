import { plainText } from '../../lib/search/words.ts';

/** Whether a name holds all that was typed, each word anywhere in it. */
export function hasWords(name: string, query: string): boolean {
  const text = plainText(name);
  return plainText(query)
    .split(/\s+/)
    .every((word) => text.includes(word));
}
