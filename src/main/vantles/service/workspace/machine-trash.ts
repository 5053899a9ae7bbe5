import { bringBack, moveToTrash, type TrashOptions } from '../../../editor/system-trash.ts';

type Entry = readonly [checkout: string, path: string];

/** Where files go that the user deletes on this machine. */
export class MachineTrash {
  readonly #options: TrashOptions;
  /** What can be had back over the same connection. */
  readonly #taken = new Map<string, { place: string; from: string }>();

  /** The trash of Linux needs no desktop. Elsewhere the service keeps one like it in its own folder. */
  constructor(dataRoot: string) {
    this.#options = {
      platform: 'linux',
      env: process.platform === 'linux' ? process.env : { XDG_DATA_HOME: dataRoot },
    };
  }

  async take(entry: Entry, from: string): Promise<void> {
    const place = await moveToTrash(from, this.#options);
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
