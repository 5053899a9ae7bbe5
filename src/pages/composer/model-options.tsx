/*
 * Offers a menu for speed and context window, built from what the model's catalog entry supports.
 * The speeds are narrowed first, the entries come from them and from the model's windows, and
 * picking one hands a changed copy of the settings to the caller, which holds them. Where there is
 * nothing to choose between, no button is drawn.
 */
import { SlidersHorizontal } from 'lucide-react';
import type { CatalogModel } from '../../lib/types/provider-catalog.ts';
import type { InferenceMode, ThreadSettings } from '../../lib/types/thread.ts';
import { useWorkspace } from '../state/workspace.ts';
import { tokens } from '../ui/amounts.ts';
import { Menu, type MenuEntry } from '../ui/menu.tsx';
import type { Choice } from '../ui/segments.tsx';

export const SPEEDS: readonly Choice<InferenceMode>[] = [
  { value: 'normal', label: 'Normal' },
  { value: 'fast', label: 'Fast' },
  { value: 'ultrafast', label: 'Fastest' },
];

/** How fast the model can answer; one choice alone when it has no say in that. */
export function speedsOf(model: CatalogModel | undefined): Choice<InferenceMode>[] {
  // Normal stays even without a model, so the list is never empty. A model with only fastSupported
  // gets Normal and Fast.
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
  // Unset settings are read as normal speed and the model's own window, so that the menu can tick
  // them. The button's text looks at settings.contextWindow itself, and so names no window that is
  // merely the default.
  const { inferenceMode = 'normal', contextWindow = model?.contextWindow } = settings;
  const speeds = speedsOf(model);
  const windows = model?.contextWindows ?? [];
  // A group with a single choice is left out. Two speeds and three windows give five entries, the
  // third of them set apart from the speeds.
  const entries: MenuEntry[] = [
    ...(speeds.length > 1 ? speeds : []).map(({ value, label }) => ({
      label: value === 'normal' ? 'Normal speed' : label,
      checked: value === inferenceMode,
      run: () => onChange({ ...settings, inferenceMode: value }),
    })),
    ...(windows.length > 1 ? windows : []).map((size, index) => ({
      label: `${tokens(size)} context`,
      checked: size === contextWindow,
      apart: index === 0 && speeds.length > 1,
      run: () => onChange({ ...settings, contextWindow: size }),
    })),
  ];
  if (!entries.length) return null;
  // In a full row only what the user chose takes room.
  const chosen = [
    inferenceMode !== 'normal' && speeds.find(({ value }) => value === inferenceMode)?.label.toLowerCase(),
    windows.length > 1 && settings.contextWindow && `${tokens(settings.contextWindow)} context`,
  ]
    .filter(Boolean)
    .join(', ');
  return (
    <Menu
      align="start"
      entries={entries}
      trigger={
        <button
          type="button"
          className="pick"
          aria-label="Speed and context"
          title="Speed and context"
          onClick={() => windows.length > 1 && void catalogs.refreshWindows(settings)}
        >
          {chosen ? <span>{chosen}</span> : <SlidersHorizontal className="i" />}
        </button>
      }
    />
  );
}
