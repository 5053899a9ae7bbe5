import { useState } from 'react';
import { errorText } from '../../lib/error-text.ts';
import { STALE_CONFIRMATION } from '../../lib/types/scope-worktree.ts';
import { useWorkspace } from '../state/workspace.ts';
import { type Answer, useAnswer } from '../ui/use-answer.ts';

interface Looked<Found> {
  found: Found;
  /** Files of the scope or project in which somebody has typed. */
  unsaved: string[];
}

/** What an action on a scope, or on all of a project, would cost, and the way to confirm it. That counts once: after a failed try, whose reason the dialog tells, it is looked up anew. */
export function usePreflight<Found>(
  owner: string,
  key: string,
  ask: () => Promise<Found>,
): [looked: Answer<Looked<Found>> | null, confirm: <Done>(work: () => Promise<Done>) => Promise<Done>] {
  const { keptTexts } = useWorkspace();
  const [failures, setFailures] = useState(0);
  const looked = useAnswer(`${owner} ${key} ${failures}`, async () => {
    const [found, unsaved] = await Promise.all([ask(), keptTexts.unsavedFilesOf(owner)]);
    return { found, unsaved };
  });
  const confirm = async <Done>(work: () => Promise<Done>) => {
    try {
      return await work();
    } catch (error) {
      setFailures((before) => before + 1);
      throw errorText(error).includes(STALE_CONFIRMATION)
        ? new Error('Something has changed here since you were asked. Look again, then confirm once more.')
        : error;
    }
  };
  return [looked, confirm];
}
