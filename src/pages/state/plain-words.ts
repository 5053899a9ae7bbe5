/** Code as it is written, and the marks around other words. Those of a sum or a file pattern belong to the text. */
const MARKS =
  /`([^`\n]*)`|`|(?<!\/)\*{2,}(?!\/)|(?<![\p{L}\p{N}/*])\*(?=[\p{L}\p{N}])|(?<=[\p{L}\p{N}.!?])\*(?![\p{L}\p{N}*])/gu;

/** A text without the marks of its formatting, for a line that has no room for any. Blocks of code stay as they are. */
export const plainWords = (text: string): string =>
  text
    .split(/^ *```[^`\n]*$/m)
    .map((part, at) => (at % 2 ? part : withoutMarks(part)))
    .join('');

const withoutMarks = (text: string): string =>
  text
    .replace(/^[\s|:-]+$|^ *(?:#+ |> |[-*] )/gm, '')
    .replace(/^ *\|.*/gm, cellsInWords)
    .replace(/!?\[([^\]]*)\]\([^)]*\)/g, '$1')
    .replace(/<br *\/?>/gi, ' ')
    .replace(MARKS, '$1');

/** Without a word for it, what stands behind an empty cell would be taken for what belongs there. */
const cellsInWords = (row: string): string =>
  `${row
    .replace(/^ *\||\| *$/g, '')
    .split(/(?<!\\)\|/)
    .map((cell) => cell.trim() || 'empty')
    .join(', ')};`;
