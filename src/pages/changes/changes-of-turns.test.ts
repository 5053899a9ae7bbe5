import { expect, test } from 'vitest';
import type { TurnCheckpointSummary } from '../../lib/types/checkpoint.ts';
import type { Turn } from '../conversation/turns.ts';
import { changesByTurn } from './changes-of-turns.ts';

const turn = (id: string, createdAt: number): Turn =>
  ({ id, lastId: id, ask: { message: { id, createdAt }, text: id, files: [] }, stretches: [] }) as unknown as Turn;
const changes = (sourceMessageId: string, completedAt: number) =>
  ({
    id: `of-${sourceMessageId}`,
    sourceMessageId,
    status: 'completed',
    completedAt,
    changes: [],
  }) as unknown as TurnCheckpointSummary;

test('changes stand below the last answer of their turn, and never below a later one', () => {
  const turns = [turn('first', 10), turn('said meanwhile', 20), turn('just sent', 40)];
  const found = changesByTurn(turns, [changes('first', 30)], new Set(['first']));
  expect([...found].map(([id, { sourceMessageId }]) => [id, sourceMessageId])).toEqual([['said meanwhile', 'first']]);
});
