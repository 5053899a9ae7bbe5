/** More at once takes much memory and time before the first sound. */
const MAX_PIECE = 480;

/** Cuts a text between words into pieces that the engine speaks one by one. */
export function splitTtsText(text: string): string[] {
  const trimmed = text.trim();
  if (trimmed.length <= MAX_PIECE) return trimmed === '' ? [] : [trimmed];
  const pieces: string[] = [];
  let open = '';
  const close = (): void => {
    if (open !== '') pieces.push(open);
    open = '';
  };
  for (const word of trimmed.split(/\s+/)) {
    if (word.length > MAX_PIECE) {
      close();
      for (let at = 0; at < word.length; at += MAX_PIECE) pieces.push(word.slice(at, at + MAX_PIECE));
      continue;
    }
    if (open !== '' && open.length + 1 + word.length > MAX_PIECE) close();
    open = open === '' ? word : `${open} ${word}`;
  }
  close();
  return pieces;
}
