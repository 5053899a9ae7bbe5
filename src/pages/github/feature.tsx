/*
 * Declares what GitHub adds to the application: project tabs, a section and menu entry for git,
 * the account dialog and the commands. Pages and dialog are imported dynamically, so their code is
 * not part of this module. Tabs ask whether the project's origin is on GitHub, whereas the project
 * commands ask only whether a project is in view, and hand its place to the navigation.
 */
import type { Project } from '../../lib/types/project.ts';
import { resolveThreadBoundScope } from '../../lib/workspace/bound-scope.ts';
import type { Command, Feature } from '../feature.ts';
import { type FilePlace, placeOfThread } from '../state/file-place.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace, type Workspace } from '../state/workspace.ts';
import { later } from '../ui/later.tsx';
import { githubAccountOf } from './github-account.ts';
import { findOrigin, openDeployments, openNewPullRequest } from './github-places.ts';

const AccountDialog = later(async () => (await import('./account-dialog.tsx')).AccountDialog);

const showAccounts = (workspace: Workspace): void => githubAccountOf(workspace).dialog.set('accounts');
/**
 * Any failure to read the origin counts as not on GitHub here, so a tab's check answers false
 * instead of rejecting.
 */
const isOnGitHub = async (workspace: Workspace, { id }: Project): Promise<boolean> =>
  (await findOrigin(workspace, id).catch(() => null)) !== null;

export const github: Feature = {
  projectTabs: [
    {
      id: 'pull-requests',
      name: 'Pull requests',
      when: isOnGitHub,
      Page: later(async () => (await import('./pull-requests/pull-requests-page.tsx')).PullRequestsPage),
      Fact: later(async () => (await import('./pull-requests/branch-line.tsx')).OpenCount),
    },
    {
      id: 'issues',
      name: 'Issues',
      when: isOnGitHub,
      Page: later(async () => (await import('./issues/issues-page.tsx')).IssuesPage),
      Fact: later(async () => (await import('./issues/open-count.tsx')).OpenIssueCount),
    },
    {
      id: 'inbox',
      name: 'Inbox',
      when: isOnGitHub,
      Page: later(async () => (await import('./inbox/inbox-page.tsx')).InboxPage),
      Fact: later(async () => (await import('./inbox/unread-count.tsx')).UnreadCount),
    },
    {
      id: 'deployments',
      name: 'Deployments',
      // Deployments may be known for a project whose origin is not on GitHub or can't be read, so
      // the project's own record is the second chance. It is asked only if the first check says
      // no, and a missing record or flag gives false.
      when: async (workspace, project) =>
        (await isOnGitHub(workspace, project)) ||
        (await workspace.api.invoke('project:get', project.id))?.hasDeployments === true,
      Page: later(async () => (await import('./deployments/deployments-page.tsx')).DeploymentsPage),
    },
  ],
  GitSection: later(async () => (await import('./pull-requests/branch-line.tsx')).BranchLine),
  gitMenu: (workspace) => [{ label: 'GitHub account…', run: () => showAccounts(workspace) }],
  Overlay: function GitHubOverlay() {
    // The dialog store holds null while closed, which renders nothing. Setting it, as showAccounts
    // does, is all it takes to open the dialog.
    return useStore(githubAccountOf(useWorkspace()).dialog) && <AccountDialog />;
  },
  commands: [
    { title: 'GitHub account…', also: 'sign in out switch', run: showAccounts },
    inProject('Show the pull requests', 'pr review merge', ({ navigation }, { projectId }) =>
      navigation.openProject(projectId, 'pull-requests'),
    ),
    inProject('New pull request…', 'pr open create', openNewPullRequest),
    inProject('Show the issues', 'bugs tickets', ({ navigation }, { projectId }) =>
      navigation.openProject(projectId, 'issues'),
    ),
    inProject('New issue…', 'open create bug', ({ navigation }, { projectId }) =>
      navigation.openProject(projectId, 'issues', 'new'),
    ),
    inProject('Show the inbox', 'notifications mentions', ({ navigation }, { projectId }) =>
      navigation.openProject(projectId, 'inbox'),
    ),
    {
      ...inProject('Show the containers', 'coolify deployments logs', (workspace, { projectId }) =>
        openDeployments(workspace, projectId, 'containers'),
      ),
      where: 'Cloud',
    },
    inProject('Show the deployments', 'workflow runs actions logs', ({ navigation }, { projectId }) =>
      navigation.openProject(projectId, 'deployments'),
    ),
  ],
};

/**
 * An open project sheet goes before the current thread and names the project only, without a
 * checkout. A new pull request begun from there therefore gets an empty scopeBucketId. A thread
 * counts only if its bound scope resolves; otherwise there is no place.
 */
function shownPlace(workspace: Workspace): FilePlace | undefined {
  const { sheet } = workspace.navigation.place.get();
  if (sheet?.kind === 'project') return { projectId: sheet.projectId };
  const thread = workspace.currentThread();
  return thread && resolveThreadBoundScope(thread) ? placeOfThread(thread) : undefined;
}

/**
 * Builds a command that needs a project in view. The caller's run receives the place, so it never
 * has to handle a missing one. To change a field such as where, spread the result and override it.
 */
function inProject(title: string, also: string, run: (workspace: Workspace, place: FilePlace) => void): Command {
  return {
    title,
    where: 'GitHub',
    also,
    when: (workspace) => shownPlace(workspace) !== undefined,
    run(workspace) {
      // Looked up again because the view may have changed since when was asked; without a place
      // the command does nothing.
      const place = shownPlace(workspace);
      if (place) run(workspace, place);
    },
  };
}
