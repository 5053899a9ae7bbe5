/*
 * Checks the menu entries that entriesOf builds for a message: copying, sending again, rewriting,
 * deleting and forking. Each test hands over a workspace with just the members that its entries
 * reach, finds an entry by its label and runs it or looks at its disabled flag. Spies and a real
 * draft store then show what the entry did. An entry's label is therefore part of what these tests
 * hold fast.
 */
import { expect, test, vi } from 'vitest';
import { API_CONTRACT_HEADING } from '../../lib/assignment/api-access.ts';
import type { AgentMessage } from '../../lib/types/agent-message.ts';
import { EMPTY_DRAFT, type Draft } from '../state/drafts.ts';
import { Store } from '../state/store.ts';
import { entriesOf } from './ask-actions.tsx';
import { askOf, type TurnItem } from './turns.ts';

/**
 * Stands in for the conversation's own check: only the id “stored” counts as kept, any other as
 * still on its way.
 */
const isStored = (id: string) => id === 'stored';

test("a worker's brief is copied without the key to its Assignment", () => {
  const writeText = vi.fn<(text: string) => void>();
  vi.stubGlobal('navigator', { clipboard: { writeText } });
  // The heading starts the part that must not be copied, so the expected text ends before it,
  // without the blank line between.
  const text = `# Assignment task: Add up\n\n${API_CONTRACT_HEADING}\n\nAuthorization header: Bearer 0123`;
  const message: AgentMessage = {
    id: 'm',
    role: 'user',
    createdAt: 0,
    parts: [{ type: 'text', id: 't', messageID: 'm', text }],
  };
  const workspace = { currentThread: () => ({ id: 'worker' }), open: { get: () => ({ conversation: { isStored } }) } };
  const turn = { id: 'm', lastId: 'm', stretches: [], items: [], tasks: [], ask: askOf(message) };
  const copy = entriesOf(workspace as never, turn, false).find(({ label }) => label === 'Copy the message');
  copy?.run?.();
  expect(writeText).toHaveBeenCalledExactlyOnceWith('# Assignment task: Add up');
});

// Sending again drops the message's old answer and what follows it, so a question comes first
// unless the message is the last one and has no text for an answer.
test('a message is sent again at once as long as nobody loses an answer with it', () => {
  const messages = ['first', 'last'].map((id): AgentMessage => ({ id, role: 'user', createdAt: 0, parts: [] }));
  const sendAgain = vi.fn();
  const asked = vi.fn<(question: { run: () => void }) => void>();
  const conversation = {
    isStored,
    load: { get: () => ({ state: 'ready', hasOlder: false, hasNewer: false }) },
    shown: { get: () => ({ messages }) },
  };
  const workspace = {
    currentThread: () => ({ id: 'thread' }),
    open: { get: () => ({ conversation }) },
    outbox: { sendAgain },
    asked: { set: asked },
  };
  const answer: TurnItem = { kind: 'text', id: 'answer', time: 0, text: 'She had told no one.' };
  const [first, last] = messages;
  // The first has a later message after it, the second is last but answered, the third is last and
  // unanswered. Only the third goes out without a question.
  const sent = [
    { message: first!, items: [] },
    { message: last!, items: [answer] },
    { message: last!, items: [] },
  ].map(({ message, items }) => {
    const turn = { id: message.id, lastId: message.id, stretches: [], items, tasks: [], ask: askOf(message) };
    const entries = entriesOf(workspace as never, turn, false);
    entries.find(({ label }) => label === 'Send it again')?.run?.();
    return sendAgain.mock.calls.length;
  });
  // The numbers are running totals of sendAgain calls, taken after each entry ran.
  expect(sent).toEqual([0, 0, 1]);
  // Confirming the question kept from the first case sends that message too, so “first” comes
  // after “last”.
  asked.mock.calls[0]?.[0].run();
  expect(sendAgain.mock.calls.map(([, { replaces }]) => replaces)).toEqual(['last', 'first']);
});

// Taking up a message fills the draft, and the draft it pushes out is kept in before if it holds
// something of the person's own.
test('of earlier messages that are taken up one after the other, only what was added to one comes back', () => {
  const messages = ['first', 'last'].map((id): AgentMessage => {
    const text = { type: 'text' as const, id: `${id}-text`, messageID: id, text: id };
    return { id, role: 'user', createdAt: 0, parts: [text] };
  });
  const draft = new Store<Draft>(EMPTY_DRAFT);
  const workspace = {
    currentThread: () => ({ id: 'thread' }),
    open: { get: () => ({ conversation: { isStored, shown: { get: () => ({ messages }) } } }) },
    drafts: { of: () => draft, change: (_thread: unknown, next: Draft) => draft.set(next) },
    composer: { current: null },
  };
  const [first, last] = messages.map((message) => () => {
    const turn = { id: message.id, lastId: message.id, stretches: [], items: [], tasks: [], ask: askOf(message) };
    const entries = entriesOf(workspace as never, turn, false);
    entries.find(({ label }) => label === 'Write it anew')?.run?.();
    return draft.get().before;
  });
  // The first replaces an empty draft, and the second replaces “first” just as it was sent, so
  // neither leaves anything to bring back.
  expect([first?.(), last?.()]).toEqual([undefined, undefined]);
  const files = [{ path: '/p/plan.png', name: 'plan.png', mime: 'image/png' }];
  draft.update((now) => ({ ...now, files }));
  // With a file added, the draft no longer equals the sent “last”, so it is kept whole, text and
  // files.
  expect(first?.()).toMatchObject({ text: 'last', files });
});

test('a message is deleted once it is stored, as its agent would get one on its way all the same', () => {
  const workspace = { currentThread: () => ({ id: 'thread' }), open: { get: () => ({ conversation: { isStored } }) } };
  const offered = ['stored', 'on its way'].map((id) => {
    const ask = askOf({ id, role: 'user', createdAt: 0, parts: [] });
    const turn = { id, lastId: id, stretches: [], items: [], tasks: [], ask };
    const entries = entriesOf(workspace as never, turn, false);
    return entries.filter(({ label, disabled }) => label.startsWith('Delete') && !disabled).length;
  });
  // Three entries delete: from here on, only this, and up to here. For the message on its way all
  // three are disabled.
  expect(offered).toEqual([3, 0]);
});

test('a new thread goes on from any answer but the one that is being written', () => {
  const workspace = { currentThread: () => ({ id: 'thread' }), open: { get: () => ({ conversation: { isStored } }) } };
  const ask = askOf({ id: 'm', role: 'user', createdAt: 0, parts: [] });
  // The thread is busy in both cases, so only whether the last message of the turn is stored
  // decides.
  const isOffered = ['stored', 'written'].map((lastId) => {
    const turn = { id: 'm', lastId, stretches: [], items: [], tasks: [], ask };
    const entry = entriesOf(workspace as never, turn, true).find(({ label }) => label.startsWith('Go on from here'));
    return !entry?.disabled;
  });
  expect(isOffered).toEqual([true, false]);
});
