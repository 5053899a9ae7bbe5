import { useEffect } from 'react';
import { chordOf, keysOf } from '../state/shortcuts.ts';
import { once } from '../state/store.ts';
import type { Workspace } from '../state/workspace.ts';

/** A button that goes as it is pressed, such as "Stop", leaves the focus nowhere. What is typed then is for the agent. */
function typeInComposer({ composer }: Workspace, event: KeyboardEvent): void {
  const isTyping = event.key.length === 1 && !event.ctrlKey && !event.metaKey && !event.altKey;
  if (isTyping && document.activeElement === document.body) composer.current?.focus();
}

/** The keys that work wherever the focus is. */
export function useShortcuts(workspace: Workspace): void {
  useEffect(() => {
    let isInTalk = false;
    const onFocusIn = ({ target }: FocusEvent) => {
      isInTalk = target instanceof Element && target.closest('.talk') !== null;
    };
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
      if (!bound.length) {
        if (isInTalk) typeInComposer(workspace, event);
        return;
      }
      event.preventDefault();
      const isAsking = document.querySelector('.dialog[data-open]') !== null;
      bound.find(({ when, overDialogs }) => (overDialogs || !isAsking) && (when?.(workspace) ?? true))?.run(workspace);
    };
    addEventListener('focusin', onFocusIn);
    let here = true;
    // What is pressed earlier would find nothing to act on: `early-keys.js` keeps it until now.
    void once(workspace.loading, ({ state }) => state !== 'loading').then(() => {
      if (!here) return;
      addEventListener('keydown', onKeyDown);
      dispatchEvent(new CustomEvent('shortcuts-ready', { detail: onKeyDown }));
    });
    return () => {
      here = false;
      removeEventListener('focusin', onFocusIn);
      removeEventListener('keydown', onKeyDown);
    };
  }, [workspace]);
}
