import type { AgentMessage } from '../../lib/types/agent-message.ts';
import type { TurnCheckpointSummary } from '../../lib/types/checkpoint.ts';
import type { Turn } from '../conversation/turns.ts';
import { isRunning } from './change-names.ts';

type Beginning = Pick<AgentMessage, 'id' | 'createdAt'>;

interface Placed {
  /** By the turn below whose answer they stand. */
  below: ReadonlyMap<string, TurnCheckpointSummary>;
  /** By the message in front of which they stand: the agent went on from there, in a turn of its own. */
  before: ReadonlyMap<string, TurnCheckpointSummary>;
}

/** What was said while a turn ran belongs to it: its changes follow the last answer. */
export function changesByTurn(
  turns: readonly Turn[],
  changed: readonly TurnCheckpointSummary[],
  prompts: ReadonlySet<string>,
): Placed {
  const [below, before] = [new Map<string, TurnCheckpointSummary>(), new Map<string, TurnCheckpointSummary>()];
  let running: TurnCheckpointSummary | undefined;
  const end = (places: typeof below, id: string | undefined) => {
    if (id !== undefined && running && !isRunning(running)) places.set(id, running);
  };
  for (const [index, { ask, items }] of turns.entries()) {
    const begin = (message: Beginning, ...place: Parameters<typeof end>) => {
      if (!begins(message, prompts, running)) return;
      end(...place);
      running = changed.find(({ sourceMessageId }) => sourceMessageId === message.id);
    };
    if (ask) begin(ask.message, below, turns[index - 1]?.id);
    for (const message of wentOn(items)) begin(message, before, message.id);
  }
  end(below, turns.at(-1)?.id);
  return { below, before };
}

/** What was done below a question, as on a card. */
const wentOn = (items: Turn['items']): Beginning[] =>
  items.flatMap((item) => (item.kind === 'did' ? { id: item.messageId, createdAt: item.time } : []));

/** The message that began the newest turn of the agent in an answer. */
export const newestBeginning = ({ ask, items }: Turn, prompts: ReadonlySet<string>): string | undefined =>
  wentOn(items).findLast(({ id }) => prompts.has(id))?.id ?? ask?.message.id;

/** Whether the message began a turn of the agent. The newest one may not be known yet, but it came after the end of the turn before. */
export function begins(
  message: Beginning | undefined,
  prompts: ReadonlySet<string>,
  before: TurnCheckpointSummary | undefined,
): boolean {
  return message !== undefined && (prompts.has(message.id) || message.createdAt > (before?.completedAt ?? Infinity));
}
