import { lazy } from '../async/lazy.ts';

/** A longer menu helps nobody. */
export const MAX_SUGGESTIONS = 5;
const LETTERS = 'abcdefghijklmnopqrstuvwxyz';

/** Checks English words against a sorted list of all their forms, one a line. The list is fetched for the first question; until it is there every word passes. */
export class WordList {
  /** Never rejects: without a list every word passes. */
  readonly load: () => Promise<void>;
  #words: SortedLines | null = null;

  constructor(fetchList: () => Promise<string>) {
    this.load = lazy(() =>
      fetchList().then(
        (list) => {
          this.#words = new SortedLines(list);
        },
        () => undefined,
      ),
    );
  }

  isMisspelled(word: string): boolean {
    void this.load();
    return !this.#knows(plain(word));
  }

  /** Words that are one slip away, the likeliest slip first. */
  suggestions(word: string): string[] {
    const typed = plain(word);
    const isCapital = typed !== typed.toLowerCase();
    const near = [...slips(typed.toLowerCase())]
      .flatMap((slip) => [slip, capitalised(slip)])
      .filter((each) => this.#words?.has(each));
    return [...new Set(near.map((each) => (isCapital ? capitalised(each) : each)))];
  }

  /** Sentences and headings capitalise what the list has in small letters. */
  #knows(word: string): boolean {
    const words = this.#words;
    if (!words) return true;
    const small = word.toLowerCase();
    const isShouted = word.length > 1 && word === word.toUpperCase();
    return (
      words.has(word) ||
      (word === capitalised(small) && words.has(small)) ||
      (isShouted && (words.has(small) || words.has(capitalised(small)))) ||
      (word.endsWith("'s") && this.#knows(word.slice(0, -2)))
    );
  }
}

/** Searched as the text it is: taking a hundred thousand lines apart would hold up the key that asked first. */
class SortedLines {
  readonly #text: string;

  constructor(text: string) {
    this.#text = text;
  }

  has(wanted: string): boolean {
    const text = this.#text;
    // Both stand on line breaks, or just outside the text.
    let [low, high] = [-1, text.length];
    while (low < high) {
      const before = text.lastIndexOf('\n', (low + high) >> 1);
      const next = text.indexOf('\n', before + 1);
      const after = next < 0 ? text.length : next;
      const line = text.slice(before + 1, after);
      if (line === wanted) return true;
      if (line < wanted) low = after;
      else high = before;
    }
    return false;
  }
}

const plain = (word: string): string => word.replaceAll('’', "'");
const capitalised = (word: string): string => word.charAt(0).toUpperCase() + word.slice(1);

/** Two letters in the wrong order, one too many, one missing, one wrong. */
function* slips(word: string): Generator<string> {
  const places = Array.from(word, (_, at) => [word.slice(0, at), word.slice(at)] as const);
  for (const [before, [first = '', second = '', ...rest]] of places)
    if (second) yield before + second + first + rest.join('');
  for (const [before, after] of places) yield before + after.slice(1);
  for (const [before, after] of [...places, [word, ''] as const])
    for (const letter of `${LETTERS}'`) yield before + letter + after;
  for (const [before, after] of places) for (const letter of LETTERS) yield before + letter + after.slice(1);
}
