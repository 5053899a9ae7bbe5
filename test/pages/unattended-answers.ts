import type { BackgroundRun, MissedRun } from '../../src/lib/types/assistant.ts';
import type { AutoAnswer } from '../../src/lib/types/auto-answer.ts';
import type { DelegatedAttention } from '../../src/lib/types/delegated-attention.ts';
import type { FollowUpNotice } from '../../src/lib/types/follow-up.ts';
import type { Handlers, StandIn } from './stand-in.ts';

const HOUR = 3_600_000;

/** What happened while nobody looked, and what goes on by itself. */
export function unattendedAnswers(standIn: StandIn): Handlers {
  // One clock reading serves as the base for the seeded times, so the gaps between them are exact:
  // due 26 hours ago, settled 2 hours ago, next due in 20 hours.
  const now = Date.now();
  // Read once, so threads that are added to the world later do not fill the lists.
  const isBusy = standIn.world.threads.length > 0;
  const run = (runThreadId: string, change: Partial<BackgroundRun>): BackgroundRun => ({
    taskId: 'advisories',
    assistantId: 'watch',
    runThreadId,
    reason: 'scheduled',
    startedAt: now - 3 * HOUR,
    settledAt: now - 2 * HOUR,
    outcome: 'completed',
    autoAnswered: 0,
    ...change,
  });
  let runs = isBusy ? [run('run-1', {}), run('run-2', { outcome: 'failed', errorSummary: 'socket hang up' })] : [];
  let missed: MissedRun[] = isBusy
    ? [
        {
          id: 'advisories:1',
          threadId: 'advisories',
          assistantId: 'watch',
          dueAt: now - 26 * HOUR,
          detectedAt: now,
          title: 'Look for advisories in all lock files',
          reason: 'app-closed',
          status: 'pending',
        },
      ]
    : [];
  let answers: AutoAnswer[] = isBusy
    ? [
        {
          id: 'count',
          kind: 'question',
          outcome: 'auto-answered',
          projectId: 'ledger-api',
          threadId: 'retries',
          at: now - HOUR,
          entries: [{ prompt: 'Count closed tickets too?', options: ['Yes', 'No'], picked: 'No' }],
        },
      ]
    : [];
  let followUps: FollowUpNotice[] = isBusy
    ? [
        {
          id: 'reply',
          projectId: 'ledger-api',
          threadId: 'retries',
          dueAt: now + 20 * HOUR,
          note: 'Counts the repeated deliveries on staging',
          paused: false,
        },
      ]
    : [];
  const tellOfAnswers = () => standIn.emit('assistant:autoAnswersChanged', answers);
  return {
    'assistant:listBackgroundRuns': () => runs,
    'assistant:acknowledgeBackgroundRuns': (ids) => {
      // Acknowledged runs stay in the list with a stamp, while missed runs are taken out of
      // theirs. An id that matches nothing changes nothing, yet the list is still emitted.
      runs = runs.map((each) => (ids.includes(each.runThreadId) ? { ...each, acknowledgedAt: now } : each));
      standIn.emit('assistant:backgroundRunsChanged', runs);
    },
    'assistant:listMissedRuns': () => missed,
    'assistant:dismissMissedRuns': (ids) => {
      missed = missed.filter(({ id }) => !ids.includes(id));
      standIn.emit('assistant:missedRunsChanged', missed);
    },
    'assistant:runMissed': () => standIn.world.threads[0] ?? null,
    'assistant:listAutoAnswers': () => answers,
    'assistant:dismissAutoAnswer': (id) => {
      answers = answers.filter((each) => each.id !== id);
      tellOfAnswers();
    },
    'assistant:dismissAllAutoAnswers': () => {
      // The count has to be taken before the list is emptied, or the answer would be 0.
      const { length } = answers;
      answers = [];
      tellOfAnswers();
      return length;
    },
    'agent:listDelegatedAttention': (projectId, threadId) =>
      standIn.world.threads
        .filter(({ coordinatorThreadId }) => coordinatorThreadId === threadId)
        .flatMap(({ id, title }) =>
          (standIn.world.questions[id] ?? []).map((question): DelegatedAttention => ({
            kind: 'question',
            projectId,
            threadId: id,
            threadTitle: title,
            requestId: question.requestId,
            question,
          })),
        ),
    'followUps:list': () => followUps,
    'followUps:update': (id, action) => {
      // With flatMap one pass can drop an entry or change it: 'cancel' yields an empty array and
      // the entry is gone, 'pause' sets paused to true, and any other action sets it to false.
      followUps = followUps.flatMap((each) => {
        if (each.id !== id) return each;
        return action === 'cancel' ? [] : { ...each, paused: action === 'pause' };
      });
      standIn.emit('followUps:changed', followUps);
    },
  };
}
