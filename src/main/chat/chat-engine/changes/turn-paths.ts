import { isAbsolute, normalize, resolve } from 'node:path';
import { errorText } from '../../../../lib/error-text.ts';
import { ASSISTANT_SPACE_ID, GLOBAL_BROWSER_PROJECT_ID, INBOX_PROJECT_ID } from '../../../../lib/types/thread.ts';
import type { ChatEngine } from '../chat-engine.ts';
import type { EndingThread } from '../threads/thread-teardown.ts';
import { resolveThreadPath } from '../threads/thread-paths.ts';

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
  const folder = project.hidden ? HIDDEN_PROJECT_FOLDERS[project.id] : undefined;
  if (!folder) throw new Error(`Project has no working directory: ${projectId}`);
  await host.storage.ensureDirectory(folder);
  return host.storage.resolve(folder);
}

/** Cleaning up after a thread must not fail because the folder of its scope is broken or gone. */
export async function resolveTeardownPath(host: ChatEngine, thread: EndingThread): Promise<string> {
  try {
    return await resolveThreadPath(host, thread.projectId, thread.id);
  } catch (error) {
    const reason = errorText(error);
    host.log.dev('Thread teardown fell back to the persisted directory', {
      threadId: thread.id,
      scopeBucketId: thread.scopeBucketId,
      reason,
    });
  }
  const directory = thread.workingDirectory?.trim() ?? '';
  if (isAbsolute(directory)) return normalize(directory);
  return resolve(await resolveProjectPath(host, thread.projectId), directory);
}
