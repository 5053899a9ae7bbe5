/*
 * Builds the keepers of records in one place from a database and a storage engine that the caller
 * has already opened.
 */
import { threadScratchDirectory } from '../engines/thread-workspaces.ts';
import type { Database } from '../database/database.ts';
import { NoteRepo } from '../database/repositories/note-repo.ts';
import { OrchestrationDispatchRepo } from '../database/repositories/orchestration-dispatch-repo.ts';
import { HistoryEngine } from '../engines/history-engine.ts';
import { PlanEngine } from '../engines/plan-engine.ts';
import { receiptGit } from '../git/receipt-git.ts';
import type { StorageEngine } from '../storage/storage-engine.ts';

/** What is kept beside the conversations: notes, plans, histories, receipts of runs and who started whom. */
export function createRecordServices({ database, storage }: { database: Database; storage: StorageEngine }) {
  // Each call makes new repositories and engines, all on the same database. The last two entries
  // need neither argument and are handed on as they were imported.
  return {
    notes: new NoteRepo(database),
    historyEngine: new HistoryEngine(database),
    planEngine: new PlanEngine(storage, database),
    orchestrationDispatchRepo: new OrchestrationDispatchRepo(database),
    receiptGit,
    threadScratchDirectory,
  };
}
