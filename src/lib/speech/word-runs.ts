/** Nobody says a word this often in a row; recognition that got stuck does. */
const STUCK_RUN = 4;

/** Ends the endless repetitions that a recognition sometimes falls into at a pause. */
export function collapseRepetitiveArtifacts(transcript: string): string {
  return collapseWordRuns(transcript, STUCK_RUN);
}

/** Leaves the first word of each run of at least `minimum` equal ones; all other white space stays. */
export function collapseWordRuns(text: string, minimum: number): string {
  const parts = text.split(/(\s+)/);
  const words = parts.filter((part, index) => index % 2 === 0 && part !== '');
  if (words.length < minimum) return text;
  let result = '';
  for (let start = 0; start < parts.length;) {
    const key = wordKey(parts[start] ?? '');
    let end = start + 2;
    while (key !== '' && end < parts.length && wordKey(parts[end] ?? '') === key) end += 2;
    const isRun = (end - start) / 2 >= minimum;
    result += parts.slice(start, isRun ? start + 2 : end).join('');
    start = end;
  }
  return result;
}

/** Punctuation and case don't make another word. */
function wordKey(word: string): string {
  return word.toLowerCase().replaceAll(/[^\p{L}\p{N}]/gu, '');
}
