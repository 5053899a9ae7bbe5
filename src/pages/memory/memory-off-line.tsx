/*
 * Draws a line saying that remembering is off, in the words of the caller, with a button that
 * leads to the switches.
 */
import type { ReactNode } from 'react';
import { useWorkspace } from '../state/workspace.ts';
import { StateLine } from '../ui/state-line.tsx';

/** What is remembered reaches nobody while remembering is switched off. */
export function MemoryOffLine({ children }: { children: ReactNode }) {
  const { navigation } = useWorkspace();
  // The second word is the id of a tab on the memory page, which opens there.
  return (
    <StateLine
      mark="stop"
      action={
        <button type="button" className="quiet" onClick={() => navigation.openSettings('memory', 'learning')}>
          Switch on
        </button>
      }
    >
      {children}
    </StateLine>
  );
}
