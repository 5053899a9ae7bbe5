/*
 * Draws two buttons, one that has the workspace look for the agents again and one that opens the
 * dialog for adding an agent, and keeps in local state which of the two is under way.
 */
import { Plus, RefreshCw } from 'lucide-react';
import { useState } from 'react';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { atTime } from '../ui/times.ts';
import { AddedAgentDialog } from './added-agent.tsx';

export function HarnessesHead() {
  const { harnesses } = useWorkspace();
  const lookedAt = useStore(harnesses.lookedAt);
  const [looking, setLooking] = useState(false);
  const [adding, setAdding] = useState(false);
  const lookAgain = () => {
    setLooking(true);
    // Releases the button however the look ends. Newer releases are asked for afterwards, with
    // force, and the button doesn't wait for that answer.
    void harnesses.lookAgain().finally(() => {
      setLooking(false);
      void harnesses.lookForUpdates(true);
    });
  };
  return (
    <>
      <button
        type="button"
        className="quiet"
        disabled={looking}
        title={lookedAt ? `Looked at ${atTime(lookedAt)}` : undefined}
        onClick={lookAgain}
      >
        <RefreshCw className="i" />
        {looking ? 'Looking' : 'Look again'}
      </button>
      <button type="button" className="quiet" onClick={() => setAdding(true)}>
        <Plus className="i" />
        Add an ACP agent
      </button>
      {adding && <AddedAgentDialog onClose={() => setAdding(false)} />}
    </>
  );
}
