/*
 * Gives the rest of the application one object for all work on turn checkpoints. The manager
 * extends the store and hands itself to functions in the neighbouring modules, which do the actual
 * work, so these share the store's trackers and records. A turn is begun, then completed or marked
 * by one of the `mark` methods, and can later be compared or rolled back by its id. The only state
 * added here serves the pruning of blobs, which is held back for a while after each finished run.
 */
import { SingleFlight } from '../../../lib/single-flight.ts';
import type {
  CheckpointFileDiff, CheckpointSnapshot, CheckpointStopReason, ToolSource, TurnCheckpoint, TurnCheckpointSummary,
} from '../../../lib/types/checkpoint.ts';
import type { ProjectFingerprint } from '../../../lib/types/session.ts';
import type { CompleteTurnOptions, TurnCheckpoints } from '../../chat/chat-engine/engine-services.ts';
import { pruneUnusedBlobs } from './checkpoint-maintenance.ts';
import { getFileDiff, getLiveFileDiff, redoPaths, rollback, rollbackPaths } from './checkpoint-rollback.ts';
import { CheckpointStore } from './checkpoint-store.ts';
import { assertId } from './checkpoint-summary.ts';
import { maintainOnLaunch } from './launch-maintenance.ts';
import { latestSummary, listSummaries } from './summary-reads.ts';
import { changedPathsSince, completeTurn, runningTurnEvidence } from './turn-completion.ts';
import {
  beginTurn, markActive, markFailed, rebindActiveSource, reopenTurn, settleAbandonedActiveCheckpoints, settleOrphanedThreadCheckpoints,
} from './turn-lifecycle.ts';
import type { SettleOptions } from './turn-lifecycle.ts';

/**
 * Counted from the end of the last successful prune, not from its start.
 */
const BLOB_PRUNE_COALESCE_MS = 60_000;

/** The file state around every turn of every project. */
export class CheckpointManager extends CheckpointStore implements TurnCheckpoints {
  /**
   * Runs are keyed by project id, as are the times below, so pruning one project doesn't hold back
   * another.
   */
  readonly #blobPrunes = new SingleFlight<number>();
  /**
   * Kept in memory only: after a restart the first request for each project looks through its
   * blobs again.
   */
  readonly #blobsPrunedAt = new Map<string, number>();

  async fingerprint(projectId: string, projectPath: string, options?: { reuseRecent?: boolean }): Promise<ProjectFingerprint> {
    // Being `async`, the method reports a bad id as a rejected promise, not as an exception thrown
    // at the caller.
    assertId(projectId);
    return this.tracker(projectId).fingerprint(projectPath, options);
  }

  /**
   * Synchronous, because both scans have already been taken and are only compared.
   */
  diffFingerprints(projectId: string, before: ProjectFingerprint, after: ProjectFingerprint): string[] {
    return this.tracker(projectId).diffFingerprints(before, after);
  }

  /**
   * The call inside goes to the imported function of the same name, not back to this method; the
   * same holds for the other methods that share a name with an import. `sourceMessageId` is added
   * only when given, so the key is absent otherwise.
   */
  beginTurn(projectId: string, threadId: string, projectPath: string, label: string, includeGitMetadata: boolean, sourceMessageId?: string): Promise<TurnCheckpoint> {
    return beginTurn(this, { projectId, threadId, projectPath, label, includeGitMetadata, ...(sourceMessageId !== undefined && { sourceMessageId }) });
  }

  /**
   * `failure`, `options` and `stopReason` are passed on even when undefined, so `completeTurn` has
   * to cope with keys that are present but empty.
   */
  completeTurn(
    projectId: string, threadId: string, turnId: string, projectPath: string, status: 'completed' | 'failed' | 'interrupted',
    failure?: string, options?: CompleteTurnOptions, stopReason?: CheckpointStopReason,
  ): Promise<TurnCheckpoint> {
    return completeTurn(this, { projectId, threadId, turnId, projectPath, status, failure, options, stopReason });
  }

  markFailed(projectId: string, threadId: string, turnId: string, failure: string): Promise<TurnCheckpoint> {
    return markFailed(this, projectId, threadId, turnId, failure);
  }

  /**
   * The four `markActive…` methods differ only in the reason they pass, here 'crash'. No turn id
   * is given: the thread alone determines which turn is meant, and the answer can be null.
   */
  markActiveInterrupted(projectId: string, threadId: string): Promise<TurnCheckpoint | null> {
    return markActive(this, projectId, threadId, 'crash');
  }

  /**
   * For a stop the user asked for; the end of the application has its own reason below.
   */
  markActiveUserStopped(projectId: string, threadId: string): Promise<TurnCheckpoint | null> {
    return markActive(this, projectId, threadId, 'user-stop');
  }

  /**
   * Passes 'app-closed', not 'user-stop'. The signatures are identical, so the compiler won't
   * notice if the two are confused.
   */
  markActiveStopped(projectId: string, threadId: string): Promise<TurnCheckpoint | null> {
    return markActive(this, projectId, threadId, 'app-closed');
  }

  markActiveCompleted(projectId: string, threadId: string): Promise<TurnCheckpoint | null> {
    return markActive(this, projectId, threadId, 'completed');
  }

  /**
   * The age limit is in milliseconds and has no default here, so each caller has to choose one.
   */
  reopenTurn(projectId: string, threadId: string, maxAgeMs: number): Promise<TurnCheckpoint | null> {
    return reopenTurn(this, projectId, threadId, maxAgeMs);
  }

  rebindActiveSource(projectId: string, threadId: string, sourceMessageId: string): Promise<void> {
    return rebindActiveSource(this, projectId, threadId, sourceMessageId);
  }

  /**
   * Works across projects, whereas the next method is confined to a single thread. Both answer a
   * number.
   */
  settleAbandonedActiveCheckpoints(options?: SettleOptions): Promise<number> {
    return settleAbandonedActiveCheckpoints(this, options);
  }

  settleOrphanedThreadCheckpoints(projectId: string, threadId: string): Promise<number> {
    return settleOrphanedThreadCheckpoints(this, projectId, threadId);
  }

  /** Once per start, behind the first window. Answers how many records shrank. */
  maintainOnLaunch(): Promise<number> {
    return maintainOnLaunch(this);
  }

  /** Asked for whenever checkpoints go; a project is looked through once a minute at most. */
  pruneUnusedBlobs(projectId: string): Promise<number> {
    // A project not pruned yet counts as pruned at -Infinity, so its first request passes. If the
    // last run ended 45 seconds ago, 45_000 is below 60_000 and the answer is 0 without a look at
    // the disk. Nothing is scheduled for later, so a skipped request has to be followed by another
    // one.
    if (Date.now() - (this.#blobsPrunedAt.get(projectId) ?? -Infinity) < BLOB_PRUNE_COALESCE_MS) return Promise.resolve(0);
    return this.#blobPrunes.run(projectId, async () => {
      const deleted = await pruneUnusedBlobs(this, projectId);
      // Set only after the prune has succeeded. If it throws, the old time stays and the next
      // request may try again at once.
      this.#blobsPrunedAt.set(projectId, Date.now());
      return deleted;
    });
  }

  /**
   * Takes no turn id, since it asks about the turn that is still running.
   */
  transcriptWriteEvidence(projectId: string, threadId: string, projectPath: string): Promise<ReadonlyMap<string, readonly ToolSource[]>> {
    return runningTurnEvidence(this, projectId, threadId, projectPath);
  }

  rollback(projectId: string, threadId: string, turnId: string): Promise<TurnCheckpoint> {
    return rollback(this, projectId, threadId, turnId);
  }

  /**
   * Like `rollback`, but confined to the given paths; `redoPaths` takes the same arguments for the
   * opposite direction.
   */
  rollbackPaths(projectId: string, threadId: string, turnId: string, paths: readonly string[]): Promise<TurnCheckpoint> {
    return rollbackPaths(this, projectId, threadId, turnId, paths);
  }

  redoPaths(projectId: string, threadId: string, turnId: string, paths: readonly string[]): Promise<TurnCheckpoint> {
    return redoPaths(this, projectId, threadId, turnId, paths);
  }

  getFileDiff(projectId: string, threadId: string, turnId: string, path: string): Promise<CheckpointFileDiff> {
    return getFileDiff(this, projectId, threadId, turnId, path);
  }

  /**
   * Arguments and result type match those of `getFileDiff`, so only the name tells a caller which
   * comparison it gets.
   */
  getLiveFileDiff(projectId: string, threadId: string, turnId: string, path: string): Promise<CheckpointFileDiff> {
    return getLiveFileDiff(this, projectId, threadId, turnId, path);
  }

  /**
   * Without a limit, undefined is passed on and `listSummaries` decides how many to answer.
   */
  listSummaries(projectId: string, threadId: string, limit?: number): Promise<TurnCheckpointSummary[]> {
    return listSummaries(this, projectId, threadId, limit);
  }

  latestSummary(projectId: string, threadId: string): Promise<TurnCheckpointSummary | null> {
    return latestSummary(this, projectId, threadId);
  }

  /**
   * The caller supplies the snapshot to compare with, so neither a thread nor a turn is needed.
   */
  changedPathsSince(projectId: string, projectPath: string, before: CheckpointSnapshot): Promise<string[]> {
    return changedPathsSince(this, projectId, projectPath, before);
  }
}
