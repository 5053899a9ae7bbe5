import { useStore } from '../state/store.ts';
import { FailedLine, WorkingLine } from '../ui/state-line.tsx';
import type { Changes } from './changes.ts';

/** Stands where the turns would be until they are known. */
export function UnreadChanges({ changes }: { changes: Changes }) {
  const failure = useStore(changes.failure);
  if (failure === null) return <WorkingLine>Reading the changes</WorkingLine>;
  return <FailedLine onRetry={() => void changes.read()}>{failure}</FailedLine>;
}
