/** A text as one word of a POSIX shell, whatever it holds. */
export function posixWord(text: string): string {
  return /^[\w./=:@%+,-]+$/.test(text) ? text : `'${text.replaceAll("'", `'"'"'`)}'`;
}

/** One literal for PowerShell, to which typographic quotes are quotes as well. */
export function powershellLiteral(text: string): string {
  return `'${text.replace(/['\u2018-\u201b]/g, '$&$&')}'`;
}
