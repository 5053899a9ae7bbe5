import { lstatSync, type Stats } from 'node:fs';
import { mkdir, mkdtemp, rmdir, statfs } from 'node:fs/promises';
import { join } from 'node:path';
import { errorCode } from '../../lib/error-code.ts';
import type { CheckpointSnapshot } from '../../lib/types/checkpoint.ts';

/** Neither git nor a look at the project sees what lies there. */
const OWN_FOLDER = '.reroruv-temp';
/** A file that was written at once may seem a little older than that: the clock of the file system lags behind. */
export const CLOCK_STEP_MS = 20;
/** What the way to another machine adds differs from time to time. */
const SAME_MS = 100;
/** By the numbers that Linux gives them: NFS, SMB, what programs such as SSHFS bring, Ceph, AFS, and folders that a host lends. */
const REMOTE: ReadonlySet<number> = new Set([
  0x6969, 0x517b, 0xff534d42, 0xfe534d42, 0x65735546, 0x00c36400, 0x5346414f, 0x01021997, 0x786f4256,
]);
const REMOTE_PATH = /^(?:\/Volumes\/|\\\\)/;

/** By disk, how many milliseconds its clock is ahead of ours, if it has one of its own. */
const known = new Map<number, number>();

/** A disk that lies on another machine gives its files the times of that. Answers how far they are ahead; nothing where they are ours. */
export async function measureClock(folder: string): Promise<number | undefined> {
  try {
    if (!(await liesElsewhere(folder))) return undefined;
    const place = join(folder, OWN_FOLDER);
    await mkdir(place).catch((error: unknown) => {
      if (errorCode(error) !== 'EEXIST') throw error;
    });
    const from = Date.now();
    const trial = await mkdtemp(join(place, 'clock-'));
    const { dev, ctimeMs } = lstatSync(trial);
    const ahead = Math.round(ctimeMs - (from + Date.now()) / 2);
    await rmdir(trial);
    await rmdir(place).catch(() => undefined);
    const last = known.get(dev) ?? 0;
    return Math.abs(ahead - last) > SAME_MS ? ahead : last;
  } catch {
    // Nobody can write there, so there is nothing to tell apart.
    return undefined;
  }
}

async function liesElsewhere(folder: string): Promise<boolean> {
  if (process.platform !== 'linux') return REMOTE_PATH.test(folder);
  const { type } = await statfs(folder);
  return REMOTE.has(type >>> 0);
}

/** From now on, the times of files on the disk of this project are told by our clock. */
export function followClock({
  projectRoot,
  clockAhead = 0,
}: Pick<CheckpointSnapshot, 'projectRoot' | 'clockAhead'>): void {
  const dev = lstatSync(projectRoot, { throwIfNoEntry: false })?.dev;
  if (dev !== undefined) known.set(dev, clockAhead);
}

/** A time that the disk of a file has given it, by our clock. */
export const timeHere = ({ dev }: Pick<Stats, 'dev'>, time: number): number => time - (known.get(dev) ?? 0);

/** From when on the disk dates what was written after the snapshot. */
export const beganOnDisk = ({
  createdAt,
  clockAhead = 0,
}: Pick<CheckpointSnapshot, 'createdAt' | 'clockAhead'>): number => createdAt + clockAhead - CLOCK_STEP_MS;
