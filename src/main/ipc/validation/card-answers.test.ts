/*
 * Pins down what comes out of card answers, prompt references and slash commands, by calling the
 * validators directly with small literals. Accepted input is compared with its exact result, since
 * order and trimming are part of the contract; refused input is compared with a part of the
 * message. The question fixtures below are shared by the tests and are not changed by them.
 */
import { expect, test } from 'vitest';
import type { AgentQuestion } from '../../../lib/types/agent-message.ts';
import {
  inactiveQuestionDecision,
  permissionCommands,
  validateQuestionAnswers,
  validateSecretSubmissions,
} from './card-answers.ts';
import { scopeHarnessCommands, validatePromptReferences, validateUserMessagePresentation } from './prompt-input.ts';

/**
 * Without the multiple flag a question takes exactly one selection.
 */
const one: AgentQuestion = { prompt: 'Which?' };
const many: AgentQuestion = { prompt: 'What else?', multiple: true };
const secret = (secretId: string): AgentQuestion => ({ prompt: secretId, secretRequest: true, secretId });

// Answers are trimmed, but the secret ' x ' keeps its spaces. The secrets are sent as B, A and
// return as A, B, following the questions.
test('answers come trimmed and in the order of their questions', () => {
  expect(validateQuestionAnswers([[' a '], ['b', 'c']], [one, many])).toEqual([['a'], ['b', 'c']]);
  expect(
    validateSecretSubmissions(
      [
        { secretId: 'B', alternative: 'the old one' },
        { secretId: 'A', value: ' x ' },
      ],
      [secret('A'), secret('B')],
    ),
  ).toEqual([
    { secretId: 'A', value: ' x ' },
    { secretId: 'B', alternative: 'the old one' },
  ]);
});

// Each call is wrapped in a function so that it throws inside the expectation and not while the
// table is built. The two references of 60,000 characters each are refused for their sum of
// 120,000.
test.each([
  [() => validateQuestionAnswers([['a'], ['b']], [one]), 'Question answers must contain exactly 1 ordered entry'],
  [() => validateQuestionAnswers([['a', 'b']], [one]), 'Question answer 1 allows exactly one selection'],
  [() => validateQuestionAnswers([['  ']], [one]), 'Question answer 1 must be a string between 1 and 10000 characters'],
  [
    () => validateSecretSubmissions([{ secretId: 'A', value: 'x', alternative: 'y' }], [secret('A')]),
    'exactly one non-empty value',
  ],
  [
    () => validateSecretSubmissions([{ secretId: 'A', value: 'x' }], [secret('A'), secret('B')]),
    'Secret answer missing for: B',
  ],
  [
    () => validatePromptReferences([1, 2].map((id) => ({ id: `${id}`, label: 'l', text: 'x'.repeat(60_000) }))),
    'in total',
  ],
  [() => validatePromptReferences([{ id: 'a', label: 'l', text: 't', kind: 'thread' }]), 'Prompt reference 1 thread'],
])('refuses %s', (validate, message) => {
  expect(validate).toThrow(message);
});

// The same decision serves two readers: the prompt carries questions and answers as JSON, the
// presentation as one line per question. A dismissal has no body at all.
test('a question that outlived its turn becomes a prompt and a line for the user', () => {
  const decision = inactiveQuestionDecision([one, many], 'answered', [['a'], ['b', 'c']]);
  expect(decision.prompt).toContain(
    '[{"question":"Which?","answers":["a"]},{"question":"What else?","answers":["b","c"]}]',
  );
  expect(decision.presentation.body).toBe('Which?: a\nWhat else?: b, c');
  expect(inactiveQuestionDecision([one], 'dismissed').presentation).toEqual({ action: 'Dismissed agent question' });
});

// The outermost record counts as depth 0, so the one under d is at depth 4 and still read, while
// the one under e is at depth 5 and ignored.
test('the commands of a permission request are found four records deep', () => {
  expect(permissionCommands({ command: ['git', 'status'] })).toEqual(['git status', 'git', 'status']);
  expect(permissionCommands({ a: { b: { c: { d: { cmd: 'found', e: { cmd: 'too deep' } } } } } })).toEqual(['found']);
});

// The first two names are equal once trimmed and give one entry, and the name with a slash is left
// out. The skill stays beside the command of the same name because its kind is part of the id.
test('slash commands are typed in one word, and a blank presentation body is none', () => {
  const commands = [
    { name: ' plan ' },
    { name: 'plan', description: 'again' },
    { name: 'a/b' },
    { name: 'plan', source: 'skill' },
  ];
  expect(scopeHarnessCommands('codex', commands).map(({ id }) => id)).toEqual([
    'codex:command:plan',
    'codex:skill:plan',
  ]);
  expect(validateUserMessagePresentation({ action: 'Continue', body: '  ' })).toEqual({ action: 'Continue' });
});
