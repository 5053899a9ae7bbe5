import { constants } from 'node:fs';
import { copyFile, link, readdir, rm } from 'node:fs/promises';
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
      await rm(second);
      files.add(path);
      kept.delete(path);
    }
    for (const path of files.difference(kept)) {
      const second = join(seconds, path);
      await makeScratchFolder(dirname(second));
      // Some disks have none.
      await link(join(folder, path), second).catch(() => undefined);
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
