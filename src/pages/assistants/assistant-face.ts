import { assistantKnowledgeComplete } from '../../lib/assistants/assistant.ts';
import { plannedRuns } from '../../lib/assistants/planned-runs.ts';
import type { Assistant, MissedRun, SkippedAssistantRun } from '../../lib/types/assistant.ts';
import { brokeOff, needOf, undoneBy } from '../../lib/workspace/thread-needs.ts';
import { isAssistantRunThread } from '../../lib/workspace/thread-roles.ts';
import { isThreadBusyStatus, SETTLED_THREAD_STATUSES } from '../../lib/workspace/thread-status.ts';
import type { WaitingCard } from '../state/cards.ts';
import type { ShownThread } from '../state/threads.ts';
import { faceOf, type ThreadFace } from '../threads/thread-face.ts';
import { atTime, wait, moment } from '../ui/times.ts';
import { isTask } from './assistants.ts';

export interface AssistantFace extends ThreadFace {
  /** What the mark means here, if not the usual. */
  label?: string;
}

/** One that is only talked with: its conversation, which is at rest as long as nobody has said anything. */
export function faceOfConversation(thread: ShownThread, cards: readonly WaitingCard[], now: number): AssistantFace {
  const face = faceOf(thread, cards, now);
  return face.mark === 'todo' ? { ...face, label: 'Ready', tone: '' } : face;
}

interface Sources {
  /** All that it does and did. */
  threads: readonly ShownThread[];
  missed: readonly MissedRun[];
  skipped: readonly SkippedAssistantRun[];
  now: number;
}

/** How an assistant stands in the left column: what it does now, what is new, or what it does next. */
export function faceOfAssistant(assistant: Assistant, { threads, missed, skipped, now }: Sources): AssistantFace {
  const latest = threads.toSorted((one, other) => other.lastActivity - one.lastActivity);
  const busy = latest.find(({ status }) => isThreadBusyStatus(status));
  if (busy) return { mark: 'run', label: 'At work', fact: wait(now - busy.statusAt), tone: '' };
  if (!assistantKnowledgeComplete(assistant))
    return { mark: 'todo', label: 'Not set up yet', fact: 'Set up', tone: 'ended' };
  const news = latest.filter(({ read, status }) => !read && SETTLED_THREAD_STATUSES.includes(status));
  // What a later run of the same task has made good is no trouble any more. A conversation tells of its own.
  const stands = news
    .filter(isAssistantRunThread)
    .filter(
      (run) => needOf(run) === 'resume' || run === latest.find((each) => each.assistantTaskId === run.assistantTaskId),
    );
  if (stands.some(({ status }) => status === 'failed'))
    return { mark: 'fail', label: 'A run failed', fact: 'Failed', tone: 'ended' };
  if (stands.some(brokeOff)) return { mark: 'stop', label: 'A run broke off', fact: 'Broke off', tone: 'ended' };
  const undone = stands.map(undoneBy).find((each) => each !== undefined);
  if (undone) return { mark: 'review', label: undone, fact: 'Not sent', tone: 'ended' };
  const slots = assistant.paused ? [] : missed.filter(({ assistantId }) => assistantId === assistant.id);
  if (slots.length > 0) {
    const since = moment(Math.min(...slots.map(({ dueAt }) => dueAt)), now);
    const [label, fact] =
      slots.length === 1
        ? [`A run was missed: ${since}`, `Missed ${since}`]
        : [`${slots.length} runs were missed since ${since}`, `${slots.length} missed`];
    return { mark: 'review', label, fact, tone: 'ended' };
  }
  const result = news.find(({ status }) => status === 'completed');
  if (result) return { mark: 'fresh', label: 'News', fact: moment(result.lastActivity, now), tone: 'fresh' };
  if (assistant.paused) return { mark: 'stop', label: 'Paused', fact: 'Paused', tone: 'past' };
  const [next] = plannedRuns(assistant, threads.filter(isTask), skipped, now);
  if (next) return { mark: 'todo', label: 'Waits for its time', fact: atMoment(next.at, now), tone: '' };
  const last = latest.find(({ status }) => status !== 'created');
  return last
    ? { mark: 'done', label: 'At rest', fact: moment(last.lastActivity, now), tone: 'past' }
    : { mark: 'todo', label: 'Ready', fact: '', tone: 'past' };
}

/** `at 4:00 PM` today, `Tue` on another day. */
export function atMoment(time: number, now: number): string {
  const day = moment(time, now);
  return day === atTime(time) ? `at ${day}` : day;
}
