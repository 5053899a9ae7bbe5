import { parseRecord } from '../../lib/formats/parse-json.ts';
import type { PageApi } from '../../lib/ipc/page-api.ts';
import { keepText, keysFrom } from '../state/kept-texts.ts';
import { onLeaving } from '../state/leaving.ts';

const PREFIX = 'unsaved-text/';
/** Texts can be long, so they are not written down with every letter. */
const KEEP_MS = 1_000;

export interface UnsavedText {
  text: string;
  /** The state of the file that it began with. */
  revision: string;
}

/** What was typed into the files of one folder, in case the app does not live until it is saved. */
export class UnsavedTexts {
  readonly #prefix: string;
  /** What is written down soon. */
  readonly #waiting = new Map<string, { read: () => UnsavedText; timer: ReturnType<typeof setTimeout> }>();

  constructor(api: PageApi, folder: string) {
    this.#prefix = `${PREFIX}${folder}/`;
    onLeaving(api, () => {
      for (const path of this.#waiting.keys()) this.#writeNow(path);
    });
  }

  paths(): string[] {
    return keysFrom(localStorage, this.#prefix).map((key) => key.slice(this.#prefix.length));
  }

  find(path: string): UnsavedText | undefined {
    const { text, revision } = parseRecord(localStorage.getItem(this.#prefix + path) ?? '') ?? {};
    return typeof text === 'string' && typeof revision === 'string' ? { text, revision } : undefined;
  }

  /** `read` is asked when it is written down, unless a later one has taken its place. */
  keep(path: string, read: () => UnsavedText): void {
    // Whoever types without a pause is not kept waiting.
    const timer = this.#waiting.get(path)?.timer ?? setTimeout(() => this.#writeNow(path), KEEP_MS);
    this.#waiting.set(path, { read, timer });
  }

  #writeNow(path: string): void {
    const waiting = this.#waiting.get(path);
    if (!waiting) return;
    clearTimeout(waiting.timer);
    this.#waiting.delete(path);
    this.#write(path, waiting.read());
  }

  move(from: string, to: string): void {
    const left = this.#waiting.get(from)?.read() ?? this.find(from);
    if (from === to || !left) return;
    this.forget(from);
    this.#write(to, left);
  }

  forget(path: string): void {
    clearTimeout(this.#waiting.get(path)?.timer);
    this.#waiting.delete(path);
    localStorage.removeItem(this.#prefix + path);
  }

  #write(path: string, left: UnsavedText): void {
    keepText(localStorage, this.#prefix + path, JSON.stringify(left));
  }
}

/** Files with such texts, in all folders whose keys begin so. */
export const unsavedPathsIn = (folder: string): string[] =>
  keysFrom(localStorage, PREFIX + folder).map((key) => key.slice(key.indexOf('/', PREFIX.length) + 1));

/** Of a project, a scope or a thread that is gone. */
export function forgetTextsOf(id: string): void {
  for (const key of keysFrom(localStorage, PREFIX)) if (key.includes(id)) localStorage.removeItem(key);
}
