import type { Project, UpdateProjectInput } from '../../lib/types/project.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { moveProjectRows } from '../database/moved-project.ts';
import { isThreadBusyStatus } from '../../lib/workspace/thread-status.ts';

export interface ProjectMoveServices {
  projectManager: {
    checkNewFolder(project: Project): Promise<void>;
    updateProject(projectId: string, input: UpdateProjectInput): Promise<Project>;
  };
  threadManager: { listThreads(projectId: string): Promise<readonly Thread[]> };
  scopeWorktrees: { followProject(projectId: string, from: string): Promise<void> };
  database: Parameters<typeof moveProjectRows>[0];
}

/** The project's folder lies elsewhere now: its work trees, its threads and what they hold follow. */
export async function moveProject(
  { projectManager, threadManager, scopeWorktrees, database }: ProjectMoveServices,
  before: Project,
  input: UpdateProjectInput & { path: string },
): Promise<Project> {
  const { id, path: from } = before;
  const busy = (await threadManager.listThreads(id)).find(
    ({ status, workingDirectory }) => workingDirectory === from && isThreadBusyStatus(status),
  );
  if (busy)
    throw new Error(`“${busy.title}” is at work in the project’s folder, so nothing was changed. Stop it first`);
  await projectManager.checkNewFolder({ ...before, path: input.path });
  await moveProjectRows(database, id, from, input.path);
  const project = await projectManager.updateProject(id, input);
  await scopeWorktrees.followProject(id, from);
  return project;
}
