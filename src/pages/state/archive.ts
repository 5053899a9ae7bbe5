import type { PageApi } from '../../lib/ipc/page-api.ts';
import type { ArchiveKind } from '../../lib/types/archive.ts';
import { otherWork } from '../../lib/workspace/work-words.ts';
import type { Notices } from './notices.ts';

/** The notice that something is archived. It goes once that is back. */
export const archivedNotice = (id: string): string => `archived ${id}`;

/** Tells what goes on there all the same, what waits, and the way back. Answers whether it is done. */
export async function archive(
  api: PageApi,
  notices: Notices,
  { kind, id, told }: { kind: ArchiveKind; id: string; told: string },
  restore: () => Promise<unknown>,
): Promise<boolean> {
  const work = await notices.attempt(() => api.invoke('archive:set', kind, id, true), `archive ${id}`);
  if (!work) return false;
  const followUps = await api.invoke('followUps:list').catch(() => []);
  const waits = followUps.some(({ threadId, projectId, paused }) => !paused && [threadId, projectId].includes(id));
  const news = [
    told,
    ...otherWork(work, 'its terminals').map((phrase) => `${phrase}.`),
    ...(waits ? ['What is planned there waits until it is back.'] : []),
  ];
  notices.removed(news.join(' '), restore, archivedNotice(id));
  return true;
}
