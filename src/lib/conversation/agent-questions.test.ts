import { expect, test } from 'vitest';
import { normalizeAgentQuestions, normalizeQuestionVisual, permissionPatterns } from './agent-questions.ts';

test('questions are read from any of the shapes agents send', () => {
  const fallback = [{ prompt: 'The agent needs your input to continue.', custom: true }];
  expect(normalizeAgentQuestions({})).toEqual(fallback);
  expect(normalizeAgentQuestions('not a record')).toEqual(fallback);
  expect(normalizeAgentQuestions({ questions: ['Which one?'] })).toEqual([{ prompt: 'Which one?', custom: true }]);
  expect(normalizeAgentQuestions({ questions: [{}, 7], question: 'Still here?' })).toMatchObject([
    { prompt: 'Still here?' },
  ]);
  expect(normalizeAgentQuestions('{"prompt":"From text?"}')).toMatchObject([{ prompt: 'From text?' }]);
});

test('one question carries its options, flags and input', () => {
  const input = {
    question: 'Database?',
    description: 'Database?',
    multiSelect: true,
    allowCustom: false,
    choices: [
      'SQLite  (Recommended)',
      { label: 'Postgres', help: 'A server', preview: '  <svg></svg>' },
      { value: 'none' },
      { description: 'no label' },
    ],
  };
  expect(normalizeAgentQuestions({ items: [input] })).toEqual([
    {
      prompt: 'Database?',
      options: ['SQLite (Recommended)', 'Postgres'],
      richOptions: [
        { label: 'SQLite (Recommended)', recommended: true },
        { label: 'Postgres', description: 'A server', visual: { svg: '<svg></svg>' } },
        { label: 'none' },
      ],
      multiple: true,
      custom: false,
      rawInput: JSON.stringify({ index: 0, ...input }),
    },
  ]);
});

test.each([
  ['<svgx>', { mermaid: '<svgx>' }],
  [' <!DOCTYPE html>', { html: '<!DOCTYPE html>' }],
  ['./shot.png', { image: './shot.png' }],
  ['graph TD', { mermaid: 'graph TD' }],
  [`<svg>${'x'.repeat(300_000)}</svg>`, undefined],
  [{ image: ' ', mermaid: 'graph', caption: 'x'.repeat(161) }, { mermaid: 'graph' }],
  [
    { html: '<p>', caption: 'Page' },
    { html: '<p>', caption: 'Page' },
  ],
  [5, undefined],
])('a picture is told by its source', (value, visual) => {
  expect(normalizeQuestionVisual(value)).toEqual(visual);
});

test('the commands and paths of a call are named once', () => {
  expect(permissionPatterns({ command: 'ls', paths: ['a', ' a ', ['b', [3]]], other: 'c' })).toEqual(['ls', 'a', 'b']);
  expect(permissionPatterns({ notebook_path: 'eda.ipynb', new_source: 'df.head()' })).toEqual(['eda.ipynb']);
});
