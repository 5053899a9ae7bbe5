import { perWorkspace } from '../state/per-workspace.ts';
import { Store, useSelected } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';

/** By text or document, what was changed in it and is not saved yet. */
const unsavedOf = perWorkspace(() => new Store<ReadonlyMap<string, unknown>>(new Map()));

/** What was changed and is neither saved nor taken back, which outlives a look elsewhere; null for nothing. */
export function useUnsaved<T>(id: string): [T | null, (next: T | null) => void] {
  const unsaved = unsavedOf(useWorkspace());
  // Whoever edits under the id writes what this reads.
  const content = useSelected(unsaved, (all) => (all.get(id) ?? null) as T | null);
  const change = (next: T | null) => {
    const all = new Map(unsaved.get());
    if (next === null) all.delete(id);
    else all.set(id, next);
    unsaved.set(all);
  };
  return [content, change];
}
