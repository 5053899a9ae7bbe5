import { indexedText, plainText, spacedText, splitUnspaced } from './words.ts';

/**
 * What of a search a text carries. An agent searches with whole sentences, so the words that mean nothing by themselves
 * are left out, and a passage needs only a majority of the rest.
 */

const MAX_WORDS = 32;
const MIN_TYPO_LENGTH = 5;
const MAX_TYPO_LENGTH = 64;
/** Counts behind any number of exact words. */
const TYPO_WEIGHT = 0.99;

const WORD = /[\p{L}\p{N}\p{M}]+/gu;

export const FILLER_WORDS: ReadonlySet<string> = new Set(
  (
    'a about after all also an and any are as at be been before but by can could did do does for from had has have how i if in into is it its ' +
    'just me my no not of on or our should so some than that the their them then there these they this those to up us was we were what when ' +
    'where which who why will with would you your'
  ).split(' '),
);

export function queryWords(text: string): string[] {
  return text
    .normalize('NFC')
    .replaceAll('ʼ', "'")
    .toLowerCase()
    .matchAll(WORD)
    .take(MAX_WORDS)
    .map(([word]) => word)
    .toArray();
}

/** The words that carry the query; all of them when it has nothing but filler. */
export function queryConcepts(text: string): string[] {
  const words = queryWords(text).flatMap(splitUnspaced);
  const concepts = words.filter((word) => !FILLER_WORDS.has(word));
  return concepts.length > 0 ? concepts : words;
}

/** Finds every passage that carries any concept, also in another form of the word. */
export function evidenceAnyFtsQuery(query: string): string {
  return queryConcepts(query)
    .map((concept) => {
      const characters = Array.from(concept);
      const isOneWord = !spacedText(concept).includes(' ', 1);
      return prefixTerm(isOneWord && characters.length >= MIN_TYPO_LENGTH ? characters.slice(0, 3).join('') : concept);
    })
    .join(' OR ');
}

/** Every word of the input, the last of which may still be unfinished. Empty when there is nothing to match. */
export function toFtsQuery(input: string): string {
  return queryWords(input).map(prefixTerm).join(' ');
}

function prefixTerm(text: string): string {
  return `"${indexedText(text)}"*`;
}

/** For a LIKE pattern whose escape character is the backslash. */
export function escapeLike(text: string): string {
  return text.replace(/[\\%_]/g, String.raw`\$&`);
}

/** Whether the word begins with the query or differs from it by one character. */
export function matchesWord(query: string, word: string): boolean {
  if (word.startsWith(query)) return true;
  if (query.length < MIN_TYPO_LENGTH || query.length > MAX_TYPO_LENGTH || word.length > MAX_TYPO_LENGTH) return false;
  if (Math.abs(query.length - word.length) > 1) return false;
  let edits = 0;
  let inQuery = 0;
  let inWord = 0;
  while (inQuery < query.length && inWord < word.length) {
    if (query[inQuery] === word[inWord]) {
      inQuery += 1;
      inWord += 1;
      continue;
    }
    edits += 1;
    if (edits > 1) return false;
    if (query.length >= word.length) inQuery += 1;
    if (word.length >= query.length) inWord += 1;
  }
  return edits + (inQuery < query.length || inWord < word.length ? 1 : 0) <= 1;
}

/** The words of a text, each with a space before it: a word begins with another where that one, spaced alike, is found. */
export function spacedWords(text: string): string {
  return queryWords(text).map(plainText).map(spacedText).join('');
}

/** How many of the query's concepts the text carries; one found only through a typo counts a little less. */
export function queryConceptCoverage(raw: string, text: string): number {
  const words = queryWords(text).map(plainText);
  const spaced = spacedWords(text);
  return queryConcepts(raw)
    .map(plainText)
    .reduce((coverage, concept) => {
      if (spaced.includes(spacedText(concept))) return coverage + 1;
      return words.some((word) => matchesWord(concept, word)) ? coverage + TYPO_WEIGHT : coverage;
    }, 0);
}

/** A majority of the concepts, whether found exactly or through a typo. */
export function requiredEvidenceConcepts(conceptCount: number): number {
  return (Math.floor(conceptCount / 2) + 1) * TYPO_WEIGHT;
}
