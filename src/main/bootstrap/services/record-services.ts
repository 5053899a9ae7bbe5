import { threadScratchDirectory } from '../../threads/thread-workspaces.ts';
import type { Database } from '../../database/database.ts';
import { NoteRepo } from '../../database/repositories/note-repo.ts';
import { OrchestrationDispatchRepo } from '../../database/repositories/orchestration-dispatch-repo.ts';
import { receiptGit } from '../../git/receipt-git.ts';

/** What is kept beside the conversations: notes, receipts of runs and who started whom. */
export function createRecordServices(database: Database) {
  return {
    notes: new NoteRepo(database),
    orchestrationDispatchRepo: new OrchestrationDispatchRepo(database),
    receiptGit,
    threadScratchDirectory,
  };
}
