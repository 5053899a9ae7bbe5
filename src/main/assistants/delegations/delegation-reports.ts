import { assistantResultText } from '../../../lib/conversation/assistant-result.ts';
import { textOfParts } from '../../../lib/conversation/text-of-parts.ts';
import { errorText } from '../../../lib/error-text.ts';
import type { AgentMessage, MessageAuthor } from '../../../lib/types/agent-message.ts';
import { ASSISTANT_SPACE_ID } from '../../../lib/types/thread.ts';
import type { ThreadStatus } from '../../../lib/workspace/thread-status.ts';
import { Logger } from '../../base/logger.ts';
import type { ThreadManager } from '../../threads/thread-manager.ts';
import type { ThreadBroadcast } from '../../system/thread-broadcast.ts';
import { assistantLine, withThreadLink } from './assistant-line.ts';

/** Work that an Orvo conversation handed to an assistant. */
export interface Delegation {
  runThreadId: string;
  /** The conversation that hears of the outcome. */
  requestingThreadId: string;
  /** The assistant as it was at the handoff. */
  teammate: MessageAuthor;
}

interface ReportSources {
  threadManager: ThreadManager;
  threadBroadcast: Pick<ThreadBroadcast, 'broadcastThreadUpdate'>;
  /** The assistant as it is now; undefined when it is gone. */
  resolveAuthor: (assistantId: string) => MessageAuthor | undefined;
}

/** What the user reads in an Orvo conversation of the work that was handed on there. */
export class DelegationReports {
  readonly #with: ReportSources;

  constructor(sources: ReportSources) {
    this.#with = sources;
  }

  /** The run's answer, or how it ended without one. False when it could not be written. */
  async tell(delegation: Delegation, status: ThreadStatus): Promise<boolean> {
    const { threadManager } = this.#with;
    const { requestingThreadId: orvoThreadId, runThreadId } = delegation;
    if (!threadManager.findThread(orvoThreadId)) return true;
    try {
      await threadManager
        .deleteMessages(ASSISTANT_SPACE_ID, orvoThreadId, [statusLineId(runThreadId)])
        .catch(() => undefined);
      await this.#write(delegation, orvoThreadId, reportId(runThreadId), await this.#textOf(delegation, status));
      const unread = await threadManager.markUnread(ASSISTANT_SPACE_ID, orvoThreadId);
      if (unread) this.#with.threadBroadcast.broadcastThreadUpdate(unread);
      return true;
    } catch (error) {
      Logger.error('Orvo delegation report failed', { runThreadId, error: errorText(error) });
      return false;
    }
  }

  /** One line while the run goes on; the next one and the answer take its place. Never rejects. */
  async tellStatus(delegation: Delegation, line: string): Promise<void> {
    const { requestingThreadId: orvoThreadId, runThreadId } = delegation;
    try {
      await this.#write(delegation, orvoThreadId, statusLineId(runThreadId), withThreadLink(line, runThreadId));
    } catch (error) {
      Logger.dev('Orvo delegation status skipped', { runThreadId, error: errorText(error) });
    }
  }

  async #textOf(delegation: Delegation, status: ThreadStatus): Promise<string> {
    const { threadManager } = this.#with;
    const { teammate, runThreadId } = delegation;
    const messages = await threadManager.loadMessages(ASSISTANT_SPACE_ID, runThreadId);
    // What it said to an earlier task is no answer to one that was cut short.
    const begun = status === 'completed' ? 0 : messages.findLastIndex(({ role }) => role === 'user') + 1;
    const said = lastAssistantText(messages.slice(begun));
    const text = (said && assistantResultText(said)) || delegationOutcomeText(delegation, status);
    if (status !== 'failed') return text;
    const reason = threadManager.findThread(runThreadId)?.lastError?.trim();
    return withThreadLink(reason ? `${teammate.name} could not finish the work: ${reason}` : text, runThreadId);
  }

  async #write({ teammate, runThreadId }: Delegation, threadId: string, id: string, text: string): Promise<void> {
    const { threadManager, resolveAuthor } = this.#with;
    const speaker = {
      ...(resolveAuthor(teammate.assistantId) ?? teammate),
      projectId: ASSISTANT_SPACE_ID,
      threadId: runThreadId,
    };
    await threadManager.upsertMessages(ASSISTANT_SPACE_ID, threadId, [assistantLine(id, text, speaker)]);
  }
}

/** The newest answer that the user can see. */
export function lastAssistantText(messages: readonly AgentMessage[]): string | null {
  const texts = messages
    .filter(({ role, visibility = 'conversation' }) => role === 'assistant' && visibility === 'conversation')
    .map(({ parts }) => textOfParts(parts).trim());
  return texts.findLast(Boolean) ?? null;
}

export function delegationOutcomeText({ teammate: { name } }: Delegation, status: ThreadStatus): string {
  if (status === 'completed') return `${name} finished without writing an answer.`;
  if (status === 'failed') return `${name} could not finish the work. Its thread has the details.`;
  return `${name} stopped before finishing (${status}).`;
}

const reportId = (runThreadId: string): string => `orvo-delegation-${runThreadId}`;
const statusLineId = (runThreadId: string): string => `${reportId(runThreadId)}-status`;
