import { lstatSync, readdirSync } from 'node:fs';
import type { Stats } from 'node:fs';
import { errorCode, isMissing } from '../../lib/error-code.ts';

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

/** The same for as long as a file is there, wherever it lies on its disk. */
export function identityAt(statuses: Float64Array, index: number): string {
  return `${statuses[index * STATUS_FIELDS + 1]}:${statuses[index * STATUS_FIELDS + 2]}`;
}

export function sizeAt(statuses: Float64Array, index: number): number {
  return statuses[index * STATUS_FIELDS + 3] ?? 0;
}

/** When its content was last written. */
export function savedAt(statuses: Float64Array, index: number): number {
  return statuses[index * STATUS_FIELDS + 4] ?? 0;
}

/** When it was last written, or came to its place by itself. */
export function arrivedAt(statuses: Float64Array, index: number): number {
  return statuses[index * STATUS_FIELDS + 5] ?? 0;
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

/** What stands at a path; nothing also where a file has taken the place of its folder. */
export function statusOf(path: string): Stats | undefined {
  try {
    return lstatSync(path, { throwIfNoEntry: false });
  } catch (error) {
    if (!isMissing(error)) throw error;
    return undefined;
  }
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

/** Begins a byte of a name that is no text, as many from old archives. */
const ODD = '\uFFFD';
/** Seen as Latin-1: what may be one character of UTF-8, or a byte that is none. */
const BEYOND_ASCII = /[\xC2-\xDF][\x80-\xBF]|[\xE0-\xEF][\x80-\xBF]{2}|[\xF0-\xF4][\x80-\xBF]{3}|[\x80-\xFF]/g;

/** Whether a name on the way is no text. */
export const hasOddName = (path: string): boolean => path.includes(ODD);

/** A name as a text that leads back to it: its odd bytes stand as numbers. */
export function nameInText(name: Buffer): string {
  return name.toString('latin1').replace(BEYOND_ASCII, (bytes) => {
    const text = Buffer.from(bytes, 'latin1').toString();
    return hasOddName(text) ? bytes.replace(/./g, (byte) => ODD + Buffer.from(byte, 'latin1').toString('hex')) : text;
  });
}

/** Where a path in a folder leads that may have such names. The folder's own is as it stands. */
export function placeOf(root: string, path: string): string | Buffer {
  if (!hasOddName(path)) return `${root}/${path}`;
  const parts = `/${path}`.split(/\uFFFD([\da-f]{2})/);
  return Buffer.concat([
    Buffer.from(root),
    ...parts.map((part, index) => Buffer.from(part, index % 2 ? 'hex' : 'utf8')),
  ]);
}

/** Remembers which folders are folders all the way up. */
class RealFolders {
  readonly #root: string;
  readonly #known = new Map<string, boolean>([['', true]]);
  /** Of each disk, whether it takes "a" for "A". */
  readonly #ignoresCase = new Map<number, boolean>();
  readonly #names = new Map<string, ReadonlySet<string>>();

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
    const status = lstatSync(placeOf(this.#root, path), { throwIfNoEntry: false });
    return status && (hasOddName(path) || this.#isCalled(`${this.#root}/${path}`, status)) ? status : undefined;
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
