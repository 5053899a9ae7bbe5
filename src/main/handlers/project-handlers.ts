/*
 * Answers what pages ask about projects, their repositories, opened paths and clones. Each handler
 * takes untrusted values from the page, checks or narrows them where needed, and passes them to
 * the service that does the work, whose result or error goes back to the page. Folders come under
 * a second rule: a page may only use places the user has granted, so pickers and clone handoffs
 * register a folder before returning it, and repository calls resolve a path before touching it.
 * Deletions go through a queue, and their progress is sent to the windows separately.
 */
import { mkdir } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { validateCustomIconImage } from '../../lib/workspace/custom-icon.ts';
import type { AppConfig } from '../../lib/types/app-config.ts';
import type { CreateProjectInput, ProjectDeletionProgress } from '../../lib/types/project.ts';
import {
  given,
  requireString,
  validateBoolean,
  validateBoundedString,
  validateEntityId,
  validateStringList,
} from '../../lib/validation.ts';
import type { Shell } from '../../shell/index.ts';
import { dialogParent } from '../editor/dialog-parent.ts';
import type { ProjectManager } from '../projects/project-manager.ts';
import type { RepositoryService } from '../git/repository-service.ts';
import type { OpenWithService } from '../workspaces/open-with-service.ts';
import { cloneRoots, MANAGED_CLONES_FOLDER, prepareClone, validateGitCloneInput } from '../workspaces/project-clone.ts';
import type { ProjectDeletionQueue } from '../workspaces/project-deletion-queue.ts';
import { moveProject } from '../workspaces/project-move.ts';
import type { ProjectMoveServices } from '../workspaces/project-move.ts';
import type { PrivilegedIpcValidator } from '../ipc/privileged-ipc-validator.ts';
import { sendToRenderer } from '../ipc/renderer-delivery.ts';
import type { TrustedIpcMain } from '../ipc/trusted-ipc-main.ts';
import { validateCreateProjectInput, validateProjectPatch } from '../ipc/validation/project-input.ts';

/**
 * Extends the services of a move because the whole context is handed on to `moveProject`.
 */
interface ProjectHandlerContext extends ProjectMoveServices {
  ipc: Pick<TrustedIpcMain, 'handle'>;
  shell: Pick<Shell, 'dialogs' | 'windows'>;
  configRoot: string;
  storage: { getConfig(): Promise<AppConfig> };
  privilegedIpc: Pick<PrivilegedIpcValidator, 'registerUserSelectedRoot' | 'resolveScopedPath'>;
  projectManager: ProjectManager;
  /**
   * Handlers can put a deletion in the queue and ask what is pending, but have no way to run one
   * around it.
   */
  projectDeletion: Pick<ProjectDeletionQueue, 'enqueue' | 'pendingIds'>;
  openWith: OpenWithService;
  repositoryService: Pick<RepositoryService, 'preflight' | 'initialize' | 'getCurrentBranch'>;
  projectFilesService: { invalidateProject(projectId: string): void; forgetRoots(projectId: string): void };
}

/**
 * Inclusive: 64 paths are taken, 65 are refused.
 */
const MAX_OPEN_PATHS = 64;

/** Projects as pages list, make, change and delete them. */
export function registerProjectHandlers(context: ProjectHandlerContext): void {
  const { ipc, projectManager, projectDeletion } = context;

  ipc.handle('project:list', () => projectManager.listProjects());
  ipc.handle('project:listMissing', () => projectManager.listMissing());
  ipc.handle('project:listBranches', () => projectManager.listBranches(context.repositoryService));
  // A project that does not exist is answered with null, while a malformed id is an error.
  ipc.handle('project:get', async (_event, id) => (await projectManager.getProject(projectId(id))) ?? null);
  ipc.handle('project:findByPath', (_event, path, host) => projectManager.findByCanonicalPath(path, host));
  // A limit that is not a number is dropped and not refused, which leaves the choice to `search`.
  ipc.handle('project:search', (_event, query, limit) =>
    projectManager.search(requireString(query, 'Search query', true), typeof limit === 'number' ? limit : undefined),
  );
  ipc.handle('project:create', async (_event, value) => {
    const input = validateCreateProjectInput(value);
    // Comes before the project is stored, so a folder that cannot be made leaves no project
    // behind.
    await makeFolder(context, input);
    return projectManager.createProject(input);
  });
  ipc.handle('project:update', async (_event, id, patch) => {
    const input = validateProjectPatch(patch);
    // Read before the change, because a move needs to know the old place. If nothing is found, the
    // call takes the plain update below.
    const before = await projectManager.getProject(projectId(id));
    const { path } = input;
    // A patch without a path, or with the very path the project already has, is an ordinary
    // update. With the project at `/a`, `{ path: '/a' }` moves nothing and `{ path: '/b' }` is a
    // move.
    const isMove = before && path != null && path !== before.path;
    // A move takes the place of the update and does not precede it, so it is given the other
    // fields of the patch as well.
    const project = isMove
      ? await moveProject(context, before, { ...input, path })
      : await projectManager.updateProject(projectId(id), input);
    // Reached only once the change has succeeded. What is remembered about the files may belong to
    // the old folder, so it is dropped before the page gets its answer.
    context.projectFilesService.forgetRoots(project.id);
    context.projectFilesService.invalidateProject(project.id);
    return project;
  });
  ipc.handle('project:reorder', (_event, ids) =>
    projectManager.reorderProjects(validateStringList(ids, 'Project order')),
  );
  ipc.handle('project:setPinned', (_event, id, pinned) =>
    projectManager.setPinned(projectId(id), validateBoolean(pinned, 'Pinned')),
  );
  ipc.handle('project:setIcon', (_event, id, image) =>
    projectManager.setIcon(projectId(id), validateCustomIconImage(image)),
  );
  ipc.handle('project:clearIcon', (_event, id) => projectManager.clearIcon(projectId(id)));
  ipc.handle('project:getIcon', (_event, id) => projectManager.getIconDataUrl(projectId(id)));
  // Erasing needs exactly `true`: a value such as `1` or `'yes'` keeps the folder. The token for
  // the work trees may be left out, but if given it must have 1 to 64 characters.
  ipc.handle('project:delete', (_event, id, deleteFolder, worktrees) =>
    projectDeletion.enqueue({
      projectId: projectId(id),
      deleteFolder: deleteFolder === true,
      worktrees: given(worktrees, (token) => validateBoundedString(token, 'Confirmation token', 1, 64)),
    }),
  );
  ipc.handle('project:pendingDeletions', () => projectDeletion.pendingIds());

  registerRepositoryHandlers(context);
  registerOpenedPathHandlers(context);
  registerCloneHandlers(context);
}

/** Tells every window how a deletion goes on. */
export function broadcastDeletionProgress(
  { windows }: Pick<Shell, 'windows'>,
  progress: ProjectDeletionProgress,
): void {
  // Goes to every open window, not just the one that asked, and does nothing when none is open.
  for (const window of windows.all()) sendToRenderer(window.contents, 'project:deletionProgress', progress);
}

/** Whether a folder that the user chose lies in a repository, and a new repository where it does not. */
function registerRepositoryHandlers({ ipc, privilegedIpc, repositoryService }: ProjectHandlerContext): void {
  // The path is resolved first, so one the user has not granted rejects before git looks at it.
  ipc.handle('project:preflightRepository', async (_event, path) =>
    repositoryService.preflight(await privilegedIpc.resolveScopedPath(path)),
  );
  ipc.handle('project:initializeRepository', async (_event, path) =>
    repositoryService.initialize(await privilegedIpc.resolveScopedPath(path)),
  );
}

function registerOpenedPathHandlers({ ipc, openWith }: ProjectHandlerContext): void {
  ipc.handle('openWith:openPaths', (_event, paths) => {
    if (!Array.isArray(paths) || paths.length < 1 || paths.length > MAX_OPEN_PATHS) {
      throw new TypeError(`Opened paths must be an array of 1 to ${MAX_OPEN_PATHS} paths`);
    }
    // All paths are checked before `ingest` is called, so one bad path means that none is taken.
    // Errors count from one: the second entry is called `Opened path 2`.
    return openWith.ingest(
      paths.map((path, index) => validateBoundedString(path, `Opened path ${index + 1}`, 1, 4096)),
    );
  });
  ipc.handle('openWith:consumePending', () => openWith.consumePending());
}

function registerCloneHandlers({ ipc, shell, configRoot, storage, privilegedIpc }: ProjectHandlerContext): void {
  ipc.handle('dialog:pickCloneDestination', async () => {
    const clones = join(configRoot, MANAGED_CLONES_FOLDER);
    // Made before the dialog opens, so that the folder offered as a starting place exists on a
    // first use too.
    await mkdir(clones, { recursive: true });
    // The last folder used in a dialog wins over the clones folder; `||` makes an empty string
    // count as none.
    const { lastFolderDialogPath } = await storage.getConfig();
    const chosen = await shell.dialogs.showOpen({
      title: 'Select Clone Destination',
      choose: 'folder',
      defaultPath: lastFolderDialogPath || clones,
      ...dialogParent(shell.windows),
    });
    const folder = chosen?.[0];
    // A cancelled dialog and an empty selection both end here, with nothing registered.
    if (!folder) return null;
    // Must come before the return, or the page would hold a folder that later calls refuse.
    await privilegedIpc.registerUserSelectedRoot(folder);
    return folder;
  });

  ipc.handle('git:cloneHandoff', async (_event, input) => {
    const handoff = await prepareClone(validateGitCloneInput(input), configRoot);
    // The page gets the handoff only after the roots of the destination are registered. The clone
    // itself is not run here.
    for (const root of cloneRoots(handoff.destination)) await privilegedIpc.registerUserSelectedRoot(root);
    return handoff;
  });
}

function projectId(value: unknown): string {
  return validateEntityId(value, 'Project ID');
}

/** A new project gets its folder, in a place that pages may use. */
async function makeFolder(
  { privilegedIpc }: ProjectHandlerContext,
  { source = 'local', path }: CreateProjectInput,
): Promise<void> {
  // Other sources, and inputs without a path, get no folder from here.
  if (source !== 'local' || !path) return;
  // The new folder may not exist yet, so permission is asked for its parent. A refusal is
  // swallowed: no folder is made, and creating the project goes on and deals with the path itself.
  const parent = await privilegedIpc.resolveScopedPath(dirname(path)).catch(() => undefined);
  // Built from the resolved parent and the last part of the path, so `/a/shop` becomes `shop` in
  // whatever `/a` resolves to. With `recursive`, a folder that is already there is no error.
  if (parent) await mkdir(join(parent, basename(path)), { recursive: true });
}
