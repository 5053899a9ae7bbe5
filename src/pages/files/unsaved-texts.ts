import { parseRecord } from '../../lib/formats/parse-json.ts';
import { UNSAVED_TEXT, unsavedPathIn, unsavedPathsFor } from '../../lib/workspace/typed-for.ts';
import type { KeptTexts } from '../state/kept-texts.ts';

export interface UnsavedText {
  text: string;
  /** The state of the file that it began with, its text then, and when that had been written. */
  revision: string;
  began?: string;
  modifiedAt?: number;
}

/** What was typed into the files of one folder, in case the app does not live until it is saved. */
export class UnsavedTexts {
  readonly #kept: KeptTexts;
  readonly #prefix: string;
  readonly #formerPrefix: string;

  /** `former`: the key of the folder in earlier versions. */
  constructor(kept: KeptTexts, folder: string, former = folder) {
    this.#kept = kept;
    [this.#prefix, this.#formerPrefix] = [`${UNSAVED_TEXT}${folder}/`, `${UNSAVED_TEXT}${former}/`];
  }

  async paths(): Promise<string[]> {
    await this.#kept.loaded;
    for (const key of this.#formerPrefix === this.#prefix ? [] : this.#kept.keysFrom(this.#formerPrefix)) {
      const [text, now] = [this.#kept.get(key) ?? '', this.#prefix + key.slice(this.#formerPrefix.length)];
      if (this.#kept.get(now) !== undefined) continue;
      this.#kept.keep(now, () => text);
      this.#kept.forget(key);
    }
    return this.#kept.keysFrom(this.#prefix).map((key) => key.slice(this.#prefix.length));
  }

  find(path: string): UnsavedText | undefined {
    const { text, revision, began, modifiedAt } = parseRecord(this.#kept.get(this.#prefix + path) ?? '') ?? {};
    if (typeof text !== 'string' || typeof revision !== 'string') return undefined;
    return {
      text,
      revision,
      ...(typeof began === 'string' && { began }),
      ...(typeof modifiedAt === 'number' && { modifiedAt }),
    };
  }

  keep(path: string, read: () => UnsavedText): void {
    this.#kept.keep(this.#prefix + path, () => JSON.stringify(read()));
  }

  move(from: string, to: string): void {
    const left = this.find(from);
    if (from === to || !left) return;
    this.keep(to, () => left);
    this.forget(from);
  }

  forget(path: string): void {
    this.#kept.forget(this.#prefix + path);
  }
}

/** Files with such texts, in all folders whose keys begin so. */
export const unsavedPathsIn = (kept: KeptTexts, folder: string): string[] =>
  kept.keysFrom(UNSAVED_TEXT + folder).map(unsavedPathIn);

/** The same for all folders on another machine. */
export const unsavedPathsOn = (kept: KeptTexts, vantleId: string): string[] =>
  unsavedPathsFor(vantleId, kept.keysFrom(UNSAVED_TEXT));
