import { expect, test } from 'vitest';
import type { TurnCheckpointSummary } from '../../lib/types/checkpoint.ts';
import { stateOf } from './change-names.ts';

test.each<[state: string, turn: Partial<TurnCheckpointSummary>]>([
  ['2 files, 1 more without undo', {}],
  ['2 files, 1 undone, 1 more without undo', { rolledBackPaths: ['a'] }],
  ['2 files, undone, 1 more without undo', { rolledBackPaths: ['a', 'b'] }],
  ['1 file without undo', { changes: [] }],
  ['2 files, still writing', { status: 'active', notKept: [] }],
])('%s', (state, turn) => {
  const changes = ['a', 'b'].map((path) => ({ path, kind: 'modified', binary: false }) as const);
  const notKept = [{ path: 'c', reason: 'large', kind: 'modified' }] as const;
  expect(stateOf({ status: 'completed', changes, notKept: [...notKept], ...turn } as TurnCheckpointSummary)).toBe(
    state,
  );
});
