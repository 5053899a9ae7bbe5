import type { PageApi } from '../../lib/ipc/page-api.ts';
import type { HarnessUsage } from '../../lib/types/providers/usage-report.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { wholeCrewOf } from '../state/crew.ts';
import type { Threads } from '../state/threads.ts';

export interface UsedByWorker {
  worker: Thread;
  usage: HarnessUsage[];
}

/** Of each thread that works for this one, if only for one of its workers, and has used a model, the oldest first. */
export async function readUsedByCrew(
  api: Pick<PageApi, 'invoke'>,
  threads: Pick<Threads, 'loadCrew' | 'all'>,
  lead: Thread,
): Promise<UsedByWorker[]> {
  await threads.loadCrew(lead);
  const crew = wholeCrewOf(threads.all.get(), lead.id).toSorted((a, b) => a.createdAt - b.createdAt);
  const used = await Promise.all(
    crew.map(async (worker) => ({
      worker,
      usage: await api.invoke('thread:harnessUsage', worker.projectId, worker.id),
    })),
  );
  return used.filter(({ usage }) => usage.length > 0);
}
