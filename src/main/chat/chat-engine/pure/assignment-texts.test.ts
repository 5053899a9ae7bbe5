/*
 * Pins down the pure helpers for task bodies, audit evidence and document repair through their
 * results and error texts. Inputs are literals or built by small local factories, and no test
 * leaves state for another. Many assertions match fragments of prompts, so rewording a prompt can
 * break them even when the logic is unchanged.
 */
import { expect, test } from 'vitest';
import type { AgentMessage, ToolPart } from '../../../../lib/types/agent-message.ts';
import {
  apiFollowUpTask,
  apiTaskReport,
  apiTaskReview,
  assignmentWorkerRoutingReceipt,
  coordinatorDirectWorkRequested,
} from './assignment-api-bodies.ts';
import {
  assignmentAuditErrorsUnchanged,
  assignmentAuditRepairPrompt,
  auditCorrectionPrompt,
  latestAssignmentAuditOutput,
  matchToolInvocation,
  observedToolCall,
} from './audit-evidence.ts';
import { composeMemoryUserInput, initialSpecWorkingStatus, specGenerationLesson } from './document-repair.ts';

test('an auditor is asked for the work that is missing, or for another form', () => {
  const rejected = Object.assign(new Error('2 issues'), {
    issues: ['Check "build": no matching invocation', 'A heading is missing'],
  });
  // Only the first issue carries a known evidence marker. The session text follows it directly,
  // which proves that the heading issue was left out of the list.
  expect(auditCorrectionPrompt(rejected)).toContain(
    '\n- Check "build": no matching invocation\nThis session is still open',
  );
  expect(auditCorrectionPrompt(new SyntaxError('Unexpected token'))).toMatch(
    /^Your previous audit response was not valid JSON\.\n\n[^]*\n\nPrevious validation error: Unexpected token$/,
  );
  // A null error has neither issues nor a message, and must still yield a usable prompt.
  expect(auditCorrectionPrompt(null)).toContain('unknown format error');

  const manifest = {
    status: 'invalid',
    attempt: 2,
    attemptPath: 'a.json',
    errors: ['b', 'a'],
    previousErrors: ['old', 'a', 'old'],
  } as const;
  // Splitting into two pieces means "- old" occurs exactly once, although it was listed twice. The
  // error "a" is still present, so it does not count as resolved.
  expect(assignmentAuditRepairPrompt(manifest).split('- old')).toHaveLength(2);
  expect(
    assignmentAuditRepairPrompt({ ...manifest, errors: ['It requires at least one executed verification check'] }),
  ).not.toContain('Do not repeat the audit');
  // Order, surrounding spaces and duplicates are ignored: both lists reduce to "a" and "b".
  expect(assignmentAuditErrorsUnchanged(manifest, [' a', 'b', 'b'])).toBe(true);
  // The errors are equal again, but a valid predecessor left nothing to repeat.
  expect(assignmentAuditErrorsUnchanged({ ...manifest, status: 'valid' }, ['a', 'b'])).toBe(false);
});

test('the newest report counts, and a claimed command is the call that shows most of it', () => {
  const says = (text: string, more: Partial<AgentMessage> = {}): AgentMessage => ({
    id: text,
    role: 'assistant',
    createdAt: 0,
    parts: [{ type: 'text', id: 't', messageID: text, text }],
    ...more,
  });
  // Walking back from the end, the last answer starts with prose and the one before it has an
  // error, so the second message wins over the older first one.
  expect(
    latestAssignmentAuditOutput([
      says('{"old":1}'),
      says('{"report":1}'),
      says('{"failed":1}', { error: 'x' }),
      says('Here: {"a":1}'),
    ]),
  ).toBe('{"report":1}');

  const ran = (command: string, status: 'completed' | 'running' = 'completed'): ToolPart => ({
    type: 'tool',
    id: command,
    messageID: 'm',
    callID: command,
    tool: 'Bash',
    state: { status, input: { command } },
  });
  // The second call has the very command that is claimed but is still running, so it must not
  // serve as evidence.
  const calls = [
    ran('npm run build'),
    ran('npm test src/total.test.ts', 'running'),
    ran('npm test src/total.test.ts'),
  ].map(observedToolCall);
  // The remark in parentheses is dropped from the claim. The build call lacks "test" and the file,
  // two misses, while the finished test call lacks nothing.
  const match = matchToolInvocation('bash npm test (all green)', ['src/total.test.ts'], new Set(['bash']), calls);
  expect([match?.call, match?.missing]).toEqual([calls[2], []]);
  // A poor match is still returned with what it lacks; null is kept for claims that name no
  // observable tool, as in the next assertion.
  expect(matchToolInvocation('bash npm lint', [], new Set(['bash']), calls)?.missing).toEqual(['lint']);
  expect(matchToolInvocation('npm test', [], new Set(['bash']), calls)).toBeNull();
});

test('what agents post about tasks is checked', () => {
  // The padded summary comes back trimmed. A partial match is used because the report also carries
  // the current time.
  expect(apiTaskReport({ status: 'blocked', summary: ' s ', evidence: ['e'] })).toMatchObject({
    summary: 's',
    evidence: ['e'],
  });
  expect(() => apiTaskReport({ status: 'done', summary: 's', evidence: [] })).toThrow('report.status is invalid');
  expect(() => apiTaskReview({ decision: 'pass', checklistResults: [{ passed: 'true' }] })).toThrow(
    'review checklist passed must be a boolean',
  );
  expect(apiTaskReview({ decision: 'pass', checklistResults: [] }).notes).toBe('');
  const task = {
    id: 't',
    phaseId: 'p',
    title: 'T',
    description: 'd',
    prompt: 'p',
    owner: 'worker',
    expectedFiles: [],
    auditChecklist: [],
  };
  // Everything but dependsOn is in order in this task, so the error can only come from the absent
  // list.
  expect(() => apiFollowUpTask(task)).toThrow('task.dependsOn must be an array');
  const model = { harnessId: 'h', providerId: 'p', modelId: 'm', thinkingLevel: 'xhigh' };
  expect(apiFollowUpTask({ ...task, dependsOn: [], model }).model).toEqual(model);
  expect(() => apiFollowUpTask({ ...task, dependsOn: [], model: { ...model, thinkingLevel: 'extreme' } })).toThrow(
    'task.model.thinkingLevel is invalid',
  );
});

test.for([
  ['The Sr. Engineer should implement @task:T1.', true],
  ['Fix @task:T1. The coordinator will work on the rest.', false],
  ['Do @task:T1 yourself; pass on @task:T2', true],
  ['Continue with @task:T2', false],
  ['Do @task:T10 yourself; pass on @task:T1', false],
] as const)('"%s" keeps T1 for the coordinator: %s', ([text, expected]) => {
  // The cases cover a title's period, a sentence ending at the tag, a clause cut at a semicolon, a
  // different task, and T10, which must not pass for T1.
  expect(coordinatorDirectWorkRequested(text, 'T1')).toBe(expected);
});

test('a coordinator learns what was passed on, and nothing when nothing was', () => {
  expect(assignmentWorkerRoutingReceipt({ directCoordinatorTasks: [], routed: [] })).toBe('');
  const receipt = assignmentWorkerRoutingReceipt({
    directCoordinatorTasks: [],
    routed: [{ task: { id: 'T1', title: 'Sum' }, thread: { id: 'w', title: 'Ada' } }],
  });
  // The task has no worker name, so "Ada" comes from the thread title. The anchor at the start
  // also shows that no block for direct tasks precedes the receipt.
  expect(receipt).toMatch(/^Application routing receipt[^]*"workerName": "Ada"/);
});

test('a first specification tells its attempt, and a reaction what it is about', () => {
  // Zero recorded attempts are shown as the first.
  expect(initialSpecWorkingStatus({ attempts: 0, createdAt: 1, updatedAt: 2 }).activity?.label).toBe(
    'Formulating specification · attempt 1/3',
  );
  // The comment keeps the number of its selection, 2, although the first selection has none.
  expect(composeMemoryUserInput('Never again', [{ text: 'a' }, { text: 'b', comment: 'ugly' }])).toContain(
    'comments:\nSelection 2 comment:\nugly\n\nReferenced',
  );
});

test.for([
  ['The spec agent returned invalid JSON', 'valid-json-object'],
  ['Missing field: the assignment graph', 'assignment-graph-required'],
  ['"title" is missing', 'required-spec-fields'],
  ['"phases" must be a list', 'spec-schema-conformance'],
] as const)('"%s" teaches %s', ([diagnostic, code]) => {
  // The second diagnostic contains both "missing" and "assignment graph", so it also fixes which
  // rule is tried first.
  expect(specGenerationLesson({ diagnostic }).code).toBe(code);
});
