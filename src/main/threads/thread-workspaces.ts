import { join } from 'node:path';
import type { Project } from '../../lib/types/project.ts';
import { ASSISTANT_SPACE_ID, GLOBAL_BROWSER_PROJECT_ID, INBOX_PROJECT_ID } from '../../lib/types/thread.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { hasFolderHere } from '../../lib/workspace/project-folder.ts';
import { getConfigRoot } from '../base/config-root.ts';

// Where threads without a project work, relative to the configuration root.

export const chatThreadWorkspaceDirectory = (threadId: string): string => `chats-cwd/${threadId}`;
export const browserThreadWorkspaceDirectory = (threadId: string): string => `browser-cwd/${threadId}`;
/** All tasks of an assistant share one. */
export const assistantThreadWorkspaceDirectory = (threadId: string, assistantId?: string): string =>
  `assistant-cwd/${assistantId || threadId}`;

/** Nothing for a thread that works in a project. */
export function threadWorkspaceDirectory({
  projectId,
  id,
  assistantId,
}: Pick<Thread, 'projectId' | 'id' | 'assistantId'>): string | undefined {
  switch (projectId) {
    case INBOX_PROJECT_ID:
      return chatThreadWorkspaceDirectory(id);
    case ASSISTANT_SPACE_ID:
      return assistantThreadWorkspaceDirectory(id, assistantId);
    case GLOBAL_BROWSER_PROJECT_ID:
      return browserThreadWorkspaceDirectory(id);
    default:
      return undefined;
  }
}

/** The folder for a thread's exports and other by-products: in its project, or in its own workspace. */
export function threadScratchDirectory(
  project: Pick<Project, 'source' | 'path'> | null | undefined,
  { projectId, threadId, assistantId }: { projectId: string; threadId: string; assistantId?: string | undefined },
): string {
  if (hasFolderHere(project)) return join(project.path, '.tdl/tmp/threads', threadId);
  const workspace = threadWorkspaceDirectory({
    projectId,
    id: threadId,
    ...(assistantId !== undefined && { assistantId }),
  });
  return join(getConfigRoot(), workspace ?? `projects/${projectId}/threads/${threadId}`, '.tdl/tmp');
}
