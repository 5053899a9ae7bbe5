import type { Workspace } from '../state/workspace.ts';

/** What somebody works with in a panel, before anything else that takes the keyboard there. */
const ENTRIES = [
  '.xterm-helper-textarea',
  '.item[tabindex="0"]',
  '[role=tree]',
  '.cm-content',
  ':is(button, input, textarea):enabled',
  '[tabindex="0"]',
];
/** A panel that opens for the first time is still being read. */
const PATIENCE_MS = 2_000;

const isInDock = (): boolean => Boolean(document.activeElement?.closest('.dock, .head-dock'));

/** Gives the keyboard to the open panel, once there is something in it; not if the reader goes elsewhere meanwhile. */
export function enterDock(): void {
  const from = document.activeElement;
  const until = performance.now() + PATIENCE_MS;
  const look = (): void => {
    if (document.activeElement !== from) return;
    const entry = ENTRIES.map((each) => document.querySelector<HTMLElement>(`#dock ${each}`)).find(Boolean);
    if (entry) entry.focus();
    else if (performance.now() < until) requestAnimationFrame(look);
  };
  look();
}

/** Between the message and the dock, which opens for it. */
export function crossOver({ navigation, composer }: Workspace): void {
  if (!isInDock()) {
    navigation.openDock();
    return enterDock();
  }
  // There it lies over the message.
  if (navigation.floats.get()) navigation.back();
  composer.current?.focus();
}

/** Does what may close the dock. Whoever was in it goes on with the message. */
export function closingDock({ composer }: Workspace, close: () => void): void {
  const wasInDock = isInDock();
  close();
  if (wasInDock) composer.current?.focus();
}
