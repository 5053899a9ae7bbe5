import type { AgentMessage } from '../../lib/types/agent-message.ts';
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
    if (begins(turn.ask?.message, prompts, running))
      running = changed.find(({ sourceMessageId }) => sourceMessageId === turn.ask?.message.id);
    const next = turns[index + 1];
    if (running && !isRunning(running) && (!next || begins(next.ask?.message, prompts, running)))
      found.set(turn.id, running);
  }
  return found;
}

/** Whether the message began a turn of the agent. The newest one may not be known yet, but it came after the end of the turn before. */
export function begins(
  message: AgentMessage | undefined,
  prompts: ReadonlySet<string>,
  before: TurnCheckpointSummary | undefined,
): boolean {
  return message !== undefined && (prompts.has(message.id) || message.createdAt > (before?.completedAt ?? Infinity));
}
