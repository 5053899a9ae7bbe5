/*
 * Gathers what the workers of a lead add to its record: a merged receipt for each checkout other
 * than the lead's, and their model usage. The crew has to be loaded before the store is read. It
 * is then sorted, grouped by checkout, and read in parallel with the usage, and one failed receipt
 * rejects the whole record.
 */
import type { PageApi } from '../../lib/ipc/page-api.ts';
import type { ReceiptCheck, RunReceipt } from '../../lib/types/run-receipt.ts';
import { DEFAULT_SCOPE_BUCKET_ID } from '../../lib/types/scope.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { crewOf } from '../state/crew.ts';
import type { Threads } from '../state/threads.ts';
import { readUsedByCrew, type UsedByWorker } from '../usage/used-by-crew.ts';

interface CrewRecord {
  /** What was done in each checkout that is not the lead's own. */
  elsewhere: { worker: Thread; receipt: RunReceipt }[];
  used: UsedByWorker[];
}

/** What those who work for a thread add to its own record. */
export async function readCrewRecord(
  api: Pick<PageApi, 'invoke'>,
  threads: Pick<Threads, 'loadCrew' | 'all'>,
  lead: Thread,
): Promise<CrewRecord> {
  await threads.loadCrew(lead);
  // Sorted before the grouping, which keeps the order: `readPlace` takes the first worker of a
  // group for the earliest.
  const crew = crewOf(threads.all.get(), lead.id).toSorted((a, b) => a.createdAt - b.createdAt);
  const places = Map.groupBy(crew, scopeOf);
  // A thread without a bucket counts as being in the default one, so such workers go with such a
  // lead.
  places.delete(scopeOf(lead));
  const [elsewhere, used] = await Promise.all([
    Promise.all([...places.values()].map((workers) => readPlace(api, workers))),
    readUsedByCrew(api, threads, lead),
  ]);
  return { elsewhere: elsewhere.flat(), used };
}

const scopeOf = ({ scopeBucketId = DEFAULT_SCOPE_BUCKET_ID }: Thread): string => scopeBucketId;

/** Whoever came first knows where the work began there; each knows its own commands. */
async function readPlace(api: Pick<PageApi, 'invoke'>, workers: readonly Thread[]): Promise<CrewRecord['elsewhere']> {
  const receipts = await Promise.all(
    workers.map(({ projectId, id }) => api.invoke('receipt:read', projectId, id, undefined, true)),
  );
  const [[worker], [first]] = [workers, receipts];
  if (!worker || !first) return [];
  const counted = (outcome: ReceiptCheck['outcome']) =>
    receipts.reduce((sum, { checkCounts }) => sum + checkCounts[outcome], 0);
  const checkCounts = { passed: counted('passed'), failed: counted('failed'), aborted: counted('aborted') };
  // Commits, files and the other fields come from the earliest worker's receipt alone.
  return [{ worker, receipt: { ...first, checks: receipts.flatMap(({ checks }) => checks), checkCounts } }];
}
