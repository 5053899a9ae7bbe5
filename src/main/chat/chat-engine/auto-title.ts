/** A title from the first message itself, or an empty text. */
export function deriveTitleFromText(text: string): string {
  return text.trim().split('\n', 1)[0]?.trim().slice(0, 60) ?? '';
}
