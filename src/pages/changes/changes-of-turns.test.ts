/*
 * Checks where the changes of each turn are placed, with one conversation whose times and message
 * ids decide everything. The helpers build only the fields that changesByTurn reads.
 */
import { expect, test } from 'vitest';
import type { TurnCheckpointSummary } from '../../lib/types/checkpoint.ts';
import type { Turn } from '../conversation/turns.ts';
import { changesByTurn } from './changes-of-turns.ts';

/** `did` is what went on below the question, with its time. */
const turn = (id: string, createdAt: number, did: Record<string, number> = {}): Turn =>
  ({
    id,
    lastId: id,
    ask: { message: { id, createdAt }, text: id, files: [] },
    items: Object.entries(did).map(([messageId, time]) => ({ kind: 'did', messageId, time })),
    stretches: [],
  }) as unknown as Turn;
const changes = (sourceMessageId: string, completedAt: number) =>
  ({
    id: `of-${sourceMessageId}`,
    sourceMessageId,
    status: 'completed',
    completedAt,
    changes: [],
  }) as unknown as TurnCheckpointSummary;

test('changes stand right below the last answer of their turn, and never below a later one', () => {
  // What was said at 20 falls before the first turn ends at 30, so it begins no turn, and the
  // first changes move below it. The message at 100 is not among the prompts either, but it comes
  // after the last end at 90 and so closes the turn before it.
  const turns = [
    turn('first', 10),
    turn('said meanwhile', 20, { 'answered a card': 25 }),
    turn('second', 40, { 'sent back': 60, 'sent back again': 80 }),
    turn('just sent', 100),
  ];
  // The newest stands first here; the changes are found by their message and not by their place.
  const changed = [
    changes('sent back again', 90),
    changes('sent back', 70),
    changes('second', 50),
    changes('first', 30),
  ];
  const { below, before } = changesByTurn(
    turns,
    changed,
    new Set(changed.map(({ sourceMessageId = '' }) => sourceMessageId)),
  );
  const sources = (placed: typeof below) => [...placed].map(([id, { sourceMessageId }]) => [id, sourceMessageId]);
  expect(sources(below)).toEqual([
    ['said meanwhile', 'first'],
    ['second', 'sent back again'],
  ]);
  // Turns that went on within the same answer stand before the message that began the next one,
  // and only the last of them below the answer.
  expect(sources(before)).toEqual([
    ['sent back', 'second'],
    ['sent back again', 'sent back'],
  ]);
});
