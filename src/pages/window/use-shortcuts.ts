import { useEffect } from 'react';
import { chordOf, keysOf } from '../state/shortcuts.ts';
import { once } from '../state/store.ts';
import type { Workspace } from '../state/workspace.ts';

/** The keys that work wherever the focus is. */
export function useShortcuts(workspace: Workspace): void {
  useEffect(() => {
    const onKeyDown = (event: KeyboardEvent) => {
      if (event.defaultPrevented) return;
      if (event.target instanceof Element && event.target.closest('[data-shortcut-capture]')) return;
      if (event.key === 'Escape') {
        if (workspace.navigation.back()) event.preventDefault();
        return;
      }
      const chord = chordOf(event, workspace.api.windowInfo.platform);
      const bindings = workspace.settings.config.get()?.keybindings;
      const bound = workspace.features.shortcuts.filter((each) => chord && keysOf(each, bindings) === chord);
      if (!bound.length) return;
      event.preventDefault();
      bound.find(({ when }) => when?.(workspace) ?? true)?.run(workspace);
    };
    addEventListener('keydown', onKeyDown);
    // `early-keys.js` presses again what came too early.
    void once(workspace.loading, ({ state }) => state === 'ready').then(() =>
      dispatchEvent(new Event('shortcuts-ready')),
    );
    return () => removeEventListener('keydown', onKeyDown);
  }, [workspace]);
}
