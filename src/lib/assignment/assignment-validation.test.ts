/*
 * Runs small task graphs through the validation and compares the issues, each written as its code
 * and path. The two builders fill in sound defaults, so a row of the table shows only the ids,
 * dependencies and files that matter to it.
 */
import { expect, test } from 'vitest';
import type { AssignmentPlanContent, AssignmentTask } from '../types/planning/assignment.ts';
import { requireValidAssignment, validateAssignment } from './assignment-validation.ts';

const task = (id: string, dependsOn: string[] = [], expectedFiles: string[] = []): AssignmentTask => ({
  id,
  phaseId: 'p',
  title: id,
  description: '',
  prompt: 'Do it',
  owner: 'worker',
  dependsOn,
  expectedFiles,
  auditChecklist: [],
  status: 'planned',
});

const plan = (...tasks: AssignmentTask[]): AssignmentPlanContent => ({
  title: 'Plan',
  summary: '',
  phases: [{ id: 'p', title: 'Phase', description: '' }],
  tasks,
});

/**
 * Messages are left out here, so that rewording one breaks no row of the table.
 */
const found = (content: AssignmentPlanContent) =>
  validateAssignment(content).issues.map(({ code, path }) => `${code} ${path}`);

// `notes..md` is listed but expected to pass: only a whole segment `..` leaves the project. In the
// overlap row the pairs a–b, a–c and b–c each count once, under the earlier task, which gives 0,
// 0, 1.
test.for<[string, AssignmentPlanContent, string[]]>([
  [
    'nothing at all',
    { title: ' ', summary: '', phases: [], tasks: [] },
    ['required title', 'required phases', 'required tasks'],
  ],
  [
    'a task that waits for itself, and one for nobody',
    plan(task('a', ['a']), task('b', ['x'])),
    ['cycle tasks.0.dependsOn', 'missing_reference tasks.1.dependsOn'],
  ],
  [
    'a ring of three',
    plan(task('a', ['b']), task('b', ['c']), task('c', ['a'])),
    ['cycle tasks.0.dependsOn', 'cycle tasks.1.dependsOn', 'cycle tasks.2.dependsOn'],
  ],
  [
    'paths that leave the project',
    plan(task('a', [], ['../x', '/x', 'C:\\x', 'a\\..\\..\\x', 'notes..md'])),
    ['0', '1', '2', '3'].map((at) => `invalid_path tasks.0.expectedFiles.${at}`),
  ],
  [
    'two tasks at work on the same files',
    plan(task('a', [], ['src/a.ts']), task('b', [], ['./src/a.ts']), task('c', [], ['src'])),
    ['0', '0', '1'].map((at) => `parallel_file_overlap tasks.${at}.expectedFiles`),
  ],
  ['one after the other, through a third', plan(task('a', [], ['x']), task('b', ['a']), task('c', ['b'], ['x'])), []],
  [
    'ids used twice, where the later task counts',
    plan(task('a'), task('a', ['b']), task('b', ['a'])),
    ['duplicate_id tasks.1.id', 'cycle tasks.1.dependsOn', 'cycle tasks.2.dependsOn'],
  ],
])('a graph of %s', ([, content, issues]) => {
  // Order counts too: the rows list issues as the checks push them, ids before dependencies and
  // overlaps last.
  expect(found(content)).toEqual(issues);
});

test('a graph is refused with all that is wrong', () => {
  expect(() => requireValidAssignment(plan(task('a', ['x', 'y'])))).toThrow(
    'Task a depends on unknown task x; Task a depends on unknown task y',
  );
});
