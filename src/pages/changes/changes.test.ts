/*
 * Tests how `Changes` reads the turns of a thread, and how it undoes them or does them again,
 * against a fake page API that looks up its answers by channel. Most tests take that API from
 * `standIn`, whose sets and lists decide what is refused; those about reading build their own, to
 * control what each call answers. A test calls `read` first where it needs turns, since `turns` is
 * null until then. It then acts and looks at the stores, chiefly `undoing`, and at the log of
 * calls that reached the API.
 */
import { expect, test } from 'vitest';
import type { PageApi } from '../../lib/ipc/page-api.ts';
import { LISTED_TURNS, type TurnCheckpointSummary } from '../../lib/types/checkpoint.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { CHANGED_SINCE, type UndoRequest } from '../../lib/types/turn-undo.ts';
import { Notices } from '../state/notices.ts';
import { alongWith, Changes } from './changes.ts';

/**
 * Unlike `CHANGED_SINCE`, this reason comes from the attempt itself and not from the plan before
 * it.
 */
const IN_THE_WAY = 'something else stands in its way';

test('what a turn had changed while it ran is not shown once the turn has ended', async () => {
  const change = { path: 'a.txt', kind: 'created', binary: true };
  const turn = { id: 'turn', status: 'active', changes: [change] } as unknown as TurnCheckpointSummary;
  const running = Promise.withResolvers<TurnCheckpointSummary>();
  // Replaced during the test; the answer below reads the variable at each call, so a later read
  // gets the new list.
  let ended: TurnCheckpointSummary[] = [];
  const answers: Record<string, () => unknown> = {
    'checkpoint:list': () => ended,
    'checkpoint:activeSummary': () => running.promise,
  };
  const api = { invoke: async (channel: string) => answers[channel]?.(), on: () => () => {} } as unknown as PageApi;
  // One object that the test changes in place, for `Changes` asks for the thread anew at each
  // read.
  const thread = { status: 'running' } as Thread;
  const changes = new Changes(api, new Notices(), () => thread);

  // Not awaited, so that the second read starts before this one is over.
  const early = changes.read();
  await Promise.resolve();
  ended = [{ ...turn, status: 'completed', changes: [] }];
  thread.status = 'completed';
  // `running` is settled only after this returns, so a read that waited for it here would hang the
  // test.
  await changes.read();
  running.resolve(turn);
  await early;
  // The ended turn has no changes and is left out, which gives an empty list and not null.
  expect(changes.turns.get()).toEqual([]);
});

test('an attempt that goes on with a stopped one shows what that changed, and as running', async () => {
  const turn = { id: 'turn', status: 'active', changes: [{ path: 'a.txt' }] } as unknown as TurnCheckpointSummary;
  // Only the list has an answer. Without a summary of the running turn, `Changes` keeps the active
  // turn as listed; with one, it would put that in the place of the active entries.
  const answers: Record<string, unknown> = { 'checkpoint:list': [turn] };
  const api = { invoke: async (channel: string) => answers[channel], on: () => () => {} } as unknown as PageApi;
  const changes = new Changes(api, new Notices(), () => ({ status: 'running' }) as Thread);
  await changes.read();
  expect(changes.turns.get()).toEqual([turn]);
});

test('turns that could not be read are not told to be none', async () => {
  const listing = [
    Promise.reject(new Error('The disk is away.')),
    Promise.resolve([]),
    Promise.reject(new Error('Again')),
  ];
  // The rejections exist before any read takes them, and would count as unhandled without this.
  // Each read still sees its own, as `catch` returns another promise.
  for (const each of listing) each.catch(() => {});
  const api = { invoke: () => listing.shift(), on: () => () => {} } as unknown as PageApi;
  const changes = new Changes(api, new Notices(), () => ({ status: 'completed' }) as Thread);
  const seen = [];
  while (listing.length > 0) {
    await changes.read();
    seen.push([changes.turns.get(), changes.failure.get()]);
  }
  // The first failure is told, since nothing was known. The third is not: the empty list from the
  // second read stands, and a failure counts only while `turns` is null.
  expect(seen).toEqual([
    [null, 'The disk is away.'],
    [[], null],
    [[], null],
  ]);
});

test('older turns are read as far back as somebody looks, and stay known when newer ones come or one is undone', async () => {
  const turnAt = (createdAt: number, more = {}) =>
    ({
      id: `${createdAt}`,
      createdAt,
      status: 'completed',
      changes: [{ path: 'a' }],
      ...more,
    }) as unknown as TurnCheckpointSummary;
  // The newest has the time 450 and the oldest 1, so a time is also the number of turns up to it.
  let all = Array.from({ length: 450 }, (_, index) => turnAt(450 - index));
  const answers: Record<string, (...args: never[]) => unknown> = {
    'checkpoint:list': (_project: string, _thread: string, limit = LISTED_TURNS, before = Infinity) =>
      all.filter(({ createdAt }) => createdAt <= before).slice(0, limit),
    'checkpoint:rollback': (_project: string, _thread: string, id: string) => {
      all = all.map((turn) => (turn.id === id ? turnAt(turn.createdAt, { rolledBackPaths: ['a'] }) : turn));
      // Answers the newest 200 and the undone turn, however old. `Changes` has to fill the gap
      // between them from what it knew.
      return all.filter((turn, index) => index < LISTED_TURNS || turn.id === id);
    },
  };
  const api = { invoke: async (channel: string, ...args: never[]) => answers[channel]?.(...args), on: () => () => {} };
  const thread = () => ({ status: 'completed' }) as Thread;
  const changes = new Changes(api as unknown as PageApi, new Notices(), thread);
  await changes.read();
  const known = () => changes.turns.get() ?? [];
  expect(known()).toHaveLength(200);
  await changes.readBackTo(240);
  // The time asked for is included, so reading on from 251 gives 251 to 52, of which one is known:
  // 200 + 199 = 399. It stops there, because 52 lies before 240.
  expect(known()).toHaveLength(399);
  await changes.readBackTo(0);
  // The last page holds 52 to 1, fewer than a full one, which ends the reading back. The third
  // from the end is the turn of time 3, far outside the newest 200.
  await changes.undo(known().at(-3)!, ['a']);
  all = [turnAt(451), ...all];
  await changes.read();
  // No gap, no duplicate and newest first, although the last read listed just 451 to 252. The
  // undone turn keeps its mark, too, as the older ones are carried over.
  expect(known().map(({ createdAt }) => createdAt)).toEqual(Array.from({ length: 451 }, (_, index) => 451 - index));
  expect(known().filter(({ rolledBackPaths }) => rolledBackPaths)).toMatchObject([{ createdAt: 3 }]);
});

/**
 * A thread with these turns, and what was asked of it. Somebody has changed the touched files since, and something stands in
 * the way of the blocked ones.
 */
function standIn(turns: TurnCheckpointSummary[]) {
  // What reached rollback or redo, in order. It stays empty while `Changes` only asks.
  const calls: string[] = [];
  // Each entry makes one rollback throw, before it is logged or changes anything.
  const refusals: string[] = [];
  const touched = new Set<string>();
  const blocked = new Set<string>();
  const refusedOf = (paths: readonly string[]) =>
    paths.filter((path) => blocked.has(path)).map((path) => ({ path, reason: IN_THE_WAY }));
  const answers: Record<string, (...args: never[]) => unknown> = {
    'checkpoint:list': () => turns,
    'checkpoint:planUndo': (_project: string, _thread: string, id: string, _side: string, request?: UndoRequest) => {
      const turn = turns.find((each) => each.id === id);
      // A request for `ch. 2` takes two more files with it. Without a request the plan covers the
      // files of all the turns, not just of the named one.
      const all =
        request?.paths?.flatMap((path) => (path === 'ch. 2' ? [path, 'ch. 1', 'ch. 3'] : path)) ??
        turns.flatMap(({ changes }) => changes.map(({ path }) => path));
      // Blocked files are not looked at here, so the plan calls them ready and only the attempt
      // refuses them.
      const paths = [...new Set(all)].filter((path) => !touched.has(path));
      const left = all.filter((path) => touched.has(path)).map((path) => ({ path, reason: CHANGED_SINCE }));
      const shared = paths.filter((path) => turn?.sharedPaths?.includes(path));
      const sure = paths.filter((path) => !shared.includes(path));
      const none = {
        missing: [],
        others: [],
        unnamed: [],
        lostVersions: [],
        committedTo: [],
        leftBehind: '',
        movedSubmodules: paths.includes('theme/a.css') ? ['theme'] : [],
        notKept: [],
      };
      return { ...none, paths, sure, left, shared };
    },
    'checkpoint:rollback': (_project: string, _thread: string, id: string, { paths = [], anyway }: UndoRequest) => {
      const refusal = refusals.pop();
      if (refusal) throw new Error(refusal);
      calls.push(`${id} ${paths.join(' ')}${anyway ? ' anyway' : ''}`);
      // Marks every turn, whichever was named; `left` goes to the named one alone.
      turns = turns.map((turn) => ({ ...turn, rolledBackPaths: paths.filter((path) => !blocked.has(path)) }));
      return turns.map((turn) => (turn.id === id ? { ...turn, left: refusedOf(paths) } : turn));
    },
    'checkpoint:redo': (_project: string, _thread: string, id: string, { paths = [] }: UndoRequest) => {
      calls.push(`redo ${id} ${paths.join(' ')}`);
      // Touched files stay whether or not `anyway` was sent, and the turns keep their
      // `rolledBackPaths`.
      const left = paths.filter((path) => touched.has(path)).map((path) => ({ path, reason: CHANGED_SINCE }));
      return turns.map((turn) => (turn.id === id ? { ...turn, left: [...left, ...refusedOf(paths)] } : turn));
    },
    'checkpoint:diff': (_project: string, _thread: string, id: string, path: string) => ({
      path,
      before: `before ${id}`,
      after: `after ${id}`,
    }),
  };
  const api = { invoke: async (channel: string, ...args: never[]) => answers[channel]?.(...args), on: () => () => {} };
  const notices = new Notices();
  const thread = { status: 'completed' } as Thread;
  const changes = new Changes(api as unknown as PageApi, notices, () => thread);
  return { thread, changes, notices, calls, refusals, touched, blocked };
}

/**
 * Each file gets one added line, so that sums over several turns can be told. The ids of project
 * and thread are absent, and the fake answers ignore them.
 */
const ended = (id: string, sourceMessageId: string, kinds: Record<string, string>) =>
  ({
    id,
    sourceMessageId,
    status: 'completed',
    changes: Object.entries(kinds).map(([path, kind]) => ({ path, kind, additions: 1 })),
  }) as unknown as TurnCheckpointSummary;

test('all that a message led to is one turn', async () => {
  const { changes } = standIn([
    ended('next', 'other', { a: 'modified' }),
    ended('went on', 'message', { a: 'modified', b: 'modified', passing: 'deleted' }),
    ended('began', 'message', { a: 'created', c: 'deleted', passing: 'created' }),
  ]);
  await changes.read();
  const [, turn] = changes.turns.get() ?? [];
  if (!turn) throw new Error('Nothing is shown');
  // `a` was created and then modified, so it counts as created, with 1 + 1 lines. `passing` was
  // created and deleted within the same turn and is gone.
  expect(turn.changes.map(({ kind, path, additions }) => [kind, path, additions])).toEqual([
    ['created', 'a', 2],
    ['deleted', 'c', 1],
    ['modified', 'b', 1],
  ]);
  // The text before comes from the oldest part and the text after from the newest.
  const diff = { path: 'a', before: 'before began', after: 'after went on' };
  expect(await changes.diff(turn, 'a')).toEqual(diff);
  // It was shown as running, and may have ended since.
  const shown = { id: 'ran', status: 'active', changes: turn.changes } as unknown as TurnCheckpointSummary;
  expect(await changes.diff(shown, 'a')).toEqual({ path: 'a', before: 'before ran', after: 'after ran' });
  await changes.undo(turn, ['a', 'c', 'b']);
  expect(changes.turns.get()?.[1]?.rolledBackPaths).toEqual(['a', 'c', 'b']);
});

test('an undo that failed asks again, and its notice goes with the next that succeeds', async () => {
  const { changes, notices, refusals } = standIn([ended('turn', 'message', { a: 'modified', b: 'modified' })]);
  await changes.read();
  const [turn] = changes.turns.get() ?? [];
  if (!turn) throw new Error('Nothing is shown');
  await changes.askUndo(turn);
  refusals.push('The disk is full.');
  await changes.undo(turn, ['a', 'b']);
  // The failed undo cleared the question, read the turns again and planned anew, so both files are
  // offered once more beside the notice.
  expect([changes.undoing.get()?.paths, notices.list.get().map(({ message }) => message)]).toEqual([
    ['a', 'b'],
    ['The disk is full.'],
  ]);
  await changes.undo(turn, ['a']);
  expect([changes.undoing.get(), notices.list.get()]).toMatchObject([null, [{ message: 'a undone.' }]]);
});

test('one file goes back at once, unless it takes the work of others with it, was changed since or lies elsewhere', async () => {
  const { thread, changes, calls, touched } = standIn([
    { ...ended('turn', 'message', { a: 'modified', b: 'modified', c: 'modified' }), sharedPaths: ['b'] },
  ]);
  await changes.read();
  const [turn] = changes.turns.get() ?? [];
  if (!turn) throw new Error('Nothing is shown');
  await changes.undoFile(turn, 'theme/a.css');
  expect([changes.undoing.get(), calls]).toMatchObject([{ movedSubmodules: ['theme'] }, []]);
  await changes.undoFile(turn, 'b');
  expect([changes.undoing.get(), calls]).toMatchObject([{ file: 'b', paths: ['b'], shared: ['b'] }, []]);
  touched.add('c');
  await changes.undoFile(turn, 'c');
  expect(changes.undoing.get()).toMatchObject({ file: 'c', paths: [], left: [{ path: 'c' }] });
  // The question held no ready file and one left file, and that one is sent here. Nothing remains,
  // so it is not asked again.
  await changes.undo(turn, ['c'], true);
  await changes.undoFile(turn, 'a');
  expect([changes.undoing.get(), calls]).toEqual([null, ['turn c anyway', 'turn a']]);
  // The thread has moved to another machine, where the file stays as it is.
  thread.settings = { vantleId: 'attic' };
  await changes.undoFile(turn, 'a');
  // The plan has nothing against `a`, which went back at once before; the move alone makes it a
  // question.
  expect(changes.undoing.get()).toMatchObject({ file: 'a', paths: ['a'] });
});

test('a file with which the text of others goes back asks first, unless it was only renamed', async () => {
  const { changes, calls } = standIn([ended('turn', 'message', { 'ch. 1': 'deleted', 'ch. 2': 'created' })]);
  await changes.read();
  const [renamed] = changes.turns.get() ?? [];
  if (!renamed) throw new Error('Nothing is shown');
  await changes.undoFile(renamed, 'ch. 2');
  // `alongWith` counts only modified files of the turn. `ch. 1` was deleted and `ch. 3` is not in
  // the turn, so nothing has to be asked and all the planned paths go back together.
  expect([changes.undoing.get(), calls]).toEqual([null, ['turn ch. 2 ch. 1 ch. 3']]);
  const mixed = ended('turn', 'message', { 'ch. 1': 'modified', 'ch. 2': 'modified', 'ch. 3': 'modified' });
  await changes.undoFile(mixed, 'ch. 2');
  const question = changes.undoing.get()!;
  // Now both others are modified and ready, so a question stands, and the one call is still that
  // of the rename.
  expect([alongWith(question), calls.length]).toEqual([['ch. 1', 'ch. 3'], 1]);
  await changes.redoFile(mixed, 'ch. 2');
  expect([changes.undoing.get()?.side, calls.length]).toEqual(['after', 1]);
  await changes.redoFile(mixed, 'ch. 1');
  expect(calls.at(-1)).toBe('redo turn ch. 1');
});

test('what an undo or a redo refused is said, and not offered again', async () => {
  const { changes, blocked } = standIn([ended('turn', 'message', { a: 'deleted', b: 'modified' })]);
  await changes.read();
  const [turn] = changes.turns.get() ?? [];
  if (!turn) throw new Error('Nothing is shown');
  blocked.add('a');
  const refused = { paths: [], left: [{ path: 'a', reason: IN_THE_WAY }] };
  await changes.undoFile(turn, 'a');
  // The plan offered `a`, and the rollback refused it. The second plan would offer it again, so
  // the refusal moves it from `paths` to `left`.
  expect(changes.undoing.get()).toMatchObject({ side: 'before', file: 'a', ...refused });
  await changes.redo(turn, ['a']);
  expect(changes.undoing.get()).toMatchObject({ side: 'after', file: 'a', ...refused });
});

test('a redo that left something alone offers to bring it back anyway', async () => {
  const undone = { ...ended('turn', 'message', { a: 'modified', b: 'modified' }), rolledBackPaths: ['a', 'b'] };
  const { changes, touched } = standIn([undone]);
  await changes.read();
  touched.add('a');
  await changes.redo(undone, ['a', 'b']);
  // Two paths were sent, so the question is about the whole turn. `a` is in the new plan's `left`
  // already, and the refusal does not add it twice.
  expect(changes.undoing.get()).toMatchObject({ side: 'after', left: [{ path: 'a', reason: CHANGED_SINCE }] });
});

test('who chooses the last turn sees the next one, unless a file of it is being read', async () => {
  const { changes } = standIn([ended('last', 'message', { a: 'modified' })]);
  await changes.read();
  changes.choose('last');
  // Null stands for the newest turn, whichever that is. With a path the id is kept, so the file
  // being read does not change when a new turn comes.
  expect(changes.chosen.get().turnId).toBe(null);
  changes.choose('last', 'a');
  expect(changes.chosen.get()).toEqual({ turnId: 'last', path: 'a' });
});
