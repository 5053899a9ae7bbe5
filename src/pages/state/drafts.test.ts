/*
 * Exercises Drafts against a faked page API and faked browser storage, so that the timing and the
 * failure of saves are in the hands of each test. A draft goes in through change or letGo, leaves
 * through the faked invoke as a thread:setDraftState call, and is read back from the store that of
 * returns. News from other windows, and deletions, come in through listeners that the constructor
 * registers, so the globals have to be stubbed before a Drafts is made. Saves start synchronously
 * within change, which is why several tests count them without awaiting anything.
 */
import { afterEach, expect, test, vi } from 'vitest';
import type { PageApi } from '../../lib/ipc/page-api.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { Drafts, EMPTY_DRAFT } from './drafts.ts';
import { Notices } from './notices.ts';

// Each test stubs storage of its own; left in place, it would reach into the next one.
afterEach(() => vi.unstubAllGlobals());

test('a message that left the composer does not come back with the echo of its last save; one written elsewhere does', async () => {
  const storage = { setItem() {}, removeItem() {}, getItem: () => null };
  vi.stubGlobal('sessionStorage', storage);
  vi.stubGlobal('localStorage', storage);
  vi.stubGlobal('addEventListener', () => {});
  const listeners = new Map<string, (...news: unknown[]) => void>();
  const tell = (...news: unknown[]) => listeners.get('thread:draftUpdated')?.(...news);
  const saves: (() => void)[] = [];
  const api = {
    on: (channel: string, listener: typeof tell) => void listeners.set(channel, listener),
    // A save stays open until the test calls its entry in saves. It then echoes the draft as news
    // before it resolves, so the echo arrives while the save still counts as on its way. Other
    // channels answer false, so agent:hasMessage says that the conversation lacks the message.
    invoke: (channel: string, ...[project, id, drafting, json]: [string, string, boolean, string]) =>
      channel === 'thread:setDraftState'
        ? new Promise<void>((resolve) => {
            saves.push(() => {
              // An emptied draft is sent as an empty string, but news tells of it as undefined,
              // which the listener turns into null.
              tell(project, id, drafting, json || undefined);
              resolve();
            });
          })
        : Promise.resolve(false),
  };
  const drafts = new Drafts(api as unknown as PageApi, new Notices());
  const thread = { id: 't', projectId: 'p' } as Thread;
  const draft = drafts.of(thread);

  drafts.change(thread, { text: 'Go on', files: [] });
  drafts.letGo(thread, 'message');
  drafts.settle('t', 'message');
  // One save for the first words, one for the empty composer with the message on its way, and one
  // for the message being settled.
  expect(saves).toHaveLength(3);
  for (const save of saves) {
    save();
    // The loop never yields, so all three saves still count as on their way and the echo of "Go
    // on" is only set aside as news. Taken at once, it would put the sent words back.
    expect(draft.get()).toEqual(EMPTY_DRAFT);
  }

  // News waits until the last save has finished, which takes a few turns of the event loop.
  await vi.waitFor(() => {
    tell('p', 't', true, '{"text":"From another window","files":[]}');
    expect(draft.get().text).toBe('From another window');
  });

  // It goes on in a thread whose composer was not shown here yet.
  tell('p', 'u', true, '{"text":"All of it","files":[]}');
  expect(drafts.of({ id: 'u', projectId: 'p', draftJson: '{"text":"All","files":[]}' } as Thread).get().text).toBe(
    'All of it',
  );

  // That window is lost, with a message that it was sending, while somebody writes here.
  drafts.change(thread, { text: 'Half a thou', files: [] });
  const sent = [{ id: 'lost', draft: { text: 'Never heard of', files: [] } }];
  // The last argument says that no other window is left. The words typed just before still wait
  // for their timer, so the draft in this news is not taken, but its message is looked up and put
  // in front of them.
  tell('p', 't', true, JSON.stringify({ text: 'From another window', files: [], sent }), true);
  await vi.waitFor(() => expect(draft.get().text).toBe('Never heard of\n\nHalf a thou'));
});

test('whoever closes the window at once hears that a draft could not be saved', async () => {
  const storage = { setItem() {}, removeItem() {}, getItem: () => null };
  vi.stubGlobal('sessionStorage', storage);
  vi.stubGlobal('localStorage', storage);
  vi.stubGlobal('addEventListener', () => {});
  const invoke = async () => {
    // The failure comes a timer turn later, so flush has to wait for a save that had already
    // begun.
    await new Promise((resolve) => setTimeout(resolve));
    throw new Error('The disk is full.');
  };
  const drafts = new Drafts({ on: () => {}, invoke } as unknown as PageApi, new Notices());
  drafts.change({ id: 't', projectId: 'p' } as Thread, { text: 'Go on', files: [] });
  await drafts.flush();
  expect(drafts.unsaved()).toEqual(['t']);
});

test('what is added to the words is saved at once, and typing once a second', async () => {
  vi.useFakeTimers();
  const storage = { setItem() {}, removeItem() {}, getItem: () => null };
  vi.stubGlobal('sessionStorage', storage);
  vi.stubGlobal('localStorage', storage);
  vi.stubGlobal('addEventListener', () => {});
  const saved: unknown[] = [];
  // The values after the channel are project, thread, drafting and the draft as JSON, hence index
  // 3.
  const invoke = async (channel: string, ...values: unknown[]) =>
    channel === 'thread:setDraftState' && saved.push(JSON.parse(String(values[3])));
  const drafts = new Drafts({ on: () => {}, invoke } as unknown as PageApi, new Notices());
  const thread = { id: 't', projectId: 'p' } as Thread;
  const file = { path: '/plan.txt', name: 'plan.txt', mime: 'text/plain' };
  drafts.change(thread, { text: 'G', files: [] });
  drafts.change(thread, { text: 'Go', files: [] });
  // "G" is saved at once because the composer was empty before; "Go" only starts the timer.
  expect(saved).toHaveLength(1);
  drafts.change(thread, { text: 'Go', files: [file] });
  expect(saved.at(-1)).toEqual({ text: 'Go', files: [file] });
  drafts.change(thread, { text: 'Go on', files: [file] });
  expect(saved).toHaveLength(2);
  const target = { selector: 'b', url: '/', tag: 'b', text: '', html: '<b>', ancestors: [] };
  const comment = { id: 'c', words: 'Make it bl', target };
  drafts.change(thread, { text: 'Go on', files: [file], comment });
  // A comment that is being written counts as typing, and joins the timer that "Go on" started.
  expect(saved).toHaveLength(2);
  await vi.advanceTimersByTimeAsync(1_000);
  vi.useRealTimers();
  expect(saved.at(-1)).toMatchObject({ text: 'Go on' });
  const next = new Drafts({ on: () => {}, invoke } as unknown as PageApi, new Notices());
  // Read back from a save, the unfinished comment stands among the added ones.
  expect(next.of({ ...thread, draftJson: JSON.stringify(saved.at(-1)) }).get().comments).toEqual([comment]);
  // The message goes without it, and it is still being written.
  drafts.letGo(thread, 'message');
  expect(drafts.of(thread).get()).toEqual({ ...EMPTY_DRAFT, comment });
  // An earlier message is written again from the start.
  const again = { text: '', files: [], replaces: 'message', before: { text: 'And then', files: [] } };
  drafts.settle('t', 'message');
  drafts.change(thread, { ...again, text: 'Go on' });
  drafts.change(thread, again);
  // Emptying the composer is saved at once too. The draft is not saved as null, since it still
  // holds replaces and before.
  expect(saved.at(-1)).toEqual(again);
});

// Found words count as begun at 0. A change goes on with them if it keeps their first two or last
// two characters: "Please use clang" still ends in "ng", whereas "W" shares neither "us" nor "ng"
// and starts anew. "Weekly" then goes on from "W" and keeps that newer time.
test.for([
  ['is written on', ['use clang.'], false],
  ['is changed at its beginning', ['Please use clang'], false],
  ['is written over', ['W', 'Weekly'], true],
  ['is deleted first', ['', 'Use them weekly'], true],
] as const)('a draft that stood there before the page did, and %s, is as old as its words', ([, texts, isNew]) => {
  const storage = { setItem() {}, removeItem() {}, getItem: () => null };
  vi.stubGlobal('sessionStorage', storage);
  vi.stubGlobal('localStorage', storage);
  vi.stubGlobal('addEventListener', () => {});
  const openedAt = Date.now();
  const drafts = new Drafts({ on: () => {}, invoke: async () => {} } as unknown as PageApi, new Notices());
  const thread = { id: 't', projectId: 'p', draftJson: '{"text":"use clang","files":[]}' } as Thread;
  for (const text of texts) drafts.change(thread, { text, files: [] });
  expect(drafts.begunAt(thread) >= openedAt).toBe(isNew);
});

test('a deleted thread leaves nothing of its draft, and no save that could only fail', async () => {
  vi.useFakeTimers();
  const kept = new Map<string, string>();
  const storage = {
    setItem: (key: string, value: string) => void kept.set(key, value),
    removeItem: (key: string) => void kept.delete(key),
    getItem: (key: string) => kept.get(key) ?? null,
  };
  vi.stubGlobal('sessionStorage', storage);
  vi.stubGlobal('localStorage', storage);
  vi.stubGlobal('addEventListener', () => {});
  let tellDeleted: (thread: { projectId: string; id: string }) => void = () => {};
  const invoke = vi.fn(async (channel: string) => {
    if (channel === 'thread:setDraftState') throw new Error('Thread not found: t');
  });
  const api = {
    on: (channel: string, listener: typeof tellDeleted) => {
      if (channel === 'thread:deleted') tellDeleted = listener;
    },
    invoke,
  };
  const notices = new Notices();
  const drafts = new Drafts(api as unknown as PageApi, notices);
  const thread = { id: 't', projectId: 'p' } as Thread;
  drafts.change(thread, { text: 'On its way', files: [] });
  drafts.letGo(thread, 'message');
  drafts.change(thread, { text: 'Still being written', files: [] });
  // The three saves have been called but their rejections are not handled yet. They must find the
  // entry gone, or they would store the draft again, start a retry and add a notice.
  tellDeleted({ projectId: 'p', id: 't' });
  const { length } = invoke.mock.calls;
  // Well past the five seconds after which a failed save is tried again.
  await vi.advanceTimersByTimeAsync(60_000);
  vi.useRealTimers();
  expect(invoke).toHaveBeenCalledTimes(length);
  expect([...kept]).toEqual([]);
  expect(notices.list.get()).toEqual([]);
});

test('what was on its way comes back only once it is known that the conversation lacks it', async () => {
  vi.useFakeTimers();
  // One that was to take the place of an earlier message takes nothing along that stood in the composer.
  const again = { text: 'Asked again', files: [], replaces: 'asked' };
  const other = { text: 'Half a thou', files: [] };
  // The app ended before it had heard of this one.
  const unheard = JSON.stringify([{ id: 'unheard', draft: again }]);
  // Only thread v finds a message in storage that its saved draft does not mention.
  const storage = { setItem() {}, removeItem() {}, getItem: (key: string) => (key.endsWith('/v') ? unheard : null) };
  vi.stubGlobal('sessionStorage', storage);
  vi.stubGlobal('localStorage', storage);
  vi.stubGlobal('addEventListener', () => {});
  // The first lookup of "there" fails, which proves nothing, so it is asked again five seconds
  // later and then found.
  const answers = [() => Promise.reject(new Error('The database is busy.')), async () => true];
  const api = {
    on: () => {},
    // For agent:hasMessage the third value is the message id. All but "there" are answered with
    // false, and app:isAlone with true, without which messages from the saved draft would be left
    // to other windows.
    invoke: async (channel: string, ...[, , id]: string[]) =>
      id === 'there' ? answers.shift()?.() : channel === 'app:isAlone',
  };
  const sent = ['there', 'lost'].map((id) => ({ id, draft: { text: `Words that are ${id}`, files: [] } }));
  const drafts = new Drafts(api as unknown as PageApi, new Notices());
  const draftOf = (id: string, draft: object) =>
    drafts.of({ id, projectId: 'p', draftJson: JSON.stringify(draft) } as Thread);
  const draft = draftOf('t', { ...EMPTY_DRAFT, sent });
  const replacing = draftOf('u', { ...other, sent: [{ id: 'again', draft: again }] });
  // "Asked ag" is the beginning of the stored "Asked again", so it is dropped in favour of what
  // stood before it. Otherwise the message would come back with its own beginning kept as the
  // earlier draft.
  const begun = draftOf('v', { ...again, text: 'Asked ag', before: other });
  await vi.advanceTimersByTimeAsync(20_000);
  vi.useRealTimers();
  expect([draft.get().text, answers]).toEqual(['Words that are lost', []]);
  expect([replacing.get(), begun.get()]).toEqual(Array(2).fill({ ...again, before: other }));
});

test('a page that is loaded again tells which messages are on their way no more, if the one before could not', async () => {
  const storage = {
    setItem(key: string, value: string) {
      // Values become properties of the object itself, so the two storages made from this one
      // share methods but not contents.
      Object.assign(this, { [key]: value });
    },
    removeItem() {},
    getItem(key: string): unknown {
      return Reflect.get(this, key) ?? null;
    },
  };
  vi.stubGlobal('sessionStorage', Object.create(storage));
  vi.stubGlobal('localStorage', Object.create(storage));
  vi.stubGlobal('addEventListener', () => {});
  const invoke = vi.fn(async (channel: string, ..._request: unknown[]) =>
    // The disk is full.
    channel === 'agent:hasMessage' ? false : new Promise(() => {}),
  );
  const open = () => new Drafts({ on: () => {}, invoke } as unknown as PageApi, new Notices());
  const thread = { id: 't', projectId: 'p' } as Thread;
  const drafts = open();
  drafts.change(thread, { text: 'Go on', files: [] });
  // letGo answers the whole draft, which puts the refused message back into the composer.
  drafts.change(thread, drafts.letGo(thread, 'refused'));
  drafts.settle('t', 'refused');
  const draft = { text: 'Go on, please', files: [] };
  drafts.change(thread, draft);
  const composer = open().of(thread);
  await new Promise((resolve) => setTimeout(resolve));
  // Had the second page not known that the message was settled, it would have put it back as "Go
  // on", a blank line and "Go on, please".
  expect(composer.get()).toEqual(draft);
  // Index 5 holds the options of the save, behind channel, project, thread, drafting and JSON.
  expect(invoke.mock.lastCall?.[5]).toMatchObject({ settled: ['refused'] });
});
