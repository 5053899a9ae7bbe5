/*
 * Derives a short, one-line title from the text of a memory.
 */
import { cutText } from '../text-bounds.ts';

const TITLE_LENGTH = 80;

/** The first sentence, whole words only. */
export function memoryTitleFrom(content: string): string {
  const text = content.replace(/\s+/g, ' ').trim();
  // The mark must follow at least eight characters: "Hi. Use tabs." gives "Hi. Use tabs".
  const sentence = /^.{8,}?[.!?](?=\s|$)/.exec(text)?.[0].replace(/[.!?]+$/, '') ?? text;
  if (sentence.length <= TITLE_LENGTH) return sentence;
  const cut = cutText(sentence, TITLE_LENGTH - 1);
  return `${cut.includes(' ') ? cut.replace(/\s+\S*$/, '') : cut}…`;
}
