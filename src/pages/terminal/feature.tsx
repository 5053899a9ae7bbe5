/*
 * Plugs terminals into the app: a dock tab, a command, a file menu entry and an overlay for
 * handoffs. All of them work on the Terminals object that terminalsOf keeps for a workspace, so a
 * tab opened from the file menu shows up in the dock.
 */
import type { Feature } from '../feature.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { later } from '../ui/later.tsx';
import { typeAhead } from '../ui/type-ahead.ts';
import { followTerminalKeys } from './terminal-keys.ts';
import { hasTerminals, openTerminal, terminalsOf } from './terminals.ts';

const TerminalPanel = later(async () => (await import('./terminal-panel.tsx')).TerminalPanel);
const HandoffDialog = later(async () => (await import('./handoff-dialog.tsx')).HandoffDialog);

export const terminals: Feature = {
  start: followTerminalKeys,
  dockTabs: [
    {
      id: 'terminal',
      name: 'Terminal',
      when: hasTerminals,
      Panel: ({ thread }) => <TerminalPanel key={thread.id} thread={thread} />,
      parts: (workspace, { id: threadId }) => terminalsOf(workspace).partsOf(threadId),
    },
  ],
  commands: [
    {
      id: 'show-terminal',
      title: 'Show the terminal',
      also: 'shell run command',
      keys: 'Mod Shift S',
      when: (workspace) => hasTerminals(workspace.currentThread()),
      run: ({ navigation }) => {
        typeAhead();
        navigation.openDock('terminal');
      },
    },
  ],
  // Of a thread's own files none gets the entry, and path becomes the directory the new shell
  // starts in.
  fileMenu: (workspace, { threadId }, { kind, path }) =>
    kind === 'directory' && threadId === undefined
      ? [{ label: 'Open a terminal here', run: () => openTerminal(workspace, { directory: path }) }]
      : [],
  terminals: terminalsOf,
  Overlay: function Handoff() {
    const running = useStore(terminalsOf(useWorkspace()).handoff);
    // Keyed by id, so that a handoff replacing another doesn't inherit its exit code.
    return running && <HandoffDialog key={running.id} running={running} />;
  },
};
