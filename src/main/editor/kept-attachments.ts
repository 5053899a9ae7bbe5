import { constants } from 'node:fs';
import { copyFile, link, readdir, rm, rmdir, stat, utimes } from 'node:fs/promises';
import { dirname, join, relative, sep } from 'node:path';
import { KeyedQueue } from '../../lib/async/keyed-queue.ts';
import type { AgentMessage } from '../../lib/types/agent-message.ts';
import type { SqlValue } from '../../lib/types/database.ts';
import { isTemporary } from '../base/abandoned-writes.ts';
import { canonicalPath, isInside } from '../base/contained-path.ts';
import { writeWhole } from '../base/stored-files.ts';
import { makeScratchFolder } from '../base/scratch-folder.ts';
import { canonicalPaths } from '../database/agent-message-row.ts';

const KEPT = '.kept';
/** What is larger only gets a second name, which shares in what an agent does to the file that it has moved. */
const MOST_COPIED_BYTES = 32 * 1024 * 1024;

const folders = new KeyedQueue();

/**
 * Brings back what is gone from a folder of attached files since the last call: the conversation shows them, also when an agent
 * has moved one into the project.
 */
export function keepAttachments(folder: string): Promise<void> {
  return folders.run(folder, async () => {
    const [files, kept] = await Promise.all([filesIn(folder), filesIn(join(folder, KEPT))]);
    for (const path of kept.difference(files)) {
      await duplicate(join(folder, KEPT, path), join(folder, path));
      files.add(path);
    }
    for (const path of files) {
      const [own, second] = [join(folder, path), join(folder, KEPT, path)];
      const { mtime } = await stat(own);
      // A text may have been written anew before it was sent.
      if (kept.has(path) && (await stat(second)).mtime.getTime() === mtime.getTime()) continue;
      await duplicate(own, second);
    }
  });
}

/** Of deleted messages nothing stays that no other message, and no composer, has as well. */
export function forgetAttachments(
  folder: string,
  deleted: readonly AgentMessage[],
  database: { all(sql: string, ...params: SqlValue[]): object[] },
): Promise<void> {
  return folders.run(folder, async () => {
    const root = await canonicalPath(folder);
    // A composer may know the project by another way, as through a link. The name in this folder is one of a kind.
    const isNeeded = (path: string) =>
      database.all(
        `SELECT 1 FROM attachment_grants WHERE canonical_path = ?
         UNION ALL SELECT 1 FROM threads WHERE instr(draft_json, ?) > 0`,
        path,
        relative(root, path).split(sep, 1).join(),
      ).length > 0;
    for (const path of deleted.flatMap(({ parts }) => canonicalPaths(JSON.stringify(parts)))) {
      if (!isInside(root, path) || isNeeded(path)) continue;
      for (const place of [join(root, KEPT, relative(root, path)), path]) {
        await rm(place, { force: true });
        // Most have a folder of their own.
        await rmdir(dirname(place)).catch(() => undefined);
      }
    }
  });
}

/** With its time, by which the two are known to be the same. */
async function duplicate(from: string, to: string): Promise<void> {
  const { atime, mtime, size } = await stat(from);
  await makeScratchFolder(dirname(to));
  if (size > MOST_COPIED_BYTES) {
    await rm(to, { force: true });
    // Some disks have no second names.
    return link(from, to).catch(() => undefined);
  }
  await writeWhole(to, async (temporary) => {
    await copyFile(from, temporary, constants.COPYFILE_FICLONE);
    await utimes(temporary, atime, mtime);
  });
}

async function filesIn(folder: string): Promise<Set<string>> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true }).catch(() => []);
  const paths = entries
    .filter((entry) => entry.isFile() && !isTemporary(entry.name))
    .map((entry) => relative(folder, join(entry.parentPath, entry.name)));
  return new Set(paths.filter((path) => !path.startsWith(KEPT)));
}
