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

/**
 * The projects whose agents a quit would stop, most threads first. Those on other machines go on. An agent that waits
 * for the user has threads whose status does not say that they are in the middle of a turn: they are given.
 */
export function getActiveThreadProjects(
  database: Database,
  threadsInTurn: Iterable<string> = [],
): ActiveThreadProject[] {
  try {
    const repo = new ThreadRepo(database);
    const found = [...repo.listActive(), ...[...threadsInTurn].flatMap((id) => repo.get(id) ?? [])];
    const threads = [...new Map(found.map((thread) => [thread.id, thread])).values()].filter(
      ({ settings }) => !isRemoteVantleId(settings?.vantleId),
    );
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
