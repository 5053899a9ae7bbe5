import { ASSISTANT_SPACE_ID, type Thread } from '../../lib/types/thread.ts';
import { someOf } from '../scopes/scope-facts.ts';
import { placeOfThread } from '../state/file-place.ts';
import type { Workspace } from '../state/workspace.ts';

/** Names what lies in the folders that go with their threads, if anything does. Runs of an assistant share one, which stays. */
export async function ownFilesGo({ api }: Workspace, threads: readonly Thread[]): Promise<string> {
  const places = threads
    .filter(({ projectId }) => projectId !== ASSISTANT_SPACE_ID)
    .map(placeOfThread)
    .filter(({ threadId }) => threadId !== undefined);
  const lists = await Promise.all(
    places.map(({ projectId, threadId }) =>
      api.invoke('projectFiles:list', projectId, '', undefined, threadId).catch(() => []),
    ),
  );
  const names = lists.flatMap((entries) => entries.map(({ name }) => name)).filter((name) => name !== '.tdl');
  return names.length > 0 ? ` So do the files of its own folder: ${someOf(names)}.` : '';
}
