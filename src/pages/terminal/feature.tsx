import type { Feature } from '../feature.ts';
import { hasThread } from '../state/conditions.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { later } from '../ui/later.tsx';
import { followTerminalKeys } from './terminal-keys.ts';
import { openTerminal, terminalsOf } from './terminals.ts';

const HandoffDialog = later(async () => (await import('./handoff-dialog.tsx')).HandoffDialog);

export const terminals: Feature = {
  start: followTerminalKeys,
  dockTabs: [
    {
      id: 'terminal',
      name: 'Terminal',
      Panel: later(async () => (await import('./terminal-panel.tsx')).TerminalPanel),
      parts: (workspace, { id: threadId }) => terminalsOf(workspace).partsOf(threadId),
    },
  ],
  commands: [
    {
      title: 'Show the terminal',
      also: 'shell run command',
      when: hasThread,
      run: ({ navigation }) => navigation.openDock('terminal'),
    },
  ],
  // A thread with a folder of its own has no project to open a terminal in.
  fileMenu: (workspace, { threadId }, { kind, path }) =>
    kind === 'directory' && threadId === undefined
      ? [{ label: 'Open a terminal here', run: () => openTerminal(workspace, { directory: path }) }]
      : [],
  terminals: terminalsOf,
  Overlay: function Handoff() {
    const running = useStore(terminalsOf(useWorkspace()).handoff);
    return running && <HandoffDialog key={running.id} running={running} />;
  },
};
