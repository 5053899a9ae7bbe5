import type { Spellchecker } from './create-page-api.ts';

const LETTERS = 'abcdefghijklmnopqrstuvwxyz';

/** Checks English words against a list of all their forms. The list is fetched for the first question; until it is there every word passes. */
export class WordList implements Spellchecker {
  readonly #fetchList: () => Promise<string>;
  #words: ReadonlySet<string> | null = null;
  #fetching = false;

  constructor(fetchList: () => Promise<string>) {
    this.#fetchList = fetchList;
  }

  isMisspelled(word: string): boolean {
    if (this.#words) return !this.#knows(plain(word));
    if (!this.#fetching) {
      this.#fetching = true;
      this.#fetchList().then((list) => { this.#words = new Set(list.split('\n')); }, () => undefined);
    }
    return false;
  }

  /** Words that are one slip away, the likeliest slip first. */
  suggestions(word: string): string[] {
    const typed = plain(word);
    const isCapital = typed !== typed.toLowerCase();
    const near = [...slips(typed.toLowerCase())].flatMap((slip) => [slip, capitalised(slip)]).filter((each) => this.#words?.has(each));
    return [...new Set(near.map((each) => (isCapital ? capitalised(each) : each)))];
  }

  /** Sentences and headings capitalise what the list has in small letters. */
  #knows(word: string): boolean {
    const words = this.#words;
    if (!words) return true;
    const small = word.toLowerCase();
    const isShouted = word.length > 1 && word === word.toUpperCase();
    return words.has(word) || (word === capitalised(small) && words.has(small)) || (isShouted && (words.has(small) || words.has(capitalised(small))))
      || (word.endsWith("'s") && this.#knows(word.slice(0, -2)));
  }
}

const plain = (word: string): string => word.replaceAll('’', "'");
const capitalised = (word: string): string => word.charAt(0).toUpperCase() + word.slice(1);

/** Two letters in the wrong order, one too many, one missing, one wrong. */
function* slips(word: string): Generator<string> {
  const places = Array.from(word, (_, at) => [word.slice(0, at), word.slice(at)] as const);
  for (const [before, [first = '', second = '', ...rest]] of places) if (second) yield before + second + first + rest.join('');
  for (const [before, after] of places) yield before + after.slice(1);
  for (const [before, after] of [...places, [word, ''] as const]) for (const letter of `${LETTERS}'`) yield before + letter + after;
  for (const [before, after] of places) for (const letter of LETTERS) yield before + letter + after.slice(1);
}
