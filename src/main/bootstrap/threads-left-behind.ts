import type { Thread } from '../../lib/types/thread.ts';
import { runsOnVantle } from '../../lib/vantles/vantle.ts';
import { settingsOfTurn } from '../../lib/workspace/turn-model.ts';
import type { Database } from '../database/database.ts';
import { ThreadRepo } from '../database/repositories/thread-repo.ts';
import type { InstanceRegistry } from '../instances/instance-registry.ts';

/**
 * Nobody is at work in them, or waits for the user, whatever their status says: the process that gave it is gone, and what
 * became of its turn is yet to be found out.
 */
export function threadsLeftBehind(
  database: Database,
  instances: Pick<InstanceRegistry, 'hasOtherLiveInstance' | 'isRunOwnerAlive'>,
  startedAt = performance.timeOrigin,
): Pick<Thread, 'id' | 'statusAt'>[] {
  const threads = new ThreadRepo(database);
  return database
    .all<{ id: string; owner_pid: number | null }>(
      `SELECT id, owner_pid FROM threads LEFT JOIN active_turns ON active_turns.thread_id = id
       WHERE status IN ('planning', 'executing', 'awaiting_approval') AND coalesce(status_at, last_activity) < ?`,
      startedAt,
    )
    .filter(({ owner_pid: pid }) => !(pid === null ? instances.hasOtherLiveInstance() : instances.isRunOwnerAlive(pid)))
    .flatMap(({ id }) => threads.get(id) ?? [])
    .filter((thread) => !runsOnVantle(settingsOfTurn(thread)))
    .map(({ id, statusAt }) => ({ id, statusAt }));
}
