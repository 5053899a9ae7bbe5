import { parseRecord } from '../../lib/formats/parse-json.ts';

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
  readonly #waiting = new Map<string, ReturnType<typeof setTimeout>>();

  constructor(folder: string) {
    this.#prefix = `${PREFIX}${folder}/`;
  }

  paths(): string[] {
    return keysFrom(this.#prefix).map((key) => key.slice(this.#prefix.length));
  }

  find(path: string): UnsavedText | undefined {
    const { text, revision } = parseRecord(localStorage.getItem(this.#prefix + path) ?? '') ?? {};
    return typeof text === 'string' && typeof revision === 'string' ? { text, revision } : undefined;
  }

  /** `read` is asked once the writer pauses. */
  keep(path: string, read: () => UnsavedText): void {
    this.#stop(path);
    const write = (): void => {
      try {
        localStorage.setItem(this.#prefix + path, JSON.stringify(read()));
      } catch {
        // It is too long to be kept, and an older one must not come back in its place.
        this.forget(path);
      }
    };
    this.#waiting.set(path, setTimeout(write, KEEP_MS));
  }

  move(from: string, to: string): void {
    const left = this.find(from);
    if (from === to || !left) return;
    this.forget(from);
    this.keep(to, () => left);
  }

  forget(path: string): void {
    this.#stop(path);
    localStorage.removeItem(this.#prefix + path);
  }

  #stop(path: string): void {
    clearTimeout(this.#waiting.get(path));
    this.#waiting.delete(path);
  }
}

/** Of a project or a thread that is gone. */
export function forgetTextsOf(id: string): void {
  for (const key of keysFrom(PREFIX)) if (key.includes(id)) localStorage.removeItem(key);
}

const keysFrom = (prefix: string): string[] => Object.keys(localStorage).filter((key) => key.startsWith(prefix));
