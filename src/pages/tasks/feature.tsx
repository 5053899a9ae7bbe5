/*
 * Adds a dock tab for running processes, with its panel loaded on demand, and a command that calls
 * up that tab by the same id and is offered only where there is a thread.
 */
import { callPanel } from '../dock/dock-focus.ts';
import type { Feature } from '../feature.ts';
import { hasThread } from '../state/conditions.ts';
import { later } from '../ui/later.tsx';

const TasksPanel = later(async () => (await import('./tasks-panel.tsx')).TasksPanel);

export const tasks: Feature = {
  dockTabs: [
    {
      id: 'tasks',
      name: 'Processes',
      about: 'Programs that agents left running',
      Panel: ({ thread }) => <TasksPanel thread={thread} />,
    },
  ],
  commands: [
    {
      title: 'Show the running processes',
      also: 'tasks programs',
      when: hasThread,
      run: (workspace) => callPanel(workspace, 'tasks'),
    },
  ],
};
