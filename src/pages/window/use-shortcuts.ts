import { useEffect } from 'react';
import { keyOf } from '../../lib/key-chords.ts';
import { goOnInDock, isDockRead, stepBack } from '../dock/dock-focus.ts';
import { chordsOf, keysOf } from '../state/shortcuts.ts';
import { once } from '../state/store.ts';
import type { Workspace } from '../state/workspace.ts';
import { isComposing } from '../ui/compositions.ts';
import { TEXT_FIELDS } from '../ui/text-fields.ts';

/** The threads and the conversation, whose buttons know no letters. */
const AROUND_MESSAGE = `:is(.threads, .head-threads, .talk, .head-talk) :not(.card, .card *, ${TEXT_FIELDS})`;
const DOCK_TAB = '.head-dock [role=tab]';

/**
 * A button that goes as it is pressed, such as "Stop" or that of a notice, leaves the keyboard nowhere. What is typed or
 * pasted then is for the open dialog, else for the agent. On a button it would be lost up to the first space, which presses it.
 */
function typeSomewhere({ composer, navigation }: Workspace, event: KeyboardEvent): void {
  const isTyping =
    event.key.length === 1 && !event.altKey && (!(event.ctrlKey || event.metaKey) || keyOf(event) === 'v');
  const { activeElement, body } = document;
  if (!isTyping || !activeElement) return;
  if (activeElement !== body) {
    // Keys that pass by a tab leave its panel aside; a click means it, and a panel to write in takes the keyboard itself.
    const isOnClickedTab = activeElement.matches(DOCK_TAB) && navigation.dockFocus.get() && isDockRead();
    if (event.key !== ' ' && (isOnClickedTab || activeElement.matches(AROUND_MESSAGE))) composer.current?.focus();
    return;
  }
  const dialog = [...document.querySelectorAll('.dialog[data-open], .palette')].at(-1);
  if (dialog) dialog.querySelector<HTMLElement>(TEXT_FIELDS)?.focus();
  else composer.current?.focus();
}

/** The keys that work wherever the focus is. */
export function useShortcuts(workspace: Workspace): void {
  useEffect(() => {
    const onKeyDown = (event: KeyboardEvent) => {
      if (event.defaultPrevented || isComposing(event)) return;
      if (event.target instanceof Element && event.target.closest('[data-shortcut-capture]')) return;
      if (event.key === 'Escape') {
        // Held, it would lead back past the place that was meant.
        if (!event.repeat && stepBack(workspace)) event.preventDefault();
        return;
      }
      const bindings = workspace.settings.config.get()?.keybindings;
      const bound = chordsOf(event, workspace.api.windowInfo.platform)
        .map((chord) => workspace.features.shortcuts.filter((each) => keysOf(each, bindings) === chord))
        .find((shortcuts) => shortcuts.length);
      if (!bound) return typeSomewhere(workspace, event);
      event.preventDefault();
      const isAsking = document.querySelector('.dialog[data-open]') !== null;
      const meant = bound.find(({ when, overDialogs }) => (overDialogs || !isAsking) && (when?.(workspace) ?? true));
      if (meant && (meant.repeats || !event.repeat)) goOnInDock(() => meant.run(workspace));
    };
    /** As in a terminal, chords with Ctrl and Shift are the window's: an editor would delete a line or look for its words. */
    const goBeforeEditors = (event: KeyboardEvent) => {
      const isInEditor = event.target instanceof Element && event.target.closest('.cm-editor');
      if (isInEditor && event.shiftKey && (event.ctrlKey || event.metaKey)) onKeyDown(event);
    };
    const onInput = () => workspace.navigation.writes();
    const onPress = ({ target }: PointerEvent) => {
      if (target instanceof Element && target.closest('.composer')) onInput();
    };
    addEventListener('input', onInput, true);
    addEventListener('pointerdown', onPress, true);
    let here = true;
    // What is pressed earlier would find nothing to act on: `early-keys.js` keeps it until now.
    void once(workspace.loading, ({ state }) => state !== 'loading').then(() => {
      if (!here) return;
      addEventListener('keydown', onKeyDown);
      addEventListener('keydown', goBeforeEditors, true);
      dispatchEvent(new CustomEvent('shortcuts-ready', { detail: onKeyDown }));
    });
    return () => {
      here = false;
      removeEventListener('input', onInput, true);
      removeEventListener('pointerdown', onPress, true);
      removeEventListener('keydown', onKeyDown);
      removeEventListener('keydown', goBeforeEditors, true);
    };
  }, [workspace]);
}
