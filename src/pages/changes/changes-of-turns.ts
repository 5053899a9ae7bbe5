import type { TurnCheckpointSummary } from '../../lib/types/checkpoint.ts';
import type { Turn } from '../conversation/turns.ts';
import { isRunning } from './change-names.ts';

/** By the turn below whose answer they stand. What was said while a turn ran belongs to it: its changes follow the last answer. */
export function changesByTurn(
  turns: readonly Turn[],
  changed: readonly TurnCheckpointSummary[],
  prompts: ReadonlySet<string>,
): ReadonlyMap<string, TurnCheckpointSummary> {
  const found = new Map<string, TurnCheckpointSummary>();
  let running: TurnCheckpointSummary | undefined;
  for (const [index, turn] of turns.entries()) {
    if (begins(turn, prompts, running))
      running = changed.find(({ sourceMessageId }) => sourceMessageId === turn.ask?.message.id);
    const next = turns[index + 1];
    if (running && !isRunning(running) && (!next || begins(next, prompts, running))) found.set(turn.id, running);
  }
  return found;
}

/** Whether its message began a turn of the agent. The newest one may not be known yet, but it came after the end of the turn before. */
function begins({ ask }: Turn, prompts: ReadonlySet<string>, before: TurnCheckpointSummary | undefined): boolean {
  return (
    ask !== undefined && (prompts.has(ask.message.id) || ask.message.createdAt > (before?.completedAt ?? Infinity))
  );
}
