import { lstatSync, readdirSync } from 'node:fs';
import type { Stats } from 'node:fs';
import { errorCode } from '../../lib/error-code.ts';

/** The numbers of one file: what it is with its rights, device, inode, size, and the times of its content and of its status. */
export const STATUS_FIELDS = 6;

export const ABSENT = 0;
export const FILE = 1;
export const FOLDER = 2;
export const OTHER = 3;
/** It exists, but nothing of it may be read. */
export const CLOSED = 4;
export const LINK = 5;
const KINDS = 8;

/** Of rights, of a name, and of a disk that is broken or has gone from the network. */
const REFUSALS = new Set('EACCES EPERM ENAMETOOLONG EIO ENOTCONN ESTALE EHOSTDOWN ETIMEDOUT'.split(' '));

/** What stands at a place of a list of statuses. */
export function kindAt(statuses: Float64Array, index: number): number {
  return (statuses[index * STATUS_FIELDS] ?? ABSENT) % KINDS;
}

export function sizeAt(statuses: Float64Array, index: number): number {
  return statuses[index * STATUS_FIELDS + 3] ?? 0;
}

export function rightsAt(statuses: Float64Array, index: number): number {
  return Math.floor((statuses[index * STATUS_FIELDS] ?? 0) / KINDS);
}

/** The status of every path, `STATUS_FIELDS` numbers each. What lies behind a link is not the project's: it counts as absent. */
export function readStatuses(
  root: string,
  paths: readonly string[],
  statuses: Float64Array = new Float64Array(paths.length * STATUS_FIELDS),
): Float64Array {
  const folders = new RealFolders(root);
  for (const [index, path] of paths.entries()) {
    const status = folders.statusOf(path);
    if (status === 'closed') statuses[index * STATUS_FIELDS] = CLOSED;
    else if (status)
      statuses.set(
        [
          typeOf(status) + (status.mode & 0o7777) * KINDS,
          status.dev,
          status.ino,
          status.size,
          status.mtimeMs,
          status.ctimeMs,
        ],
        index * STATUS_FIELDS,
      );
  }
  return statuses;
}

/** Whether an error says that a file can't be read: it belongs to somebody else, its disk fails, or its path is too long. */
export function isRefusal(error: unknown): boolean {
  return REFUSALS.has(errorCode(error) ?? '');
}

function typeOf(status: Stats): number {
  if (status.isFile()) return FILE;
  if (status.isDirectory()) return FOLDER;
  return status.isSymbolicLink() ? LINK : OTHER;
}

/** Whether a name on the way is no text, as many from old archives: it reads as this sign, and by that nothing is found. */
export const hasOddName = (path: string): boolean => path.includes('\uFFFD');

/** Finds files whose names are no text, by their bytes. */
export class OddNames {
  readonly #names = new Map<string, ReadonlyMap<string, Buffer>>();

  /** Where an absolute path leads; as it stands when nothing is there. */
  placeOf(path: string): string | Buffer {
    return (hasOddName(path) && this.#bytesOf(path)) || path;
  }

  #bytesOf(path: string): Buffer | undefined {
    if (!hasOddName(path)) return Buffer.from(path);
    const end = path.lastIndexOf('/');
    const folder = path.slice(0, end);
    const place = this.#bytesOf(folder);
    const name = place && this.#namesIn(folder, place).get(path.slice(end + 1));
    return name && Buffer.concat([place, Buffer.from('/'), name]);
  }

  #namesIn(folder: string, place: Buffer): ReadonlyMap<string, Buffer> {
    const known = this.#names.get(folder);
    if (known) return known;
    let names: Buffer[] = [];
    try {
      names = readdirSync(place, { encoding: 'buffer' });
    } catch {
      // It is gone, or no folder any more.
    }
    const found = new Map(names.map((name) => [name.toString(), name]));
    this.#names.set(folder, found);
    return found;
  }
}

/** Remembers which folders are folders all the way up. */
class RealFolders {
  readonly #root: string;
  readonly #known = new Map<string, boolean>([['', true]]);
  /** Of each disk, whether it takes "a" for "A". */
  readonly #ignoresCase = new Map<number, boolean>();
  readonly #names = new Map<string, ReadonlySet<string>>();
  readonly #oddNames = new OddNames();

  constructor(root: string) {
    this.#root = root;
  }

  statusOf(path: string): Stats | 'closed' | undefined {
    const end = path.lastIndexOf('/', path.length - 2);
    try {
      // A link with a "/" behind it would be followed.
      const entry = path.endsWith('/') ? path.slice(0, -1) : path;
      return this.#isReal(path.slice(0, Math.max(end, 0))) ? this.#read(entry) : undefined;
    } catch (error) {
      if (isRefusal(error)) return 'closed';
      throw error;
    }
  }

  #isReal(folder: string): boolean {
    const known = this.#known.get(folder);
    if (known !== undefined) return known;
    const parent = folder.slice(0, Math.max(folder.lastIndexOf('/'), 0));
    const real = this.#isReal(parent) && this.#read(folder)?.isDirectory() === true;
    this.#known.set(folder, real);
    return real;
  }

  #read(path: string): Stats | undefined {
    const place = `${this.#root}/${path}`;
    const status = lstatSync(this.#oddNames.placeOf(place), { throwIfNoEntry: false });
    return status && (hasOddName(path) || this.#isCalled(place, status)) ? status : undefined;
  }

  /** Where case is ignored, what got a new name would still seem to be there by the old one. */
  #isCalled(place: string, { dev, ino }: Pick<Stats, 'dev' | 'ino'>): boolean {
    if (this.#ignoresCase.get(dev) === false) return true;
    const end = place.lastIndexOf('/') + 1;
    const [folder, name] = [place.slice(0, end), place.slice(end)];
    if (!this.#ignoresCase.has(dev)) {
      const other = name === name.toLowerCase() ? name.toUpperCase() : name.toLowerCase();
      if (other === name) return true;
      this.#ignoresCase.set(dev, lstatSync(folder + other, { throwIfNoEntry: false })?.ino === ino);
      return this.#isCalled(place, { dev, ino });
    }
    // Some disks write accents in another way than they were given.
    const names = this.#names.get(folder) ?? new Set(readdirSync(folder).map((each) => each.normalize()));
    this.#names.set(folder, names);
    return names.has(name.normalize());
  }
}
