import type { CatalogModel } from '../../lib/types/provider-catalog.ts';
import type { InferenceMode, ThreadSettings } from '../../lib/types/thread.ts';
import { useWorkspace } from '../state/workspace.ts';
import { tokens } from '../ui/amounts.ts';
import { Pick } from '../ui/pick.tsx';
import type { Choice } from '../ui/segments.tsx';

export const SPEEDS: readonly Choice<InferenceMode>[] = [
  { value: 'normal', label: 'Normal' },
  { value: 'fast', label: 'Fast' },
  { value: 'ultrafast', label: 'Fastest' },
];

/** How fast the model can answer; one choice alone when it has no say in that. */
export function speedsOf(model: CatalogModel | undefined): Choice<InferenceMode>[] {
  return SPEEDS.filter(
    ({ value }) => value === 'normal' || (value === 'fast' ? model?.fastSupported : model?.ultrafastSupported),
  );
}

/** What only some models let the user choose: their speed, and how much of a conversation they take in. */
export function ModelOptions({
  model,
  settings,
  onChange,
}: {
  model: CatalogModel | undefined;
  settings: ThreadSettings;
  onChange: (next: ThreadSettings) => void;
}) {
  const { catalogs } = useWorkspace();
  const { inferenceMode = 'normal', contextWindow = model?.contextWindow } = settings;
  const speeds = speedsOf(model);
  const speed = speeds.find(({ value }) => value === inferenceMode) ?? speeds[0];
  const windows = model?.contextWindows ?? [];
  return (
    <>
      {speeds.length > 1 && (
        <Pick
          label="Speed"
          choices={speeds}
          value={inferenceMode}
          onChange={(chosen) => onChange({ ...settings, inferenceMode: chosen })}
        >
          <span>{speed?.value === 'normal' ? 'normal speed' : speed?.label.toLowerCase()}</span>
        </Pick>
      )}
      {windows.length > 1 && (
        <Pick
          label="Context"
          choices={windows.map((size) => ({ value: size, label: `${tokens(size)} tokens` }))}
          value={contextWindow ?? 0}
          onChange={(size) => onChange({ ...settings, contextWindow: size })}
          onOpen={() => void catalogs.refreshWindows(settings)}
        >
          <span>{contextWindow ? `${tokens(contextWindow)} context` : 'context'}</span>
        </Pick>
      )}
    </>
  );
}
