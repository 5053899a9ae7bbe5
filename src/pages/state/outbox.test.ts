/*
 * Checks when an outbox sends a message, holds it for room or puts it back in the composer. Each
 * test builds a real Outbox, Drafts and Notices over a fake workspace through composer(), writes a
 * draft, sends it, and then looks at the words that reached the sendPrompt callback, the text left
 * in the draft, the notices or what is held. The returned machine and listeners let a test play
 * the computer's load, the stored draft and news from another window. Clock and globals are shared
 * by the tests, so they are put back after each.
 */
import { afterEach, expect, test, vi } from 'vitest';
import type { MessageDetails } from '../../lib/types/prompt-reference.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { Drafts } from './drafts.ts';
import { Notices } from './notices.ts';
import { Outbox } from './outbox.ts';
import { Store } from './store.ts';
import type { Workspace } from './workspace.ts';

// Runs after a failed test too, so that a stopped clock or the stubbed storage does not leak into
// the next one.
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const THREAD = { id: 't', projectId: 'p', status: 'completed', settings: {} } as Thread;

/**
 * The callback plays the agent: what it returns is the answer, and a throw or a rejected promise
 * is a refusal. Passing the same kind of map as kept to a second composer plays a restart, since
 * that is all the two would share.
 */
function composer(
  sendPrompt: (text: string) => unknown,
  holdMessage?: () => Promise<boolean>,
  thread = THREAD,
  kept = new Map<string, string>(),
) {
  const storage = { setItem() {}, removeItem() {}, getItem: () => null };
  const nothing = () => {};
  const stored: { id: unknown }[] = [];
  const listeners: Record<string, (...news: unknown[]) => void> = {};
  // Starts out busy, so a refused message is held for room unless the test clears isBusy first.
  // draftJson is what the stored thread has as its draft, which may differ from what this window
  // shows.
  const machine = { isBusy: true, draftJson: undefined as string | undefined, async whileReading() {} };
  const browser = { sessionStorage: storage, localStorage: storage, addEventListener: nothing };
  for (const [name, value] of Object.entries({ ...browser, cancelAnimationFrame: nothing })) vi.stubGlobal(name, value);
  const api = {
    // Keeps one listener for a channel: a later one takes the place of the earlier, and
    // unsubscribing does nothing.
    on(channel: string, listener: (typeof listeners)[string]) {
      listeners[channel] = listener;
      return nothing;
    },
    async invoke(channel: string, ...request: unknown[]) {
      if (channel === 'agent:sendPrompt') {
        // The callback comes first, so a throw leaves nothing stored. A promise that is still
        // pending does not hold up the next two lines: the message counts as stored and is
        // announced before the agent has answered.
        const taken = sendPrompt(String(request[3]));
        stored.push({ id: (request[5] as MessageDetails).userMessageId });
        listeners['thread:messagesChanged']?.(thread.projectId, thread.id);
        return taken;
      }
      // The prefix is how a test tells a message that was left for the next turn from one that was
      // sent at once.
      if (channel === 'agent:sendNext') return sendPrompt(`Next: ${String(request[2])}`);
      if (channel === 'agent:sendDirectReply') {
        const { text, isNext } = request[0] as { text: string; isNext?: boolean };
        return sendPrompt(isNext ? `Next: ${text}` : text);
      }
      if (channel === 'system:threadResourceGate') return { wait: machine.isBusy ? {} : null };
      if (channel === 'thread:get') {
        // The copy is made before whileReading runs, so a test can change the draft during the
        // read and still have the older one come back.
        const read = { ...thread, draftJson: machine.draftJson };
        await machine.whileReading();
        return read;
      }
      if (channel === 'thread:loadMessagesAround') return { messages: stored };
      return channel.startsWith('thread:loadMessages') ? { messages: [], hasOlder: false } : undefined;
    },
  };
  const notices = new Notices();
  const workspace = {
    api,
    notices,
    drafts: new Drafts(api as never, notices),
    threads: { all: new Store(new Map([[thread.id, thread]])), get: () => thread },
    projects: { lookForFolders: nothing },
    keptTexts: {
      // The prefix that is asked for is ignored, so the map should hold nothing but keys of held
      // messages.
      keysFrom: () => [...kept.keys()],
      get: (key: string) => kept.get(key),
      keep: (key: string, read: () => string) => kept.set(key, read()),
      forget: (key: string) => kept.delete(key),
    },
    open: new Store(null),
    features: { all: holdMessage ? [{ holdMessage }] : [] },
    requireModel: async () => thread,
  } as unknown as Workspace;
  return { drafts: workspace.drafts, outbox: new Outbox(workspace), notices, listeners, machine };
}

test('why a message was not sent is told until it is', async () => {
  let isAway = true;
  const { drafts, outbox, notices, machine } = composer(() => isAway && Promise.reject(new Error('Nobody is there.')));
  // With room on the machine, the refusal ends in a notice instead of a held message. That notice
  // stays until a later send succeeds and dismisses it.
  machine.isBusy = false;
  drafts.change(THREAD, { text: 'Go on', files: [] });
  await outbox.send(THREAD);
  expect(notices.list.get()).toMatchObject([{ message: 'Nobody is there.' }]);
  isAway = false;
  drafts.change(THREAD, { text: 'Go on, please', files: [] });
  await outbox.send(THREAD);
  expect(notices.list.get()).toEqual([]);
});

test('a message waits for what is being pasted into it, and stays when that fails', async () => {
  const said: string[] = [];
  const { drafts, outbox } = composer((text) => said.push(text));
  drafts.change(THREAD, { text: 'See', files: [] });
  const paste = Promise.withResolvers<void>();
  const key = Promise.withResolvers<boolean>();
  const picture = Promise.withResolvers<boolean>();
  outbox.waitForPaste('t', paste.promise);
  // Both sends stop at the paste and read the text only after it, which is why "See this" goes out
  // whole. The second press replaces the first, so one message is sent and not two.
  const sent = [outbox.send(THREAD), outbox.send(THREAD)];
  // The pasted words come after the press, and with them a file.
  drafts.change(THREAD, { text: 'See this', files: [] });
  outbox.waitFor('t', key.promise);
  paste.resolve();
  // A turn of the event loop lets every promise that is already settled run on, so the sends are
  // now waiting for the key. The picture is added only then, to show that send looks for additions
  // again after each wait.
  await new Promise(setImmediate);
  outbox.waitFor('t', picture.promise);
  key.resolve(true);
  await new Promise(setImmediate);
  expect(said).toEqual([]);
  picture.resolve(true);
  await Promise.all(sent);
  expect(said).toEqual(['See this']);

  drafts.change(THREAD, { text: 'And this', files: [] });
  // An addition that answers false ends the send before the draft is let go, so the words never
  // leave the composer.
  outbox.waitFor('t', Promise.resolve(false));
  await outbox.send(THREAD);
  expect(said).toEqual(['See this']);
  expect(drafts.of(THREAD).get().text).toBe('And this');
});

test.for(['a file', 'somebody who looks at it first'])(
  'a message that waits for %s is sent once, and not with half a sentence that was written meanwhile',
  async (what) => {
    const said: string[] = [];
    let wait = Promise.withResolvers<boolean>();
    const isFile = what === 'a file';
    const { drafts, outbox, notices } = composer((text) => said.push(text), isFile ? undefined : () => wait.promise);
    const press = () => {
      // Has to come before send, which looks for additions as it starts.
      if (isFile) outbox.waitFor('t', wait.promise);
      return outbox.send(THREAD);
    };
    drafts.change(THREAD, { text: 'Draw a logo', files: [] });
    const first = [press(), press()];
    drafts.change(THREAD, { text: 'Draw a logo in', files: [] });
    // The two cases answer in opposite senses: true says that the file came, while false says that
    // nobody holds the message back. Either way the message is free to go, and only the changed
    // words stop it.
    wait.resolve(isFile);
    await Promise.all(first);
    expect([said, drafts.of(THREAD).get().text]).toEqual([[], 'Draw a logo in']);
    expect(notices.list.get()).toMatchObject([{ message: expect.stringContaining('Send it when it is ready') }]);

    // Who presses again as it waits means what stands there by then.
    notices.list.set([]);
    wait = Promise.withResolvers();
    const second = [press()];
    drafts.change(THREAD, { text: 'Draw a logo in red', files: [] });
    // Three presses wait here. The first meant "Draw a logo in", but the last one counts, and its
    // text still matches when the wait ends, so "Draw a logo in red" goes out once and without a
    // notice.
    second.push(press(), press());
    wait.resolve(isFile);
    await Promise.all(second);
    expect([said, drafts.of(THREAD).get().text, notices.list.get()]).toEqual([['Draw a logo in red'], '', []]);
  },
);

test('a key that is pressed twice, or held down, does not send the unfinished words that come back', async () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  const said: string[] = [];
  const { drafts, outbox } = composer((text) => said.push(text));
  // What stands under before returns to the composer as soon as "Draw a logo" leaves it, and so is
  // what a repeated press would send by mistake.
  drafts.change(THREAD, { text: 'Draw a logo', files: [], before: { text: 'And perhaps', files: [] } });
  // The presses fall at 0, 660, 690 and 1670 ms. Each ignored press moves the mark from which the
  // second is counted, so the last is 980 ms after the one before and is ignored too. Counted from
  // the first send, 1670 ms would be over the limit and "And perhaps" would go out.
  for (const ms of [0, 660, 30, 980]) {
    vi.advanceTimersByTime(ms);
    await outbox.send(THREAD);
  }
  expect([said, drafts.of(THREAD).get().text]).toEqual([['Draw a logo'], 'And perhaps']);
  drafts.change(THREAD, { text: 'And perhaps a card', files: [] });
  // No time has passed since the last press, but the words differ from those that came back, so
  // this one is meant and goes out.
  await outbox.send(THREAD);
  expect(said).toEqual(['Draw a logo', 'And perhaps a card']);

  // The message waits for a picture, and somebody presses once more.
  drafts.change(THREAD, { text: 'Draw a cat', files: [], before: { text: 'And perhaps', files: [] } });
  const { promise, resolve } = Promise.withResolvers<boolean>();
  outbox.waitFor(THREAD.id, promise);
  const first = outbox.send(THREAD);
  // Longer than the limit for a second press, yet still one message: the later press replaces the
  // first while both wait for the picture.
  vi.advanceTimersByTime(2_000);
  const second = outbox.send(THREAD);
  resolve(true);
  await Promise.all([first, second]);
  expect([said.at(-1), drafts.of(THREAD).get().text]).toEqual(['Draw a cat', 'And perhaps']);
});

test('a refused reply comes back as one, in front of what was written since, and as old as it is', async () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  const { drafts, outbox } = composer(() => {
    throw new Error('Not signed in');
  });
  const answers = { messageId: 'm', speakerName: 'Pi', excerpt: 'Use a queue.' };
  drafts.change(THREAD, { text: 'Why this?', files: [], answers });
  // The clock stands still unless it is advanced, so this is exactly when the first draft was
  // written.
  const begunAt = Date.now();
  vi.advanceTimersByTime(5_000);
  const sent = outbox.send(THREAD);
  // send has let the first draft go by now without waiting for anything, so these words land in an
  // emptied composer. On refusal the two are joined: the first keeps its answers, and the later
  // excerpt becomes a quoted line in the text.
  drafts.change(THREAD, { text: 'And that?', files: [], answers: { ...answers, excerpt: 'Or a list.' } });
  await sent;
  const text = 'Why this?\n\n> Or a list.\n\nAnd that?';
  expect(drafts.of(THREAD).get()).toEqual({ text, files: [], answers });
  expect(drafts.begunAt(THREAD)).toBe(begunAt);
});

const ON_VANTLE = { settings: { harnessId: 'claude-code', vantleId: 'attic' } };
const BEFORE_ANOTHER = { settings: { harnessId: 'codex' }, turnModel: { harnessId: 'claude-code' } };

test.each([
  ['that a Vantle runs by itself', 'executing', ON_VANTLE],
  ['that a Vantle runs by itself', 'awaiting_approval', ON_VANTLE],
  ['of another agent than the chosen one', 'executing', BEFORE_ANOTHER],
] as const)(
  'a turn %s is left alone while it is %s, and what is said meanwhile comes next',
  async (_which, status, settings) => {
    const said: string[] = [];
    const thread: Thread = { ...THREAD, status, ...settings };
    const { drafts, outbox } = composer((text) => said.push(text), undefined, thread);
    drafts.change(thread, { text: 'And the chimney', files: [] });
    await outbox.send(thread);
    // A reply that is written anew ends that turn.
    const answers = { messageId: 'm', speakerName: 'Claude Code', excerpt: 'Use a queue.' };
    // A draft with replaces cannot wait, so it goes out without the prefix even though the same
    // turn is still running.
    drafts.change(thread, { text: 'Why this?', files: [], answers, replaces: 'earlier' });
    await outbox.send(thread);
    expect(said).toEqual(['Next: And the chimney', 'Why this?']);
  },
);

test('a message for the next turn does not wait in its window for an agent that is long in taking the first', async () => {
  const said: string[] = [];
  const { drafts, outbox } = composer((text) => {
    said.push(text);
    return text.startsWith('Next') ? undefined : new Promise(() => {});
  });
  drafts.change(THREAD, { text: 'Tidy the ledger', files: [] });
  // Not awaited, because the agent's answer never comes. The second message can follow all the
  // same, since the first is found among the stored messages.
  void outbox.send(THREAD);
  drafts.change(THREAD, { text: 'Then the notes', files: [] });
  await outbox.send(THREAD, true);
  expect(said).toEqual(['Tidy the ledger', 'Next: Then the notes']);
});

test('a message that waits for room no longer goes by itself once another window writes on', async () => {
  const { drafts, outbox, listeners } = composer(() => {
    throw new Error('No memory is free.');
  });
  drafts.change(THREAD, { text: 'Delete the copies', files: [] });
  await outbox.send(THREAD);
  expect(outbox.held.get().size).toBe(1);
  listeners['thread:draftUpdated']?.('p', 't', true, '{"text":"Delete the copies, but","files":[]}');
  // The new text is also what releases the held message: holding it subscribes to the draft, and
  // the first change ends the wait.
  await expect.poll(() => drafts.of(THREAD).get().text).toBe('Delete the copies, but');
  expect(outbox.held.get().size).toBe(0);
});

test('a message that waits for room stays unsent where another window has just sent it', async () => {
  vi.useFakeTimers();
  const said: string[] = [];
  const { drafts, outbox, machine } = composer((text) => {
    said.push(text);
    if (machine.isBusy) throw new Error('No memory is free.');
  });
  // The count includes the refused attempt. If the stored draft still has the words, the look
  // after five seconds sends them again, which makes two. If it is gone, another window has sent
  // them: the composer is emptied and the count stays at one.
  for (const [draftJson, times] of [
    ['{"text":"Delete the copies","files":[]}', 2],
    [undefined, 1],
  ] as const) {
    said.length = 0;
    Object.assign(machine, { isBusy: true, draftJson });
    drafts.change(THREAD, { text: 'Delete the copies', files: [] });
    await outbox.send(THREAD);
    expect(outbox.held.get().size).toBe(1);
    machine.isBusy = false;
    // Long enough for one look at 5000 ms, and too short for a second at 10000.
    await vi.advanceTimersByTimeAsync(6_000);
    expect([said.length, drafts.of(THREAD).get().text, outbox.held.get().size]).toEqual([times, '', 0]);
  }

  // What the person does while that is looked up is newer.
  machine.isBusy = true;
  drafts.change(THREAD, { text: 'Delete the copies', files: [] });
  await outbox.send(THREAD);
  Object.assign(machine, { isBusy: false, draftJson: '{"text":"Delete the copies","files":[]}' });
  // The read returns the old words 100 ms after the person has cleared the composer. They must not
  // come back, and the message, released by that change, must not be sent.
  machine.whileReading = async () => {
    drafts.change(THREAD, { text: '', files: [] });
    await new Promise((resolve) => setTimeout(resolve, 100));
  };
  await vi.advanceTimersByTimeAsync(6_000);
  expect([drafts.of(THREAD).get().text, outbox.held.get().size]).toEqual(['', 0]);
});

test('a message that waits for room goes on waiting after a restart, unless its words are others by then', async () => {
  vi.useFakeTimers();
  const kept = new Map<string, string>();
  const full = composer(() => Promise.reject(new Error('No memory is free.')), undefined, THREAD, kept);
  full.drafts.change(THREAD, { references: [], text: 'Sort the photos', files: [] });
  await full.outbox.send(THREAD);
  // Resuming or sending removes the entry from the map, so each case below starts from its own
  // copy of what the first app left behind.
  const left = new Map(kept);

  for (const [text, said] of [
    ['Sort the photos', ['Sort the photos']],
    ['Sort the photos, but', []],
  ] as const) {
    const sent: string[] = [];
    const draftJson = JSON.stringify({ text, files: [], references: [] });
    const { outbox, machine } = composer(
      (words) => sent.push(words),
      undefined,
      { ...THREAD, draftJson },
      new Map(left),
    );
    // The draft is needed in both places: resume compares the kept words with the composer, and
    // the look before sending reads the stored thread. Left undefined here, it would seem as if
    // another window had sent the message.
    Object.assign(machine, { isBusy: false, draftJson });
    outbox.resume();
    await vi.advanceTimersByTimeAsync(6_000);
    expect([sent, outbox.held.get().size]).toEqual([said, 0]);
  }
});
