import type { CheckpointManager } from '../../checkpoints/checkpoint-manager.ts';
import { Logger } from '../../base/logger.ts';

interface CheckpointUpkeepOptions {
  checkpointManager: Pick<CheckpointManager, 'settleAbandonedActiveCheckpoints' | 'maintainOnLaunch'>;
  instances: { isRunOwnerAlive(pid: number): boolean };
  /** The database has pages to give back. */
  onFreedSpace(): void;
}

/** Closes, heals and shrinks what earlier runs left of turns, behind the first window. Never rejects. */
export async function tidyCheckpoints({
  checkpointManager,
  instances,
  onFreedSpace,
}: CheckpointUpkeepOptions): Promise<void> {
  try {
    await checkpointManager.settleAbandonedActiveCheckpoints({ isOwnerAlive: (pid) => instances.isRunOwnerAlive(pid) });
    if ((await checkpointManager.maintainOnLaunch()) > 0) onFreedSpace();
  } catch (error) {
    Logger.error('The changes of earlier turns could not be tidied up', error);
  }
}
