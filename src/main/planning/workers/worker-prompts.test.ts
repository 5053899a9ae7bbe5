/*
 * Turns prompts built for a worker's agent back into what a person reads, and compares the
 * results. One brief is a first assignment, one sends a task back after a review, and one merely
 * resembles a brief.
 */
import { expect, test } from 'vitest';
import { readableBrief } from '../../../lib/assignment/worker-brief.ts';
import type { AssignmentTaskReview } from '../../../lib/types/planning/assignment.ts';
import { testTask } from '../assignments/test-assignments.ts';
import { buildWorkerPrompt } from '../assignments/worker-prompt.ts';
import { continuedTask, reportParagraph, resumedReportParagraph } from './worker-prompts.ts';

const IDS = { assignmentId: 'assignment-1', taskId: 'sum', threadId: 'thread-1' };

test('people read what a worker is to do, and nothing that is for the agent alone', () => {
  const task = testTask('sum', { prompt: 'Add it up.\n\nThen check it.' });
  const brief = `${buildWorkerPrompt(task, 'totals', '/work')}\n\n${reportParagraph(IDS, 'When the work is complete')}`;
  expect(readableBrief(brief)).toBe(`${task.title}\n\nAdd it up.\n\nThen check it.`);

  const review: AssignmentTaskReview = {
    decision: 'rework',
    checklistResults: [
      { item: 'It adds up', passed: false, evidence: '41' },
      { item: 'It is fast', passed: true, evidence: '3 ms' },
    ],
    notes: 'One is missing.',
    reviewedAt: 1,
  };
  const again = `${continuedTask(task, review)}\n\n${resumedReportParagraph(IDS)}`;
  // Of the review, the notes and the failed item with its evidence stay; the item that passed is
  // dropped.
  expect(readableBrief(again)).toMatch(/^Continue the task “[^\n]+\n\nOne is missing\.\n\n- It adds up: 41$/);

  // Text that shares a few words with a brief must come back whole, or words would be lost.
  const own = '# Assignment task: ask them\n\nReporting is unchanged: {}';
  expect(readableBrief(own)).toBe(own);
});
