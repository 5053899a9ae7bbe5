/*
 * Checks the validators that turn unknown page input into assignments, specifications, PRD and
 * brainstorm remarks. The constants are complete valid values, and most cases spread one of them
 * and alter a single part, so that a refusal can be put down to that part. One test shows what
 * survives validation, and the table after it shows what is refused and in which words.
 */
import { expect, test } from 'vitest';
import {
  validateAssignmentAnnotationInput,
  validateAssignmentContent,
  validateAssignmentModel,
  validateAssignmentWorkerScope,
} from './assignment-input.ts';
import {
  validateBrainstormAnnotationInput,
  validatePrdAnnotationInput,
  validatePrdProvenance,
} from './document-input.ts';
import {
  validateAnnotationInput,
  validateContext,
  validateEngineeringSpecInput,
  validateSpecContent,
  validateSpecValidationIssue,
} from './spec-input.ts';

/**
 * Stands both for valid input and for the expected result once an unknown field has been stripped.
 */
const model = { harnessId: 'pi', providerId: 'local', modelId: 'm', thinkingLevel: 'ultra' };
const phase = { id: 'one', title: 'One', description: 'First' };
/**
 * `phaseId` has to match the phase above. The id `a` is what makes `task:a` a valid annotation
 * section below, while `task:b` is refused.
 */
const task = {
  id: 'a',
  phaseId: 'one',
  title: 'A',
  description: 'Do A',
  prompt: 'Do A.',
  owner: 'worker',
  dependsOn: [],
  expectedFiles: ['a.ts'],
  auditChecklist: ['Works'],
};
const plan = { title: 'Plan', summary: 'All', phases: [phase], tasks: [task] };
/**
 * The empty `problem`, `objective` and `evidence` are deliberate input: such texts may be blank
 * and still pass.
 */
const content = {
  problem: '',
  resolutionSummary: 'Do it',
  phases: [
    {
      id: 'p',
      title: 'P',
      objective: '',
      checkpoints: [{ id: 'c', description: 'Runs', evidence: '' }],
      fileOperations: [{ path: 'a.ts', operation: 'edit', reason: 'Fix' }],
      commit: 'fix: a',
    },
  ],
  successCriteria: ['Works'],
  testStrategy: 'Run it',
  documentationRequirements: [],
  commitPattern: 'type: subject',
  constraints: [],
  risks: [],
};
/**
 * Has no `decisionComments` or `dismissedValidationIssues`, so the test can see both filled in as
 * empty lists.
 */
const spec = {
  schemaVersion: 1,
  id: 's',
  projectId: 'p',
  threadId: 't',
  version: 2,
  status: 'draft',
  content,
  annotations: [{ id: 'a', section: 'problem', body: 'Why?', author: 'user', status: 'open', createdAt: 1 }],
  context: [{ id: 'c', type: 'project_file', label: 'a.ts', path: 'a.ts', selectedAt: 1 }],
  provenance: { source: 'manual', actor: 'user', parentVersion: 1, createdAt: 1 },
  createdAt: 1,
  updatedAt: 2,
};
const remark = { body: 'Why?', author: 'user' };
/**
 * Ends one line before it starts. PRD remarks let this through, brainstorm remarks do not, and
 * both are tested.
 */
const backwards = { ...remark, startLine: 5, endLine: 4 };

// For a task, the traces of earlier work go: `completed` turns back into `planned`, and `threadId`
// and the dedicated scope's `bucketId` are dropped.
test('a value keeps its known fields, and a plan nothing of what became of it', () => {
  expect(
    validateAssignmentContent({
      ...plan,
      phases: [{ ...phase, description: '', info: 7, defaultModel: { ...model, extra: 1 } }],
      tasks: [
        {
          ...task,
          description: '',
          status: 'completed',
          threadId: 't',
          workerScope: { mode: 'dedicated', bucketId: 'b' },
        },
      ],
    }),
  ).toEqual({
    ...plan,
    phases: [{ ...phase, description: '', defaultModel: model }],
    tasks: [{ ...task, description: '', status: 'planned', workerScope: { mode: 'dedicated' } }],
  });
  expect(validateSpecContent({ ...content, extra: 1 })).toEqual(content);
  expect(validateEngineeringSpecInput({ ...spec, extra: 1 })).toEqual({
    ...spec,
    decisionComments: [],
    dismissedValidationIssues: [],
  });
  // The page's `content` for a memory is discarded while its hash stays, so a page cannot supply
  // the text of a memory.
  const memory = { id: 'm', type: 'memory', label: 'M', selectedAt: 1, contentHash: 'x' };
  expect(validateContext([{ ...memory, content: 'secret' }])).toEqual([memory]);
  // A `modelId` of the wrong type is left out instead of making the whole provenance fail.
  expect(validatePrdProvenance({ source: 'agent', actor: 'a', modelId: 5, brainstormVersion: 2 })).toEqual({
    source: 'agent',
    actor: 'a',
    brainstormVersion: 2,
  });
  expect(validatePrdAnnotationInput({ ...backwards, section: 'goals' })).toEqual({ ...backwards, section: 'goals' });
  expect(validateAssignmentAnnotationInput({ ...remark, section: 'task:a' }, validateAssignmentContent(plan))).toEqual({
    ...remark,
    section: 'task:a',
  });
});

// Each row holds a validator, a value and a piece of the message. Validators that need a label or
// a plan are wrapped to fit the one-argument form.
test.each<[(value: unknown) => unknown, unknown, string]>([
  [validateAssignmentContent, { phases: [] }, 'Assignment phases and tasks must be arrays'],
  [validateAssignmentContent, { ...plan, tasks: [{ ...task, owner: 'lead' }] }, 'Assignment task 0 owner is invalid'],
  [validateAssignmentContent, { ...plan, phases: [phase, 1] }, 'Assignment phase 1 must be an object'],
  [(value) => validateAssignmentModel(value, 'Model'), { modelId: 'm' }, 'Model thinking level is invalid'],
  [(value) => validateAssignmentWorkerScope(value, 'Scope'), { mode: 'scope' }, 'Scope scope bucket ID'],
  [
    (value) => validateAssignmentAnnotationInput(value, validateAssignmentContent(plan)),
    { ...remark, section: 'task:b' },
    'Invalid Assignment annotation section',
  ],
  [
    validateBrainstormAnnotationInput,
    { ...backwards, section: 'goals' },
    'Annotation end line must be greater than or equal to its start line',
  ],
  [validateAnnotationInput, { ...remark, startOffset: 3, endOffset: 2 }, 'Annotation end offset must be'],
  [validatePrdAnnotationInput, { ...remark, section: 'mood' }, 'Invalid PRD section'],
  [validateContext, [{ type: 'project_file', selectedAt: 1.5 }], 'Context reference 0 has an invalid timestamp'],
  [validateSpecContent, { ...content, phases: [{}] }, 'Phase 0 checkpoints and file operations must be arrays'],
  [validateSpecValidationIssue, { code: 'ugly' }, 'Invalid specification validation issue code'],
  [validateEngineeringSpecInput, { ...spec, schemaVersion: 2 }, 'Unsupported specification schema'],
  [validateEngineeringSpecInput, { ...spec, provenance: [] }, 'Specification provenance is invalid'],
])('%o refuses what it cannot use: %#', (validate, value, message) => {
  // Run twice because one `toThrow` checks the class and the other the text. A string matches any
  // part of the message, so rows may give only a piece of it.
  expect(() => validate(value)).toThrow(TypeError);
  expect(() => validate(value)).toThrow(message);
});
