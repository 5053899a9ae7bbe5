/*
 * Checks how messages become turns, stretches and items, and how `asRead` gathers items into the
 * rows that are shown. A reader remembers what it made, so several tests give one reader a list
 * and then a changed list. Where they compare with `===` or `toBe`, they ask for the same object
 * and not just equal content, because the memoised views skip what kept its identity.
 */
import { expect, test } from 'vitest';
import type { AgentMessage } from '../../lib/types/agent-message.ts';
import { asRead, makeTurnReader, type Turn } from './turns.ts';

/**
 * One number serves as id and time: `said(3)` is message `m3` with part `t3` at time 3, so times
 * in the results tell which message an item came from.
 */
const said = (id: number): AgentMessage => ({
  id: `m${id}`,
  role: 'assistant',
  createdAt: id,
  parts: [{ type: 'text', id: `t${id}`, messageID: `m${id}`, text: `Said ${id}` }],
});
const asked = (id: number): AgentMessage => ({ ...said(id), role: 'user' });
const looked = (id: number): AgentMessage => ({
  id: `m${id}`,
  role: 'assistant',
  createdAt: id,
  parts: [
    {
      type: 'tool',
      id: `t${id}`,
      messageID: `m${id}`,
      callID: `c${id}`,
      tool: 'Read',
      state: { status: 'completed', input: {} },
    },
  ],
});
/**
 * The end is left out: `range(1, 4)` gives 1, 2 and 3.
 */
const range = (from: number, to: number) => Array.from({ length: to - from }, (_, index) => from + index);
const stretchesOf = (turns: readonly Turn[]) => turns.flatMap(({ stretches }) => stretches);

test('older messages stand in front of what is there, and only the end of a growing answer changes', () => {
  const read = makeTurnReader();
  const newest = range(60, 100).map(said);
  const before = stretchesOf(read(newest));
  // With a single stretch the comparisons below would say nothing about where stretches are
  // divided.
  expect(before.length).toBeGreaterThan(1);

  const all = [asked(0), ...range(1, 60).map(said), ...newest];
  const turns = read(all);
  expect(turns).toHaveLength(1);
  // The question and 59 older messages now stand in front, yet the stretches at the end must be
  // divided as before. Borders counted from the start of what is loaded would shift here.
  expect(stretchesOf(turns).slice(-before.length)).toEqual(before);
  // The question belongs to the turn's `ask` and is no item, so the times begin at 1.
  expect(stretchesOf(turns).flatMap(({ items }) => items.map(({ time }) => time))).toEqual(range(1, 100));

  const grown = stretchesOf(read([...all, said(100)]));
  // The last stretch is left out, since the new message may have been added to it.
  expect(grown.slice(0, -1).every((stretch, index) => stretch === stretchesOf(turns)[index])).toBe(true);
  expect(grown.at(-1)?.items.at(-1)?.time).toBe(100);
});

test('a picture may change until the message that shows it is complete', () => {
  const read = makeTurnReader();
  const until = (message: AgentMessage) => read([asked(0), message])[0]?.items.map((item) => item.until);
  const message = said(1);
  expect(until(message)).toEqual([undefined]);
  // Same id and same parts as before: the reader must notice the completion itself and may not
  // hand back the item it remembers.
  expect(until({ ...message, completedAt: 60 })).toEqual([60]);
});

test('files that were looked at in a row stay one line', () => {
  // These are 89 calls, more than twice the messages that filled several stretches above. They
  // still share one stretch, as a division would tear their single row apart.
  const [turn] = makeTurnReader()([asked(0), ...range(1, 90).map(looked), said(90)]);
  expect(turn?.stretches.map(({ items }) => asRead(items).map(({ kind }) => kind))).toEqual([['looked'], ['text']]);
});

test('a failure that came again and again is one line, where it came last', () => {
  const failed = (id: number, error: string): AgentMessage => ({ ...said(id), error });
  const [turn] = makeTurnReader()([asked(0), failed(1, 'Lost'), failed(2, 'Full'), failed(3, 'Lost'), said(4)]);
  const failures = turn?.items.flatMap((item) => (item.kind === 'error' ? [[item.text, item.times, item.time]] : []));
  // `Lost` came at 1 and 3, `Full` at 2. The two are counted together at the later time, which
  // puts `Lost` behind `Full`.
  expect(failures).toEqual([
    ['Full', 1, 2],
    ['Lost', 2, 3],
  ]);
});

test('a task list is whole also where a call names only what changes, and goes on behind a word from the person', () => {
  const told = (
    id: number,
    tool: string,
    input: Record<string, unknown>,
    status: 'completed' | 'error' = 'completed',
  ): AgentMessage => ({
    id: `m${id}`,
    role: 'assistant',
    createdAt: id,
    parts: [{ type: 'tool', id: `t${id}`, messageID: `m${id}`, callID: `c${id}`, tool, state: { status, input } }],
  });
  const read = makeTurnReader();
  const messages = [
    asked(0),
    told(1, 'TaskCreate', { taskId: '1', subject: 'Find it' }),
    told(2, 'TaskCreate', { taskId: '2', subject: 'Mend it' }),
    told(3, 'TaskCreate', { subject: 'Refused' }, 'error'),
    asked(4),
    told(5, 'TaskUpdate', { taskId: '1', status: 'completed' }),
    told(6, 'mcp__tracker__create_todo', { title: 'Elsewhere' }),
  ];
  const turns = read(messages);
  const lists = turns.map(({ items }) =>
    asRead(items).map((item) =>
      item.kind === 'tasks' ? item.tasks.map(({ label, status }) => `${label}: ${status}`) : item.kind,
    ),
  );
  expect(lists).toEqual([
    [['Find it: pending', 'Mend it: pending'], 'tool'],
    [['Find it: completed', 'Mend it: pending'], 'tool'],
  ]);
  expect(stretchesOf(read([...messages, said(7)]))[0]).toBe(stretchesOf(turns)[0]);
});

test('what an agent said beside its answer is no second answer', () => {
  // The visibility turns the second text into a thought.
  const [turn] = makeTurnReader()([asked(0), said(1), { ...said(2), visibility: 'working_trace' }]);
  expect(turn?.items.map(({ kind }) => kind)).toEqual(['text', 'thought']);
});

test('of a message with many parts, only the one that grew is new', () => {
  const read = makeTurnReader();
  const [done, growing] = [looked(1).parts, said(2).parts];
  const [before] = read([{ ...said(1), parts: [...done, ...growing] }]);
  // The message is a new object both times and the finished part is the same one, so identity has
  // to be decided part by part.
  const [after] = read([{ ...said(1), parts: [...done, ...growing.map((part) => ({ ...part, text: 'Said more' }))] }]);
  expect(after?.items.map((item, index) => item === before?.items[index])).toEqual([true, false]);
});

test("OpenCode's note of a summary begins no turn, and the summary is told of once it is whole", () => {
  const ids = { id: 'note', messageID: 'm1' };
  const note: AgentMessage = { ...asked(1), parts: [{ type: 'compaction', ...ids, auto: false }] };
  const summary: AgentMessage = {
    ...said(2),
    parts: [{ type: 'compaction-summary', ...ids, id: 's', text: 'So far' }],
  };
  // A new reader for each case, so nothing is remembered from one to the next.
  const statesOf = (...last: AgentMessage[]) =>
    makeTurnReader()([asked(0), note, ...last]).map(({ items }) =>
      items.map((item) => (item.kind === 'compacted' ? item.state : item.kind)),
    );
  // The first `begun` comes from the note, the second from the summary that is not yet complete.
  expect(statesOf(summary)).toEqual([['begun', 'begun']]);
  expect(statesOf({ ...summary, completedAt: 3 })).toEqual([['begun', 'done']]);
  // Others summarise in the middle of an answer.
  expect(statesOf({ ...summary, parts: [...summary.parts, ...said(2).parts] })).toEqual([['begun', 'done', 'text']]);
  // A later message shows that the summary is whole, even without a time of completion.
  expect(statesOf(summary, said(3))).toEqual([['begun', 'done', 'text']]);
});
