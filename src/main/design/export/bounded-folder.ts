/*
 * Reads files for an export while keeping a running total of bytes and reads. The totals belong to
 * the instance, so everything that should share one limit must read through the same
 * `BoundedFolder`.
 */
import { realpath, stat } from 'node:fs/promises';
import { relative } from 'node:path';
import { isMissing } from '../../../lib/error-code.ts';
import { isInside } from '../../base/contained-path.ts';
import { readPlainFile } from '../../base/read-plain-file.ts';

const MAX_FILE_BYTES = 16 * 1024 * 1024;
const MAX_BYTES = 64 * 1024 * 1024;
const MAX_READS = 2_000;

/** Reads files of one folder, never through a link out of it, and only so much. */
export class BoundedFolder {
  /** Canonical. */
  readonly root: string;
  #bytes = 0;
  #reads = 0;

  constructor(root: string) {
    this.root = root;
  }

  async read(path: string): Promise<Buffer> {
    const real = await realpath(path).catch((error: unknown) => {
      if (!isMissing(error)) throw error;
      throw new Error(`The design names a file that is not there: ${relative(this.root, path)}`, { cause: error });
    });
    // Compared after links are resolved: a link inside the folder passes if its target is inside
    // too.
    if (!isInside(this.root, real)) throw new Error('Export asset escapes the design folder');
    const { size } = await stat(real);
    // Counted before the checks and on every read, so a file read twice counts twice. Five files
    // of 13 MiB pass singly, but the fifth brings the total to 65 MiB and throws.
    this.#bytes += size;
    this.#reads += 1;
    if (size > MAX_FILE_BYTES)
      throw new Error(`${relative(this.root, real)} is larger than 16 MiB, which is more than an export takes in`);
    if (this.#bytes > MAX_BYTES || this.#reads > MAX_READS)
      throw new Error('Design export exceeds the resource limit of 64 MiB or 2000 reads');
    return readPlainFile(real);
  }

  /**
   * A path that cannot be resolved is answered with false instead of an error, and asking does not
   * count as a read.
   */
  async holds(path: string): Promise<boolean> {
    const real = await realpath(path).catch(() => undefined);
    return real !== undefined && isInside(this.root, real);
  }

  async readText(path: string): Promise<string> {
    return (await this.read(path)).toString('utf8');
  }
}
