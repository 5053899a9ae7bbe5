import { useEffect, useState, type Dispatch, type SetStateAction } from 'react';
import { perWorkspace } from '../state/per-workspace.ts';
import { useWorkspace } from '../state/workspace.ts';

const typedOf = perWorkspace(() => new Map<string, unknown>());

/**
 * What is typed into a card, from what is saved of it. A card that goes from the conversation to the rail, or back, is drawn
 * anew there: it takes over what the former one holds, which may not be saved yet.
 */
export function useTyped<T>(id: string, saved: () => T): [T, Dispatch<SetStateAction<T>>] {
  const typed = typedOf(useWorkspace());
  const [now, change] = useState(() => (typed.has(id) ? (typed.get(id) as T) : saved()));
  useEffect(() => {
    typed.set(id, now);
    return () => void typed.delete(id);
  }, [typed, id, now]);
  return [now, change];
}
