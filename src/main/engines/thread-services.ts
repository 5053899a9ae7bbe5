/*
 * Builds the thread manager together with the coordinators for creation and deletion and the
 * branch settler, and ties them to each other. Changes flow from the manager's callbacks to the
 * broadcast, while the settler writes the branches it finds back through the manager.
 */
import type { Thread } from '../../lib/types/thread.ts';
import type { Database } from '../database/database.ts';
import { Logger } from '../system/logger.ts';
import type { ThreadBroadcast } from '../system/thread-broadcast.ts';
import { ThreadBranchSettler } from './thread-branch-settler.ts';
import { ThreadCreationCoordinator } from './thread-creation-coordinator.ts';
import { ThreadDeletionCoordinator } from './thread-deletion-coordinator.ts';
import { ThreadManager } from './thread-manager.ts';
import type { ThreadManagerOptions } from './thread-manager.ts';

/**
 * The three callbacks are taken out because they are set below; a caller can't replace them and
 * cut the windows off.
 */
export interface ThreadServicesOptions extends Omit<ThreadManagerOptions, 'onChange' | 'onDraftChange' | 'onDeleted'> {
  database: Database;
  threadBroadcast: ThreadBroadcast;
  /** Finds the branch checked out in a folder; without it threads name none. */
  repositoryService?: { getCurrentBranch(path: string): Promise<string | null | undefined> };
}

export interface ThreadServices {
  threadManager: ThreadManager;
  threadCreation: ThreadCreationCoordinator;
  threadDeletion: ThreadDeletionCoordinator;
  threadBranches: { settle(thread: Thread): void };
}

/** The app's own thread manager, whose every change reaches the windows, with what its channels need beside it. */
export function createThreadServices({ database, threadBroadcast, repositoryService, ...options }: ThreadServicesOptions): ThreadServices {
  const log = options.log ?? Logger;
  const threadManager = new ThreadManager(database, {
    ...options,
    // Stands after the spread options, so that these callbacks win over any of the same name.
    onChange: (thread, announcement) => threadBroadcast.broadcastThreadUpdate(thread, announcement),
    onDraftChange: (...draft) => threadBroadcast.sendThreadDraftUpdated(...draft),
    onDeleted: async (threads) => {
      // One deletion may cover several threads, and each is announced by itself.
      for (const thread of threads) threadBroadcast.broadcastThreadDeleted(thread);
    },
  });
  return {
    threadManager,
    threadCreation: new ThreadCreationCoordinator(log),
    threadDeletion: new ThreadDeletionCoordinator(log),
    threadBranches: new ThreadBranchSettler({
      // Without a repository service this answers undefined for every folder.
      getCurrentBranch: async (folder) => repositoryService?.getCurrentBranch(folder),
      setBranch: (...args) => threadManager.setBranch(...args),
      log,
    }),
  };
}
