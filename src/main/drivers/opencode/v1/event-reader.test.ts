/*
 * Plays hand-made server frames through a real `OpenCodeEventReader` and a real `Turns`, and
 * checks the app events that come out. No OpenCode process runs: the server is a stub, and
 * stopping a turn simply ends it. Each test starts from a session that is already busy, so its
 * first frame falls within an open turn. Most checks look at the last two events, as a failure is
 * told just before `session.idle`.
 */
import { expect, test } from 'vitest';
import { PAGE_ANSWERED } from '../../../../lib/connection-failure.ts';
import { CUT_ANSWER } from '../../../../lib/conversation/cut-answer.ts';
import type { AgentEvent } from '../../../../lib/types/agent-event.ts';
import type { OpenCodeServer } from '../server/server.ts';
import { Turns } from '../turns.ts';
import { OpenCodeEventReader } from './event-reader.ts';

function openTurn() {
  const events: AgentEvent[] = [];
  // `Turns.retry` sets `givenUp` before it calls this, so ending the turn here emits that issue
  // and then `session.idle`, all within the same `read`.
  const turns = new Turns(
    (event) => events.push(event),
    (turn) => turns.end(turn),
  );
  // `isAvailable` must be true, or a turn with unread messages would end at the first idle instead
  // of going on.
  const server: OpenCodeServer = Object.create(null, { isAvailable: { value: true } });
  const reader = new OpenCodeEventReader({ turns, server, projectPath: '/p', askPermission: () => undefined });
  const read = (type: string, data: object) =>
    reader.read({ payload: { type, properties: { sessionID: 's', ...data } } });
  // Opens the turn and binds it to this server; without that the reader drops every later frame of
  // the session.
  read('session.status', { status: { type: 'busy' } });
  return { events, read, turn: turns.get('s') };
}

test('a turn that goes on after a failed message still reports a later failure', () => {
  const { events, read } = openTurn();
  read('message.updated', { info: { id: 'one', error: { message: 'First' } } });
  // A new message clears the failure of `one`. Otherwise the reader would keep 'First', count it
  // as told, and end without 'Second'.
  read('message.updated', { info: { id: 'two' } });
  read('message.updated', { info: { id: 'two', time: { completed: 1 } } });
  read('session.error', { error: { message: 'Second' } });
  read('session.idle', {});
  expect(events.slice(-2)).toMatchObject([{ type: 'session.error', error: 'Second' }, { type: 'session.idle' }]);
});

test('an answer that was cut is told of, unless the turn goes on with another', () => {
  const { events, read } = openTurn();
  const answer = (id: string, finish: string) => {
    read('message.updated', { info: { id } });
    read('message.updated', { info: { id, finish, time: { completed: 1 } } });
  };
  answer('one', 'length');
  answer('two', 'stop');
  read('session.idle', {});
  expect(events.map(({ type }) => type)).not.toContain('session.error');
  // The first turn is gone by now, so this opens a new one with progress of its own.
  read('session.status', { status: { type: 'busy' } });
  answer('three', 'length');
  read('session.idle', {});
  expect(events.slice(-2)).toMatchObject([{ type: 'session.error', error: CUT_ANSWER }, { type: 'session.idle' }]);
});

test('words that reach OpenCode as it ends belong to the turn, which ends when they are answered', () => {
  const { events, read, turn } = openTurn();
  const answer = (id: string, parentID: string) =>
    read('message.updated', { info: { id, parentID, time: { completed: 1 } } });
  const ends = () => events.filter(({ type }) => type === 'session.idle').length;
  answer('msg_2', 'msg_1');
  turn?.unread.add('msg_3');
  // `msg_3` is unread, so the turn stays open and a timer waits for the next run. The busy status
  // below raises `starts` from 1 to 2, which makes that timer do nothing.
  read('session.idle', {});
  expect(ends()).toBe(0);
  read('session.status', { status: { type: 'busy' } });
  answer('msg_4', 'msg_3');
  read('session.idle', {});
  expect(ends()).toBe(1);
});

test('a refusal that only a payment cures ends the turn at once', () => {
  const { events, read, turn } = openTurn();
  Object.assign(turn ?? {}, { options: { settings: {} } });
  const message = 'You exceeded your current quota, please check your plan and billing details.';
  // Attempt 1 and a wait of two seconds are both within the limits, so only `retryable: false` can
  // end the turn here.
  read('session.status', { status: { type: 'retry', attempt: 1, next: Date.now() + 2_000, message } });
  expect(events.slice(-2)).toMatchObject([
    { type: 'session.error', issue: { message, retryable: false } },
    { type: 'session.idle' },
  ]);
});

test.each([
  ['a turn', { settings: {} }],
  ['a sub-agent', undefined],
])(
  'answers without a word or an end, as OpenCode makes of web pages, are asked for only a few times by %s',
  (_, options) => {
    const { events, read, turn } = openTurn();
    Object.assign(turn ?? {}, { options });
    const answer = (id: string, text?: string) => {
      if (text) read('message.part.updated', { part: { id: `${id}-text`, messageID: id, type: 'text', text } });
      read('message.updated', { info: { id, finish: 'unknown', time: { completed: 1 } } });
    };
    // Three empty answers count 1, 2, 3, which is not above the limit. The words of `4` set the
    // count back to 0, `5` to `7` reach 3 again, and `8` makes it 4, which ends the turn.
    for (const id of ['1', '2', '3']) answer(id);
    answer('4', 'I go on');
    for (const id of ['5', '6', '7']) answer(id);
    expect(events.map(({ type }) => type)).not.toContain('session.error');
    answer('8');
    expect(events.slice(-2)).toMatchObject([{ type: 'session.error', error: PAGE_ANSWERED }, { type: 'session.idle' }]);
  },
);
