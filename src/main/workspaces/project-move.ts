import type { Project, UpdateProjectInput } from '../../lib/types/project.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { hasFolderHere } from '../../lib/workspace/project-folder.ts';
import { placeRefusal } from '../../lib/workspace/work-words.ts';
import { moveProjectRows } from '../database/moved-project.ts';
import type { ThreadBroadcast } from '../system/thread-broadcast.ts';
import { type ProjectWork, workInProject } from './work-in-project.ts';

export interface ProjectMoveServices extends ProjectWork {
  threadManager: ProjectWork['threadManager'] & { listDraftingThreads(): Promise<readonly Thread[]> };
  threadBroadcast: Pick<ThreadBroadcast, 'sendThreadDraftUpdated'>;
  projectManager: {
    checkNewFolder(project: Project): Promise<void>;
    updateProject(projectId: string, input: UpdateProjectInput): Promise<Project>;
  };
  scopeWorktrees: { followProject(projectId: string, from: string): Promise<void> };
  projectTrust: { followProject(from: string, to: string): Promise<void> };
  directoryPreviewService: { relocate(from: string, to: string): Promise<void> };
  database: Parameters<typeof moveProjectRows>[0];
}

/** The project's folder lies elsewhere now: its work trees, its threads, what they hold, what was allowed and the pages that are open follow. */
export async function moveProject(
  services: ProjectMoveServices,
  before: Project,
  input: UpdateProjectInput & { path: string },
): Promise<Project> {
  const { projectManager, scopeWorktrees, projectTrust, directoryPreviewService, database } = services;
  const { threadManager, threadBroadcast } = services;
  const { id, path: from } = before;
  // A turn that waits would go on where the folder was.
  const work = await workInProject(services, id, ({ workingDirectory }) => workingDirectory === from);
  const refusal = placeRefusal(work, 'the project’s folder');
  if (refusal) throw new Error(refusal);
  await projectManager.checkNewFolder({ ...before, path: input.path });
  await moveProjectRows(database, id, from, input.path);
  const project = await projectManager.updateProject(id, input);
  if (hasFolderHere(before)) await projectTrust.followProject(from, input.path);
  await scopeWorktrees.followProject(id, from);
  // A page whose own folder didn't come along says itself that it is gone.
  await directoryPreviewService.relocate(from, input.path).catch(() => undefined);
  // An open composer would send its files from where they were.
  for (const { projectId, id: threadId, draftJson = null } of await threadManager.listDraftingThreads().catch(() => []))
    if (projectId === id) threadBroadcast.sendThreadDraftUpdated(id, threadId, true, draftJson);
  return project;
}
