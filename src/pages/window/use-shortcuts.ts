import { useEffect } from 'react';
import { chordOf, keysOf } from '../state/shortcuts.ts';
import { once } from '../state/store.ts';
import type { Workspace } from '../state/workspace.ts';
import { TEXT_FIELDS } from '../ui/text-fields.ts';

/**
 * A button that goes as it is pressed, such as "Stop" or that of a notice, leaves the keyboard nowhere. What is typed or
 * pasted then is for the open dialog, else for the agent.
 */
function typeSomewhere({ composer }: Workspace, { key, ctrlKey, metaKey, altKey }: KeyboardEvent): void {
  const isTyping = key.length === 1 && !altKey && (!(ctrlKey || metaKey) || key === 'v');
  if (!isTyping || document.activeElement !== document.body) return;
  const dialog = [...document.querySelectorAll('.dialog[data-open], .palette')].at(-1);
  if (dialog) dialog.querySelector<HTMLElement>(TEXT_FIELDS)?.focus();
  else composer.current?.focus();
}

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
      if (!bound.length) return typeSomewhere(workspace, event);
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
