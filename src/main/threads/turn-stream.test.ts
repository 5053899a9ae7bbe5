/*
 * Pins down how stream events become message parts: folding a turn, compacting a log to what a
 * window needs, and grouping parts by message. The events are built by hand with small times, so
 * each expected result can be traced from the list above it.
 */
import { expect, test } from 'vitest';
import type { AgentPart } from '../../lib/types/agent-message.ts';
import type { TurnStreamEvent } from '../../lib/types/turn-stream.ts';
import {
  compactTurnStreamEvents,
  foldTurnStreamDetailed,
  foldTurnStreamEvents,
  groupStreamPartsIntoMessages,
} from './turn-stream.ts';

const text = (id: string, value: string, messageID = 'm'): AgentPart => ({ id, messageID, type: 'text', text: value });
const snapshot = (id: string, ts: number, value: string, turnId = 'one'): TurnStreamEvent => ({
  kind: 'part.updated',
  sessionId: 's',
  messageId: 'm',
  turnId,
  ts,
  part: text(id, value),
});
const delta = (id: string, ts: number, value: string, turnId = 'one'): TurnStreamEvent => ({
  kind: 'part.delta',
  sessionId: 's',
  messageId: 'm',
  partId: id,
  field: 'text',
  delta: value,
  turnId,
  ts,
});

test('a turn is folded from its own records and those of no turn', () => {
  const events = [
    delta('a', 1, 'lost'),
    snapshot('a', 2, 'A'),
    snapshot('b', 3, 'B', 'two'),
    delta('a', 4, '1', ''),
    snapshot('c', 5, 'C'),
  ];
  // The first delta has no snapshot to add to and `b` belongs to turn `two`, but the delta without
  // a turn id counts, giving `A1`.
  expect(foldTurnStreamEvents(events, 'one')).toEqual([text('a', 'A1'), text('c', 'C')]);
  // The end is exclusive, so `c` at 5 stays out, while the snapshot of `a` from 2 still serves as
  // the baseline for the delta at 4.
  expect(foldTurnStreamEvents(events, undefined, 4, 5)).toEqual([text('a', 'A1')]);
  expect(foldTurnStreamDetailed([delta('x', 1, 'lost')])).toMatchObject({
    parts: [],
    lastActivityTs: new Map([['x', 1]]),
  });
});

test('compaction keeps the turn and the baselines it needs', () => {
  const events = [
    snapshot('a', 1, 'A'),
    snapshot('b', 1, 'B'),
    snapshot('a', 2, 'AA'),
    delta('a', 3, 'x'),
    delta('a', 5, 'y'),
  ];
  // Only `a` goes on at 5, so its newest earlier snapshot and the delta at 3 stay, and `b` goes.
  expect(compactTurnStreamEvents(events, 5)).toEqual([events[2], events[3], events[4]]);
  // With nothing to drop, the same array comes back and not a copy.
  expect(compactTurnStreamEvents(events, 1)).toBe(events);
  expect(compactTurnStreamEvents(events)).toBe(events);
});

test('parts return to the messages they streamed under', () => {
  const parts: AgentPart[] = [
    { id: 'a', messageID: 'A', type: 'reasoning', text: '', time: { start: 7 } },
    text('b', '', 'B'),
    text('c', '', 'A'),
  ];
  expect(groupStreamPartsIntoMessages(parts)).toEqual([
    { id: 'A', parts: [parts[0], parts[2]], startedAt: 7 },
    { id: 'B', parts: [parts[1]] },
  ]);
  // Given times count as well: `A` now starts at 3 through `c`, ahead of the 7 of its reasoning
  // part.
  expect(
    groupStreamPartsIntoMessages(
      parts,
      new Map([
        ['c', 3],
        ['b', 4],
      ]),
    ),
  ).toMatchObject([{ startedAt: 3 }, { startedAt: 4 }]);
});
