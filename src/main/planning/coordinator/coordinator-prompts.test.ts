/*
 * Checks that a brief stays within the prompt limit when every worker has reported a long log, and
 * that a small plan still carries its logs whole.
 */
import { expect, test } from 'vitest';
import type { AssignmentPlan } from '../../../lib/types/planning/assignment.ts';
import { MOST_PROMPT_CHARACTERS } from '../../../lib/types/prompt-reference.ts';
import { testContent, testTask } from '../assignments/test-assignments.ts';
import { coordinatorBrief } from './coordinator-prompts.ts';

test('a plan whose workers have reported whole logs still goes into a prompt', () => {
  // 31 characters a line make 18,600 a log, so twenty logs come to 372,000 before escaping.
  const log = '✓ adds up the totals of a year\n'.repeat(600);
  const report = { status: 'ready_for_audit' as const, summary: 'Done', evidence: [log, 'All pass'], reportedAt: 0 };
  const briefOf = (count: number) => {
    const tasks = Array.from({ length: count }, (_, index) => testTask(`t${index}`, { report }));
    const plan = { id: 'plan', version: 1, content: testContent(...tasks) } as AssignmentPlan;
    return coordinatorBrief(plan, { api: '', documents: [], branch: undefined });
  };
  expect(briefOf(2)).toContain(JSON.stringify(log));
  const brief = briefOf(20);
  expect(brief.length).toBeLessThan(MOST_PROMPT_CHARACTERS);
  // 20 tasks with 2 pieces of evidence each: every piece is there or replaced by a note.
  expect(brief.match(/too long to be told here|"All pass"/g)).toHaveLength(40);
});
