/*
 * Tests how the live messages of a running turn are built and then laid over the stored
 * conversation. Parts, deltas and logged turns go through withPart, withDelta and withStream,
 * which each return a new map or the one they got; mergeMessages joins that map with what is
 * stored and sorts it. The cases let the sources disagree about text, order, time or the state of
 * a call, and check which one prevails.
 */
import { expect, test } from 'vitest';
import type { AgentMessage, ReasoningPart, ToolPart } from '../../lib/types/agent-message.ts';
import { mergeMessages, withDelta, withPart, withStream } from './live-messages.ts';

/**
 * The ids are fixed, so two thoughts are two states of the same part unless a case overrides
 * messageID.
 */
const thought = (text: string): ReasoningPart => ({ type: 'reasoning', id: 'p', messageID: 'm', text });

test('what the reader has seen stream stays, whatever a later snapshot or the store leaves out', () => {
  const begun = withPart(new Map(), thought('First'), 1);
  const streamed = withDelta(begun, {
    type: 'message.part.delta',
    sessionId: 's',
    messageId: 'm',
    partId: 'p',
    field: 'text',
    delta: ' this',
  });
  // The later snapshot is empty, yet it must not shorten the text that the delta has already
  // lengthened.
  expect(withPart(streamed, thought(''), 2).get('m')?.parts).toEqual([thought('First this')]);

  const stored: AgentMessage = { id: 'm', role: 'assistant', createdAt: 1, parts: [thought('First this, then that')] };
  expect(mergeMessages([stored], streamed)[0]?.parts).toEqual(stored.parts);
});

test('a page that comes late shows a turn in the order in which it went on', () => {
  const said = (messageID: string, id: string): ReasoningPart => ({ type: 'reasoning', id, messageID, text: id });
  const brokenOff: AgentMessage = { id: 'z', role: 'assistant', createdAt: 5, parts: [said('z', 'before')] };
  // A part that came by itself meanwhile stands in the middle of what is read.
  const live = withStream(withPart(new Map(), said('b', 'third'), 20), [
    { parts: [said('y', 'first'), said('b', 'second'), said('b', 'third')], after: 5 },
  ]);
  // The log gives y the time 6 and b the time 7, but b is known already and keeps 20. Its parts
  // still take the log's order, so "second" comes before "third".
  expect(mergeMessages([brokenOff], live).flatMap(({ parts }) => parts.map(({ id }) => id))).toEqual([
    'before',
    'first',
    'second',
    'third',
  ]);

  const answer: AgentMessage = { id: 'answer', role: 'user', createdAt: 30, parts: [] };
  const begunAt = { asks: 20, goes: 40 };
  // Counted from after alone, the two would get 6 and 7 and both stand above the answer at 30;
  // begunAt lifts them to 20 and 40.
  const log = withStream(new Map(), [{ parts: [said('asks', 'a'), said('goes', 'b')], after: 5, begunAt }]);
  expect(mergeMessages([answer], log).map(({ id }) => id)).toEqual(['asks', 'answer', 'goes']);
});

test('what runs after the clock was set back stands below what was said before', () => {
  const ahead = Date.now() + 3_600_000;
  const stored: AgentMessage[] = [{ id: 'ask', role: 'user', createdAt: ahead, parts: [] }];
  const live = withPart(
    withPart(new Map(), { ...thought('a'), messageID: 'z' }, Date.now()),
    thought('b'),
    Date.now() + 9,
  );
  // Both live messages are moved by the same amount, so z lands 1 ms after the stored one and m
  // stays 9 ms behind z.
  expect(mergeMessages(stored, live).map(({ id }) => id)).toEqual(['ask', 'z', 'm']);
});

test('words that come while a page reads the turn so far stand there once, also where they repeat others', () => {
  const whole = 'One bread, one bread, one bread, one roll';
  // What is read may be behind the words that come, or ahead of them.
  for (const read of [9, 10, 20, whole.length]) {
    // Each piece runs from its own offset to the next one's, the last to the end of the text.
    const pieces = [9, 12, 20, 31].map((at, index, all) => ({ at, delta: whole.slice(at, all[index + 1]) }));
    const live = pieces.reduce(
      (known, { at, delta }) =>
        withDelta(known, {
          type: 'message.part.delta',
          sessionId: 's',
          messageId: 'm',
          partId: 'p',
          field: 'text',
          delta,
          at,
        }),
      withStream(new Map(), [{ parts: [thought(whole.slice(0, read))], after: 1 }]),
    );
    // Only the offset can tell a repeat from new words here. With 10 characters read, the piece at
    // 9 loses its first character; with 20 read, the pieces at 9 and 12 add nothing.
    expect(live.get('m')?.parts).toEqual([thought(whole)]);
  }
});

test('a message on its way stands behind one that was sent before it and stored later', () => {
  const [first, second] = [1, 2].map((at): AgentMessage => ({
    id: `msg_${at}`,
    role: 'user',
    origin: 'user',
    createdAt: at,
    parts: [],
  }));
  // The stored message has the time 9 and the live one 2. As its id sorts after msg_1, the live
  // one is moved to 10.
  const shown = mergeMessages([{ ...first!, createdAt: 9 }], new Map([['msg_2', second!]]));
  expect(shown.map(({ id }) => id)).toEqual(['msg_1', 'msg_2']);
});

test('a call that has ended does not run again, whoever hears of it late', () => {
  const call = (status: 'running' | 'aborted' | 'error'): ToolPart => ({
    type: 'tool',
    id: 'call',
    messageID: 'm',
    callID: 'call',
    tool: 'Bash',
    state: { status, input: {} },
  });
  // It was refused with words that began a turn of their own.
  const refused = withStream(new Map(), [
    { parts: [thought('a'), call('running')], after: 1 },
    { parts: [call('error')], after: 5 },
  ]);
  // The second turn tells only the end of the call, so the message keeps its first time, 1 + 0 +
  // 1, and the call its place behind the thought.
  expect(refused.get('m')).toMatchObject({ createdAt: 2, parts: [thought('a'), call('error')] });

  // It ended with the app, and its turn goes on.
  const stored: AgentMessage = { id: 'm', role: 'assistant', createdAt: 1, parts: [call('aborted')] };
  expect(mergeMessages([stored], withStream(new Map(), [{ parts: [call('running')], after: 1 }]))[0]?.parts).toEqual(
    stored.parts,
  );
});
