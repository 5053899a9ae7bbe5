import type { TurnCheckpointSummary } from '../../lib/types/checkpoint.ts';
import { useEffect } from 'react';
import type { Changes } from './changes.ts';
import { useStore } from '../state/store.ts';

export interface ShownChanges {
  turns: readonly TurnCheckpointSummary[] | null;
  turn: TurnCheckpointSummary | undefined;
  path: string | undefined;
}

/**
 * What is to be seen of a thread's changes: the chosen turn and file, or else the newest and its first. A turn that is asked about
 * stays until somebody decides, though a newer one has ended.
 */
export function useChanges(changes: Changes): ShownChanges {
  useEffect(() => void changes.readBackTo(0), [changes]);
  const turns = useStore(changes.turns);
  const chosen = useStore(changes.chosen);
  const asked = useStore(changes.undoing)?.turn.id;
  const turn = turns?.find(({ id }) => id === (chosen.turnId ?? asked)) ?? turns?.[0];
  const path = (turn?.changes.find((change) => change.path === chosen.path) ?? turn?.changes[0])?.path;
  return { turns, turn, path };
}
