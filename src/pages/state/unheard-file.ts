import { parseRecord } from '../../lib/formats/parse-json.ts';
import type { UnknownRecord } from '../../lib/validation.ts';

/** A main process that hasn't answered by then may hang. */
const ANSWER_MS = 500;

/**
 * What the main process has yet to take, for the page after the next start: if it hangs and is killed, the browser ends, too.
 * That writes files of the page at once, and its local storage up to a minute later.
 */
export class UnheardFile {
  readonly #name: string;
  readonly #content: () => UnknownRecord;
  #isThere = false;
  #turn: Promise<unknown> = Promise.resolve();

  constructor(name: string, content: () => UnknownRecord) {
    this.#name = name;
    this.#content = content;
  }

  /** Never rejects. */
  async read(): Promise<UnknownRecord> {
    const text = await this.#run(async (folder) => (await (await folder.getFileHandle(this.#name)).getFile()).text());
    this.#isThere = text !== undefined;
    return parseRecord(text ?? '') ?? {};
  }

  /** Waits for an answer, and writes the file should that not come soon, or be a refusal. One that is there must not grow old. */
  async during<T>(answer: Promise<T>): Promise<T> {
    const late = setTimeout(() => this.#write(), this.#isThere ? 0 : ANSWER_MS);
    try {
      return await answer;
    } catch (error) {
      this.#write();
      throw error;
    } finally {
      clearTimeout(late);
    }
  }

  /** What the main process has by now leaves the file. */
  update(): void {
    if (this.#isThere) this.#write();
  }

  #write(): void {
    void this.#run(async (folder) => {
      const content = this.#content();
      this.#isThere = Object.keys(content).length > 0;
      if (!this.#isThere) return folder.removeEntry(this.#name);
      const file = await (await folder.getFileHandle(this.#name, { create: true })).createWritable();
      await file.write(JSON.stringify(content));
      return file.close();
    });
  }

  /** Nothing where there is no such file, or no room for it. */
  #run<T>(work: (folder: FileSystemDirectoryHandle) => Promise<T>): Promise<T | undefined> {
    const done = this.#turn.then(async () => work(await navigator.storage.getDirectory())).catch(() => undefined);
    this.#turn = done;
    return done;
  }
}
