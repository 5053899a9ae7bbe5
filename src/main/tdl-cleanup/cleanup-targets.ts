/*
 * Finds the folders that a cleanup may sweep, and deletes nothing itself. Candidates come from
 * three places: the project folders and worktrees that the boards name, the workspaces found on
 * disk below the configuration root, and the legacy folders there. Each candidate carries the
 * mounts whose exclusions hold in it. Project folders are first merged by their canonical path and
 * left out while one of their scopes is busy; a last test then drops whatever is missing or is a
 * link instead of a directory.
 */
import { lstat, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { ASSISTANT_SPACE_ID, GLOBAL_BROWSER_PROJECT_ID, INBOX_PROJECT_ID } from '../../lib/types/project.ts';
import type { Project } from '../../lib/types/project.ts';
import {
  DEFAULT_SCOPE_BUCKET_ID,
  isManagedScopeRoot,
  type ScopeBoard,
  type ScopeBucket,
  type ScopeTarget,
  type WorktreeScopeRoot,
} from '../../lib/types/scope.ts';
import { hasFolderHere } from '../../lib/workspace/project-folder.ts';
import { canonicalPath } from '../base/contained-path.ts';
import { TDL_FOLDER } from './cleanup-paths.ts';

/** As the file tree names a workspace. */
export interface Mount extends ScopeTarget {
  /**
   * Set for the folder of one conversation and for legacy folders; projects and the shared folder
   * of a workspace have none.
   */
  threadId?: string;
}

/** One folder to sweep. */
export interface CleanupTarget {
  id: string;
  kind: 'project' | 'chat' | 'assistant' | 'browser' | 'legacy';
  label: string;
  /** Whose exclusions hold here. */
  mounts: Mount[];
  /**
   * Ends in `.tdl`, except for a legacy target, where it is the whole old folder.
   */
  scratchRoot: string;
}

export interface CleanupPlaces {
  configRoot: string;
  listProjects(): Promise<Project[]>;
  getBoard(projectId: string): ScopeBoard | Promise<ScopeBoard>;
  /** Nothing for a worktree that can't be used. */
  worktreeFolder(projectId: string, scopeBucketId: string, root: WorktreeScopeRoot): Promise<string | undefined>;
  /** Whether agents run something in the scope at the moment. */
  hasActiveProcesses(projectId: string, scopeBucketId: string): Promise<boolean>;
  threadTitles(ids: readonly string[]): Promise<Map<string, string>>;
  assistantNames(): Promise<Map<string, string>>;
  assistantTaskIds(assistantIds: readonly string[]): Promise<Map<string, string[]>>;
}

const WORKSPACES = [
  { folder: 'chats-cwd', projectId: INBOX_PROJECT_ID, label: 'Chat', kind: 'chat' },
  { folder: 'assistant-cwd', projectId: ASSISTANT_SPACE_ID, label: 'Assistant', kind: 'assistant' },
  { folder: 'browser-cwd', projectId: GLOBAL_BROWSER_PROJECT_ID, label: 'Browser', kind: 'browser' },
] as const;

const LEGACY_FOLDERS = ['chat-artifacts', 'chats-artifacts'];
const LEGACY_CHATS = 'chats';

/** Every folder that the app and its agents leave scratch files in. `excluded`: where the user saw what is to stay. */
export async function listTdlCleanupTargets(
  places: CleanupPlaces,
  excluded: readonly Mount[],
): Promise<CleanupTarget[]> {
  const targets = [
    ...(await projectTargets(places, excluded)),
    ...(await workspaceTargets(places)),
    ...(await legacyTargets(places.configRoot)),
  ];
  // Each target becomes a list of one or none, so that flattening filters them and keeps their
  // order.
  const own = await Promise.all(targets.map(async (target) => ((await isOwnFolder(target)) ? [target] : [])));
  return own.flat();
}

/** A repository may come with a link in this place, and what that leads to is not the app's. */
async function isOwnFolder({ kind, scratchRoot }: CleanupTarget): Promise<boolean> {
  // `lstat` looks at the entry itself, so a link to a directory is turned down here, as is a
  // folder that doesn't exist.
  const stats = await lstat(scratchRoot).catch(() => undefined);
  if (!stats?.isDirectory()) return false;
  const workspace = join(scratchRoot, '..');
  // The folder must lie directly in its workspace under its own name once both paths are resolved.
  // Legacy folders aren't named `.tdl` and would fail that comparison, so being a directory is
  // enough for them.
  return kind === 'legacy' || (await canonicalPath(scratchRoot)) === join(await canonicalPath(workspace), TDL_FOLDER);
}

interface ProjectPlace {
  target: CleanupTarget;
  scopes: ScopeTarget[];
}

/** Scopes, and even projects, may share a folder: it is swept once, with the exclusions of all of them, and only while none is at work. */
async function projectTargets(places: CleanupPlaces, excluded: readonly Mount[]): Promise<CleanupTarget[]> {
  const byFolder = new Map<string, ProjectPlace>();
  for (const project of await places.listProjects()) {
    if (!hasFolderHere(project)) continue;
    for (const place of await placesOf(places, project, excluded)) {
      const folder = await canonicalPath(place.target.scratchRoot).catch(() => undefined);
      if (folder === undefined) continue;
      // The first place found gives the id and the label; later ones only add to it. If projects A
      // and B share a folder, the target is named after A and has the mounts of both.
      const shared = byFolder.get(folder);
      shared?.target.mounts.push(...place.target.mounts);
      shared?.scopes.push(...place.scopes);
      if (!shared) byFolder.set(folder, place);
    }
  }
  const idle: CleanupTarget[] = [];
  for (const { target, scopes } of byFolder.values()) {
    const busy = await Promise.all(
      scopes.map(({ projectId, scopeBucketId }) => places.hasActiveProcesses(projectId, scopeBucketId)),
    );
    if (!busy.includes(true)) idle.push(target);
  }
  return idle;
}

async function placesOf(
  places: CleanupPlaces,
  { id: projectId, name, path }: Project,
  excluded: readonly Mount[],
): Promise<ProjectPlace[]> {
  // Starting from a resolved promise also catches a `getBoard` that throws at once. Without a
  // board the project's own folder is still listed, and all the mounts excluded in this project
  // then count as deleted ones, so their exclusions keep holding.
  const buckets = await Promise.resolve()
    .then(() => places.getBoard(projectId))
    .then(
      (board) => board.buckets,
      (): ScopeBucket[] => [],
    );
  const mountOf = (scopeBucketId: string): Mount => ({ projectId, scopeBucketId });
  const inProject = buckets.filter(({ root }) => !isManagedScopeRoot(root));
  // Used for the id and the label only; archived scopes still count among the mounts.
  const open = inProject.filter(({ archivedAt }) => archivedAt === undefined);
  // What a user excluded stays excluded when the scope it was seen in goes to the archive, or for good.
  const deleted = excluded
    .filter((each) => each.projectId === projectId && !buckets.some(({ id }) => id === each.scopeBucketId))
    .map(({ scopeBucketId }) => scopeBucketId);
  // The set is needed because the board may list the default scope too. With the scopes default
  // and `b` on the board and an exclusion from a deleted `c`, the mounts are default, `b` and `c`.
  const mounts = [...new Set([DEFAULT_SCOPE_BUCKET_ID, ...inProject.map(({ id }) => id), ...deleted])].map(mountOf);
  const found: ProjectPlace[] = [
    {
      target: {
        id: `project:${projectId}:${open[0]?.id ?? DEFAULT_SCOPE_BUCKET_ID}`,
        kind: 'project',
        mounts,
        scratchRoot: join(path, TDL_FOLDER),
        label: open.length === 1 ? `${name} · ${open[0]?.name}` : name,
      },
      scopes: mounts,
    },
  ];
  // A worktree has a folder of its own, so it becomes a separate place with a single mount.
  for (const { id: scopeBucketId, name: scope, root, archivedAt } of buckets) {
    if (!isManagedScopeRoot(root) || archivedAt !== undefined) continue;
    const folder = await places.worktreeFolder(projectId, scopeBucketId, root);
    if (folder === undefined) continue;
    found.push({
      target: {
        id: `scope:${projectId}:${scopeBucketId}:${root.directoryName}`,
        kind: 'project',
        label: `${name} · ${scope} (worktree)`,
        mounts: [mountOf(scopeBucketId)],
        scratchRoot: join(folder, TDL_FOLDER),
      },
      scopes: [mountOf(scopeBucketId)],
    });
  }
  return found;
}

/** Found on the disk, so that those of deleted conversations are swept too. */
async function workspaceTargets(places: CleanupPlaces): Promise<CleanupTarget[]> {
  const targets: CleanupTarget[] = [];
  for (const { folder, projectId, label, kind } of WORKSPACES) {
    const root = join(places.configRoot, folder);
    // The `.tdl` directly in the root is the workspace's own scratch folder, not a conversation,
    // and gets its own target below.
    const ids = (await folderNames(root)).filter((name) => name !== TDL_FOLDER);
    // Agents that are asked for their models work in the folder itself.
    targets.push({
      id: projectId,
      kind,
      label,
      scratchRoot: join(root, TDL_FOLDER),
      mounts: [{ projectId, scopeBucketId: DEFAULT_SCOPE_BUCKET_ID }],
    });
    if (ids.length === 0) continue;
    const [titles, assistants, tasks] = await Promise.all([
      places.threadTitles(ids),
      kind === 'assistant' ? places.assistantNames() : undefined,
      kind === 'assistant' ? places.assistantTaskIds(ids) : undefined,
    ]);
    for (const id of ids) {
      // An assistant's tasks have ids of their own but share its folder, so an exclusion seen in
      // one of them must hold here too: assistant `a` with the tasks `t1` and `t2` gets three
      // mounts. A folder whose conversation has no known name is labelled with its id.
      targets.push({
        id: `${projectId}:${id}`,
        kind,
        label: `${label} · ${assistants?.get(id) ?? titles.get(id) ?? id}`,
        scratchRoot: join(root, id, TDL_FOLDER),
        mounts: [id, ...(tasks?.get(id) ?? [])].map((threadId) => ({
          projectId,
          scopeBucketId: DEFAULT_SCOPE_BUCKET_ID,
          threadId,
        })),
      });
    }
  }
  return targets;
}

/** Older versions kept nothing but scratch in these. */
async function legacyTargets(configRoot: string): Promise<CleanupTarget[]> {
  // For chat `42` this gives the id `legacy:chats:42`, the folder `chats/42` and the thread `42`;
  // the two fixed folders use their own name for all three.
  const target = (id: string, label: string, path: string, threadId: string): CleanupTarget => ({
    id: `legacy:${id}`,
    kind: 'legacy',
    label: `Legacy scratch · ${label}`,
    scratchRoot: join(configRoot, path),
    mounts: [{ projectId: INBOX_PROJECT_ID, scopeBucketId: DEFAULT_SCOPE_BUCKET_ID, threadId }],
  });
  const chats = await folderNames(join(configRoot, LEGACY_CHATS));
  return [
    ...LEGACY_FOLDERS.map((folder) => target(folder, folder, folder, folder)),
    ...chats.map((id) => target(`${LEGACY_CHATS}:${id}`, `chat ${id}`, `${LEGACY_CHATS}/${id}`, id)),
  ];
}

async function folderNames(path: string): Promise<string[]> {
  // A folder that was never made or can't be read counts as empty, so one absent workspace doesn't
  // fail the whole listing. Links aren't directories to `readdir`, so they are passed over.
  const entries = await readdir(path, { withFileTypes: true }).catch(() => []);
  return entries.filter((entry) => entry.isDirectory()).map(({ name }) => name);
}
