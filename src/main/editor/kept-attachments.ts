import { constants } from 'node:fs';
import { copyFile, link, readdir, rm, stat } from 'node:fs/promises';
import { dirname, join, relative } from 'node:path';
import { SingleFlight } from '../../lib/async/single-flight.ts';
import { writeWhole } from '../base/stored-files.ts';
import { makeScratchFolder } from '../base/scratch-folder.ts';

const SECOND_NAMES = '.kept';

const passes = new SingleFlight<void>();

/**
 * Brings back what is gone from a folder of attached files since the last call: the conversation shows them, also when an agent
 * has moved one into the project. Each has a second name for that, which costs nothing.
 */
export function keepAttachments(folder: string): Promise<void> {
  return passes.runAnew(folder, async () => {
    const seconds = join(folder, SECOND_NAMES);
    const [files, kept] = await Promise.all([filesIn(folder), filesIn(seconds)]);
    for (const path of kept.difference(files)) {
      const [second, own] = [join(seconds, path), join(folder, path)];
      await makeScratchFolder(dirname(own));
      // What the agent does to the file that it moved is not for the conversation.
      await writeWhole(own, (temporary) => copyFile(second, temporary, constants.COPYFILE_FICLONE));
      files.add(path);
    }
    for (const path of files) {
      const [second, own] = [join(seconds, path), join(folder, path)];
      // A text may have been written anew before it was sent.
      if (kept.has(path) && (await stat(second)).ino === (await stat(own)).ino) continue;
      await makeScratchFolder(dirname(second));
      await rm(second, { force: true });
      // Some disks have no second names.
      await link(own, second).catch(() => undefined);
    }
  });
}

async function filesIn(folder: string): Promise<Set<string>> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true }).catch(() => []);
  const paths = entries
    .filter((entry) => entry.isFile())
    .map((entry) => relative(folder, join(entry.parentPath, entry.name)));
  return new Set(paths.filter((path) => !path.startsWith(SECOND_NAMES)));
}
