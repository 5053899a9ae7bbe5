import { expect, test } from 'vitest';
import { appendPartDelta, mergeStreamedPart, streamFitsSnapshot } from './agent-part-merge.ts';
import type { ReasoningPart, TextPart, ToolPart } from '../types/agent-message.ts';

const base = { id: 'p', messageID: 'm' };
const text = (value: string, phase?: TextPart['phase']): TextPart => ({
  ...base,
  type: 'text',
  text: value,
  ...(phase && { phase }),
});
const takenBack: TextPart = { ...text(''), isTakenBack: true };
const reasoning = (value: string, summary?: string): ReasoningPart => ({
  ...base,
  type: 'reasoning',
  text: value,
  ...(summary !== undefined && { summary }),
});
const tool = (actionLabel?: string): ToolPart => ({
  ...base,
  type: 'tool',
  callID: 'c',
  tool: 't',
  state: { status: 'running', input: {} },
  ...(actionLabel !== undefined && { actionLabel }),
});

test.each([
  [
    'a snapshot that is cut short keeps the text',
    text('Hello'),
    text('Hel', 'final_answer'),
    text('Hello', 'final_answer'),
  ],
  ['what is taken back goes', text('Hello'), takenBack, takenBack],
  ['another text replaces it', text('Hello'), text('Help'), text('Help')],
  ['reasoning outlives an empty snapshot', reasoning('abc'), reasoning(''), reasoning('abc')],
  ['reasoning takes its reordered self', reasoning('abc'), reasoning('cab'), reasoning('cab')],
  ['reasoning refuses what lacks some of it', reasoning('abc'), reasoning('abx'), reasoning('abc')],
  ['reasoning grows', reasoning('abc'), reasoning('abcd'), reasoning('abcd')],
  ['a summary outlives its absence', reasoning('a', 'Plan A'), reasoning('a'), reasoning('a', 'Plan A')],
  ['a summary grows', reasoning('a', 'Plan A'), reasoning('a', 'Plan A and B'), reasoning('a', 'Plan A and B')],
  ['a summary is not cut', reasoning('a', 'Plan A'), reasoning('a', 'Plan'), reasoning('a', 'Plan A')],
  ['a label is carried over', tool('Ran tests'), tool(), tool('Ran tests')],
  ['a label is replaced', tool('Ran tests'), tool('Read'), tool('Read')],
  ['another type replaces the part', text('a'), reasoning('b'), reasoning('b')],
])('%s', (_, existing, incoming, merged) => {
  expect(mergeStreamedPart(existing, incoming)).toEqual(merged);
});

test('characters are compared whole', () => {
  expect(streamFitsSnapshot('😀', 'a 😀 b')).toBe(true);
  expect(streamFitsSnapshot('😀', '😁😁')).toBe(false);
  expect(streamFitsSnapshot('aa', 'ab')).toBe(false);
});

test('deltas reach only the fields a part has', () => {
  expect(appendPartDelta(reasoning('a'), 'summary', 'S')).toEqual(reasoning('a', 'S'));
  expect(appendPartDelta(text('a'), 'text', 'b')).toEqual(text('ab'));
  const part = text('a');
  expect(
    [
      appendPartDelta(part, 'summary', 'b'),
      appendPartDelta(part, 'other', 'b'),
      appendPartDelta(part, 'text', ''),
    ].every((same) => same === part),
  ).toBe(true);
});
