/** Books are full of marks that no key types, and Ukrainian keyboards have a second apostrophe. */
const APOSTROPHE = "['‘’‚‛ʼ]";
const MARKS: Readonly<Record<string, string>> = { "'": APOSTROPHE, ʼ: APOSTROPHE, '"': '["“”„‟]' };

/** A pattern that finds words however their quotation marks are written. Null for words without any, which are found as they stand. */
export function withAnyQuotationMarks(words: string): string | null {
  if (!/['"ʼ]/.test(words)) return null;
  return words
    .split(/(['"ʼ])/)
    .map((part) => MARKS[part] ?? RegExp.escape(part))
    .join('');
}
