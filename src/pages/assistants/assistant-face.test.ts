/*
 * Checks which label faceOfAssistant picks when good news and trouble meet. Each row of the table
 * gives runs, missed slots and a paused flag, and the one body below fills in the rest and
 * compares the label.
 */
import { expect, test } from 'vitest';
import type { Assistant, MissedRun } from '../../lib/types/assistant.ts';
import { APP_CLOSED_QUESTION_MESSAGE } from '../../lib/types/checkpoint.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { faceOfAssistant } from './assistant-face.ts';

/**
 * Has to count as set up, or the face would stop at "Not set up yet" before it looks at the news.
 */
const KIM = { id: 'kim', name: 'Kim', knowledge: 'Count the letters' } as Assistant;
/** A Wednesday, where the test runs. */
const NOW = new Date(2026, 5, 10, 9).getTime();
const DAY = 24 * 3_600_000;
const missedAt = (dueAt: number) => ({ assistantId: 'kim', dueAt }) as MissedRun;
/**
 * The times 1, 2 and 3 matter by their order alone. Runs begin unread, because what was read is no
 * news.
 */
const run = (task: string, at: number, status: Thread['status'], more: Partial<Thread> = {}) =>
  ({
    id: `${task} ${at}`,
    assistantTaskId: task,
    lastActivity: at,
    statusAt: at,
    status,
    read: false,
    ...more,
  }) as Thread;

// "letters" failed at 1 and "bills" completed at 2 are two tasks, so the failure stands; with
// "letters" completed at 2 it is made good, and the label is "News".
test.each([
  { threads: [run('bills', 2, 'completed'), run('letters', 1, 'failed')], shown: 'A run failed' },
  { threads: [run('letters', 2, 'completed'), run('letters', 1, 'failed')], shown: 'News' },
  {
    threads: [run('bills', 2, 'completed'), run('letters', 1, 'interrupted', { lastErrorAt: 3 })],
    shown: 'A run broke off',
  },
  {
    threads: [run('bills', 2, 'completed')],
    missed: [missedAt(NOW - DAY), missedAt(NOW - 2 * DAY)],
    shown: '2 runs were missed since Mon',
  },
  { threads: [], missed: [missedAt(NOW - DAY)], paused: true, shown: 'Paused' },
  {
    threads: [
      run('bills', 2, 'completed'),
      run('bills', 1, 'interrupted', { lastErrorAt: 3, lastError: APP_CLOSED_QUESTION_MESSAGE }),
    ],
    shown: 'A run broke off',
  },
  { threads: [run('bills', 1, 'completed'), run('', 2, 'interrupted', { lastErrorAt: 3 })], shown: 'News' },
  { threads: [run('bills', 2, 'completed', { read: true }), run('letters', 1, 'completed')], shown: 'News' },
])('good news hides no trouble: $shown', ({ threads, missed = [], paused = false, shown }) => {
  expect(faceOfAssistant({ ...KIM, paused }, { threads, missed, skipped: [], now: NOW }).label).toBe(shown);
});
