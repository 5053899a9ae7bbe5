import { closeSync, fstatSync, lstatSync, mkdirSync, openSync, readdirSync, readSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { isMissing } from '../../lib/error-code.ts';
import { uuidv7 } from '../../lib/ids.ts';
import { atomicWriteSync } from '../base/stored-files.ts';

interface Place {
  path: string;
  at: number;
  size: number;
}

const COUNT_BYTES = 4;
const HASH_BYTES = 32;
const SIZE_BYTES = 4;
const ENTRY_BYTES = HASH_BYTES + SIZE_BYTES;

/** Writes contents into one file: how many they are, the hash and the size of each, then the contents. */
export function keepBatch(folder: string, contents: ReadonlyMap<string, Uint8Array>): void {
  const head = Buffer.alloc(COUNT_BYTES + contents.size * ENTRY_BYTES);
  let at = head.writeUInt32BE(contents.size);
  for (const [hash, { length }] of contents) {
    at += head.write(hash, at, 'hex');
    at = head.writeUInt32BE(length, at);
  }
  mkdirSync(folder, { recursive: true });
  atomicWriteSync(join(folder, uuidv7()), Buffer.concat([head, ...contents.values()]));
}

/** Contents of small files, many in each file of the folder: for the files of a large project, to make as many takes too long. */
export class BlobBatches {
  readonly #folder: string;
  /** As large as the project, and needed only now and then. */
  #index: WeakRef<{ names: string; places: ReadonlyMap<string, Place> }> | undefined;

  constructor(folder: string) {
    this.#folder = folder;
  }

  read(hash: string): Buffer | undefined {
    const place = this.#places().get(hash);
    return place && readPlace(place);
  }

  /**
   * Deletes the batches of which little is needed that no newer one has, and hands that little over before. Younger ones than
   * asked for stay: the checkpoint of another process may name them any moment. Answers how many contents went.
   */
  async prune(
    before: number,
    isNeeded: (hash: string) => boolean,
    keep: (hash: string, content: Buffer) => void,
  ): Promise<number> {
    const names = this.#list();
    const old = new Set(names.filter((name) => isOlder(join(this.#folder, name), before)));
    if (old.size === 0) return 0;
    const kept = new Set<string>();
    let deleted = 0;
    for (const name of names.toReversed()) {
      await nextTurn();
      const path = join(this.#folder, name);
      const places = placesIn(path);
      const wanted = places.filter(([hash]) => isNeeded(hash) && !kept.has(hash));
      if (!old.has(name) || wanted.length > places.length / 2) {
        for (const [hash] of wanted) kept.add(hash);
        continue;
      }
      try {
        for (const [hash, place] of wanted) {
          const content = readPlace(place);
          if (content) keep(hash, content);
        }
        rmSync(path, { force: true });
        deleted += places.length - wanted.length;
      } catch {
        // On a full disk it stays, while others may make room.
      }
    }
    return deleted;
  }

  #places(): ReadonlyMap<string, Place> {
    const list = this.#list();
    const names = list.join();
    const known = this.#index?.deref();
    if (known?.names === names) return known.places;
    const places = new Map(list.flatMap((name) => placesIn(join(this.#folder, name))));
    this.#index = new WeakRef({ names, places });
    return places;
  }

  /** In the order they were written. */
  #list(): string[] {
    try {
      return readdirSync(this.#folder)
        .filter((name) => !name.startsWith('.'))
        .toSorted();
    } catch (error) {
      if (isMissing(error)) return [];
      throw error;
    }
  }
}

function isOlder(path: string, time: number): boolean {
  const status = lstatSync(path, { throwIfNoEntry: false });
  return status !== undefined && status.mtimeMs < time;
}

function placesIn(path: string): [hash: string, place: Place][] {
  const count = readPlace({ path, at: 0, size: COUNT_BYTES })?.readUInt32BE() ?? 0;
  const head = readPlace({ path, at: COUNT_BYTES, size: count * ENTRY_BYTES });
  const places: [string, Place][] = [];
  let at = COUNT_BYTES + count * ENTRY_BYTES;
  for (let entry = 0; head && entry < head.length; entry += ENTRY_BYTES) {
    const size = head.readUInt32BE(entry + HASH_BYTES);
    places.push([head.toString('hex', entry, entry + HASH_BYTES), { path, at, size }]);
    at += size;
  }
  return places;
}

/** Nothing where the file is gone, or ends before. */
function readPlace({ path, at, size }: Place): Buffer | undefined {
  let file: number | undefined;
  try {
    file = openSync(path, 'r');
    if (fstatSync(file).size < at + size) return undefined;
    const content = Buffer.alloc(size);
    readSync(file, content, 0, size, at);
    return content;
  } catch (error) {
    if (isMissing(error)) return undefined;
    throw error;
  } finally {
    if (file !== undefined) closeSync(file);
  }
}
