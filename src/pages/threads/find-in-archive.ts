import { INBOX_PROJECT_ID } from '../../lib/types/thread.ts';
import type { Hit } from '../palette/chooser.tsx';
import { firstOf } from '../palette/first-of.ts';
import { searchThreads } from '../state/thread-search.ts';
import type { Workspace } from '../state/workspace.ts';

const MOST_FOUND = 5;
/** Of a long history a search takes a while, and the next key's own waits for it. */
const TYPING_MS = 500;

let requests = 0;

/** Threads that were put away, by their title and words. Whoever opens one brings it back. */
export async function findInArchive(workspace: Workspace, query: string): Promise<Hit[]> {
  const request = (requests += 1);
  await new Promise((resolve) => setTimeout(resolve, TYPING_MS));
  if (request !== requests) return [];
  const found = await searchThreads(workspace.api, query, { limit: MOST_FOUND + 1, archived: true });
  const { shown, group } = firstOf(found, MOST_FOUND, 'In the archive');
  return shown.map((hit) => {
    const { id, title, projectId } = hit.thread;
    const project = projectId === INBOX_PROJECT_ID ? 'Chats' : workspace.projects.get(projectId)?.name;
    return {
      id: `archived-${id}`,
      group,
      title,
      where: [project, 'archived'].filter(Boolean).join(', '),
      ...(hit.snippet && { excerpt: hit.snippet }),
      run: () => void workspace.openArchived(hit),
    };
  });
}
