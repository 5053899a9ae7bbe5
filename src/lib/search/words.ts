import { withPlainMarks } from './quotation-marks.ts';

/**
 * What counts as a word, for all that is searched. The database's index finds words by the spaces and marks between them, and takes
 * vowel signs for such marks; so it is given a text with invisible bounds where its script has none.
 */

const BOUND = '\u001F';
/** A letter of a script without spaces: each is found by itself, and a word as a row of them. */
export const UNSPACED = String.raw`[[\p{scx=Han}\p{scx=Hira}\p{scx=Kana}\p{scx=Thai}\p{scx=Laoo}\p{scx=Khmr}\p{scx=Mymr}\p{scx=Tibt}]&&[\p{L}\p{N}]]`;
export const HAS_UNSPACED = new RegExp(UNSPACED, 'v');
const AROUND_UNSPACED = new RegExp(
  String.raw`(?<=[\p{L}\p{N}\p{M}])(?=${UNSPACED})|(?<=${UNSPACED}\p{M}*)(?=[\p{L}\p{N}])`,
  'gv',
);
/** "The", also behind "and", "so", "with", "as" or "for". */
const ARABIC_ARTICLE = /(?<![\p{L}\p{N}\p{M}])(?:[وفبك]?ا\p{M}*ل|لل)(?=\p{L})/gu;
/** Written or left out as one likes. */
const OPTIONAL_SIGN = /[[\p{scx=Arab}\p{scx=Hebr}]&&\p{M}]|\u0640/gv;
const ACCENT = /[\u0300-\u036F]/g;
/** Other signs go into the index as private letters, since it takes nothing but letters and numbers. */
const SIGN = /[[\u0590-\u1DFF]&&\p{M}]/gv;
const PRIVATE_SIGN = /[\uE090-\uF8FF]/g;
const TO_PRIVATE = 0xdb00;

const shift = (by: number) => (letter: string) => String.fromCharCode(letter.charCodeAt(0) + by);

/** Digits and letters that also stand on plain keys: the first of a row, what it is there, and how many follow each other. */
const PLAIN_ROWS = [
  ['٠', '0', 10],
  ['۰', '0', 10],
  ['０', '0', 10],
  ['Ａ', 'A', 26],
  ['ａ', 'a', 26],
] as const;
/** Katakana of half the width, whose voiced letters are two signs. */
const HALF_WIDTH = Array.from({ length: 56 }, (_, at) => shift(at)('ｦ'))
  .flatMap((letter) => [`${letter}ﾞ`, `${letter}ﾟ`, letter])
  .map((letter) => [letter, letter.normalize('NFKC')] as const)
  .filter(([, plain]) => plain.length === 1);
/** Letters that many have no key for or don't bother with, and what they write instead. */
const OTHER_SPELLINGS: readonly (readonly [letter: string, plain: string])[] = [
  ...Object.entries({ œ: 'oe', Œ: 'OE', æ: 'ae', Æ: 'AE', ß: 'ss', ı: 'i', đ: 'd', Đ: 'D', ł: 'l', Ł: 'L' }),
  ...Object.entries({ ø: 'o', Ø: 'O', ʼ: "'" }),
  ...Object.entries({ أ: 'ا', إ: 'ا', آ: 'ا', ؤ: 'و', ئ: 'ي', ى: 'ي', ة: 'ه' }),
  ...PLAIN_ROWS.flatMap(([letter, plain, count]) =>
    Array.from({ length: count }, (_, at) => [shift(at)(letter), shift(at)(plain)] as const),
  ),
  ...HALF_WIDTH,
];
/** The index overlooks these accents. One behind the first plain letter tells which letter was written. */
const MARKS = '\u032D\u032E\u0330';
const TO_PLAIN = new Map<string, string>();
const FROM_PLAIN = new Map<string, string>();
for (const [letter, plain] of OTHER_SPELLINGS) {
  const marked = Array.from(MARKS, (mark) => plain.charAt(0) + mark + plain.slice(1)).find(
    (each) => !FROM_PLAIN.keys().some((known) => known.startsWith(each)),
  );
  if (!marked) throw new Error(`No mark is left for ${letter}`);
  TO_PLAIN.set(letter, marked);
  FROM_PLAIN.set(marked, letter);
}
const SPELLED = new RegExp([...TO_PLAIN.keys()].join('|'), 'g');
const MARKED = new RegExp([...FROM_PLAIN.keys()].join('|'), 'g');
/** Greek, Cyrillic and Vietnamese letters, whose accents the index overlooks only where they stand by themselves. */
const ACCENTED = /[\u0370-\u052F\u1EA0-\u1EF9]/g;

const respelled = (text: string): string => text.replace(SPELLED, (letter) => TO_PLAIN.get(letter) ?? letter);

/** The text as the index reads it; most are the same. */
export function indexedText(text: string): string {
  if (!/[\u0300-\u1FFF\u2E80-\uFFFFßæÆœŒıđĐłŁøØʼ]/.test(text)) return text;
  return respelled(text.normalize('NFC'))
    .replaceAll(BOUND, '')
    .replace(/\p{Co}/gu, ' ')
    .replace(OPTIONAL_SIGN, '')
    .replace(ARABIC_ARTICLE, `$&${BOUND}`)
    .replace(AROUND_UNSPACED, BOUND)
    .replace(SIGN, shift(TO_PRIVATE))
    .replace(ACCENTED, (letter) => letter.normalize('NFD'));
}

/** An excerpt of an indexed text, for people. */
export function readableText(indexed: string): string {
  return indexed
    .replaceAll(BOUND, '')
    .replace(PRIVATE_SIGN, shift(-TO_PRIVATE))
    .replace(MARKED, (marked) => FROM_PLAIN.get(marked) ?? marked)
    .normalize('NFC');
}

/** In small letters and without accents, as people type it: "İstanbul" is "istanbul", "Übersicht" "ubersicht", "l’œuvre" "l'oeuvre". */
export function plainText(text: string): string {
  if (!/[^\0-\x7F]/.test(text)) return text.toLowerCase();
  return respelled(withPlainMarks(text.normalize('NFC')))
    .normalize('NFD')
    .replace(ACCENT, '')
    .replace(OPTIONAL_SIGN, '')
    .toLowerCase()
    .normalize('NFC');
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
