import type { PageApi } from '../../lib/ipc/page-api.ts';
import type { ProjectTextFile } from '../../lib/types/project-file.ts';
import { restOf, type FilePlace } from '../state/file-place.ts';

/** Where an editor reads and writes its files. */
export interface FileDisk {
  /** Null for what is gone or no text. */
  read(path: string): Promise<ProjectTextFile | null>;
  write(path: string, text: string, revision: string): Promise<ProjectTextFile>;
  /** Makes an empty file, where a deleted one can be had again. */
  create?(path: string): Promise<unknown>;
  changedAt(path: string): Promise<number | undefined>;
  /** What others wrote meanwhile joins a text as it is saved, so nobody is asked about it before. */
  merges?: true;
}

export function treeDisk(api: PageApi, place: FilePlace): FileDisk {
  const { projectId } = place;
  const rest = restOf(place);
  return {
    read: (path) => api.invoke('projectFiles:read', projectId, path, ...rest),
    write: (path, text, revision) => api.invoke('projectFiles:save', projectId, path, text, revision, ...rest),
    create(path) {
      const name = path.split('/').at(-1) ?? path;
      return api.invoke('projectFiles:createFile', projectId, path.slice(0, -name.length - 1), name, ...rest);
    },
    changedAt: async (path) => (await api.invoke('projectFiles:getInfo', projectId, path, ...rest)).modifiedAt,
  };
}

/** Files that the person opened and no project holds, by their whole paths. */
export function openedDisk(api: PageApi): FileDisk {
  const read = (path: string) => api.invoke('file:readText', path);
  return {
    read,
    write: (path, text, revision) => api.invoke('file:writeText', path, text, revision),
    changedAt: async (path) => (await read(path))?.modifiedAt,
  };
}
