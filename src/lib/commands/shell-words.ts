/** A text as one word of a POSIX shell, whatever it holds. */
export function posixWord(text: string): string {
  return /^[\w./=:@%+,-]+$/.test(text) ? text : `'${text.replaceAll("'", `'"'"'`)}'`;
}
