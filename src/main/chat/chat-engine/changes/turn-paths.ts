/*
 * Finds the folder that a project works in. Its own path comes first; a hidden project without one
 * gets a fixed folder, which is made if needed.
 */
import { ASSISTANT_SPACE_ID, GLOBAL_BROWSER_PROJECT_ID, INBOX_PROJECT_ID } from '../../../../lib/types/thread.ts';
import type { ChatEngine } from '../chat-engine.ts';

/** Where the hidden projects work, below the configuration root. */
const HIDDEN_PROJECT_FOLDERS: Readonly<Record<string, string>> = {
  [INBOX_PROJECT_ID]: 'chats-cwd',
  [ASSISTANT_SPACE_ID]: 'assistant-cwd',
  [GLOBAL_BROWSER_PROJECT_ID]: 'browser-cwd',
};

export async function resolveProjectPath(host: ChatEngine, projectId: string): Promise<string> {
  const project = await host.state.projectManager.getProject(projectId);
  if (!project) throw new Error(`Project not found: ${projectId}`);
  if (project.path) return project.path;
  // A visible project without a path throws below, even if the table has its id, and so does a
  // hidden one that the table lacks.
  const folder = project.hidden ? HIDDEN_PROJECT_FOLDERS[project.id] : undefined;
  if (!folder) throw new Error(`Project has no working directory: ${projectId}`);
  await host.storage.ensureDirectory(folder);
  return host.storage.resolve(folder);
}
