/*
 * Connects the store of automatic answers to the chat engine, the IPC handlers and the app's
 * hooks. A report from the engine is completed with the assistant data of its thread, stored,
 * counted in the ledger if it belongs to a task, and then the new list is broadcast. Dismissals
 * and thread deletions broadcast as well, but only when they changed something.
 */
import type { AutoAnswer, AutoAnswerReport } from '../../../lib/types/auto-answer.ts';
import { requireString } from '../../../lib/validation.ts';
import { Logger } from '../../base/logger.ts';
import { filterArchivedThreadRecords } from '../../database/archive-visibility.ts';
import type { Assistants } from '../assistants.ts';
import { AutoAnswerStore } from './auto-answer-store.ts';

type Parts = Pick<Assistants, 'core' | 'ledger'>;

/** Keeps what was decided in the user's place, and shows it to them. */
export function startAutoAnswers({ core, ledger }: Parts): void {
  const { ipc, database, threadManager, chatEngine } = core;
  const store = new AutoAnswerStore(core.storage);
  const list = async (): Promise<AutoAnswer[]> =>
    filterArchivedThreadRecords(database, await store.list(), ({ threadId, taskId }) =>
      taskId === undefined ? [threadId] : [threadId, taskId],
    );
  const announce = async (): Promise<void> => core.broadcast('assistant:autoAnswersChanged', await list());

  const record = async (report: AutoAnswerReport): Promise<void> => {
    // A thread that is not found gives an empty object, so its card is stored without these two
    // fields and nothing is counted.
    const { assistantTaskId: taskId, assistantId } = threadManager.findThread(report.threadId) ?? {};
    // Stored before announce reads the list, or the broadcast would lack the new card.
    await store.record({
      at: Date.now(),
      ...report,
      ...(taskId && { taskId }),
      ...(assistantId && { assistantId }),
    });
    if (taskId) await ledger.countAutoAnswer(report.threadId);
    await announce();
  };
  const dismiss = async (isSeen: (item: AutoAnswer) => boolean): Promise<number> => {
    const count = await store.dismiss(isSeen);
    if (count > 0) await announce();
    return count;
  };

  // The agent goes on meanwhile: nothing about its card depends on this.
  chatEngine.state.autoAnswerRecorder = (report) =>
    void record(report).catch((error: unknown) => Logger.error('Auto-answer recording failed:', error));
  ipc.handle('assistant:listAutoAnswers', list);
  ipc.handle('assistant:dismissAutoAnswer', async (_event, givenId) => {
    const id = requireString(givenId, 'Answer ID');
    await dismiss((item) => item.id === id);
  });
  // Works on the stored cards, not on the list filtered for archived threads, and hands the count
  // back, which the handler for a single card does not.
  ipc.handle('assistant:dismissAllAutoAnswers', () => dismiss(() => true));
  core.hooks.threadDeleted.add(async (_projectId, threadId) => {
    if (await store.forgetThread(threadId)) await announce();
  });
  core.onQuit('storage', 'auto answers', () => store.flush());
}
