/*
 * Keeps a stored list of harness ids that are to be updated automatically, and lets a page read
 * and change it. Only true is ever written: turning an id off removes it, so a missing id means
 * off.
 */
import { isRecord } from '../../lib/validation.ts';
import type { TrustedIpcMain } from '../ipc/trusted-ipc-main.ts';
import { JsonStore, type JsonStoreStorage } from '../storage/json-store.ts';

const MAX_ID_LENGTH = 256;

/** Which agents the user wants brought up to date at every start. The page does that. */
export class HarnessAutoUpdateService {
  readonly #store: JsonStore<Record<string, boolean>>;

  constructor(storage: JsonStoreStorage) {
    this.#store = new JsonStore(storage, {
      path: 'harness-auto-update.json',
      parse: readPreferences,
      empty: () => ({}),
      damaged: 'aside',
    });
  }

  register(ipc: Pick<TrustedIpcMain, 'handle'>): void {
    ipc.handle('harnessAutoUpdate:list', () => this.list());
    ipc.handle('harnessAutoUpdate:set', (_event, preference) => {
      // Anything but a record is treated as an empty one and fails the check for the id.
      const { harnessId, value } = isRecord(preference) ? preference : {};
      if (typeof harnessId !== 'string' || harnessId.trim() === '') throw new TypeError('Harness ID is required');
      if (harnessId.trim().length > MAX_ID_LENGTH) throw new TypeError('Harness ID is too long');
      if (typeof value !== 'boolean') throw new TypeError('Auto-update value must be a boolean');
      // Trimmed, so that "x" and " x " are one entry.
      return this.set(harnessId.trim(), value);
    });
  }

  list(): Promise<Record<string, boolean>> {
    return this.#store.read();
  }

  async set(harnessId: string, value: boolean): Promise<void> {
    await this.#store.update((stored) => {
      // Takes the id out first in both cases. From a and b, turning a off leaves b, and turning a
      // on again puts it at the end.
      const others = Object.entries(stored).filter(([id]) => id !== harnessId);
      return Object.fromEntries(value ? [...others, [harnessId, true]] : others);
    });
  }
}

function readPreferences(value: unknown): Record<string, boolean> {
  // A document of the wrong form throws instead of passing for an empty list, while single entries
  // that are not booleans are just dropped.
  if (!isRecord(value)) throw new Error('The list of automatic updates has a form this version does not know');
  return Object.fromEntries(
    Object.entries(value).filter((entry): entry is [string, boolean] => typeof entry[1] === 'boolean'),
  );
}
