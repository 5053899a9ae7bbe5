import type { PageApi } from '../../lib/ipc/page-api.ts';
import type { ProjectTextFile } from '../../lib/types/project-file.ts';
import { parseRemoteScopeKey } from '../../lib/vantles/remote-scope-key.ts';
import { reach, type FilePlace } from '../state/file-place.ts';
import { isAnotherText, partIn } from './joined-texts.ts';
import { languageOf, lastOf, parentOf } from './path-names.ts';

/** Where an editor reads and writes its files. */
export interface FileDisk {
  /** Null for what is gone or no text. */
  read(path: string): Promise<ProjectTextFile | null>;
  write(path: string, text: string, revision: string): Promise<ProjectTextFile>;
  /** Makes an empty file, where a deleted one can be had again. */
  create?(path: string): Promise<unknown>;
  changedAt(path: string): Promise<number | undefined>;
  /** Where a text is now that stood in a file: in another of the same folder and kind, or of the same name. */
  find?(path: string, text: ProjectTextFile): Promise<string | undefined>;
  /** What others wrote meanwhile joins a text as it is saved, so nobody is asked about it before. Its revisions are the texts themselves. */
  merges?: true;
  /** It is another machine's, which may be out of reach for a while. */
  isFar?: boolean;
}

/** Some programs begin a text with a mark that nobody sees or writes. It stays in the file, before all that is typed. */
const MARK = '\uFEFF';

function withoutMark(disk: FileDisk): FileDisk {
  const shown = (file: ProjectTextFile) =>
    file.content.startsWith(MARK) ? { ...file, content: file.content.slice(MARK.length) } : file;
  return {
    ...disk,
    read: async (path) => {
      const file = await disk.read(path);
      return file && shown(file);
    },
    write: async (path, text, revision) => {
      const isMarked = (await disk.read(path))?.content.startsWith(MARK);
      return shown(await disk.write(path, isMarked ? MARK + text : text, revision));
    },
  };
}

export function treeDisk(pageApi: PageApi, place: FilePlace): FileDisk {
  const { api, projectId, rest } = reach(pageApi, place);
  /** Since when the version of a file that lies there is known. */
  const seen = new Map<string, { modifiedAt: number; at: number }>();
  const noting = async <T extends { modifiedAt: number } | null>(path: string, looking: Promise<T>): Promise<T> => {
    const at = Date.now();
    const found = await looking;
    if (found && seen.get(path)?.modifiedAt !== found.modifiedAt) seen.set(path, { modifiedAt: found.modifiedAt, at });
    return found;
  };
  return withoutMark({
    isFar: parseRemoteScopeKey(place.scopeBucketId) !== undefined,
    read: (path) => noting(path, api.invoke('projectFiles:read', projectId, path, ...rest)),
    write: (path, text, revision) => api.invoke('projectFiles:save', projectId, path, text, revision, ...rest),
    async create(path) {
      // Its folders may be gone, too.
      for (let folder = path.indexOf('/'); folder >= 0; folder = path.indexOf('/', folder + 1)) {
        const above = path.slice(0, folder);
        await api
          .invoke('projectFiles:createDirectory', projectId, parentOf(above), lastOf(above), ...rest)
          .catch(() => undefined);
      }
      return api.invoke('projectFiles:createFile', projectId, parentOf(path), lastOf(path), ...rest);
    },
    changedAt: async (path) =>
      (await noting(path, api.invoke('projectFiles:getInfo', projectId, path, ...rest))).modifiedAt,
    async find(path, { content, modifiedAt }) {
      // Whatever holds no words yet would be found anywhere.
      if (!/\p{L}/u.test(content)) return undefined;
      let found: { path: string; part: number } | undefined;
      const known = seen.get(path);
      const knownAt = known?.modifiedAt === modifiedAt ? known.at : modifiedAt;
      // Whoever moves a file leaves it its folder or its name. The folder may be gone, too.
      const [beside, matches] = await Promise.all([
        api.invoke('projectFiles:list', projectId, parentOf(path), ...rest).catch(() => []),
        api.invoke('projectFiles:search', projectId, lastOf(path), 'all', ...rest).catch(() => []),
      ]);
      const namesakes = matches.filter((entry) => lastOf(entry.path) === lastOf(path));
      for (const { kind, path: other } of [...beside, ...namesakes]) {
        if (kind !== 'file' || other === path || languageOf(other) !== languageOf(path)) continue;
        const file = await api.invoke('projectFiles:read', projectId, other, ...rest);
        if (!file || isAnotherText(content, file.content)) continue;
        // A file that is only renamed keeps its time. What lay there before is a copy.
        if (file.modifiedAt !== modifiedAt && file.modifiedAt < knownAt) continue;
        // A few lines may also begin a longer text.
        if (isAnotherText(file.content, content)) continue;
        // With another number, a chapter may have got another heading.
        const part = partIn(file.content, content);
        if (!found || part > found.part) found = { path: other, part };
      }
      return found?.path;
    },
  });
}

/** Files that the person opened and no project holds, by their whole paths. */
export function openedDisk(api: PageApi): FileDisk {
  const read = (path: string) => api.invoke('file:readText', path);
  const disk = withoutMark({
    read,
    write: (path, text, revision) => api.invoke('file:writeText', path, text, revision),
    changedAt: async (path) => (await read(path))?.modifiedAt,
  });
  return {
    ...disk,
    async write(path, text, revision) {
      // Its disk may have been put in since the start, and whoever saves the file opens it.
      if (!(await read(path))) await api.invoke('openWith:openPaths', [path]);
      return disk.write(path, text, revision);
    },
  };
}
