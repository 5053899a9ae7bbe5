import type { TurnCheckpointSummary } from '../../lib/types/checkpoint.ts';
import type { Turn } from '../conversation/turns.ts';
import { isRunning } from './change-names.ts';

/** By the turn below whose answer they stand. What was said while a turn ran belongs to it: its changes follow the last answer. */
export function changesByTurn(turns: readonly Turn[], changed: readonly TurnCheckpointSummary[], prompts: ReadonlySet<string>): ReadonlyMap<string, TurnCheckpointSummary> {
  const found = new Map<string, TurnCheckpointSummary>();
  let running: TurnCheckpointSummary | undefined;
  for (const [index, turn] of turns.entries()) {
    const prompt = turn.ask?.message.id;
    if (prompt && prompts.has(prompt)) running = changed.find(({ sourceMessageId }) => sourceMessageId === prompt);
    const next = turns[index + 1]?.ask?.message.id;
    if (running && !isRunning(running) && (!next || prompts.has(next))) found.set(turn.id, running);
  }
  return found;
}
