import { homedir } from 'node:os';
import { dirname, isAbsolute, join, resolve } from 'node:path';
import { isManagedScopeRoot } from '../../lib/types/scope.ts';
import type { ScopeBoard } from '../../lib/types/scope.ts';
import { errorText } from '../../lib/error-text.ts';
import type { Project, ProjectDeletionProgress } from '../../lib/types/project.ts';
import { hasFolderHere } from '../../lib/workspace/project-folder.ts';
import type { BackgroundIo } from '../system/background-io.ts';
import type { Log } from '../base/logger.ts';
import { Logger } from '../base/logger.ts';
import { canonicalPath, formerPlace, isInside } from '../base/contained-path.ts';
import { isFolder } from '../base/stored-files.ts';
import type { ProjectDeletionJob } from './project-deletion-queue.ts';
import { MANAGED_CLONES_FOLDER } from './project-clone.ts';
import { listWorktrees } from './scope-worktree/worktree-git.ts';

export interface ProjectDeletionServices {
  configRoot: string;
  backgroundIo: BackgroundIo;
  projectManager: {
    getProject(projectId: string): Promise<Project | undefined>;
    deleteProject(projectId: string): void;
    listProjectsIn(folder: string): Promise<Project[]>;
  };
  scopeManager: { getBoard(projectId: string): ScopeBoard; forgetProject(projectId: string): void };
  scopeWorktrees: { confirmDeleteProjectWorktrees(projectId: string, token: string): Promise<void> };
  threadManager: {
    deleteAllThreadsInProject(
      projectId: string,
      onProgress: (done: number, total: number) => void,
    ): Promise<{ swept: number; unresolved: number }>;
  };
  projectFilesService: { disposeProject(projectId: string): void };
  /** Ends what goes on there, before its folder goes. */
  stopWork: (project: Project) => Promise<void>;
  /** Before the threads go. */
  onDeleting: (projectId: string, folders: ReadonlySet<string>) => Promise<void>;
  onDeleted: (projectId: string) => Promise<void>;
  onFreedSpace: () => void;
  log?: Log;
}

type FolderErasure = Pick<ProjectDeletionServices, 'backgroundIo' | 'configRoot' | 'log'> & {
  projectManager: Pick<ProjectDeletionServices['projectManager'], 'listProjectsIn'>;
};

/** Refuses folders whose loss would take more than one project: the home folder, its parents, the app's own data. */
export async function assertErasableProjectFolder(target: string, configRoot: string, home = homedir()): Promise<void> {
  const folder = await canonicalPath(target);
  const root = await canonicalPath(configRoot);
  const clones = join(root, MANAGED_CLONES_FOLDER);
  const isClone = folder !== clones && isInside(clones, folder);
  const isProtected =
    dirname(folder) === folder ||
    isInside(folder, await canonicalPath(home)) ||
    isInside(folder, root) ||
    isInside(root, folder);
  if (isProtected && !isClone) throw new Error('Refusing to delete a protected directory');
}

/**
 * Removes everything the app holds for a project. Each step tolerates work already done,
 * so the next start completes a deletion that a crash interrupted.
 */
export async function deleteProjectCascade(
  services: ProjectDeletionServices,
  { projectId, deleteFolder = false, worktrees }: ProjectDeletionJob,
  report: (progress: ProjectDeletionProgress) => void,
): Promise<void> {
  const log = services.log ?? Logger;
  const enter = (phase: 'folder' | 'browsers' | 'threads' | 'project' | 'cleanup') =>
    report({ projectId, status: 'progress', phase });
  const project = await services.projectManager.getProject(projectId);
  // Once it is gone, nobody can tell where a link has led.
  const folders = new Set(hasFolderHere(project) ? [project.path, await formerPlace(project.path)] : []);

  // Before anything is erased: a refusal must leave the folder where it is.
  const managed = services.scopeManager
    .getBoard(projectId)
    .buckets.filter((bucket) => isManagedScopeRoot(bucket.root)).length;
  if (managed > 0 && worktrees === undefined)
    throw new Error(`Cannot delete the project while ${managed} managed worktree scope(s) exist; remove them first`);
  const removeWorktrees = async (): Promise<void> => {
    if (managed > 0 && worktrees !== undefined)
      await services.scopeWorktrees.confirmDeleteProjectWorktrees(projectId, worktrees);
  };

  if (deleteFolder) {
    enter('folder');
    if (project?.source !== 'local' || !isAbsolute(project.path))
      throw new Error('This project has no local folder on disk to delete');
    // Whoever writes there would fill it again.
    await eraseFolder(services, project.path, project.id, async () => {
      await services.stopWork(project);
      await removeWorktrees();
    });
  } else await removeWorktrees();

  enter('browsers');
  await services.onDeleting(projectId, folders);

  enter('threads');
  const { swept, unresolved } = await services.threadManager.deleteAllThreadsInProject(projectId, (done, total) =>
    report({ projectId, status: 'progress', phase: 'threads', done, total }),
  );
  if (unresolved > 0) log.error('Threads survived the project deletion sweep', { projectId, swept, unresolved });

  enter('project');
  services.projectManager.deleteProject(projectId);

  enter('cleanup');
  services.scopeManager.forgetProject(projectId);
  await services.onDeleted(projectId);
  services.projectFilesService.disposeProject(projectId);
  await purgeTrees(services.backgroundIo, [dataFolderOf(services.configRoot, projectId)], true, log);
  services.onFreedSpace();
}

/** Erases folders off the main thread and answers those that are still there. Never throws. */
export async function purgeTrees(
  backgroundIo: BackgroundIo,
  paths: string[],
  force: boolean,
  log: Log = Logger,
): Promise<string[]> {
  if (paths.length === 0) return [];
  try {
    const { failed } = await backgroundIo({ kind: 'remove-trees', paths, force });
    for (const failure of failed) log.error('A deleted project left files behind', failure);
    return failed.map(({ path }) => path);
  } catch (error) {
    log.error('Project purge could not run on the I/O worker', error);
    return paths;
  }
}

/** What the app keeps for a project, its managed work trees among it. */
const dataFolderOf = (configRoot: string, projectId: string): string => join(configRoot, 'projects', projectId);

/** Those whose commits lie in the folder, but which are neither in there nor in what else is deleted. */
async function workTreesLeftBehind(folder: string, data: string): Promise<string[]> {
  const leaving = [await canonicalPath(folder), await canonicalPath(data)];
  const [main, ...linked] = await listWorktrees(folder).catch(async (error: unknown) => {
    if (!(await isFolder(join(folder, '.git/worktrees')))) return [];
    throw new Error(`The folder can't be deleted: git can't tell which work trees need it. ${errorText(error)}`);
  });
  const isLeaving = (path: string): boolean => leaving.some((each) => isInside(each, path));
  if (!main || !isLeaving(main.path)) return [];
  return linked.flatMap(({ path, prunable }) => (prunable || isLeaving(path) ? [] : path));
}

/** Refuses a folder in which other projects lie, archived ones too, or the history of work trees that stay. */
export async function eraseFolder(
  { backgroundIo, configRoot, projectManager, log }: FolderErasure,
  path: string,
  projectId?: string,
  stopWork?: () => Promise<void>,
): Promise<void> {
  const target = resolve(path);
  await assertErasableProjectFolder(target, configRoot);
  const others = (await projectManager.listProjectsIn(target)).filter(({ id }) => id !== projectId);
  if (others.length > 0) {
    const names = others.map(({ name }) => `“${name}”`).join(', ');
    throw new Error(
      `The folder can't be deleted: other projects lie in it (${names}). Delete those first, or keep the folder.`,
    );
  }
  const data = projectId === undefined ? target : dataFolderOf(configRoot, projectId);
  const workTrees = await workTreesLeftBehind(target, data);
  if (workTrees.length > 0)
    throw new Error(
      `The folder can't be deleted: the commits of other work trees lie in it (${workTrees.join(', ')}). Remove those first, or keep the folder.`,
    );
  await stopWork?.();
  // A link alone would leave all files behind. It goes last, for whoever has to try again.
  for (const place of new Set([await canonicalPath(target), target]))
    if ((await purgeTrees(backgroundIo, [place], true, log)).length > 0)
      throw new Error('The project folder could not be deleted');
}
