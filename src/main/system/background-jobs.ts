/*
 * Carries out a background request by its `kind` and resolves with the value for it. Listing and
 * removal work on the file system right here, while the icon, document and turn-stream cases
 * import their module and pass the request's fields on. A listing fails as a whole when the folder
 * can't be opened or holds too much, whereas a removal notes failures path by path and still
 * resolves.
 */
import { opendir, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { isSymlinkedDirectoryInsideRoot, MAX_DIRECTORY_ENTRIES } from '../editor/project-files/project-files-paths.ts';
import type { BackgroundRequest, BackgroundValue, DirectoryEntry, RemovedTrees } from './background-io.ts';

/** Each kind's code is loaded on its first use, so that a worker carries only what it runs. */
export async function runBackgroundJob(request: BackgroundRequest): Promise<BackgroundValue> {
  switch (request.kind) {
    case 'list-directory':
      return listDirectory(request.root, request.directory, request.relativeDirectory);
    case 'remove-trees':
      return removeTrees(request.paths, request.force);
    case 'project-icon': {
      const { ProjectIconDiscovery } = await import('../workspaces/project-icon-discovery.ts');
      return new ProjectIconDiscovery().detectIcon(request.projectPath);
    }
    case 'prepare-icon': {
      const { prepareIcon } = await import('../workspaces/prepare-icon.ts');
      return prepareIcon(request.sourcePath);
    }
    case 'document': {
      const { readDocumentPreviewHtml, readDocumentText } = await import('../drivers/document-attachment-core.ts');
      return request.preview ? readDocumentPreviewHtml(request.attachment) : readDocumentText(request.attachment);
    }
    case 'turn-stream-tail': {
      const { fileTurnStreamSource, readTurnStreamTail } = await import('../chat/turn-stream-log.ts');
      return readTurnStreamTail(fileTurnStreamSource(request.path), request.size, request.windowStartTs);
    }
    case 'turn-stream-range': {
      const { fileTurnStreamSource, readTurnStreamLog } = await import('../chat/turn-stream-log.ts');
      return readTurnStreamLog(fileTurnStreamSource(request.path), request.fromByte, request.size, request.windowStartTs, request.windowEndTs);
    }
  }
}

async function listDirectory(root: string, directory: string, relativeDirectory: string): Promise<DirectoryEntry[]> {
  const entries: DirectoryEntry[] = [];
  for await (const entry of await opendir(directory)) {
    // Sockets, pipes and links that `linkKind` can't place get no kind and are left out, so they
    // don't count towards the limit below either.
    const kind = entry.isFile() ? 'file' : entry.isDirectory() ? 'directory'
      : entry.isSymbolicLink() ? await linkKind(root, join(directory, entry.name)) : undefined;
    if (!kind) continue;
    // Checked before the push, so a folder with exactly the maximum still lists and one more
    // visible entry fails the whole listing instead of cutting it short.
    if (entries.length === MAX_DIRECTORY_ENTRIES) {
      throw new Error(`Directory contains more than ${MAX_DIRECTORY_ENTRIES.toLocaleString('en-US')} visible entries`);
    }
    // `a.ts` under `src` becomes `src/a.ts`; at the root, where the relative folder is empty, it
    // stays `a.ts` without a leading slash.
    entries.push({ name: entry.name, path: relativeDirectory ? `${relativeDirectory}/${entry.name}` : entry.name, kind });
  }
  const { compare } = new Intl.Collator(undefined, { numeric: true, sensitivity: 'base' });
  // Folders come before files; within a kind the collator puts `file2` before `file10` and ignores
  // case.
  return entries.sort((left, right) => left.kind === right.kind ? compare(left.name, right.name) : left.kind === 'directory' ? -1 : 1);
}

/** A link to a folder shows as one only when the folder lies inside the root. */
async function linkKind(root: string, path: string): Promise<'file' | 'directory' | undefined> {
  try {
    // `stat` follows the link, so a broken one throws and ends in the `catch` as undefined, which
    // drops that entry and not the listing.
    const target = await stat(path);
    if (target.isFile()) return 'file';
    return target.isDirectory() && await isSymlinkedDirectoryInsideRoot(root, path) ? 'directory' : undefined;
  } catch {
    return undefined;
  }
}

/** One after the other: two large trees erased at once only slow each other down. */
async function removeTrees(paths: string[], force: boolean): Promise<RemovedTrees> {
  const result: RemovedTrees = { removed: [], failed: [] };
  for (const path of paths) {
    try {
      // With `force` a path that is already gone counts as removed; without it, it lands in
      // `failed`. Errors such as a busy file are tried again up to three times, with a longer wait
      // each time.
      await rm(path, { recursive: true, force, maxRetries: 3, retryDelay: 200 });
      result.removed.push(path);
    } catch (error) {
      result.failed.push({ path, error: error instanceof Error ? error.message : String(error) });
    }
  }
  return result;
}
