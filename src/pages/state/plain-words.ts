/** A text without the marks of its formatting, for a line that has no room for any. */
export const plainWords = (text: string): string =>
  text
    .replace(/^[\s|:-]+$|^ *(?:```.*|#+ |> |[-*] )/gm, '')
    .replace(/!?\[([^\]]*)\]\([^)]*\)/g, '$1')
    .replace(/[`*]/g, '')
    .replace(/ *\| */g, ' ');
