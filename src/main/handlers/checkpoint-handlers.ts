import type { CheckpointFileDiff, TurnCheckpointSummary } from '../../lib/types/checkpoint.ts';
import { requireString, validateEntityId, validateStringList } from '../../lib/validation.ts';
import type { Log } from '../base/logger.ts';
import type { TrustedIpcMain } from '../ipc/trusted-ipc-main.ts';
import { threadIds } from '../ipc/validation/fields.ts';

/** What pages see and undo of the changes of turns. */
interface CheckpointHistory {
  settleOrphanedThreadCheckpoints(projectId: string, threadId: string): Promise<unknown>;
  finishRestores(): Promise<void>;
  listSummaries(projectId: string, threadId: string, limit?: number): Promise<TurnCheckpointSummary[]>;
  latestSummary(projectId: string, threadId: string): Promise<TurnCheckpointSummary | null>;
  getFileDiff(projectId: string, threadId: string, checkpointId: string, path: string): Promise<CheckpointFileDiff>;
  getLiveFileDiff(projectId: string, threadId: string, checkpointId: string, path: string): Promise<CheckpointFileDiff>;
  rollback(projectId: string, threadId: string, checkpointId: string): Promise<unknown>;
  rollbackPaths(projectId: string, threadId: string, checkpointId: string, paths: readonly string[]): Promise<unknown>;
  redoPaths(projectId: string, threadId: string, checkpointId: string, paths: readonly string[]): Promise<unknown>;
}

export interface CheckpointHandlerContext {
  ipc: Pick<TrustedIpcMain, 'handle'>;
  log: Log;
  checkpointManager: CheckpointHistory;
  /** Knows what the running turn has changed so far. */
  activeTurns: {
    activeTurnChangeSummary(projectId: string, threadId: string): Promise<TurnCheckpointSummary | null | undefined>;
  };
}

export function registerCheckpointHandlers({
  ipc,
  log,
  checkpointManager,
  activeTurns,
}: CheckpointHandlerContext): void {
  ipc.handle('checkpoint:list', async (_event, project, thread, limit) => {
    const ids = threadIds(project, thread);
    // A turn that nothing can end any more would stay hidden.
    await checkpointManager
      .settleOrphanedThreadCheckpoints(...ids)
      .catch((error: unknown) => log.error('Orphaned checkpoint settlement failed (non-fatal):', error));
    await checkpointManager
      .finishRestores()
      .catch((error: unknown) => log.error('An undo that was cut short could not be finished:', error));
    return checkpointManager.listSummaries(...ids, typeof limit === 'number' ? limit : undefined);
  });
  ipc.handle(
    'checkpoint:activeSummary',
    async (_event, project, thread) =>
      (await activeTurns.activeTurnChangeSummary(...threadIds(project, thread))) ?? undefined,
  );
  ipc.handle(
    'checkpoint:latestSummary',
    async (_event, project, thread) =>
      (await checkpointManager.latestSummary(...threadIds(project, thread))) ?? undefined,
  );

  ipc.handle('checkpoint:liveDiff', (_event, project, thread, checkpoint, path) =>
    checkpointManager.getLiveFileDiff(
      ...checkpointIds(project, thread, checkpoint),
      requireString(path, 'Checkpoint path'),
    ),
  );
  ipc.handle('checkpoint:diff', (_event, project, thread, checkpoint, path) =>
    checkpointManager.getFileDiff(
      ...checkpointIds(project, thread, checkpoint),
      requireString(path, 'Checkpoint path'),
    ),
  );

  ipc.handle('checkpoint:rollback', async (_event, project, thread, checkpoint) => {
    const ids = checkpointIds(project, thread, checkpoint);
    await checkpointManager.rollback(...ids);
    return checkpointManager.listSummaries(ids[0], ids[1]);
  });
  for (const [channel, change] of [
    ['checkpoint:rollbackPaths', 'rollbackPaths'],
    ['checkpoint:redoPaths', 'redoPaths'],
  ] as const) {
    ipc.handle(channel, async (_event, project, thread, checkpoint, paths) => {
      const ids = checkpointIds(project, thread, checkpoint);
      await checkpointManager[change](...ids, validateStringList(paths, 'Checkpoint paths'));
      return checkpointManager.listSummaries(ids[0], ids[1]);
    });
  }
}

function checkpointIds(
  project: unknown,
  thread: unknown,
  checkpoint: unknown,
): [projectId: string, threadId: string, checkpointId: string] {
  return [...threadIds(project, thread), validateEntityId(checkpoint, 'Checkpoint ID')];
}
