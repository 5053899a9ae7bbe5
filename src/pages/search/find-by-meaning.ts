import type { PageApi } from '../../lib/ipc/page-api.ts';
import { INBOX_PROJECT_ID } from '../../lib/types/thread.ts';
import type { Hit } from '../palette/chooser.tsx';
import type { ThreadHit } from '../state/thread-search.ts';
import type { Workspace } from '../state/workspace.ts';
import { isRecord } from '../../lib/validation.ts';

const MOST_FOUND = 8;
/** For a model that is loaded; how long loading takes depends on the machine. */
const PATIENCE_MS = 15_000;
const TYPING_MS = 200;

let requests = 0;

/** Threads that are about the query, whatever their words. They come behind all other hits, and after them. */
export async function findByMeaning(workspace: Workspace, query: string): Promise<Hit[]> {
  const { api, projects } = workspace;
  const request = (requests += 1);
  await new Promise((resolve) => setTimeout(resolve, TYPING_MS));
  if (request !== requests || !(await api.invoke('search:warm'))) return [];
  const threads = await askForMeaning(api, query, request);
  return threads.slice(0, MOST_FOUND).map((hit) => {
    const { id, title, projectId } = hit.thread;
    const project =
      projectId === INBOX_PROJECT_ID ? 'Chats' : projects.list.get()?.find((each) => each.id === projectId)?.name;
    return {
      // As the palette names a thread, which it lists once.
      id: `thread-${id}`,
      group: 'Threads about it',
      title,
      ...(project && { where: project }),
      run: () => void workspace.openFound(hit),
    };
  });
}

/** The words answer at once; an event brings what the model adds, and none comes when it adds nothing. */
async function askForMeaning(api: PageApi, query: string, requestId: number): Promise<ThreadHit[]> {
  const { promise, resolve } = Promise.withResolvers<readonly unknown[]>();
  const stop = api.on('threads:searchIntent', (answer) => {
    if (answer.requestId === requestId) resolve(answer.results);
  });
  let timer: ReturnType<typeof setTimeout> | undefined;
  const giveUp = (): void => {
    timer = setTimeout(resolve, PATIENCE_MS, []);
  };
  api.invoke('search:warm', true).then(giveUp, giveUp);
  try {
    await api.invoke('threads:search', query, { semantic: true, requestId, limit: 20 });
    return (await promise).filter(isMeant);
  } finally {
    clearTimeout(timer);
    stop();
  }
}

function isMeant(hit: unknown): hit is ThreadHit {
  return isRecord(hit) && hit['kind'] === 'intent' && isRecord(hit['thread']);
}
