import type { Workspace } from '../state/workspace.ts';
import { openTerminal } from './terminals.ts';

/** Some chords mean another thing in a terminal, so the app is told when one has the focus. */
export function followTerminalKeys(workspace: Workspace): void {
  const { api } = workspace;
  let focused = false;
  const look = () => {
    const now = Boolean(document.activeElement?.closest('.terminal'));
    if (now === focused) return;
    focused = now;
    api.send('app:setTerminalFocus', now);
  };
  addEventListener('focusin', look);
  // The next element has the focus only after this event.
  addEventListener('focusout', () => queueMicrotask(look));
  api.on('window:newTerminalShortcut', () => openTerminal(workspace));
}
