import type { ActivityStatus } from '../../../lib/types/agent-message.ts';
import type { TurnItem } from '../turns.ts';

type Step = Extract<TurnItem, { kind: 'tool' | 'agent' }>;

/** The call that the agent waits for. Calls made together begin in their order and end in any; once the agent speaks again it waits for none of them. */
export function stepAtWork(items: readonly TurnItem[]): Step | undefined {
  const spoke = items.findLastIndex(({ kind }) => kind === 'text' || kind === 'thought' || kind === 'error');
  return items.slice(spoke + 1).find(isAtWork);
}

function isAtWork(item: TurnItem): item is Step {
  if (item.kind !== 'tool' && item.kind !== 'agent') return false;
  return isOpen(item.kind === 'tool' ? item.part.state.status : item.part.activity.status);
}

const isOpen = (status: ActivityStatus): boolean => status === 'pending' || status === 'running';
