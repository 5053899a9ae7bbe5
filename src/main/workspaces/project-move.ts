import type { Project, UpdateProjectInput } from '../../lib/types/project.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { moveProjectRows } from '../database/moved-project.ts';
import { isThreadBusyStatus } from '../../lib/workspace/thread-status.ts';

export interface ProjectMoveServices {
  projectManager: { updateProject(projectId: string, input: UpdateProjectInput): Promise<Project> };
  threadManager: { listThreads(projectId: string): Promise<readonly Thread[]> };
  scopeWorktrees: { followProject(projectId: string, from: string): Promise<void> };
  database: Parameters<typeof moveProjectRows>[0];
}

/** The project's folder lies elsewhere now: its work trees, its threads and what they hold follow. */
export async function moveProject(
  { projectManager, threadManager, scopeWorktrees, database }: ProjectMoveServices,
  { id, path: from }: Project,
  input: UpdateProjectInput,
): Promise<Project> {
  const busy = (await threadManager.listThreads(id)).find(
    ({ status, workingDirectory }) => workingDirectory === from && isThreadBusyStatus(status),
  );
  if (busy)
    throw new Error(`“${busy.title}” is at work in the project’s folder, so nothing was changed. Stop it first`);
  const project = await projectManager.updateProject(id, input);
  await moveProjectRows(database, id, from, project.path);
  await scopeWorktrees.followProject(id, from);
  return project;
}
