import { expect, test } from 'vitest';
import type { PageApi } from '../../lib/ipc/page-api.ts';
import type { TurnCheckpointSummary } from '../../lib/types/checkpoint.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { Notices } from '../state/notices.ts';
import { Changes } from './changes.ts';

test('what a turn had changed while it ran is not shown once the turn has ended', async () => {
  const change = { path: 'a.txt', kind: 'created', binary: true };
  const turn = { id: 'turn', status: 'active', changes: [change] } as unknown as TurnCheckpointSummary;
  const running = Promise.withResolvers<TurnCheckpointSummary>();
  let ended: TurnCheckpointSummary[] = [];
  const answers: Record<string, () => unknown> = {
    'checkpoint:list': () => ended,
    'checkpoint:activeSummary': () => running.promise,
  };
  const api = { invoke: async (channel: string) => answers[channel]?.(), on: () => () => {} } as unknown as PageApi;
  const thread = { status: 'running' } as Thread;
  const changes = new Changes(api, new Notices(), () => thread);

  const early = changes.read();
  await Promise.resolve();
  ended = [{ ...turn, status: 'completed', changes: [] }];
  thread.status = 'completed';
  await changes.read();
  running.resolve(turn);
  await early;
  expect(changes.turns.get()).toEqual([]);
});

/** A thread with these turns, and what was asked of it. */
function standIn(turns: TurnCheckpointSummary[]) {
  const calls: string[] = [];
  const refusals: string[] = [];
  const touched = new Set<string>();
  const answers: Record<string, (...args: never[]) => unknown> = {
    'checkpoint:list': () => turns,
    'projectFiles:getInfo': (_project: string, path: string) => (touched.has(path) ? { size: 7 } : undefined),
    'checkpoint:rollbackPaths': (_project: string, _thread: string, id: string, paths: string[]) => {
      const refusal = refusals.pop();
      if (refusal) throw new Error(refusal);
      calls.push(`${id} ${paths.join(' ')}`);
      return (turns = turns.map((turn) => (turn.id === id ? { ...turn, rolledBackPaths: paths } : turn)));
    },
    'checkpoint:redoPaths': (_project: string, _thread: string, id: string, paths: string[]) => {
      calls.push(`redo ${id} ${paths.join(' ')}`);
      return turns;
    },
    'checkpoint:diff': (_project: string, _thread: string, id: string, path: string) => ({
      path,
      before: `before ${id}`,
      after: `after ${id}`,
    }),
  };
  const api = { invoke: async (channel: string, ...args: never[]) => answers[channel]?.(...args), on: () => () => {} };
  const notices = new Notices();
  const changes = new Changes(api as unknown as PageApi, notices, () => ({ status: 'completed' }) as Thread);
  return { changes, notices, calls, refusals, touched };
}
const ended = (id: string, sourceMessageId: string, kinds: Record<string, string>) =>
  ({
    id,
    sourceMessageId,
    status: 'completed',
    changes: Object.entries(kinds).map(([path, kind]) => ({ path, kind, additions: 1 })),
  }) as unknown as TurnCheckpointSummary;

test('all that a message led to is one turn, and is undone from its end', async () => {
  const { changes, calls } = standIn([
    ended('next', 'other', { a: 'modified' }),
    ended('went on', 'message', { a: 'modified', b: 'modified', passing: 'deleted' }),
    ended('began', 'message', { a: 'created', c: 'deleted', passing: 'created' }),
  ]);
  await changes.read();
  const [, turn] = changes.turns.get() ?? [];
  if (!turn) throw new Error('Nothing is shown');
  expect(turn.changes.map(({ kind, path, additions }) => [kind, path, additions])).toEqual([
    ['created', 'a', 2],
    ['deleted', 'c', 1],
    ['modified', 'b', 1],
  ]);
  expect(await changes.diff(turn, 'a')).toEqual({ path: 'a', before: 'before began', after: 'after went on' });
  await changes.askUndo(turn);
  await changes.undo(turn, changes.undoing.get()?.paths ?? []);
  const undone = changes.turns.get()?.[1];
  expect(undone?.rolledBackPaths).toEqual(['a', 'c', 'b']);
  await changes.redo(undone ?? turn, ['a']);
  expect(calls).toEqual(['went on a b', 'began a c', 'redo began a', 'redo went on a']);
});

test('an undo that failed asks again, and its notice goes with the next that succeeds', async () => {
  const { changes, notices, refusals } = standIn([ended('turn', 'message', { a: 'modified', b: 'modified' })]);
  await changes.read();
  const [turn] = changes.turns.get() ?? [];
  if (!turn) throw new Error('Nothing is shown');
  await changes.askUndo(turn);
  refusals.push('Refusing to restore lib/b: it changed after this checkpoint was captured');
  await changes.undo(turn, ['a', 'b']);
  expect([changes.undoing.get()?.paths, notices.list.get().map(({ message }) => message)]).toEqual([
    ['a', 'b'],
    ['b changed after this turn and stays as it is.'],
  ]);
  await changes.undo(turn, ['a']);
  expect([changes.undoing.get(), notices.list.get()]).toEqual([null, []]);
});

test('an undo that takes the work of other threads with it asks first, also for one file', async () => {
  const { changes, calls } = standIn([
    { ...ended('turn', 'message', { a: 'modified', b: 'modified' }), sharedPaths: ['b'] },
  ]);
  await changes.read();
  const [turn] = changes.turns.get() ?? [];
  if (!turn) throw new Error('Nothing is shown');
  await changes.undoFile(turn, 'b');
  expect([changes.undoing.get(), calls]).toMatchObject([{ file: 'b', paths: ['b'], shared: ['b'] }, []]);
  await changes.undoFile(turn, 'a');
  expect(calls).toEqual(['turn a']);
});

test('a redo leaves alone what was changed since the undo, and brings back the rest', async () => {
  const undone = { ...ended('turn', 'message', { a: 'modified', b: 'modified' }), rolledBackPaths: ['a', 'b'] };
  const { changes, notices, calls, touched } = standIn([undone]);
  await changes.read();
  touched.add('a');
  await changes.redo(undone, ['a', 'b']);
  expect([calls, notices.list.get().map(({ message }) => message)]).toEqual([
    ['redo turn b'],
    ['a changed after this turn and stays as it is.'],
  ]);
});

test('who chooses the last turn sees the next one, unless a file of it is being read', async () => {
  const { changes } = standIn([ended('last', 'message', { a: 'modified' })]);
  await changes.read();
  changes.choose('last');
  expect(changes.chosen.get().turnId).toBe(null);
  changes.choose('last', 'a');
  expect(changes.chosen.get()).toEqual({ turnId: 'last', path: 'a' });
});
