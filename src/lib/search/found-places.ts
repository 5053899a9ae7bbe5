import { queryWords } from './query-evidence.ts';
import { HAS_UNSPACED, plainText, spacedText, splitUnspaced } from './words.ts';

/** Where a text answers a query: at whole words, or at the very letters where its script has no spaces. */
export function foundPlaces(text: string, query: string): { from: number; to: number }[] {
  const words = queryWords(query);
  // Of an accent alone nothing is left.
  const wanted = [...words, ...words.flatMap(splitUnspaced)].flatMap((word) => {
    const plain = plainText(word);
    return plain ? { plain, spaced: spacedText(plain) } : [];
  });
  const whole = plainText(text);
  if (!wanted.some(({ plain }) => whole.includes(plain))) return [];
  return [...text.matchAll(/[\p{L}\p{N}\p{M}]+/gu)].flatMap(({ 0: word, index }) => {
    const plain = plainText(word);
    const hit = wanted.find((each) => plain.includes(each.plain) && spacedText(plain).includes(each.spaced))?.plain;
    if (hit === undefined) return [];
    if (!HAS_UNSPACED.test(word)) return { from: index, to: index + word.length };
    const places = [];
    for (let at = plain.indexOf(hit); at !== -1; at = plain.indexOf(hit, at + hit.length))
      places.push({ from: index + writtenLength(word, at), to: index + writtenLength(word, at + hit.length) });
    return places;
  });
}

/** How much of the word is written for so many plain letters, with the signs that belong to the last. */
function writtenLength(word: string, plainLength: number): number {
  let length = plainLength;
  while (length < word.length && plainText(word.slice(0, length + 1)).length <= plainLength) length += 1;
  return length;
}
