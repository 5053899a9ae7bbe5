import { lstatSync } from 'node:fs';
import type { Stats } from 'node:fs';
import { errorCode } from '../../lib/error-code.ts';

/** The numbers of one file: what it is, device, inode, size, and the times of its content and of its status. */
export const STATUS_FIELDS = 6;

export const ABSENT = 0;
export const FILE = 1;
export const FOLDER = 2;
export const OTHER = 3;
/** It exists, but nothing of it may be read. */
export const CLOSED = 4;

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
        [typeOf(status), status.dev, status.ino, status.size, status.mtimeMs, status.ctimeMs],
        index * STATUS_FIELDS,
      );
  }
  return statuses;
}

/** Whether an error says that a file belongs to somebody else. */
export function isRefusal(error: unknown): boolean {
  return errorCode(error) === 'EACCES' || errorCode(error) === 'EPERM';
}

function typeOf(status: Stats): number {
  if (status.isFile()) return FILE;
  return status.isDirectory() ? FOLDER : OTHER;
}

/** Remembers which folders are folders all the way up. */
class RealFolders {
  readonly #root: string;
  readonly #known = new Map<string, boolean>([['', true]]);

  constructor(root: string) {
    this.#root = root;
  }

  statusOf(path: string): Stats | 'closed' | undefined {
    const end = path.lastIndexOf('/', path.length - 2);
    try {
      return this.#isReal(path.slice(0, Math.max(end, 0))) ? this.#read(path) : undefined;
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
    return lstatSync(`${this.#root}/${path}`, { throwIfNoEntry: false });
  }
}
