/** Books are full of marks that no key types, and Ukrainian keyboards have a second apostrophe. */
const APOSTROPHE = /['‘’‚‛ʼ]/g;
const QUOTATION_MARK = /["“”„‟]/g;

/** As they stand on every keyboard. */
export const withPlainQuotationMarks = (words: string): string =>
  words.replace(APOSTROPHE, "'").replace(QUOTATION_MARK, '"');

/** A pattern that finds words however their quotation marks are written. Null for words without any, which are found as they stand. */
export function withAnyQuotationMarks(words: string): string | null {
  if (!/['"ʼ]/.test(words)) return null;
  return words
    .split(/(['"ʼ])/)
    .map((part) =>
      part === '"' ? QUOTATION_MARK.source : /^['ʼ]$/.test(part) ? APOSTROPHE.source : RegExp.escape(part),
    )
    .join('');
}
