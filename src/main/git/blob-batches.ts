import { closeSync, fstatSync, lstatSync, mkdirSync, openSync, readdirSync, readSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { isMissing } from '../../lib/error-code.ts';
import { uuidv7 } from '../../lib/ids.ts';
import { atomicWriteSync } from '../base/stored-files.ts';
import { isWhole } from './file-capture.ts';

interface Place {
  path: string;
  at: number;
  size: number;
}

interface Index {
  names: string;
  places: ReadonlyMap<string, Place>;
  /** Why a batch could not be read. */
  failure?: unknown;
}

const COUNT_BYTES = 4;
const HASH_BYTES = 32;
const SIZE_BYTES = 4;
const ENTRY_BYTES = HASH_BYTES + SIZE_BYTES;
/** Every system has brought a file to the disk by then. */
const ON_DISK_MS = 60_000;
const MOVED_TOGETHER = 500;

/** Writes contents into one file: how many they are, the hash and the size of each, then the contents. */
export function keepBatch(folder: string, contents: ReadonlyMap<string, Uint8Array>, durable = false): void {
  const head = Buffer.alloc(COUNT_BYTES + contents.size * ENTRY_BYTES);
  let at = head.writeUInt32BE(contents.size);
  for (const [hash, { length }] of contents) {
    at += head.write(hash, at, 'hex');
    at = head.writeUInt32BE(length, at);
  }
  mkdirSync(folder, { recursive: true });
  atomicWriteSync(join(folder, uuidv7()), Buffer.concat([head, ...contents.values()]), durable);
}

/** Contents of small files, many in each file of the folder: for the files of a large project, to make as many takes too long. */
export class BlobBatches {
  readonly #folder: string;
  /** As large as the project, and needed only now and then. */
  #index: WeakRef<Index> | undefined;

  constructor(folder: string) {
    this.#folder = folder;
  }

  hashes(): ReadonlyMap<string, unknown> {
    return this.#places().places;
  }

  read(hash: string): Buffer | undefined {
    // To look for newer batches takes longer than to read one content, of which an undo may need thousands.
    const known = readFrom(this.#index?.deref(), hash);
    if (known) return known;
    for (let last: string | undefined; ;) {
      const index = this.#places();
      const { names, failure } = index;
      const content = readFrom(index, hash);
      if (content) return content;
      // A clean-up may have moved it meanwhile.
      if (names !== last) last = names;
      else if (failure === undefined) return undefined;
      else throw failure;
    }
  }

  /**
   * Deletes the batches of which little is needed that no newer one has, and moves that little together before. Those of the
   * last minute stay, and nothing goes because they have it, too: a power failure may still take them, and the checkpoint of
   * another process may name them any moment. Answers how many contents went.
   */
  async prune(startedAt: number, isNeeded: (hash: string) => boolean): Promise<number> {
    const paths = this.#list()
      .map((name) => join(this.#folder, name))
      .filter((path) => isOlder(path, startedAt - ON_DISK_MS));
    const kept = new Set<string>();
    const moving = new Map<string, Buffer>();
    const emptied = new Map<string, number>();
    let deleted = 0;
    const finishMove = () => {
      try {
        if (moving.size > 0) keepBatch(this.#folder, moving, true);
        for (const [path, count] of emptied) {
          rmSync(path, { force: true });
          deleted += count;
        }
      } catch {
        // On a full disk they stay, while others may make room.
      }
      moving.clear();
      emptied.clear();
    };
    for (const path of paths.toReversed()) {
      await nextTurn();
      try {
        const places = placesIn(path);
        const wanted = places.filter(([hash]) => isNeeded(hash) && !kept.has(hash));
        const isMoved = wanted.length <= places.length / 2;
        for (const [hash, place] of wanted) {
          const content = isMoved && readWhole(hash, place);
          if (content) moving.set(hash, content);
          if (content || !isMoved) kept.add(hash);
        }
        if (isMoved) emptied.set(path, places.length - wanted.length);
      } catch {
        // What can't be read now stays.
      }
      if (moving.size >= MOVED_TOGETHER) finishMove();
    }
    finishMove();
    return deleted;
  }

  #places(): Index {
    const list = this.#list();
    const names = list.join();
    const known = this.#index?.deref();
    if (known?.names === names) return known;
    const places = new Map<string, Place>();
    let failure: unknown;
    for (const name of list) {
      try {
        for (const [hash, place] of placesIn(join(this.#folder, name))) places.set(hash, place);
      } catch (error) {
        failure = error;
      }
    }
    const index = { names, places, failure };
    if (failure === undefined) this.#index = new WeakRef(index);
    return index;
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

/** Without those that a power failure cut off. */
function placesIn(path: string): [hash: string, place: Place][] {
  const end = lstatSync(path, { throwIfNoEntry: false })?.size ?? 0;
  const count = readPlace({ path, at: 0, size: COUNT_BYTES })?.readUInt32BE() ?? 0;
  const head = readPlace({ path, at: COUNT_BYTES, size: count * ENTRY_BYTES });
  const digits = head?.toString('hex') ?? '';
  const places: [string, Place][] = [];
  let at = COUNT_BYTES + count * ENTRY_BYTES;
  for (let entry = 0; head && entry < head.length; entry += ENTRY_BYTES) {
    const size = head.readUInt32BE(entry + HASH_BYTES);
    if (at + size <= end) places.push([digits.slice(entry * 2, (entry + HASH_BYTES) * 2), { path, at, size }]);
    at += size;
  }
  return places;
}

function readFrom(index: Index | undefined, hash: string): Buffer | undefined {
  const place = index?.places.get(hash);
  return place && readWhole(hash, place);
}

function readWhole(hash: string, place: Place): Buffer | undefined {
  const content = readPlace(place);
  return content && isWhole(hash, content) ? content : undefined;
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
