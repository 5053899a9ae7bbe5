import { constants, cp, lstat } from 'node:fs/promises';
import { join } from 'node:path';
import { whenMissing } from '../../lib/error-code.ts';
import type { Project } from '../../lib/types/project.ts';
import { ASSISTANT_SPACE_ID, GLOBAL_BROWSER_PROJECT_ID, INBOX_PROJECT_ID } from '../../lib/types/thread.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { hasFolderHere } from '../../lib/workspace/project-folder.ts';
import { getConfigRoot } from '../base/config-root.ts';
import { isStorable } from '../base/stored-files.ts';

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

/** Takes along what agents wrote, except for what is `left`. Nothing that the other folder holds already is replaced. */
export async function copyWorkspace(
  configRoot: string,
  from: string | undefined,
  to: string | undefined,
  left: readonly string[] = [],
): Promise<void> {
  if (!from || !to || from === to) return;
  const staying = new Set(['.tdl/tmp', ...left].map((name) => join(configRoot, from, name)));
  await cp(join(configRoot, from), join(configRoot, to), {
    recursive: true,
    verbatimSymlinks: true,
    mode: constants.COPYFILE_FICLONE,
    async filter(path, copy) {
      if (staying.has(path) || !(await isStorable(path))) return false;
      const present = await lstat(copy).catch(whenMissing(undefined));
      return !present || (present.isDirectory() && (await lstat(path)).isDirectory());
    },
  }).catch(whenMissing(undefined));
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
