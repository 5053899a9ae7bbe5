import type { PageApi } from '../../lib/ipc/page-api.ts';
import type { CheckpointChangeSummary, TurnCheckpointSummary } from '../../lib/types/checkpoint.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { countLines } from '../diff/diff-lines.ts';

/** Of a turn that writes more files than this, the others are counted when it has ended. */
const MOST_FILES = 60;

/** What the running turn has changed so far, with the figures of each file; nothing until it has changed something. */
export async function readRunningTurn(
  api: PageApi,
  { projectId, id: threadId }: Thread,
): Promise<TurnCheckpointSummary | undefined> {
  const turn = await api.invoke('checkpoint:activeSummary', projectId, threadId);
  if (!turn) return undefined;
  const changes = await Promise.all(turn.changes.slice(0, MOST_FILES).map((change) => withFigures(api, turn, change)));
  return { ...turn, changes: [...changes, ...turn.changes.slice(MOST_FILES)] };
}

async function withFigures(
  api: PageApi,
  turn: TurnCheckpointSummary,
  change: CheckpointChangeSummary,
): Promise<CheckpointChangeSummary> {
  if (change.binary) return change;
  const diff = await api
    .invoke('checkpoint:liveDiff', turn.projectId, turn.threadId, turn.id, change.path)
    .catch(() => undefined);
  return diff && !diff.contentUnavailable ? { ...change, ...countLines(diff) } : change;
}
