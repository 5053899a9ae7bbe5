import { useEffect, useMemo } from 'react';
import { useSelected } from '../state/store.ts';
import { isPassed, unsavedWorkOf, versionOf } from '../state/unsaved.ts';
import { useWorkspace } from '../state/workspace.ts';

export interface UnsavedContent<T> {
  /** Null while nothing is changed. */
  content: T | null;
  change: (next: T | null) => void;
  /** After it was saved; what was typed meanwhile stays. */
  settle: (sent: T) => void;
  /** Somebody else has saved something since it was begun. Saving now would overwrite that. */
  isOutrun: boolean;
  /** The reader has seen what the others saved, and goes on with their own. */
  keepMine: () => void;
}

/** What was changed in a text or a form and is neither saved nor taken back. `saved` is what stands there now. */
export function useUnsaved<T>(id: string, saved?: T): UnsavedContent<T> {
  const work = unsavedWorkOf(useWorkspace());
  const kept = useSelected(work.all, (all) => all.get(id));
  const now = useMemo(() => versionOf(saved), [saved]);
  const mine = kept && !isPassed(kept, now) ? kept : undefined;
  useEffect(() => {
    if (kept && !mine) work.put(id, null);
  }, [work, id, kept, mine]);
  // Whoever edits under the id writes what this reads.
  const content = (mine?.content ?? null) as T | null;
  return {
    content,
    change: (next) => work.put(id, next === null ? null : { content: next, from: mine?.from ?? now }),
    settle: (sent) => work.settle(id, sent),
    isOutrun: mine !== undefined && mine.from !== now,
    keepMine: () => work.put(id, { content, from: now }),
  };
}

/** What is typed into a form. It stays until the form is sent or cancelled: Esc, or a click beside it, is easily made. */
export function useUnsavedForm<T extends object>(id: string, first: T) {
  const { content, change, settle } = useUnsaved<Partial<T> | null>(id);
  return {
    form: { ...first, ...content } as T,
    change: (patch: Partial<T>) => change({ ...content, ...patch }),
    drop: () => change(null),
    /** Takes the answer to what the form has sent: it stays as it is where that is false, and so does what was typed meanwhile. */
    settle<A>(answer: A): A {
      if (answer !== false) settle(content);
      return answer;
    },
  };
}
