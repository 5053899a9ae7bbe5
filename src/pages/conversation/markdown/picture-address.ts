import { standaloneFileAddress, treeFileAddress } from '../../../lib/windows/app-file-address.ts';
import { parentPath, resolvePath } from '../../../lib/path-text.ts';
import { previewTypeForPath } from '../../../lib/previews/preview-types.ts';
import type { Thread } from '../../../lib/types/thread.ts';
import { addressedPlace, type FilePlace, placeOfThread } from '../../state/file-place.ts';
import { within } from '../steps/tool-line.ts';

export interface PictureAddress {
  url: string;
  /** Where it lies in the thread's folder. */
  path?: string;
}

/** Where a page gets a picture that an agent names by a path or an address; nothing for one that lies on the web. */
export function pictureAddress(source: string, thread: Thread | undefined): PictureAddress | undefined {
  if (/^(?:data:image\/|appfile:)/.test(source)) return { url: source };
  const named = localPath(source);
  if (!named || !thread || previewTypeForPath(named)?.kind !== 'image') return undefined;
  const path = pathInFolder(source, thread);
  return path
    ? { url: treeFileAddress({ ...addressedPlace(placeOfThread(thread)), path }), path }
    : { url: standaloneFileAddress(named) };
}

/** A file whose text names others. */
export interface NamingFile {
  path: string;
  /** Absent for a file that lies in no project. */
  place?: FilePlace | undefined;
}

/** The path that a file's text names: from its own folder, or from the top of its project. */
function pathBeside({ path, place }: NamingFile, named: string): string {
  return place ? resolvePath(parentPath(`/${path}`), named).slice(1) : resolvePath(parentPath(path), named);
}

/** The same for a picture that a file names. */
export function pictureBeside(file: NamingFile, source: string): PictureAddress | undefined {
  const named = localPath(source);
  if (!named || previewTypeForPath(named)?.kind !== 'image') return pictureAddress(source, undefined);
  const path = pathBeside(file, named);
  return {
    url: file.place ? treeFileAddress({ ...addressedPlace(file.place), path }) : standaloneFileAddress(path),
  };
}

/** The path that a link names, told from the thread's folder where it lies there. */
export function linkedPath(href: string, folder: string, file: NamingFile | null): string {
  const named = localPath(href.replace(/#.*$/, '')) ?? '';
  const path = within(named, folder);
  if (!file || !named || path !== named) return path.replace(/^\.\//, '');
  return within(pathBeside(file, named), folder);
}

/** From the thread's folder; nothing for what lies elsewhere. */
export function pathInFolder(source: string, thread: Thread | undefined): string | undefined {
  const path = thread && within(localPath(source) ?? '', thread.workingDirectory).replace(/^\.\//, '');
  return path && !isAbsolute(path) ? path : undefined;
}

/** The path behind a `file:` address, or the path itself. */
export function localPath(source: string): string | undefined {
  if (/^file:/i.test(source)) return decode(URL.parse(source)?.pathname)?.replace(/^\/(?=[A-Za-z]:)/, '');
  return /^[a-z][a-z\d+.-]+:/i.test(source) ? undefined : decode(source);
}

/** A name to show and to save it under. */
export const pictureName = (source: string): string => localPath(source)?.split(/[\\/]/).at(-1) || 'Picture';

const isAbsolute = (path: string): boolean => /^(?:\/|[A-Za-z]:[\\/])/.test(path);

function decode(text: string | undefined): string | undefined {
  try {
    return text && decodeURIComponent(text);
  } catch {
    return text;
  }
}
