/*
 * Checks the way from untyped input to a plan's content: what parsing keeps, drops and refuses,
 * and how a partial graph joins a draft. Both tests start from one fixture and alter copies of its
 * single task, so a change to the fixture affects both.
 */
import { expect, test } from 'vitest';
import {
  mergeAssignmentPlanContent,
  parseAssignmentPlanPart,
  parseGeneratedAssignmentContent,
} from './generated-assignment.ts';

/**
 * Mixes valid definition fields with ones that parsing must leave out: the worker scopes, the
 * blank info, the completed status, the threadId and the accountId.
 */
const generated = {
  title: 'Plan',
  summary: 'Short',
  workerScope: { mode: 'dedicated' },
  phases: [{ id: 'p', title: 'Phase', description: 'd', info: '  ', workerScope: { mode: 'dedicated' } }],
  tasks: [
    {
      id: 'a',
      phaseId: 'p',
      title: 'A',
      description: 'd',
      prompt: 'Do A',
      owner: 'worker',
      dependsOn: [],
      expectedFiles: ['a.ts'],
      auditChecklist: ['Works'],
      status: 'completed',
      threadId: 'somebody',
      model: { harnessId: 'h', providerId: 'p', modelId: 'm', thinkingLevel: 'high', accountId: 'mine' },
    },
  ],
};

test('of a written graph only the definition is taken', () => {
  const { phases, tasks, workerScope } = parseGeneratedAssignmentContent(generated);
  expect([phases, workerScope]).toEqual([[{ id: 'p', title: 'Phase', description: 'd' }], undefined]);
  expect(tasks[0]).toMatchObject({
    status: 'planned',
    model: { harnessId: 'h', providerId: 'p', modelId: 'm', thinkingLevel: 'high' },
  });
  // toMatchObject ignores extra properties, so the absence of these two needs its own checks.
  expect(tasks[0]).not.toHaveProperty('threadId');
  expect(tasks[0]?.model).not.toHaveProperty('accountId');
  const [task] = generated.tasks;
  expect(() => parseGeneratedAssignmentContent({ ...generated, tasks: [{ ...task, owner: 'me' }] })).toThrow(
    'Generated assignment task owner is invalid',
  );
  expect(() => parseGeneratedAssignmentContent({ ...generated, tasks: [{ ...task, phaseId: 'x' }] })).toThrow(
    'Unknown phase: x',
  );
});

test('a part adds to a draft and changes nothing of it', () => {
  const draft = parseGeneratedAssignmentContent(generated);
  const [task] = generated.tasks;
  // The blank title and the missing summary must fall back to the draft's. Task a repeats a known
  // id under another title, and only b is new.
  const part = parseAssignmentPlanPart({
    title: ' ',
    tasks: [
      { ...task, title: 'Another A' },
      { ...task, id: 'b', dependsOn: ['a'] },
    ],
  });
  const merged = mergeAssignmentPlanContent(draft, part);
  expect(merged.tasks.map(({ id, title }) => [id, title])).toEqual([
    ['a', 'A'],
    ['b', 'A'],
  ]);
  expect([merged.title, merged.summary]).toEqual(['Plan', 'Short']);
  // Merging the same part twice must give the same result, as its ids are all known by then.
  expect(mergeAssignmentPlanContent(merged, part)).toEqual(merged);
});
