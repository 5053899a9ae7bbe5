import { errorText } from '../../../lib/error-text.ts';
import type { ThreadStatus } from '../../../lib/workspace/thread-status.ts';
import type { ChatEngine } from '../../chat/chat-engine/chat-engine.ts';

/** Work that a conversation started in another thread, and whose outcome it still has to hear of. */
export interface OrchestrationDispatchEntry {
  runThreadId: string;
  requestingProjectId: string;
  requestingThreadId: string;
  title: string;
  vantleName: string;
}

const OUTCOMES: Partial<Record<ThreadStatus, string>> = {
  completed: 'finished successfully',
  failed: 'failed',
  interrupted: 'was interrupted',
};

export function buildOrchestrationReportPrompt(
  { title, vantleName, runThreadId }: OrchestrationDispatchEntry,
  status: ThreadStatus,
): string {
  return [
    `The work you dispatched as "${title}" on ${vantleName} has ${OUTCOMES[status] ?? `settled with status "${status}"`}.`,
    `Read that thread with tdl_orchestrate_status (threadId ${runThreadId}) and report its result to the user.`,
    'Do not dispatch anything new, and do not start the work again.',
  ].join(' ');
}

/** Has the agent of the conversation tell the user what became of the work. Never rejects. */
export async function reportOrchestrationDispatch(
  host: Pick<ChatEngine, 'threadManager' | 'sendInternalPrompt' | 'log'>,
  dispatch: OrchestrationDispatchEntry,
  status: ThreadStatus,
): Promise<void> {
  const { requestingProjectId, requestingThreadId } = dispatch;
  try {
    const settings = (await host.threadManager.getThread(requestingProjectId, requestingThreadId))?.settings;
    if (!settings) return;
    const text = buildOrchestrationReportPrompt(dispatch, status);
    await host.sendInternalPrompt(requestingProjectId, requestingThreadId, settings, text);
  } catch (error) {
    host.log.dev('Orchestration dispatch report skipped:', errorText(error));
  }
}
