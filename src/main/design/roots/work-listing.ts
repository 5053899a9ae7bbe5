/*
 * Gathers the folders of designs or videos that an owner holds across all its roots, sorted by
 * last change. A checkout that comes first is listed through the registry, while a conversation's
 * own folder is read from disk and completed with folders found in the database. Any further roots
 * are scanned on disk, and their entries get absolute names. Database records only suggest where
 * to look: each suggested folder is checked on disk before it is returned.
 */
import { resolve } from 'node:path';
import { mapInBatches } from '../../../lib/async/work-queue.ts';
import { DEFAULT_WORK_ROOTS, normalizeWorkRoot, parentFolder } from '../../../lib/design/work-roots.ts';
import { toPosixPath } from '../../../lib/path-text.ts';
import type { WorkFolderEntry } from '../../../lib/types/design.ts';
import { ASSISTANT_SPACE_ID, type AuthoredWorkKind } from '../../../lib/types/thread.ts';
import { isInside } from '../../base/contained-path.ts';
import type { Database } from '../../database/database.ts';
import type { Studio } from '../studio.ts';
import {
  FOLDERS_AT_ONCE,
  holdsWorkOfKind,
  listProjectWorkFolders,
  newestFirst,
  readWorkFolder,
} from './work-folders.ts';
import type { AuthoredWorkScope, WorkOwner } from './work-places.ts';

/** Every folder of one kind that a project or a conversation holds, in all its places, the newest first. */
export async function listAuthoredWork(
  { core: { database }, places, workRoots, registry }: Pick<Studio, 'core' | 'places' | 'workRoots' | 'registry'>,
  owner: WorkOwner,
  kind: AuthoredWorkKind,
): Promise<WorkFolderEntry[]> {
  const [first, ...others] = await places.authoredWorkRoots(owner);
  if (!first) return [];
  const listed = first.appOwned
    ? await listConversationWorkFolders(database, owner, first, kind)
    : await registry.list(owner.projectId, first.path, kind);
  // A new save folder moves nothing in the other checkouts.
  const roots = workRoots.allWorkRootPaths(owner.projectId, kind);
  // Two checkouts can hold the same relative folder, so entries from here carry absolute names:
  // `.tdl/designs/pay` in `/tree` becomes `/tree/.tdl/designs/pay`. A root that a checkout lacks
  // adds nothing, because a failed directory read counts as empty.
  const elsewhere = await Promise.all(
    others.flatMap(({ path }) =>
      roots.map(async (root) =>
        (await listProjectWorkFolders(path, root, kind)).map((entry) => ({
          ...entry,
          directory: toPosixPath(resolve(path, entry.directory)),
        })),
      ),
    ),
  );
  return newestFirst([...listed, ...elsewhere.flat()]);
}

/** From its disk and its threads' records: the registry can't tell the workspaces of one container apart. */
async function listConversationWorkFolders(
  database: Database,
  { projectId, threadId }: WorkOwner,
  { path, assistantId }: AuthoredWorkScope,
  kind: AuthoredWorkKind,
): Promise<WorkFolderEntry[]> {
  const root = DEFAULT_WORK_ROOTS[kind];
  const found = await listProjectWorkFolders(path, root, kind);
  // In the assistant space, threads with the same assistant share their records, so the
  // assistant's id is the key there; elsewhere it is the thread's own id.
  const ownerId = projectId === ASSISTANT_SPACE_ID ? (assistantId ?? threadId) : threadId;
  const recorded = await recordedWorkspaceFolders(database, projectId, ownerId ?? '', kind);
  // Folders right below the usual root are already in `found`, so taking them again would list
  // them twice. With root `.tdl/designs`, a recorded `.tdl/designs/home` is dropped here and
  // `site/pay` goes on to the disk check.
  const elsewhere = await mapInBatches(
    recorded.filter((directory) => parentFolder(directory) !== root && isWorkspaceFolder(path, directory, root)),
    FOLDERS_AT_ONCE,
    async (directory) => {
      // A recorded folder that is gone or can't be read drops out alone and doesn't fail the whole
      // list.
      const entry = await readWorkFolder(path, directory).catch(() => undefined);
      return entry && (await holdsWorkOfKind(path, directory, kind).catch(() => false)) ? entry : undefined;
    },
  );
  return newestFirst([...found, ...elsewhere.filter((entry) => entry !== undefined)]);
}

/** Those that the owner's threads work in, and every name under which a conversation keeps work: what is there is read from the disk. */
async function recordedWorkspaceFolders(
  database: Database,
  projectId: string,
  ownerId: string,
  kind: AuthoredWorkKind,
): Promise<string[]> {
  const owner = projectId === ASSISTANT_SPACE_ID ? "COALESCE(NULLIF(t.assistant_id, ''), t.id)" : 't.id';
  // The second half filters by neither kind nor owner, so its rows may belong to another workspace
  // or hold other work. The caller must check each on disk. `UNION` removes duplicate names.
  const read = await database.queryViaWorker<{ directory: string }>(
    `SELECT d.directory FROM thread_designs d JOIN threads t ON t.id = d.thread_id
       WHERE d.project_id = ?1 AND d.kind = ?2 AND ${owner} = ?3
     UNION SELECT directory FROM authored_work_folders WHERE project_id = ?1`,
    [projectId, kind, ownerId],
  );
  // Throwing keeps a failed read from passing for a workspace without recorded folders.
  if (!read.ok) throw new Error('Could not read this workspace’s folders');
  return read.rows.map(({ directory }) => directory);
}

function isWorkspaceFolder(workspacePath: string, directory: string, root: string): boolean {
  // The containers themselves are never work folders, and a name that isn't already in normal form
  // is refused, not repaired.
  return (
    normalizeWorkRoot(directory) === directory &&
    directory !== '.tdl' &&
    directory !== root &&
    isInside(workspacePath, resolve(workspacePath, directory))
  );
}
