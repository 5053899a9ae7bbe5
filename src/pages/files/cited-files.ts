import type { PageApi } from '../../lib/ipc/page-api.ts';
import { keyOfPlace, reach, type FilePlace } from '../state/file-place.ts';

const GATHER_MS = 40;
const MOST_AT_ONCE = 200;

/** What an answer names in code letters is often a file. Whether it is one is asked for many names at once. */
export class CitedFiles {
  readonly #api: PageApi;
  readonly #answers = new Map<string, Promise<string | null>>();
  #waiting = new Map<string, { place: FilePlace; names: Map<string, (path: string | null) => void> }>();
  #timer: ReturnType<typeof setTimeout> | undefined;

  constructor(api: PageApi) {
    this.#api = api;
  }

  /** The path of the file in the folder, or null. */
  find(place: FilePlace, name: string): Promise<string | null> {
    const key = `${keyOfPlace(place)} ${name}`;
    const known =
      this.#answers.get(key) ??
      new Promise<string | null>((resolve) => {
        const waiting = this.#waiting.get(keyOfPlace(place)) ?? { place, names: new Map() };
        waiting.names.set(name, resolve);
        this.#waiting.set(keyOfPlace(place), waiting);
        if (this.#timer === undefined) this.#timer = setTimeout(() => this.#ask(), GATHER_MS);
      });
    this.#answers.set(key, known);
    // A file may be written after it was first spoken of.
    void known.then((path) => {
      if (path === null) this.#answers.delete(key);
    });
    return known;
  }

  #ask(): void {
    this.#timer = undefined;
    const asked = [...this.#waiting.values()];
    this.#waiting = new Map();
    for (const { place, names } of asked) {
      const { api, projectId, rest } = reach(this.#api, place);
      const all = [...names.keys()];
      for (let from = 0; from < all.length; from += MOST_AT_ONCE) {
        const some = all.slice(from, from + MOST_AT_ONCE);
        api.invoke('projectFiles:resolveCitations', projectId, some, ...rest).then(
          (found) => some.forEach((name) => names.get(name)?.(found[name] ?? null)),
          () => some.forEach((name) => names.get(name)?.(null)),
        );
      }
    }
  }
}

/** `src/a.ts`, `a.ts:12`, `Été (2).md`: names with an ending, and without the signs that no system takes into a name. */
const FILE = /^((?:[^\\/:*?"<>|\p{Cc}]+[\\/])*[^\\/:*?"<>|\p{Cc}]*\.[A-Za-z]\w{0,9})(?::\d+(?:[-:]\d+)?)?$/u;

/** The file a word may name, without the line it points to. */
export const fileNameIn = (text: string): string | undefined => (text.length < 260 ? FILE.exec(text)?.[1] : undefined);

/** The line itself, or the first of some: `a.ts:12`, `a.ts#L12-L20`. */
export function lineIn(text: string): number | undefined {
  const line = /(?::|#L)(\d+)(?:[-:]L?\d+)?$/.exec(text)?.[1];
  return Number(line) || undefined;
}
