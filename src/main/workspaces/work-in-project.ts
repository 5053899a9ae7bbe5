import { DEFAULT_SCOPE_BUCKET_ID } from '../../lib/types/scope.ts';
import { ASSISTANT_SPACE_ID, type Thread } from '../../lib/types/thread.ts';
import type { Work } from '../../lib/types/work.ts';
import { resolveThreadBoundScope } from '../../lib/workspace/bound-scope.ts';
import { formerPlace, isInside } from '../base/contained-path.ts';
import type { WorkUnderWay } from '../system/work-under-way.ts';

export interface ProjectWork {
  work: Pick<WorkUnderWay, 'list'>;
  threadManager: { listThreads(projectId: string, options: { includeArchived: true }): Promise<readonly Thread[]> };
}

/** What goes on for the threads that work in the project, tasks of assistants and what is archived among them, and that are chosen. */
export async function workInProject(
  { work, threadManager }: ProjectWork,
  projectId: string,
  isChosen: (thread: Thread, lead: Thread | undefined) => boolean,
): Promise<Work[]> {
  const listed = await Promise.all(
    [projectId, ASSISTANT_SPACE_ID].map((each) => threadManager.listThreads(each, { includeArchived: true })),
  );
  const all = new Map(listed.flat().map((thread) => [thread.id, thread]));
  const threads = [...all.values()].filter(
    (thread) => placeOf(thread).projectId === projectId && isChosen(thread, all.get(thread.coordinatorThreadId ?? '')),
  );
  const ids = new Set<string | undefined>(threads.map(({ id }) => id));
  return ids.size === 0 ? [] : (await work.list()).filter(({ threadId }) => ids.has(threadId));
}

/**
 * What would lose its folder with the scope's, or the place where its lead, who may rest meanwhile, brings it together. The
 * thread whose agent asks doesn't count.
 */
export const workInScope = (
  services: ProjectWork,
  projectId: string,
  scopeBucketId: string,
  askedBy?: string,
): Promise<Work[]> =>
  workInProject(
    services,
    projectId,
    (thread, lead = thread) =>
      thread.id !== askedBy &&
      [thread, lead].some((each) => (placeOf(each).scopeBucketId ?? DEFAULT_SCOPE_BUCKET_ID) === scopeBucketId),
  );

/** The same of a checkout that git knows by its folder alone. */
export async function workInFolder(
  services: Pick<ProjectWork, 'work'> & { threadManager: { findThread(id: string): Thread | undefined } },
  folder: string,
): Promise<Work[]> {
  const find = (id = '') => services.threadManager.findThread(id);
  const isIn = async ({ threadId }: Work) => {
    const thread = find(threadId);
    const places = [thread, find(thread?.coordinatorThreadId)].flatMap((each) => each?.workingDirectory || []);
    // Git follows the links through which a project was opened.
    return (await Promise.all(places.map(formerPlace))).some((place) => isInside(folder, place));
  };
  const work = await services.work.list();
  const areIn = await Promise.all(work.map(isIn));
  return work.filter((_, index) => areIn[index]);
}

const placeOf = (thread: Thread): Pick<Thread, 'projectId' | 'scopeBucketId'> =>
  resolveThreadBoundScope(thread) ?? thread;
