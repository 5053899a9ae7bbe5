/**
 * What counts as a word, for all that is searched. The database's index finds words by the spaces and marks between them, and takes
 * vowel signs for such marks; so it is given a text with invisible bounds where its script has none.
 */

const BOUND = '\u001F';
/** A letter of a script without spaces: each is found by itself, and a word as a row of them. */
const UNSPACED = String.raw`[[\p{scx=Han}\p{scx=Hira}\p{scx=Kana}\p{scx=Thai}\p{scx=Laoo}\p{scx=Khmr}\p{scx=Mymr}\p{scx=Tibt}]&&[\p{L}\p{N}]]`;
export const HAS_UNSPACED = new RegExp(UNSPACED, 'v');
const AROUND_UNSPACED = new RegExp(
  String.raw`(?<=[\p{L}\p{N}\p{M}])(?=${UNSPACED})|(?<=${UNSPACED}\p{M}*)(?=[\p{L}\p{N}])`,
  'gv',
);
/** "The", also behind "and", "so", "with", "as" or "for". */
const ARABIC_ARTICLE = /(?<![\p{L}\p{N}\p{M}])(?:[وفبك]?ال|لل)(?=\p{L})/gu;
/** Written or left out as one likes. */
const OPTIONAL_SIGN = /[[\p{scx=Arab}\p{scx=Hebr}]&&\p{M}]|\u0640/gv;
const ACCENT = /[\u0300-\u036F]/g;
/** Other signs go into the index as private letters, since it takes nothing but letters and numbers. */
const SIGN = /[[\u0590-\u1DFF]&&\p{M}]/gv;
const PRIVATE_SIGN = /[\uE090-\uF8FF]/g;
const TO_PRIVATE = 0xdb00;

const shift = (by: number) => (letter: string) => String.fromCharCode(letter.charCodeAt(0) + by);

/** The text as the index reads it; most are the same. */
export function indexedText(text: string): string {
  if (!/[\u0300-\u1FFF\u2E80-\uFFFF]/.test(text)) return text;
  return text
    .normalize('NFC')
    .replaceAll(BOUND, '')
    .replace(/\p{Co}/gu, ' ')
    .replace(OPTIONAL_SIGN, '')
    .replace(ARABIC_ARTICLE, `$&${BOUND}`)
    .replace(AROUND_UNSPACED, BOUND)
    .replace(SIGN, shift(TO_PRIVATE));
}

/** An excerpt of an indexed text, for people. */
export function readableText(indexed: string): string {
  return indexed.replaceAll(BOUND, '').replace(PRIVATE_SIGN, shift(-TO_PRIVATE));
}

/** In small letters and without accents, as people type it: "İstanbul" is "istanbul", "Übersicht" "ubersicht". */
export function plainText(text: string): string {
  if (!/[^\0-\x7F]/.test(text)) return text.toLowerCase();
  return text.normalize('NFD').replace(ACCENT, '').replace(OPTIONAL_SIGN, '').toLowerCase().normalize('NFC');
}

/** With a space before each word that the index knows. */
export function spacedText(text: string): string {
  return ` ${indexedText(text).replaceAll(BOUND, ' ')}`;
}

let segmenter: Intl.Segmenter | undefined;

/**
 * The words of a row of letters without spaces, as far as its language is known. One letter alone says little, and so does what
 * Japanese writes in hiragana.
 */
export function splitUnspaced(word: string): string[] {
  if (!HAS_UNSPACED.test(word)) return [word];
  segmenter ??= new Intl.Segmenter(undefined, { granularity: 'word' });
  const words = Array.from(segmenter.segment(word), ({ segment }) => segment).filter(
    (each) => each.length > 1 && !/^\p{scx=Hira}+$/u.test(each),
  );
  return words.length > 0 ? words : [word];
}
