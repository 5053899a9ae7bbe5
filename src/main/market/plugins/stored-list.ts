/*
 * Keeps a typed list in a JSON file through a JsonStore, with reads that check each item and
 * changes that replace the whole list.
 */
import { assertRecord } from '../../../lib/validation.ts';
import { listOf } from '../../../lib/wire-readers.ts';
import { JsonStore, type JsonStoreStorage } from '../../storage/json-store.ts';

/** A file that is one list under one key. A missing or damaged one reads as empty. */
export class StoredList<Item> {
  readonly #store: JsonStore<Record<string, Item[]>>;
  readonly #key: string;

  constructor(storage: JsonStoreStorage, path: string, key: string, isItem: (value: unknown) => value is Item) {
    this.#key = key;
    this.#store = new JsonStore(storage, {
      path,
      // Items are checked one by one, so a bad one is dropped and the rest of the list stays.
      parse: (value) => ({ [key]: (listOf(assertRecord(value, path), key) ?? []).filter(isItem) }),
      empty: () => ({}),
      damaged: 'aside',
    });
  }

  async read(): Promise<Item[]> {
    return (await this.#store.read())[this.#key] ?? [];
  }

  /**
   * The callback gets the present list, empty if there is none, and must return the complete new
   * one: an item left out is removed.
   */
  async change(next: (items: Item[]) => Item[] | Promise<Item[]>): Promise<void> {
    await this.#store.update(async (document) => ({ [this.#key]: await next(document[this.#key] ?? []) }));
  }
}
