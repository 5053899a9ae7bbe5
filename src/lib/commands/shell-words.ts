/** A text as one word of a POSIX shell, whatever it holds. */
export function posixWord(text: string): string {
  return /^[\w./=:@%+,-]+$/.test(text) ? text : `'${text.replaceAll("'", `'"'"'`)}'`;
}

/** One literal for PowerShell, to which typographic quotes are quotes as well. */
export function powershellLiteral(text: string): string {
  return `'${text.replace(/['\u2018-\u201b]/g, '$&$&')}'`;
}

const ESCAPED = /\$'((?:[^'\\]|\\.)*)'/gs;
const ESCAPE = /\\(?:x([\da-f]{1,2})|u([\da-f]{1,4})|U([\da-f]{1,8})|([0-7]{1,3}))/gi;

/** A command with the signs that it gives as numbers, as in `$'\x72m'`, written out. */
export function withPlainSigns(command: string): string {
  return command.replace(ESCAPED, (written, text: string) => {
    const plain = withoutNumbers(text);
    return plain === text ? written : posixWord(plain);
  });
}

/** A text as `printf` writes it. */
export const printedText = (text: string): string =>
  withoutNumbers(text).replaceAll('\\n', '\n').replaceAll('\\t', '\t');

const withoutNumbers = (text: string): string =>
  text.replace(ESCAPE, (escape, ...[byte, short, long, octal]: (string | undefined)[]) => {
    const code = octal === undefined ? parseInt(byte ?? short ?? long ?? '', 16) : parseInt(octal, 8);
    return code <= 0x10ffff ? String.fromCodePoint(code) : escape;
  });
