/*
 * Adds the dock's own tab and its commands to the workspace. The tab collects the context sections
 * that other features bring, and the commands go through the focus helpers wherever a panel may
 * open or close, so that the keyboard goes along.
 */
import type { Feature } from '../feature.ts';
import { hasThread } from '../state/conditions.ts';
import { Slot } from '../ui/slot.tsx';
import { callPanel, closingDock, crossOver } from './dock-focus.ts';

export const dock: Feature = {
  dockTabs: [
    {
      id: 'context',
      name: 'Context',
      about: 'What its agent gets: tools, memory, secrets',
      // With no feature that has such a section, the panel would be empty.
      when: (_thread, { features }) => features.all.some(({ ContextSection }) => ContextSection),
      Panel: ({ thread }) => (
        <div key={thread.id} className="scroll">
          <Slot name="ContextSection" props={{ thread }} />
        </div>
      ),
    },
  ],
  commands: [
    {
      id: 'toggle-dock',
      title: 'Show or hide the dock',
      keys: 'Mod Shift B',
      when: hasThread,
      // Only closing moves the keyboard: when the dock is opened, nobody was in it before.
      run: (workspace) => closingDock(workspace, () => workspace.navigation.toggleDock()),
    },
    {
      id: 'cross-over',
      title: 'Go between the message and the dock',
      also: 'focus terminal leave',
      keys: 'Mod Shift L',
      when: hasThread,
      run: crossOver,
    },
    {
      title: 'Widen the dock, or make it narrow again',
      also: 'larger room',
      when: ({ navigation }) => navigation.place.get().dock !== null,
      run: ({ navigation }) => {
        const { dock } = navigation.place.get();
        if (dock) navigation.toggleWide(dock);
      },
    },
    {
      title: 'Show the context of this thread',
      also: 'utilities memory secrets',
      // The same condition as the tab's own; without it the command would open the dock on
      // whichever tab comes first.
      when: (workspace) => hasThread(workspace) && workspace.features.all.some(({ ContextSection }) => ContextSection),
      run: (workspace) => callPanel(workspace, 'context'),
    },
  ],
};
