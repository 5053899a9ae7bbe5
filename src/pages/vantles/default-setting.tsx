/*
 * Shows whether new threads begin on the given machine, and offers to make it the default if they
 * do not.
 */
import { useSelected } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { Setting } from '../settings/setting.tsx';
import { Mark } from '../ui/mark.tsx';
import { vantlesOf } from './vantles.ts';

export function DefaultSetting({ vantleId }: { vantleId: string }) {
  const vantles = vantlesOf(useWorkspace());
  // The registry names its default by id. Before it is loaded the comparison is false, so the
  // button shows even for the machine that is the default.
  const isDefault = useSelected(vantles.registry, (registry) => registry?.defaultVantleId === vantleId);
  return (
    <Setting name="New threads" note="Each thread can be moved to another machine in its head.">
      {isDefault ? (
        <span className="fact">
          <Mark name="done" /> They begin here
        </span>
      ) : (
        <button
          type="button"
          className="plain"
          onClick={() => void vantles.change((api) => api.invoke('vantle:setDefault', vantleId))}
        >
          Begin them here
        </button>
      )}
    </Setting>
  );
}
