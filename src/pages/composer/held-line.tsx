/*
 * Draws a status strip for a thread whose message the outbox holds back, with the memory figures
 * behind the wait and a button that releases it.
 */
import { useSelected } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { Mark } from '../ui/mark.tsx';
import { size } from '../../lib/sizes.ts';

/** Stands above a message that waits: for the end of a turn, or for room on its machine. */
export function HeldLine({ threadId }: { threadId: string }) {
  const { outbox } = useWorkspace();
  const gate = useSelected(outbox.held, (held) => held.get(threadId));
  // No gate for the thread, or a gate without a wait, draws nothing, so the figures below are read
  // from an actual wait.
  if (!gate?.wait) return null;
  const { memoryAvailableBytes, memoryFloorBytes } = gate.wait;
  // A target of kind device goes unnamed. Another one, say lab, puts "lab: " before the figures.
  const where = gate.target.kind === 'device' ? '' : `${gate.target.name}: `;
  return (
    <div className="strip held" role="status">
      <div className="col">
        <Mark name="pause" label="Waits" />
        <span className="now cut">Sent as soon as there is room</span>
        <span className="fact cut">
          {where}
          {size(memoryAvailableBytes)} of memory free, {size(memoryFloorBytes)} needed
        </span>
        <span className="push" />
        <button type="button" className="quiet" onClick={() => outbox.release(threadId)}>
          Don’t wait
        </button>
      </div>
    </div>
  );
}
