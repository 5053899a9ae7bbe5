/*
 * Runs `Threads`, once together with `Conversation`, against small fakes of the app. Their
 * `invoke` answers from fixed data or from promises that a test settles by hand, and listeners
 * passed to `on` are kept where a test has to send events itself. That fixes the order in which
 * answers and events arrive, so late answers, refusals and changes made during a read can be
 * played through. The function `thread` supplies a completed thread of project `p`, and the cases
 * override what matters to them.
 */
import { setTimeout as pause } from 'node:timers/promises';
import { expect, test, vi } from 'vitest';
import type { PageApi } from '../../lib/ipc/page-api.ts';
import type { Thread, ThreadSettings } from '../../lib/types/thread.ts';
import { brokeOff } from '../../lib/workspace/thread-needs.ts';
import { Conversation } from './conversation.ts';
import { Notices } from './notices.ts';
import { Threads, threadsAtWork } from './threads.ts';

test('older threads join the list wherever the known ones stand in the history', async () => {
  const history = Array.from({ length: 230 }, (_, index) => thread(`t${index}`, 1_000 - index));
  const api = {
    on: () => () => {},
    invoke: async (_channel: string, { offset, limit }: { offset: number; limit: number }) =>
      history.slice(offset, offset + limit),
  };
  const threads = new Threads(api as unknown as PageApi, new Notices());
  // The newest ones, and an old one that is pinned.
  threads.put([...history.slice(0, 100), { ...history[205]!, pinned: true }]);
  // The list starts with 101 threads, t0 to t99 and t205. The first round adds 100, and the second
  // the remaining 29. Were the pinned one counted into the offset, reading would go on at 101,
  // t100 would be left out and the end would be 229.
  const rounds: [more: boolean, listed: number][] = [];
  for (const _ of [1, 2]) rounds.push([await threads.loadOlder('p'), threads.ofProject('p').length]);
  expect(rounds).toEqual([
    [true, 200 + 1],
    [false, 230],
  ]);
});

test('a thread that leaves its own files says which changes stay there', async () => {
  // The path `a` is listed twice, staged and not staged, but is one file: the notice speaks of 2
  // files, `a` and `b`.
  const trees = {
    own: {
      repositoryRoot: '/trees/own',
      branch: 'own',
      changes: [{ path: 'a', staged: true }, { path: 'a' }, { path: 'b' }],
    },
    main: { repositoryRoot: '/p', branch: 'main', changes: [{ path: '.gitignore' }] },
  };
  const api = {
    on: () => () => {},
    // For `git:status` the third argument has to be the scope, since the thread's own id is `t`
    // and would never pick the tree `own`. In the other call the same place holds the thread's id.
    invoke: async (channel: string, _projectId: string, id: string, scopeBucketId: string) =>
      channel === 'git:status'
        ? trees[id === 'own' ? 'own' : 'main']
        : { ok: true, thread: { ...begun, id, scopeBucketId } },
  };
  const begun: Thread = { ...thread('t', 1), title: 'Books', status: 'completed' };
  const notices = new Notices();
  const threads = new Threads(api as unknown as PageApi, notices);
  // Two moves that must stay silent: the first leaves the main folder, although `.gitignore` is
  // changed there, and the second is of a thread whose status is still `created`.
  await threads.moveToScope(begun, 'in the same folder');
  await threads.moveToScope({ ...begun, status: 'created', scopeBucketId: 'own' }, 'default');
  expect(notices.list.get()).toEqual([]);
  await threads.moveToScope({ ...begun, scopeBucketId: 'own' }, 'default');
  expect(notices.list.get()).toMatchObject([
    { message: '“Books” works elsewhere now. 2 files not committed yet stayed on own.', details: 'a\nb' },
  ]);
  // Back in `own`, the thread has its uncommitted files again, so the notice about them must go.
  await threads.moveToScope(begun, 'own');
  expect(notices.list.get()).toEqual([]);
});

test('what was read before a thread changed does not undo the change, and brings back none that went', async () => {
  const listeners: Record<string, (thread: Thread) => void> = {};
  const [waiting, gone]: Thread[] = ['t', 'gone'].map((id) => ({
    ...thread(id, 1),
    status: 'awaiting_approval',
    updatedAt: 1,
  }));
  let isFailing = false;
  const api = {
    on: (channel: string, listener: (thread: Thread) => void) => (listeners[channel] = listener),
    async invoke() {
      // Both events arrive while the read is under way. Its answer is then older than the list: it
      // has `waiting` with `updatedAt` 1 where the list has 2, and it still contains the deleted
      // thread.
      listeners['thread:updated']?.({ ...waiting!, status: 'completed', updatedAt: 2 });
      listeners['thread:deleted']?.(gone!);
      if (isFailing) throw new Error('The disk is full.');
      return [waiting, gone];
    },
  };
  const asks: ((threads: Threads) => Promise<unknown>)[] = [
    (threads) => threads.load(),
    (threads) => threads.loadProject('p'),
    (threads) => threads.sort([waiting!, gone!]),
    (threads) => threads.sort([waiting!, gone!], 'scope'),
  ];
  // The loop assigns the outer `isFailing`, which `invoke` reads, so each way of asking runs once
  // with an answer and once with an error. The list must end up the same in both.
  for (isFailing of [false, true])
    for (const ask of asks) {
      // A new instance registers its listeners over those of the one before, so the events of this
      // run reach it alone.
      const threads = new Threads(api as unknown as PageApi, new Notices());
      threads.put([waiting!, gone!]);
      await ask(threads).catch(() => undefined);
      expect([...threads.all.get().values()].map(({ id, status }) => [id, status])).toEqual([['t', 'completed']]);
    }
});

test('the threads of projects out of view come later, without those that went meanwhile, and a failure is told', async () => {
  let tell: (kind: string, id: string, archived: boolean) => void = () => {};
  vi.stubGlobal('requestIdleCallback', (run: () => void) => run());
  // Calls that do not ask for `near` take these in turn: the first fails, and the second answers
  // the retry.
  const rest = [Promise.withResolvers<Thread[]>(), Promise.withResolvers<Thread[]>()];
  const answers = rest.map(({ promise }) => promise);
  const near = { ...thread('near', 2), projectId: 'near' };
  const api = {
    on: (channel: string, listener: typeof tell) => {
      if (channel === 'archive:changed') tell = listener;
    },
    invoke: vi.fn(async (channel: string, projectIds?: string[]) =>
      channel !== 'thread:listRecentPerProject' ? [] : projectIds?.includes('near') ? [near] : answers.shift(),
    ),
  };
  const notices = new Notices();
  const threads = new Threads(api as unknown as PageApi, notices);
  await threads.load(['near']);
  expect(['near', 'p'].map((id) => threads.isListed(id))).toEqual([true, false]);
  rest[0]?.reject(new Error('The database is busy.'));
  await threads.loadBehind(['p', 'q']);
  // What calls for the reader came with the first ones.
  expect(api.invoke.mock.calls.filter(([channel]) => channel === 'thread:listAlwaysVisible')).toHaveLength(1);
  const [notice] = notices.list.get();
  expect([notice?.message, threads.isListed('p')]).toEqual([
    'Some threads are not listed yet. The database is busy.',
    false,
  ]);
  // The retry takes the second promise. Project `near` is archived before that resolves, so its
  // thread must stay out although the answer contains it, and only `far` is listed.
  notice?.action?.run();
  tell('project', 'near', true);
  rest[1]?.resolve([near, thread('far', 1)]);
  await threads.whole();
  expect([[...threads.all.get().keys()], threads.isListed('p'), notices.list.get()]).toEqual([['far'], true, []]);
});

test('what a former run of the app left at work counts once it is known what became of it', async () => {
  let tell: (thread: Thread) => void = () => {};
  const left: Thread = { ...thread('left', 1), status: 'executing', statusAt: 1 };
  const settled = Promise.withResolvers<void>();
  const api = {
    on: (channel: string, listener: typeof tell) => {
      if (channel === 'thread:updated') tell = listener;
    },
    invoke: async (channel: string) => {
      // Until the test resolves this, it is open what became of the thread left at work.
      if (channel === 'thread:leftBehindSettled') return settled.promise;
      return channel === 'thread:listLeftBehind' ? [left] : [left, thread('done', 1)];
    },
  };
  const threads = new Threads(api as unknown as PageApi, new Notices());
  // Counts the threads at work in `all` and then in `known`. `[1, 0]` means that the left thread
  // is listed as executing but does not count as known work.
  const busy = () => [threads.all, threads.known].map((each) => threadsAtWork(each.get()).length);
  await threads.load();
  expect(busy()).toEqual([1, 0]);
  // What works for it changes it, too.
  tell({ ...left, lastActivity: 2 });
  // The update raised `lastActivity` but kept `statusAt` at 1, so it is no sign that the thread
  // was started again.
  expect(busy()).toEqual([1, 0]);
  expect(threads.shown(left).status).toBe('interrupted');
  // Now it has really broken off. The stored thread says so, but what is shown does not count as
  // broken off yet, and `known` still leaves it out.
  const brokenOff: Thread = { ...left, status: 'interrupted', statusAt: 2, lastErrorAt: 2 };
  tell(brokenOff);
  expect([brokeOff(brokenOff), brokeOff(threads.shown(brokenOff)), threads.known.get().has('left')]).toEqual([
    true,
    false,
    false,
  ]);
  settled.resolve();
  // Nothing returns a promise for what follows the settling, so the test looks again until it has
  // happened.
  await vi.waitFor(() => expect(threads.known.get().has('left')).toBe(true));
  // A later `statusAt` marks work begun in this run, which counts in both stores and is shown as
  // executing.
  tell({ ...left, statusAt: 2 });
  expect(busy()).toEqual([1, 1]);
  expect(threads.shown({ ...left, statusAt: 2 }).status).toBe('executing');
});

test('a thread for which others work stands among those at work in its scope', () => {
  const threads = new Threads({ on: () => () => {} } as unknown as PageApi, new Notices());
  const busy: Thread = { ...thread('busy', 2), status: 'executing' };
  // `lead` is completed by its status and counts only because it waits for agents. `rests` differs
  // in just that and stays out.
  threads.put([busy, { ...thread('lead', 1), status: 'completed', waitsFor: 'agents' }, thread('rests', 1)]);
  expect(threads.around(busy, 'scope').map(({ id }) => id)).toEqual(['busy', 'lead']);
});

test('the threads of an archived project go with it, and come back with who works for them', async () => {
  let tell: (kind: string, id: string, archived: boolean) => void = () => {};
  const lead = thread('lead', 1);
  const api = {
    on: (channel: string, listener: typeof tell) => {
      if (channel === 'archive:changed') tell = listener;
    },
    // The answer is the same for whoever asks, so `loadCrew` has to pick. `worker` and `helper`
    // hang on `lead` through one another, `old run` belongs to `task` by its `assistantTaskId`,
    // and `its helper` hangs on `old run`.
    invoke: () =>
      pause(1, [
        lead,
        { ...thread('worker', 1), coordinatorThreadId: 'lead' },
        { ...thread('helper', 1), coordinatorThreadId: 'worker' },
        { ...thread('old run', 1), assistantTaskId: 'task' },
        { ...thread('its helper', 1), coordinatorThreadId: 'old run' },
      ]),
  };
  const threads = new Threads(api as unknown as PageApi, new Notices());
  threads.put([lead, { ...thread('stays', 1), projectId: 'other' }]);
  threads.put([{ ...thread('run', 1), projectId: 'assistant', assistantId: 'kim' }]);
  // Takes `run` away by its `assistantId`; the threads of other projects stay.
  tell('assistant', 'kim', true);
  threads.put([thread('task', 1)]);
  await threads.loadCrew(thread('task', 1));
  expect([...threads.all.get().keys()]).toEqual(['lead', 'stays', 'task', 'old run', 'its helper']);
  // Both threads that came with `task` leave with it, also the one that is only linked to it
  // through `old run`.
  tell('thread', 'task', true);
  expect([...threads.all.get().keys()]).toEqual(['lead', 'stays']);
  await threads.loadCrew(lead);
  tell('project', 'p', true);
  expect([...threads.all.get().keys()]).toEqual(['stays']);
  threads.put([lead]);
  // This crew was loaded before and went with the project, so it has to be read again, also when
  // two calls for it overlap.
  void threads.loadCrew(lead);
  await threads.loadCrew(lead);
  expect([...threads.all.get().keys()]).toEqual(['stays', 'lead', 'worker', 'helper']);
  // In another window of the app.
  threads.put([{ ...lead, archived: true }]);
  // Nobody named `worker` and `helper` here: they go because their lead was put in as archived.
  expect([...threads.all.get().keys()]).toEqual(['stays']);
});

test('a thread is archived with a word on what goes on there, until it is back', async () => {
  let tell: (kind: string, id: string, archived: boolean) => void = () => {};
  const answers = [
    Promise.reject(new Error('Stop active work before archiving this item')),
    [{ kind: 'server', name: 'npm run dev', threadId: 't', endsWith: 'app' }],
  ];
  const api = {
    on: (channel: string, listener: typeof tell) => {
      if (channel === 'archive:changed') tell = listener;
    },
    // The answer to `archive:set` names the server that still runs. Other channels report one item
    // for `t`, which gives the sentence on what is planned.
    invoke: async (channel: string) => (channel === 'archive:set' ? answers.shift() : [{ threadId: 't' }]),
  };
  const notices = new Notices();
  const threads = new Threads(api as unknown as PageApi, notices);
  threads.put([thread('t', 1)]);
  const told = () => notices.list.get().map(({ message }) => message);
  // The first attempt is refused: the thread stays in the list and the reason is told as it came.
  await threads.archive(thread('t', 1));
  expect([told(), threads.get('t')?.id]).toEqual([['Stop active work before archiving this item'], 't']);
  await threads.archive(thread('t', 1));
  expect(told()).toEqual([
    '“t” is archived. “npm run dev” still runs in the background. What is planned there waits until it is back.',
  ]);
  // The notice describes a state that ends when the thread is back, so it goes then.
  tell('thread', 't', false);
  expect(told()).toEqual([]);
});

test('a thread that could not be deleted is there again, also when the app answers only then', async () => {
  let fail: (failure: { message: string; projectId: string; threadId: string }) => void = () => {};
  const answer = Promise.withResolvers<void>();
  const api = {
    on: (channel: string, listener: typeof fail) => {
      if (channel === 'thread:operationError') fail = listener;
    },
    invoke: () => answer.promise,
  };
  const threads = new Threads(api as unknown as PageApi, new Notices());
  threads.put([thread('t', 1)]);
  const deleted = threads.delete(thread('t', 1));
  // A newer copy that arrives while the deletion is under way must not bring the thread back.
  threads.put([thread('t', 2)]);
  expect(threads.get('t')).toBeUndefined();
  // The failure comes as an event before the call resolves, and the call itself then succeeds.
  // That success must not remove the thread again.
  fail({ message: 'The disk is full.', projectId: 'p', threadId: 't' });
  answer.resolve();
  await deleted;
  expect(threads.get('t')).toBeDefined();
});

test('a late answer to one order does not undo the next in the list', async () => {
  const answers: PromiseWithResolvers<void>[] = [];
  const api = {
    on: () => () => {},
    invoke: async (_channel: string, _project: string, ids: string[]) => {
      const answer = Promise.withResolvers<void>();
      answers.push(answer);
      await answer.promise;
      // The answer carries new sort numbers for the order that was asked for, so applying a late
      // one would restore that order.
      return ids.map((id, index) => ({ ...thread(id, 1), sortOrder: 100 - index }));
    },
  };
  const threads = new Threads(api as unknown as PageApi, new Notices());
  threads.put(['a', 'b', 'c'].map((id, index) => thread(id, 10 - index)));
  const order = () => threads.ofProject('p').map(({ id }) => id);
  const steps: Promise<void>[] = [];
  // `c` moves up twice before the app answers: a, b, c becomes a, c, b and then c, a, b.
  for (const _ of [1, 2]) steps.push(threads.step(threads.get('c')!, -1));
  expect(order()).toEqual(['c', 'a', 'b']);
  // This answer describes a, c, b, which the second step has already passed.
  answers[0]?.resolve();
  await steps[0];
  expect(order()).toEqual(['c', 'a', 'b']);
  // The refused second step falls back to a, c, b, the order stored by the first, and not to the
  // a, b, c of the beginning.
  answers[1]?.reject(new Error('The database is busy.'));
  await steps[1];
  expect(order()).toEqual(['a', 'c', 'b']);
});

test('choices that follow each other quickly build on one another, however late the app answers', async () => {
  const answers: (() => void)[] = [];
  const api = {
    on: () => () => {},
    invoke: (_channel: string, _projectId: string, id: string, settings: ThreadSettings) =>
      new Promise((resolve, reject) => {
        // Answers are kept as functions so that the test decides when they come. A choice with the
        // model `gone` is refused, and others are echoed as stored.
        answers.push(() =>
          settings.modelId === 'gone' ? reject(new Error('Gone')) : resolve({ ...thread(id, 1), settings }),
        );
      }),
  };
  const threads = new Threads(api as unknown as PageApi, new Notices());
  threads.put([thread('t', 1)]);
  const settings = () => threads.get('t')?.settings;
  const choose = (more: ThreadSettings) => threads.changeSettings(threads.get('t')!, { ...settings(), ...more });
  const first = choose({ harnessId: 'pi' });
  const second = choose({ permissionLevel: 'auto_review' });
  answers.forEach((answer) => answer());
  // Nothing was awaited since the answers were given, so both choices are still being handled when
  // this thread with `codex` arrives. It must not replace them.
  threads.put([{ ...thread('t', 2), settings: { harnessId: 'codex' } }]);
  expect(settings()).toEqual({ harnessId: 'pi', permissionLevel: 'auto_review' });
  await Promise.all([first, second]);

  // A single refused choice goes back to the settings before it.
  const refused = choose({ modelId: 'gone' });
  answers.at(-1)?.();
  await refused;
  expect(settings()).toEqual({ harnessId: 'pi', permissionLevel: 'auto_review' });

  // None of these was ever taken.
  const both = [choose({ modelId: 'gone', permissionLevel: 'full_access' }), choose({ thinkingLevel: 'low' })];
  // The second choice was built on the first and so carries the model `gone` as well. Both are
  // refused, and the fallback must be the settings last taken, without `full_access` from the
  // first.
  answers.slice(-2).forEach((answer) => answer());
  await Promise.all(both);
  expect(settings()).toEqual({ harnessId: 'pi', permissionLevel: 'auto_review' });
});

test('an agent that is to try again does so with the model that was chosen just before', async () => {
  const stored = Promise.withResolvers<Thread>();
  const asked: string[] = [];
  const api = {
    on: () => () => {},
    invoke: (channel: string) => {
      asked.push(channel);
      return channel === 'thread:updateSettings' ? stored.promise : Promise.resolve();
    },
  };
  const threads = new Threads(api as unknown as PageApi, new Notices());
  threads.put([thread('t', 1)]);
  const chosen = threads.changeSettings(threads.get('t')!, { harnessId: 'pi', modelId: 'other' });
  const again = new Conversation(api as unknown as PageApi, threads, 't').retry();
  // Gives `retry` time to send its request too early. As long as the settings are not stored, only
  // their update may have been asked for.
  await pause();
  expect(asked).toEqual(['thread:updateSettings']);
  stored.resolve(thread('t', 1));
  await Promise.all([chosen, again]);
  expect(asked).toEqual(['thread:updateSettings', 'agent:retry']);
});

/**
 * One number sets all three times, so a higher one makes a newer thread. Cases that turn on
 * `updatedAt` or `statusAt` set these themselves.
 */
function thread(id: string, lastActivity: number): Thread {
  return {
    id,
    projectId: 'p',
    providerId: '',
    title: id,
    titleSource: 'auto',
    status: 'completed',
    pinned: false,
    bookmarked: false,
    archived: false,
    read: true,
    userInputLocked: false,
    engineering: false,
    independentAudit: false,
    independentAuditInitialized: false,
    createdAt: lastActivity,
    updatedAt: lastActivity,
    lastActivity,
    workingDirectory: '',
  };
}

// A thread that waits for agents counts as at work itself, unless a thread it coordinates is
// executing: then that one counts in its place, and the same work is not counted twice. With `b`
// executing the result is `b` alone; with `b` completed it is `a`. Waiting for the user is no
// work.
test.each([
  ['its own background agents', [{ ...thread('a', 1), waitsFor: 'agents' }], ['a']],
  [
    'a pawn, which counts itself',
    [
      { ...thread('a', 1), waitsFor: 'agents' },
      { ...thread('b', 1), status: 'executing', coordinatorThreadId: 'a' },
    ],
    ['b'],
  ],
  [
    'a pawn that is done, and its own agents',
    [
      { ...thread('a', 1), waitsFor: 'agents' },
      { ...thread('b', 1), coordinatorThreadId: 'a' },
    ],
    ['a'],
  ],
  ['its user', [{ ...thread('a', 1), waitsFor: 'user' }], []],
])('who is at work where a thread waits for %s', (_, all, working) => {
  expect(threadsAtWork(new Map(all.map((each) => [each.id, each]))).map(({ id }) => id)).toEqual(working);
});
