import { isRemoteVantleId } from '../../lib/vantles/vantle.ts';
import type { Database } from '../database/database.ts';
import { ProjectRepo } from '../database/repositories/project-repo.ts';
import { ThreadRepo } from '../database/repositories/thread-repo.ts';
import { Logger } from '../base/logger.ts';

export interface ActiveThreadProject {
  projectId: string;
  projectName: string;
  threadCount: number;
  threads: { threadId: string; title: string; status: string }[];
}

/** The projects whose agents a quit would stop, most threads first. Those on other machines go on. */
export function getActiveThreadProjects(database: Database): ActiveThreadProject[] {
  try {
    const threads = new ThreadRepo(database)
      .listActive()
      .filter(({ settings }) => !isRemoteVantleId(settings?.vantleId));
    const projects = new ProjectRepo(database);
    return Map.groupBy(threads, ({ projectId }) => projectId)
      .entries()
      .map(([projectId, active]) => ({
        projectId,
        projectName: projects.get(projectId)?.name ?? projectId,
        threadCount: active.length,
        threads: active.map(({ id, title, status }) => ({ threadId: id, title, status })),
      }))
      .toArray()
      .toSorted((a, b) => b.threadCount - a.threadCount);
  } catch (error) {
    Logger.error('Could not query active threads', error);
    return [];
  }
}
