/** Books are full of marks that no key types. */
const MARKS: Readonly<Record<string, string>> = { "'": "['‘’‚‛]", '"': '["“”„‟]' };

/** A pattern that finds words however their quotation marks are written. Null for words without any, which are found as they stand. */
export function withAnyQuotationMarks(words: string): string | null {
  if (!/['"]/.test(words)) return null;
  return words
    .split(/(['"])/)
    .map((part) => MARKS[part] ?? RegExp.escape(part))
    .join('');
}
