import { expect, test } from 'vitest';
import type { Assistant, MissedRun } from '../../lib/types/assistant.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { faceOfAssistant } from './assistant-face.ts';

const KIM = { id: 'kim', name: 'Kim', knowledge: 'Count the letters' } as Assistant;
const MISSED = { assistantId: 'kim' } as MissedRun;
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

test.each([
  { threads: [run('bills', 2, 'completed'), run('letters', 1, 'failed')], shown: 'A run failed' },
  { threads: [run('letters', 2, 'completed'), run('letters', 1, 'failed')], shown: 'News' },
  {
    threads: [run('bills', 2, 'completed'), run('letters', 1, 'interrupted', { lastErrorAt: 3 })],
    shown: 'A run broke off',
  },
  { threads: [run('bills', 2, 'completed')], missed: [MISSED], shown: 'A run was missed' },
  { threads: [run('bills', 2, 'completed', { read: true }), run('letters', 1, 'completed')], shown: 'News' },
])('good news hides no trouble: $shown', ({ threads, missed = [], shown }) => {
  expect(faceOfAssistant(KIM, { threads, missed, skipped: [], now: 10 }).label).toBe(shown);
});
