/*
 * Ties scopes into the rest of the app: a tab and a command for projects, a line in the thread
 * head, a pick in the composer, a step for held messages and the overlay for confirmations. The
 * command and the thread head both leave out the hidden container projects.
 */
import { HIDDEN_CONTAINER_PROJECT_IDS } from '../../lib/types/thread.ts';
import type { Feature } from '../feature.ts';
import { useSelected } from '../state/store.ts';
import { useWorkspace, type Workspace } from '../state/workspace.ts';
import { later } from '../ui/later.tsx';
import { AgentConfirmation } from './agent-confirmation.tsx';
import { makeOwnFiles, OwnFilesPick } from './own-files.tsx';
import { ScopeOfThread } from './scope-of-thread.tsx';

/**
 * An open project sheet goes before the current thread. Undefined means that there is no project
 * or only a hidden one, and then the command is not offered.
 */
function projectAtHand(workspace: Workspace): string | undefined {
  const { sheet } = workspace.navigation.place.get();
  const projectId = sheet?.kind === 'project' ? sheet.projectId : workspace.currentThread()?.projectId;
  return projectId !== undefined && HIDDEN_CONTAINER_PROJECT_IDS.includes(projectId) ? undefined : projectId;
}

export const scopes: Feature = {
  projectTabs: [
    { id: 'scopes', name: 'Scopes', Page: later(async () => (await import('./scopes-view.tsx')).ScopesView) },
  ],
  commands: [
    {
      title: 'Show the scopes of this project',
      also: 'worktree work tree branch folder',
      when: (workspace) => projectAtHand(workspace) !== undefined,
      run(workspace) {
        const projectId = projectAtHand(workspace);
        if (projectId) workspace.navigation.openProject(projectId, 'scopes');
      },
    },
  ],
  ThreadHead: function Scope({ thread }) {
    const { projects } = useWorkspace();
    // A project that is not in the list counts as local here, since only a known `ssh` source
    // hides the scope.
    const isElsewhere = useSelected(projects.list, () => projects.get(thread.projectId)?.source === 'ssh');
    return (
      !isElsewhere && !HIDDEN_CONTAINER_PROJECT_IDS.includes(thread.projectId) && <ScopeOfThread thread={thread} />
    );
  },
  // The key gives each thread a pick of its own, so state from one thread does not carry over to
  // the next.
  ComposerPick: ({ thread }) => <OwnFilesPick key={thread.id} thread={thread} />,
  holdMessage: makeOwnFiles,
  Overlay: AgentConfirmation,
};
