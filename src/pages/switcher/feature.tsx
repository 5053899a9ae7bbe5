/*
 * Connects Ctrl Tab to the switcher, through a command, an overlay that shows while a choice is
 * open, and listeners that `start` installs. Keys arrive from this window's own events or from the
 * main process, and both ways end in `step` and `release` of the same switcher. Changes of focus
 * and place call `note`, which keeps the order of visits.
 */
import type { Feature } from '../feature.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace, type Workspace } from '../state/workspace.ts';
import { later } from '../ui/later.tsx';
import { switcherOf } from './switcher.ts';

const SwitcherView = later(async () => (await import('./switcher-view.tsx')).SwitcherView, { ahead: true });

export const switcher: Feature = {
  start: followKeys,
  commands: [
    {
      title: 'Go back to what you were at',
      where: 'Ctrl Tab',
      also: 'switcher recent threads terminals files tabs',
      // Nothing is held here, so the list stays open until a stop is taken or the list is
      // cancelled.
      run: (workspace) => switcherOf(workspace).step(1, false),
    },
  ],
  settingsSections: [
    {
      page: 'keyboard',
      Section: later(async () => (await import('./switcher-settings.tsx')).SwitcherSettings),
    },
  ],
  Overlay: function Choice() {
    const choice = useStore(switcherOf(useWorkspace()).choice);
    return choice && <SwitcherView choice={choice} />;
  },
};

/** Each Tab goes one further while Ctrl is held. */
function followKeys(workspace: Workspace): void {
  const { api, navigation } = workspace;
  const stops = switcherOf(workspace);
  let isHeld = false;
  /** Sticky keys let go of Ctrl before Tab comes. Enter takes the chosen one then. */
  let isUp = false;
  const onKeyDown = (event: KeyboardEvent): void => {
    isHeld = event.ctrlKey;
    // A fresh press of Ctrl starts a normal hold again. With sticky keys the order is Ctrl down,
    // Ctrl up, Tab: `isUp` is then still true, and the step counts as not held.
    if (event.key === 'Control') isUp = false;
    if (!isHeld || event.key !== 'Tab' || event.altKey || event.metaKey) return;
    // A web page's keys go to the main process, which reports this one.
    const isElsewhere = event.target instanceof Element && event.target.closest('[data-foreign-keys]');
    if (isElsewhere || document.querySelector('.dialog, [data-shortcut-capture]')) return;
    event.preventDefault();
    event.stopPropagation();
    stops.step(event.shiftKey ? -1 : 1, !isUp);
  };
  const onKeyUp = ({ key }: KeyboardEvent): void => {
    if (key !== 'Control') return;
    isHeld = false;
    isUp = true;
    stops.release();
  };
  // Capturing on the window runs these before handlers further down, so a Tab that is used here
  // does not reach them.
  addEventListener('keydown', onKeyDown, true);
  addEventListener('keyup', onKeyUp, true);
  addEventListener('focusin', () => stops.note());
  navigation.place.subscribe(() => stops.note());
  api.on('browser:switcherKey', ({ backward }) => {
    const { sheet } = navigation.place.get();
    // The browser's own page stays among its tabs.
    if (sheet?.kind === 'page' && sheet.page === 'browser') return;
    stops.step(backward ? -1 : 1, true);
    // If this window did not see Ctrl go down, no keyup may follow to close the list, so the step
    // is taken at once.
    if (!isHeld) stops.release();
  });
}
