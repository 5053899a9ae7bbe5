import { isUsageResetWaitIssue, type ProviderIssue } from '../../lib/providers/provider-issue.ts';
import { brokeOff } from '../../lib/workspace/thread-needs.ts';
import { isThreadBusyStatus } from '../../lib/workspace/thread-status.ts';
import type { SessionStatus } from '../../lib/types/session.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { useStageFailed } from '../planning/planned.ts';
import type { Conversation } from '../state/conversation.ts';
import { useSelected, useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { inWords } from '../ui/times.ts';
import type { Turn, TurnItem } from './turns.ts';

/** The failure with which a turn has ended, if it has. */
export function endOf(turn: Turn | undefined): Extract<TurnItem, { kind: 'error' }> | undefined {
  const last = turn?.items.at(-1);
  return last?.kind === 'error' ? last : undefined;
}

/** Whether a thread that is not at work waits for somebody to get it going again. */
export const standsStill = (thread: Thread, state: SessionStatus['state'] | undefined): boolean =>
  thread.status === 'working-paused' || thread.status === 'failed' || state === 'error' || brokeOff(thread);

/** When a paused turn goes on. Of all that it may wait for, only a limit says when it ends. */
export function goesOnInWords(thread: Thread, issue: ProviderIssue | undefined, again: number, now: number): string {
  if (thread.status !== 'working-paused' || again <= now) return '';
  const endsByThen = issue && isUsageResetWaitIssue(issue) && !thread.lostTurns;
  return `${endsByThen ? 'Goes on' : 'Tries again'} by itself ${inWords(again, now)}.`;
}

/** The failure that stands below the conversation, beside the ways out of it, and so not in the answer. */
export function useToldBelow(thread: Thread, conversation: Conversation, turn: Turn | undefined): string | undefined {
  const { threads } = useWorkspace();
  const isSending = useStore(conversation.isSending);
  const state = useSelected(conversation.status, (status) => status?.state);
  const issue = useSelected(conversation.status, (status) => status?.issue?.message);
  const hasCard = useStageFailed(thread);
  const end = endOf(turn);
  const { status } = threads.withTurn(thread);
  const isGoing = isSending || isThreadBusyStatus(status) || status === 'awaiting_approval';
  if (!end || isGoing || hasCard || !standsStill(thread, state)) return undefined;
  return issue === undefined || issue === end.text ? end.id : undefined;
}
