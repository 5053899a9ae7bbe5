/*
 * Runs `Conversation` against a small page API made in each test, with real stores for the
 * threads. A test opens a conversation, feeds it events, stored messages or a new thread status,
 * checks what it holds and closes it. Several cases turn on the order in which answers and events
 * arrive, so they hold promises open and settle them by hand. Stubbed globals are put back after
 * each test.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { PageApi } from '../../lib/ipc/page-api.ts';
import type { AgentMessage } from '../../lib/types/agent-message.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { Conversation } from './conversation.ts';
import { Store } from './store.ts';
import type { Threads } from './threads.ts';

// With these empty functions, nothing that is put off to an animation frame runs. The test about
// the pawn sets one that does.
beforeEach(() => {
  for (const name of ['requestAnimationFrame', 'cancelAnimationFrame']) vi.stubGlobal(name, () => {});
});
afterEach(() => vi.unstubAllGlobals());

/**
 * The text is the id itself, and the part's id is made from it: `asked` holds the part
 * `asked-text`.
 */
const message = (id: string, role: AgentMessage['role'], createdAt: number): AgentMessage => ({
  id,
  role,
  createdAt,
  parts: [{ type: 'text', id: `${id}-text`, messageID: id, text: id }],
});

test('what an agent said to a message that is sent again does not come back with the turn that begins', async () => {
  const thread = { id: 't', projectId: 'p', status: 'completed' } as Thread;
  const all = new Store(new Map([[thread.id, thread]]));
  const messages = [message('asked', 'user', 1), message('answer', 'assistant', 2)];
  // Keeps `agent:sendInstead` unanswered, so that the time between sending and acceptance can be
  // looked at.
  const taken = Promise.withResolvers<void>();
  // Does nothing until the conversation registers its listener, which `on` puts here.
  let tell = (_event: object): void => {};
  const api = {
    on(channel: string, listener: typeof tell) {
      if (channel === 'agent:event') tell = listener;
      return () => {};
    },
    // The pattern skips the two arguments after the channel and names the third.
    async invoke(channel: string, ...[, , query]: unknown[]) {
      if (channel === 'thread:loadMessages') return { messages, hasOlder: false };
      if (channel === 'agent:sendInstead') return taken.promise;
      // The thread shows that it works before it has the message, so this is still the log of the turn before.
      if (channel === 'thread:loadStreamParts' && !Object.hasOwn(query as object, 'completedTurns'))
        return { parts: messages[1]?.parts, turnStartTs: 1 };
      return null;
    },
  };
  // Has just the two members used here; the cast hides from the type check that the rest is
  // absent.
  const threads = { all, get: (id: string) => all.get().get(id) } as unknown as Threads;
  const conversation = new Conversation(api as unknown as PageApi, threads, thread.id);
  const close = conversation.open();
  const shown = () => conversation.shown.get().messages.map(({ id }) => id);
  await vi.waitFor(() => expect(shown()).toEqual(['asked', 'answer']));

  // Awaited only further down, as its request stays open until `taken` is settled.
  const sent = conversation.send({ text: 'Again', files: [], replaces: 'asked' }, async () => thread, 'again');
  all.set(new Map([[thread.id, { ...thread, status: 'executing' }]]));
  // As the card of a pawn that ends with its question.
  tell({ type: 'message.part.updated', threadId: 't', sessionId: 's', part: messages[1]?.parts[0] });
  // Lets the pending promise callbacks run first, so that a wrong message would have had time to
  // appear.
  await new Promise(setImmediate);
  // The old answer must stay away, although both the stream's log and the event above still tell
  // of it.
  expect(shown()).toEqual(['again']);
  // Changes the array in place, because `thread:loadMessages` hands out this same one. From here
  // on the stored log holds only the new message.
  messages.splice(0, 2, message('again', 'user', Date.now()));
  taken.resolve();
  await sent;
  expect(shown()).toEqual(['again']);
  close();
});

test('an answer that comes late brings nothing back that is gone', async () => {
  const thread = { id: 't', projectId: 'p', status: 'completed' } as Thread;
  const all = new Store(new Map([[thread.id, thread]]));
  // Every channel but the one for messages waits for this promise.
  const status = Promise.withResolvers<null>();
  // The open requests for messages, in the order in which they were made. They are answered as 0,
  // 2, 1, so an older one ends last.
  const pages: PromiseWithResolvers<object>[] = [];
  let change = (_projectId: string, _threadId: string): void => {};
  const api = {
    on(channel: string, listener: typeof change) {
      if (channel === 'thread:messagesChanged') change = listener;
      return () => {};
    },
    async invoke(channel: string) {
      if (channel !== 'thread:loadMessages') return status.promise;
      const page = Promise.withResolvers<object>();
      pages.push(page);
      return page.promise;
    },
  };
  const threads = { all, get: (id: string) => all.get().get(id) } as unknown as Threads;
  const conversation = new Conversation(api as unknown as PageApi, threads, thread.id);
  const close = conversation.open();
  change('p', 't');
  change('p', 't');
  const asked = message('asked', 'user', 1);
  // `asked` is the same in all answers; only the last message differs. The `?.` passes silently
  // over a request that was never made.
  const answer = (index: number, last: string) =>
    pages[index]?.resolve({ messages: [asked, message(last, 'assistant', 2)], hasOlder: false });
  answer(0, 'broke off');
  answer(2, 'answer');
  await new Promise(setImmediate);
  // This request is older than the one answered before it, so its `broke off` must not replace
  // `answer`.
  answer(1, 'broke off');
  status.resolve(null);
  await vi.waitFor(() => expect(conversation.load.get().state).toBe('ready'));
  expect(conversation.shown.get().messages.map(({ id }) => id)).toEqual(['asked', 'answer']);
  close();
});

test('why a turn failed stays known where that happens while its conversation is read', async () => {
  const thread = { id: 't', projectId: 'p', sessionId: 's', status: 'executing' } as Thread;
  // Stays open until the error has been told, which puts the error in the middle of the first
  // read.
  const page = Promise.withResolvers<object>();
  let tell = (_event: object): void => {};
  const api = {
    on(channel: string, listener: typeof tell) {
      if (channel === 'agent:event') tell = listener;
      return () => {};
    },
    async invoke(channel: string) {
      if (channel === 'thread:loadMessages') return page.promise;
      // The session still claims to be working, and that must not cover the error.
      return channel === 'agent:getSessionStatus' ? { state: 'working' } : null;
    },
  };
  const threads = { all: new Store(new Map([[thread.id, thread]])), get: () => thread } as unknown as Threads;
  const conversation = new Conversation(api as unknown as PageApi, threads, thread.id);
  const close = conversation.open();
  await new Promise(setImmediate);
  const issue = { kind: 'quota', message: 'The limit is used up.' };
  tell({ type: 'session.error', sessionId: 's', issue });
  page.resolve({ messages: [message('asked', 'user', 1)], hasOlder: false });
  await vi.waitFor(() => expect(conversation.load.get().state).toBe('ready'));
  expect(conversation.status.get()).toEqual({ state: 'error', issue });
  close();
});

test('the steps of a long turn stay in view when it ends, also those before a word of the user', async () => {
  const thread = { id: 't', projectId: 'p', sessionId: 's', status: 'executing' } as Thread;
  const all = new Store(new Map([[thread.id, thread]]));
  // One listener for each channel; a later one on the same channel takes its place.
  const told = new Map<string, (...args: unknown[]) => void>();
  const now = Date.now();
  const stored = [message('asked', 'user', now - 1)];
  const api = {
    on(channel: string, listener: () => void) {
      told.set(channel, listener);
      return () => {};
    },
    async invoke(channel: string, ...[, , before, limit]: [string, string, AgentMessage | undefined, number]) {
      if (channel !== 'thread:loadMessages') return null;
      // Serves pages from the end: of the messages older than `before`, the last `limit`. With 102
      // stored and a limit of 50, the first page would hold the newest 50 and `hasOlder` would be
      // true.
      const older = stored.filter(({ createdAt }) => !before || createdAt < before.createdAt);
      return { messages: older.slice(-limit), hasOlder: older.length > limit };
    },
  };
  const threads = { all, get: (id: string) => all.get().get(id) } as unknown as Threads;
  const conversation = new Conversation(api as unknown as PageApi, threads, thread.id);
  const close = conversation.open();
  await vi.waitFor(() => expect(conversation.load.get().state).toBe('ready'));
  const steps = Array.from({ length: 100 }, (_, index) => message(`step ${index}`, 'assistant', now + 1_000 + index));
  // The steps are told of as events and aren't in `stored` yet, so at this point only the
  // conversation knows them.
  for (const { parts } of steps)
    told.get('agent:event')?.({ type: 'message.part.updated', sessionId: 's', part: parts[0] });
  // The half puts it between step 90, at 1,090, and step 91, at 1,091.
  stored.push(message('steer', 'user', now + 1_090.5));
  told.get('thread:messagesChanged')?.('p', 't');
  await vi.waitFor(() => expect(conversation.isStored('steer')).toBe(true));

  // After sorting, `stored` holds `asked`, steps 0 to 90, `steer` and steps 91 to 99.
  stored.push(...steps);
  stored.sort((one, other) => one.createdAt - other.createdAt);
  all.set(new Map([[thread.id, { ...thread, status: 'completed' }]]));
  // Waits until the last step is known as stored, which shows that the messages were read again
  // after the turn ended.
  await vi.waitFor(() => expect(conversation.isStored('step 99')).toBe(true));
  // All 102 messages are compared, so steps that a page's limit leaves out must still be in view.
  expect(conversation.shown.get().messages).toEqual(stored);
  close();
});

test('a pawn that ends long after it began is told of in its own place', async () => {
  const thread = { id: 't', projectId: 'p', sessionId: 's', status: 'completed' } as Thread;
  const all = new Store(new Map([[thread.id, thread]]));
  const told = new Map<string, (...args: unknown[]) => void>();
  // `start` is also the time of creation, and so decides the pawn's place among the messages.
  const pawn = (id: string, start: number, status: 'running' | 'completed'): AgentMessage => {
    const activity = { status, agent: 'Pawn', description: '', pawn: true, time: { start } };
    return { id, role: 'assistant', createdAt: start, parts: [{ type: 'subagent', id, messageID: id, activity }] };
  };
  // Handed out one by one, and empty pages after that. The second lacks `asked` and `here`, so the
  // conversation has to keep both from the first.
  const pages = [[message('asked', 'user', 10), pawn('here', 20, 'running')], [message('answer', 'assistant', 30)]];
  const api = {
    on(channel: string, listener: () => void) {
      told.set(channel, listener);
      return () => {};
    },
    invoke: async (channel: string) =>
      channel === 'thread:loadMessages' ? { messages: pages.shift() ?? [], hasOlder: true } : null,
  };
  // Frames must run here, so `setImmediate` calls them back.
  vi.stubGlobal('requestAnimationFrame', (show: () => void) => setImmediate(show));
  const threads = { all, get: (id: string) => all.get().get(id) } as unknown as Threads;
  const conversation = new Conversation(api as unknown as PageApi, threads, thread.id);
  const close = conversation.open();
  await vi.waitFor(() => expect(conversation.load.get().state).toBe('ready'));
  // `further up` began at 5, before the oldest message loaded, which is from 10. `here` is on the
  // loaded page, still running.
  for (const { parts } of [pawn('further up', 5, 'completed'), pawn('here', 20, 'completed')])
    told.get('agent:event')?.({ type: 'message.part.updated', sessionId: 's', part: parts[0] });
  told.get('thread:messagesChanged')?.('p', 't');
  await vi.waitFor(() => expect(conversation.isStored('answer')).toBe(true));
  // `further up` is left out, since its place lies among older messages that aren't loaded. `here`
  // stays at 20 and is now completed.
  expect(conversation.shown.get().messages).toEqual([
    message('asked', 'user', 10),
    pawn('here', 20, 'completed'),
    message('answer', 'assistant', 30),
  ]);
  close();
});

test('whoever comes late to a long turn sees all of it', async () => {
  const thread = { id: 't', projectId: 'p', status: 'executing' } as Thread;
  const all = new Store(new Map([[thread.id, thread]]));
  // Only the parts are kept, so the time 0 plays no role. Their ids run from `one-text` to
  // `five-text`.
  const steps = ['one', 'two', 'three', 'four', 'five'].flatMap((id) => message(id, 'assistant', 0).parts);
  const api = {
    on: () => () => {},
    async invoke(channel: string, ...[, , query]: unknown[]) {
      if (channel === 'thread:loadMessages') return { messages: [message('asked', 'user', 1)], hasOlder: false };
      if (channel !== 'thread:loadStreamParts') return null;
      const { completedTurns, turnEndTs, beforeId } = query as Record<string, unknown>;
      // Gives one part at a time: the one before `beforeId`, or the last if that id isn't found.
      // For the three later steps the first call gives `five` with `start` 2, and asking before
      // that gives `four`.
      const page = (trace: readonly { id: string }[]) => {
        const before = trace.findIndex(({ id }) => id === beforeId);
        const end = before === -1 ? trace.length : before;
        const start = Math.max(0, end - 1);
        return { parts: trace.slice(start, end), start, hasOlder: start > 0 };
      };
      const earlier = page(steps.slice(0, 2));
      // The first two steps belong to a stretch from 1 to 2, the other three to the one that
      // begins at 2. Seeing all five takes paging back through both.
      if (completedTurns) return { turns: [{ ...earlier, startTs: 1, endTs: 2 }] };
      return turnEndTs === 2 ? earlier : { ...page(steps.slice(2)), turnStartTs: 2 };
    },
  };
  const threads = { all, get: (id: string) => all.get().get(id) } as unknown as Threads;
  const conversation = new Conversation(api as unknown as PageApi, threads, thread.id);
  const close = conversation.open();
  await vi.waitFor(() => expect(conversation.load.get().state).toBe('ready'));
  const shown = conversation.shown.get().messages.map(({ id }) => id);
  expect(shown).toEqual(['asked', 'one', 'two', 'three', 'four', 'five']);
  close();
});

test('only words of the agent and of this turn count as its writing', () => {
  const thread = { id: 't', projectId: 'p', sessionId: 's', status: 'executing' } as Thread;
  const all = new Store(new Map([[thread.id, thread]]));
  let hear = (_event: unknown): void => {};
  const api = {
    on(channel: string, listener: typeof hear) {
      if (channel === 'agent:event') hear = listener;
      return () => {};
    },
    // No request is ever answered, so what is checked comes from events and the thread's status
    // alone.
    invoke: () => new Promise(() => {}),
  };
  const threads = { all, get: (id: string) => all.get().get(id) } as unknown as Threads;
  const conversation = new Conversation(api as unknown as PageApi, threads, thread.id);
  const close = conversation.open();
  // Being told that a user's message is held is no sign of the agent's writing, so `heardAt` stays
  // 0.
  hear({ type: 'steer.held', sessionId: 's', userMessageId: 'u' });
  expect(conversation.heardAt).toBe(0);
  hear({ type: 'session.status', sessionId: 's', status: { state: 'working' } });
  expect(conversation.heardAt).toBeGreaterThan(0);

  // Only `Date` is faked; timers and promises go on as usual.
  vi.useFakeTimers({ toFake: ['Date'] });
  for (const delta of ['Your family ', 'tree is ready.']) {
    vi.advanceTimersByTime(1_000);
    hear({ type: 'message.part.delta', sessionId: 's', messageId: 'm', partId: 'p', delta });
  }
  expect(conversation.rateAt(Date.now())).toBeGreaterThan(0);
  // The turn ends and another begins, so the words counted before belong to the past and there is
  // no rate any more.
  for (const status of ['completed', 'executing'] as const) all.set(new Map([[thread.id, { ...thread, status }]]));
  expect(conversation.rateAt(Date.now())).toBeUndefined();
  // `afterEach` undoes stubbed globals only, so the clock is put back here.
  vi.useRealTimers();
  close();
});
