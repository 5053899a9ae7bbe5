/*
 * Checks that windows and documents read from the database agree with the full text of a
 * conversation built by hand. The cases cover order, hidden and empty messages, characters outside
 * the basic plane, and texts longer than one read or one page. The last test covers the window
 * plan alone and needs no database.
 */
import { expect, test } from 'vitest';
import { testConversations } from '../test-conversations.ts';
import { ConversationText } from './conversation-text.ts';
import { threadWindowPlan } from './window-plan.ts';

test('any window of a conversation is a piece of its whole text', async () => {
  using fixture = await testConversations();
  const thread = fixture.addThread('t');
  // Said before `a` but at the same time, so the id has to decide the order. The empty `c` and the
  // trace `d` must not show up at all.
  fixture.say('t', 'b', 'second 🦊', { at: 5 });
  fixture.say('t', 'a', 'first', { at: 5 });
  fixture.say('t', 'c', '', { at: 6 });
  fixture.say('t', 'd', 'hidden', { at: 6, trace: true });
  fixture.say('t', 'e', 'third', { at: 7, role: 'assistant' });
  const text = new ConversationText(fixture.database);
  const { signal } = new AbortController();
  const layout = await text.plan(thread, signal);
  // Splits by code point, so the fox counts as one character, as it does in the database; `length`
  // on the plain string would count two.
  const whole = Array.from('first\nsecond 🦊\nthird');
  expect(layout.total).toBe(whole.length);
  for (let offset = 0; offset < whole.length; offset += 1) {
    for (const width of [1, 3, 8, 40]) {
      const expected = whole.slice(offset, offset + width).join('');
      // A line break at the very end is left out.
      expect(await text.window(layout, offset, width, signal)).toBe(expected.replace(/\n$/, ''));
    }
  }
  expect(await text.document(thread, signal)).toBe('\nUser: first\nUser: second 🦊\nAssistant: third');
  expect(await text.document(thread, signal, 12)).toBe('\nUser: first');
  // The layout still names `a`, so a window that needs it must fail instead of closing the gap.
  fixture.database.run("DELETE FROM agent_messages WHERE id = 'a'");
  await expect(text.window(layout, 0, 40, signal)).rejects.toThrow(
    'A conversation message changed during search indexing.',
  );
});

test('a long message is read piece by piece, and a long thread page by page', async () => {
  using fixture = await testConversations();
  // 40,000 characters take three reads of at most 16,000, and 2,101 messages exceed a layout page
  // of 2,000.
  const long = 'abcdefghij'.repeat(4000);
  const thread = fixture.addThread('t', long, ...Array.from({ length: 2100 }, (_, index) => `m${index}`));
  const text = new ConversationText(fixture.database);
  const { signal } = new AbortController();
  expect((await text.document(thread, signal)).split('\n')).toEqual([
    '',
    `User: ${long}`,
    ...Array.from({ length: 2100 }, (_, index) => `User: m${index}`),
  ]);
  const layout = await text.plan(thread, signal);
  expect(layout.parts).toHaveLength(2101);
  expect(await text.window(layout, layout.total - 5, 5, signal)).toBe('m2099');
});

test('windows stay where they are while a conversation grows by a little', () => {
  const planned = threadWindowPlan(10_000, 1000, 6);
  expect(planned).toEqual({ plannedTotal: 10_000, offsets: [0, 1800, 3600, 5400, 7200, 9000] });
  const plan = (total: number) => threadWindowPlan(total, 1000, 6, 10_000);
  // Growth by 1,800, exactly one step between windows, keeps the plan and moves only the last
  // window, to 11,800 - 1,000 = 10,800. One character more, or a shorter text, makes a new plan.
  expect(plan(11_800)).toEqual({ plannedTotal: 10_000, offsets: [0, 1800, 3600, 5400, 7200, 10_800] });
  expect(plan(11_801).plannedTotal).toBe(11_801);
  expect(plan(9999).plannedTotal).toBe(9999);
  expect(threadWindowPlan(900, 1000, 6, 800)).toEqual({ plannedTotal: 800, offsets: [0] });
  expect(threadWindowPlan(1001, 1000, 6, 800).offsets).toEqual([0, 1]);
  expect(threadWindowPlan(0, 1000, 6).offsets).toEqual([]);
});
