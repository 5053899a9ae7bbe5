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
      const isAsking = document.querySelector('.dialog[data-open]') !== null;
      bound.find(({ when, overDialogs }) => (overDialogs || !isAsking) && (when?.(workspace) ?? true))?.run(workspace);
    };
    let here = true;
    // What is pressed earlier would find nothing to act on: `early-keys.js` keeps it until now.
    void once(workspace.loading, ({ state }) => state !== 'loading').then(() => {
      if (!here) return;
      addEventListener('keydown', onKeyDown);
      dispatchEvent(new CustomEvent('shortcuts-ready', { detail: onKeyDown }));
    });
    return () => {
      here = false;
      removeEventListener('keydown', onKeyDown);
    };
  }, [workspace]);
}
