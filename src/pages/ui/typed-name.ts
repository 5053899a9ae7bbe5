import { plainText } from '../../lib/search/words.ts';

/** Letters that follow each other faster are one name. */
const TYPING_MS = 700;

/** What is typed on the lines of a list, which leads to the next one that begins so. */
export class TypedName {
  #name = '';
  #at = -Infinity;

  /** The place of that line, from the top again after the last one. A letter that is repeated goes from one to the next. */
  lead(names: readonly string[], index: number, letter: string): number {
    const now = performance.now();
    this.#name = now - this.#at < TYPING_MS ? this.#name + letter : letter;
    this.#at = now;
    const typed = plainText(this.#name);
    const [first = ''] = typed;
    const isOneLetter = typed === first.repeat(typed.length);
    const matches = (name: string) => plainText(name).startsWith(isOneLetter ? first : typed);
    const next = names.findIndex((name, place) => place >= index + Number(isOneLetter) && matches(name));
    return next < 0 ? names.findIndex(matches) : next;
  }
}
