import { DEFAULT_SCOPE_BUCKET_ID } from '../../lib/types/scope.ts';
import { ASSISTANT_SPACE_ID, type Thread } from '../../lib/types/thread.ts';
import type { Work } from '../../lib/types/work.ts';
import { resolveThreadBoundScope } from '../../lib/workspace/bound-scope.ts';
import type { WorkUnderWay } from '../system/work-under-way.ts';

export interface ProjectWork {
  work: Pick<WorkUnderWay, 'list'>;
  threadManager: { listThreads(projectId: string, options: { includeArchived: true }): Promise<readonly Thread[]> };
}

/** What goes on for the threads that work in the project, tasks of assistants and what is archived among them, and that are chosen. */
export async function workInProject(
  { work, threadManager }: ProjectWork,
  projectId: string,
  isChosen: (thread: Thread) => boolean,
): Promise<Work[]> {
  const listed = await Promise.all(
    [projectId, ASSISTANT_SPACE_ID].map((each) => threadManager.listThreads(each, { includeArchived: true })),
  );
  const threads = listed.flat().filter((thread) => placeOf(thread).projectId === projectId && isChosen(thread));
  const ids = new Set<string | undefined>(threads.map(({ id }) => id));
  return ids.size === 0 ? [] : (await work.list()).filter(({ threadId }) => ids.has(threadId));
}

/** What would lose its folder with the scope's. The thread whose agent asks doesn't count. */
export const workInScope = (
  services: ProjectWork,
  projectId: string,
  scopeBucketId: string,
  askedBy?: string,
): Promise<Work[]> =>
  workInProject(
    services,
    projectId,
    (thread) => thread.id !== askedBy && (placeOf(thread).scopeBucketId ?? DEFAULT_SCOPE_BUCKET_ID) === scopeBucketId,
  );

const placeOf = (thread: Thread): Pick<Thread, 'projectId' | 'scopeBucketId'> =>
  resolveThreadBoundScope(thread) ?? thread;
