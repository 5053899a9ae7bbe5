import { readdir, readlink, rename, rm, stat } from 'node:fs/promises';
import { basename, dirname, join, sep } from 'node:path';
import { APP_SLUG } from '../../lib/brand.ts';
import { onErrorCode } from '../../lib/error-code.ts';
import { Logger } from '../base/logger.ts';

/** Names a folder that is being filled or emptied. */
const PART = '.part-';
const UNPACK_LIMIT_MS = 3_600_000;

/** An installed build unpacks itself into a folder of its version. Removes those of versions that no longer run. */
export async function removeOtherUnpackedVersions(own: string, processFolder = '/proc'): Promise<void> {
  const store = dirname(own);
  // A copy that somebody put elsewhere lies beside folders of theirs.
  if (!store.endsWith(join(sep, APP_SLUG, 'unpacked'))) return;
  try {
    const running = await runningPrograms(processFolder);
    for (const name of await readdir(store).catch(onErrorCode('ENOENT', []))) {
      const folder = join(store, name);
      if (name === basename(own) || running.some((program) => program.startsWith(folder + sep))) continue;
      if (!name.startsWith(PART)) {
        // What is half removed must not look whole to whoever starts that version meanwhile.
        const going = join(store, `${PART}${name}`);
        await rename(folder, going);
        await rm(going, { recursive: true, force: true });
      } else if (Date.now() - (await stat(folder)).mtimeMs > UNPACK_LIMIT_MS) {
        await rm(folder, { recursive: true, force: true });
      }
    }
  } catch (error) {
    Logger.dev('Updater: versions that were unpacked earlier could not be removed', error);
  }
}

async function runningPrograms(processFolder: string): Promise<string[]> {
  const ids = (await readdir(processFolder)).filter((name) => /^\d+$/.test(name));
  const programs = await Promise.all(ids.map((id) => readlink(join(processFolder, id, 'exe')).catch(() => '')));
  return programs.filter(Boolean);
}
