import { createHash } from 'node:crypto';
import { mkdir, rename, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { onErrorCode } from '../../../../lib/error-code.ts';
import { generateId } from '../../../../lib/ids.ts';
import { isRecord } from '../../../../lib/validation.ts';
import { readJson, writeJson } from '../../../base/stored-files.ts';
import { bringBack, moveToTrash } from '../../../editor/system-trash.ts';

type Entry = readonly [checkout: string, path: string];

/** Where files go that the user deletes on this machine, which may have no desktop with a trash of its own. */
export class MachineTrash {
  readonly #folder: string;

  constructor(folder: string) {
    this.#folder = folder;
  }

  async take(entry: Entry, from: string): Promise<void> {
    await mkdir(this.#folder, { recursive: true, mode: 0o700 });
    const own = join(this.#folder, generateId());
    // First: on a full disk the entry stays where it is.
    await writeJson(this.#noteOn(entry), { place: own, from });
    if (await rename(from, own).then(() => true, onErrorCode('EXDEV', false))) return;
    // Each disk has a trash of its own, so that nothing needs to be copied.
    const place = await moveToTrash(from, { platform: 'linux' });
    if (place !== null) await writeJson(this.#noteOn(entry), { place, from });
  }

  async giveBack(entry: Entry): Promise<void> {
    const note = this.#noteOn(entry);
    const taken = await readJson(note);
    if (!isRecord(taken) || typeof taken['place'] !== 'string' || typeof taken['from'] !== 'string')
      throw new Error('The trash of that machine has it, if it was not emptied.');
    await bringBack(taken['place'], taken['from']);
    await rm(note);
  }

  /** Where the entry lies now. Whoever wants it back may come over another connection, to another process. */
  #noteOn(entry: Entry): string {
    return join(this.#folder, `${createHash('sha256').update(JSON.stringify(entry)).digest('hex')}.json`);
  }
}
