import { Setting } from '../settings/setting.tsx';
import { useSelected } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { Pick } from '../ui/pick.tsx';
import { size } from '../../lib/sizes.ts';

const LIMITS = [0.5, 1.5, 4, 16, 32].map((megabytes) => megabytes * 1024 * 1024);

export function GitSettings() {
  const { settings } = useWorkspace();
  const limit = useSelected(settings.config, (config) => config?.conflictFileMaxBytes);
  if (limit === undefined) return null;
  const choices = [...new Set([...LIMITS, limit])]
    .sort((a, b) => a - b)
    .map((value) => ({ value, label: size(value) }));
  return (
    <>
      <h2>Git</h2>
      <Setting
        name="Largest conflicted file"
        note="Of a larger one you take a whole side, or resolve it in another editor."
      >
        <Pick
          className="pick boxed"
          label="Largest conflicted file"
          choices={choices}
          value={limit}
          onChange={(conflictFileMaxBytes) => void settings.change({ conflictFileMaxBytes })}
        />
      </Setting>
    </>
  );
}
