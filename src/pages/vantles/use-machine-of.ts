import { useEffect } from 'react';
import type { Project } from '../../lib/types/project.ts';
import { useSelected } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { vantlesOf } from './vantles.ts';

/** The name of the machine that a project lies on, unless that is this computer. */
export function useMachineOf({ source, vantleId = '', host }: Project): string | undefined {
  const vantles = vantlesOf(useWorkspace());
  const isHere = source === 'local';
  useEffect(() => {
    if (!isHere && !vantles.registry.get()) void vantles.load();
  }, [vantles, isHere]);
  const name = useSelected(vantles.registry, () => vantles.named(vantleId)?.name);
  return isHere ? undefined : (name ?? host ?? 'Another machine');
}
