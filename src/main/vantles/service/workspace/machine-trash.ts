import { mkdir, rename } from 'node:fs/promises';
import { join } from 'node:path';
import { onErrorCode } from '../../../../lib/error-code.ts';
import { generateId } from '../../../../lib/ids.ts';
import { bringBack, moveToTrash } from '../../../editor/system-trash.ts';

type Entry = readonly [checkout: string, path: string];

/** Where files go that the user deletes on this machine, which may have no desktop with a trash of its own. */
export class MachineTrash {
  readonly #folder: string;
  /** What can be had back over the same connection. */
  readonly #taken = new Map<string, { place: string; from: string }>();

  constructor(folder: string) {
    this.#folder = folder;
  }

  async take(entry: Entry, from: string): Promise<void> {
    await mkdir(this.#folder, { recursive: true, mode: 0o700 });
    const own = join(this.#folder, generateId());
    const isHere = await rename(from, own).then(() => true, onErrorCode('EXDEV', false));
    // Each disk has a trash of its own, so that nothing needs to be copied.
    const place = isHere ? own : await moveToTrash(from, { platform: 'linux' });
    if (place !== null) this.#taken.set(JSON.stringify(entry), { place, from });
  }

  async giveBack(entry: Entry): Promise<void> {
    const key = JSON.stringify(entry);
    const taken = this.#taken.get(key);
    if (!taken) throw new Error('The trash of that machine has it, if it was not emptied.');
    await bringBack(taken.place, taken.from);
    this.#taken.delete(key);
  }
}
