import type { PageApi } from '../../lib/ipc/page-api.ts';
import type { ProjectTextFile } from '../../lib/types/project-file.ts';
import type { FileDisk } from '../files/file-disk.ts';

/** The memory that several containers share. */
export const SHARED = 'shared';

export const pathOfMemory = (place: string): string => `${place}/memory.md`;

/** The memory files, as an editor reads and writes them. A save names the whole text that it began with, so that what others changed joins it. */
export function memoryDisk(api: PageApi, saved: () => void): FileDisk {
  const projectOf = (path: string) => (path === pathOfMemory(SHARED) ? undefined : path.split('/')[0]);
  const file = (path: string, content: string): ProjectTextFile => ({
    path,
    content,
    size: content.length,
    modifiedAt: 0,
    revision: content,
  });
  return {
    read: async (path) => file(path, await api.invoke('memory:getRaw', projectOf(path))),
    async write(path, text, from) {
      const now = await api.invoke('memory:saveRaw', text, from, projectOf(path));
      saved();
      return file(path, now);
    },
    changedAt: async () => undefined,
    merges: true,
  };
}
