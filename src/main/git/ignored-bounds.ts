import type { NotKeptReason } from '../../lib/types/checkpoint.ts';
import { isFolderPath } from '../database/checkpoint-summary.ts';
import type { ProjectListing } from './project-listing.ts';

/** Most of what git ignores can be had again. Beyond these it is only looked at. */
const MOST_FILES = 2_000;

/** Keeps the smallest of the entries that git ignores, as far as there is room: of the others only that they are there. */
export function withinIgnoredBounds(listing: ProjectListing, ignored: readonly string[]): ProjectListing {
  const entries = new Set(ignored.filter((entry) => !listing.leftOut.has(entry)));
  if (entries.size === 0) return listing;
  const entryOf = coveringEntry(entries);
  const found = new Map<string, string[]>();
  for (const path of listing.paths) {
    const entry = entryOf(path);
    if (entry !== undefined) found.getOrInsert(entry, []).push(path);
  }
  const kept = new Set<string>();
  const beyond = new Set<string>();
  for (const [entry, files] of [...found].toSorted(([, one], [, other]) => one.length - other.length)) {
    if (kept.size + files.length > MOST_FILES) beyond.add(entry);
    else for (const file of files) kept.add(file);
  }
  if (beyond.size === 0) return { ...listing, ignored: kept };
  const leftOut = new Map<string, NotKeptReason>(listing.leftOut);
  for (const entry of beyond) leftOut.set(entry, 'ignored');
  const isBeyond = coveringEntry(beyond);
  const paths = listing.paths.filter((path) => isBeyond(path) === undefined || beyond.has(path));
  return { leftOut, ignored: kept, paths: [...paths, ...[...beyond].filter(isFolderPath)] };
}

/** Which of the entries a path is or lies in. Most paths have the folder of the one before. */
function coveringEntry(entries: ReadonlySet<string>): (path: string) => string | undefined {
  const withFiles = new Set([...entries].filter((entry) => !isFolderPath(entry)).map(folderOf));
  let folder = '';
  let found: string | undefined;
  let hasFiles = withFiles.has('');
  return (path) => {
    const end = path.lastIndexOf('/', path.length - 2) + 1;
    if (end !== folder.length || !path.startsWith(folder)) {
      folder = path.slice(0, end);
      found = undefined;
      for (let at = folder.indexOf('/'); at !== -1 && found === undefined; at = folder.indexOf('/', at + 1))
        if (entries.has(folder.slice(0, at + 1))) found = folder.slice(0, at + 1);
      hasFiles = withFiles.has(folder);
    }
    return found ?? ((hasFiles || isFolderPath(path)) && entries.has(path) ? path : undefined);
  };
}

const folderOf = (path: string): string => path.slice(0, path.lastIndexOf('/') + 1);
