import { useEffect } from 'react';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import type { HarnessDetectionRow } from '../../lib/types/harness.ts';

/** The agents of this machine, also those that somebody has just installed elsewhere. Null while they are looked for. */
export function useAgentsOfNow(): readonly HarnessDetectionRow[] | null {
  const { harnesses } = useWorkspace();
  useEffect(() => {
    const look = () => void harnesses.lookQuietly();
    addEventListener('focus', look);
    return () => removeEventListener('focus', look);
  }, [harnesses]);
  return useStore(harnesses.rows);
}
