/** Books are full of marks that no key types, and Ukrainian keyboards have a second apostrophe. */
const APOSTROPHE = /['‘’‚‛ʼ]/g;
const QUOTATION_MARK = /["“”„‟]/g;

/** French numbers and signs have spaces that hold a line together, Japanese keyboards have a wide one. */
const SPACE = /[ \u00A0\u202F\u3000]/g;

/** Quotation marks and spaces as they stand on every keyboard. */
export const withPlainMarks = (words: string): string =>
  words.replace(APOSTROPHE, "'").replace(QUOTATION_MARK, '"').replace(SPACE, ' ');

/** Whether words may be written with other marks than those that were typed. */
export const hasQuotationMarks = (words: string): boolean => /['"ʼ]/.test(words);

/** Between two lines of one paragraph, also of a quoted one. */
const LINE_BREAK = String.raw`[ \t]*\r?\n[ \t>]*`;

type PatternOfLetters = (letters: string) => string;

/** A pattern that finds words however their quotation marks, spaces and accents are stored, for this language and for ripgrep. */
export const patternOf = (words: string, letters: PatternOfLetters = RegExp.escape): string =>
  patternWith(words, SPACE.source, letters);

/** The same for words that a paragraph may have on two lines. */
export const patternOverLines = (words: string, letters: PatternOfLetters = RegExp.escape): string =>
  patternWith(words, `(?:${SPACE.source}|${LINE_BREAK})`, letters);

const patternWith = (words: string, space: string, letters: PatternOfLetters): string =>
  // An accent may be stored by itself, which nobody sees.
  [...new Set(['NFC', 'NFD'].map((form) => patternIn(words.normalize(form), space, letters)))].join('|');

const patternIn = (words: string, space: string, letters: PatternOfLetters): string =>
  words
    .split(/(['"ʼ \u00A0\u202F\u3000])/)
    .map((part, index) => {
      // Older ones know no escaped stroke.
      if (index % 2 === 0) return letters(part).replaceAll(String.raw`\/`, '/');
      return part === '"' ? QUOTATION_MARK.source : hasQuotationMarks(part) ? APOSTROPHE.source : space;
    })
    .join('');
