/*
 * Ties the record of handed-on work to the chat engine's settled turns and to thread updates. A
 * settled turn with a delegation leads to a report unless its reply is read elsewhere, a paused
 * one with a known issue leads to a status line, and a deleted thread is forgotten. The engine's
 * state and the caller share the same record.
 */
import type { ChatEngine } from '../../chat/chat-engine/chat-engine.ts';
import type { ThreadBroadcast } from '../../system/thread-broadcast.ts';
import type { AssistantManager } from '../assistant-manager.ts';
import { DelegationReports } from './delegation-reports.ts';
import { delegationAuthor, OrvoDelegations } from './orvo-delegations.ts';

/** Brings the answers of handed-on work back into the Orvo conversations that asked for it. */
export function startDelegations(
  chatEngine: ChatEngine,
  threadBroadcast: Pick<ThreadBroadcast, 'subscribeThreadCorpus' | 'broadcastThreadUpdate'>,
  manager: Pick<AssistantManager, 'getAssistant'>,
): OrvoDelegations {
  const delegations = new OrvoDelegations();
  const reports = new DelegationReports({
    threadManager: chatEngine.threadManager,
    threadBroadcast,
    // Looked up at the time of the call, so a rename since the handover counts. When the assistant
    // is gone, undefined makes the report fall back on the copied author.
    resolveAuthor(assistantId) {
      const assistant = manager.getAssistant(assistantId);
      return assistant && delegationAuthor(assistant);
    },
  });
  chatEngine.state.delegations = delegations;
  chatEngine.turnSettled.add(({ id, status }) => {
    const delegation = delegations.settle(id);
    // Taken before the check below, so the mark is asked for even when the thread has no
    // delegation.
    const isReadElsewhere = delegations.takeDirectReply(id);
    return delegation && !isReadElsewhere ? reports.reportOrvoDelegation(delegation, status) : undefined;
  });
  threadBroadcast.subscribeThreadCorpus({
    updated({ id, status, sessionId }) {
      // Peeks instead of settling, because the run is paused and its outcome is still to be told.
      const delegation = status === 'working-paused' ? delegations.peek(id) : undefined;
      const issue = sessionId && chatEngine.sessionStatuses.get(sessionId)?.issue;
      if (delegation && issue)
        void reports.reportOrvoDelegationStatus(delegation, `Waiting to retry: ${issue.message}`);
    },
    deleted: ({ id }) => delegations.forget(id),
  });
  return delegations;
}
