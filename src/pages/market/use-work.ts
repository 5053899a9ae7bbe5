import { useState } from 'react';
import { showInFolder } from '../state/show-in-folder.ts';
import { useWorkspace } from '../state/workspace.ts';

export interface Work {
  /** What is under way, in words. */
  doing: string | undefined;
  /** Counts the ends of work: what was read before is stale then. */
  version: number;
  /** Answers whether it succeeded; the reader is told of a failure. */
  run: (doing: string, work: () => Promise<unknown>) => Promise<boolean>;
  /** Says where that lies which the person had changed in what was replaced. */
  tellKept: (name: string, kept: readonly string[]) => void;
}

/** Installs and removals, which take a while and change what the page shows. */
export function useWork(): Work {
  const { api, notices } = useWorkspace();
  const [doing, setDoing] = useState<string>();
  const [version, setVersion] = useState(0);
  const run: Work['run'] = async (words, work) => {
    setDoing(words);
    const isDone = await notices.succeeds(work);
    setDoing(undefined);
    setVersion((before) => before + 1);
    return isDone;
  };
  const tellKept: Work['tellKept'] = (name, [kept]) => {
    if (kept)
      notices.add({
        kind: 'info',
        message: `What you had changed in ${name} is kept.`,
        action: {
          label: 'Show it',
          run: () => void notices.attempt(() => showInFolder(api, kept)),
        },
      });
  };
  return { doing, version, run, tellKept };
}
