/*
 * Registers git with the app: tabs in the dock and on the project page, a menu entry, a section of
 * the settings and the commands. The commands are offered only while a checkout is on show, be it
 * that of the project page or of the open thread. Those made by acting bring git into view, load
 * the checkout code, refresh the state of the repository and only then act. Panels, pages and
 * checkout code are imported when they are needed, not along with this registration.
 */
import type { Thread } from '../../lib/types/thread.ts';
import { resolveThreadBoundScope } from '../../lib/workspace/bound-scope.ts';
import { callPanel } from '../dock/dock-focus.ts';
import type { Command, Feature } from '../feature.ts';
import { type FilePlace, placeOfThread } from '../state/file-place.ts';
import type { Workspace } from '../state/workspace.ts';
import { later } from '../ui/later.tsx';
import { typeAhead } from '../ui/type-ahead.ts';
import type { Checkout } from './checkout.ts';
import { type GitView, openGit, parseGitSubject } from './git-subject.ts';

/**
 * A thread for which no scope resolves gets no Git tab, and outside a project page it offers no
 * Git commands either.
 */
const isInProject = (thread: Thread): boolean => resolveThreadBoundScope(thread) !== null;

/**
 * These two stand apart from the list because their entries there replace run, and still call the
 * original one from within.
 */
const branching = acting('New branch…', 'create', ({ dialog }) => dialog.set({ kind: 'branch' }));
const writing = acting('Stage and commit', 'status amend', (checkout) => checkout.writeMessage());

export const git: Feature = {
  dockTabs: [
    {
      id: 'git',
      name: 'Git',
      when: isInProject,
      Panel: later(async () => (await import('./git-panel.tsx')).GitPanel),
      grow: (workspace, thread) => openGit(workspace, placeOfThread(thread)),
    },
  ],
  projectTabs: [{ id: 'git', name: 'Git', Page: later(async () => (await import('./git-page.tsx')).GitPage) }],
  projectMenu: (workspace, { id }) => [{ label: 'Git', run: () => openGit(workspace, { projectId: id }) }],
  settingsSections: [
    {
      page: 'general',
      Section: later(async () => (await import('./git-settings.tsx')).GitSettings),
    },
  ],
  commands: [
    { ...acting('Show Git', 'status source control'), id: 'show-git', keys: 'Mod Shift G' },
    {
      ...writing,
      // On a project page the checkout is asked to write the message. Beside a thread the panel is
      // called with the selector of its message field, without the refresh that acting would do
      // first.
      run: (workspace) =>
        workspace.navigation.place.get().sheet?.kind === 'project'
          ? writing.run(workspace)
          : callPanel(workspace, 'git', '.commit textarea'),
    },
    showing('Show the history', 'log commits reset', 'history'),
    showing('Show the branches', 'switch checkout merge rebase', 'branches'),
    showing('Show the stashes', 'pop', 'stashes'),
    acting('Pull', 'update', (checkout) => void checkout.remote.pull()),
    acting('Push', 'publish', (checkout) => void checkout.remote.push()),
    acting('Fetch', 'remote', (checkout) => void checkout.remote.fetch()),
    {
      ...branching,
      run(workspace) {
        // Its dialog comes once the state of the repository is read.
        typeAhead();
        // This returns before the dialog is there, as the import and the refresh are still under
        // way. So typeAhead has to come first.
        branching.run(workspace);
      },
    },
    acting('Stash the changes…', 'put aside', ({ dialog }) => dialog.set({ kind: 'stash' })),
    acting('Sync with another scope or branch…', 'merge main', ({ dialog }) => dialog.set({ kind: 'sync' })),
    acting('Remotes…', 'origin url', ({ dialog }) => dialog.set({ kind: 'remotes' })),
    acting('Identity…', 'name email author', ({ dialog }) => dialog.set({ kind: 'identity' })),
    acting('Credentials…', 'token', ({ dialog }) => dialog.set({ kind: 'credentials' })),
  ],
};

/** The checkout that the reader looks at: that of the project page, or else of the open thread. */
function shownPlace(workspace: Workspace): FilePlace | undefined {
  const { sheet } = workspace.navigation.place.get();
  if (sheet?.kind === 'project') {
    // Only the subject of the Git tab is parsed for a scope. On another tab of the project the
    // place is the project without one.
    const { scopeBucketId } = parseGitSubject(sheet.tab === 'git' ? sheet.subject : undefined);
    return { projectId: sheet.projectId, ...(scopeBucketId && { scopeBucketId }) };
  }
  const thread = workspace.currentThread();
  return thread && isInProject(thread) ? placeOfThread(thread) : undefined;
}

/**
 * Finds the place anew on each run, since the reader may have moved on after when was asked.
 * Without a place, run does nothing.
 */
function command(title: string, also: string, run: (workspace: Workspace, place: FilePlace) => void): Command {
  return {
    title,
    where: 'Git',
    also: `git ${also}`,
    when: (workspace) => shownPlace(workspace) !== undefined,
    run(workspace) {
      const place = shownPlace(workspace);
      if (place) run(workspace, place);
    },
  };
}

/**
 * Only navigates: no checkout is imported or refreshed by the command itself.
 */
function showing(title: string, also: string, view: GitView): Command {
  return command(title, also, (workspace, place) => openGit(workspace, place, view));
}

/** Where there is nothing to do, the panel is what is wanted. */
function acting(title: string, also: string, act?: (checkout: Checkout) => unknown): Command {
  return command(title, also, (workspace, place) => {
    const { sheet } = workspace.navigation.place.get();
    // Beside a thread the dock is opened for an act, while a command without one calls the panel.
    // On a project page another tab gives way to Git, and where Git is already shown its view
    // stays as it is.
    if (sheet?.kind !== 'project') {
      if (act) workspace.navigation.openDock('git');
      else callPanel(workspace, 'git');
    } else if (sheet.tab !== 'git') openGit(workspace, place);
    // Goes on after the command has returned. The act comes last so that its dialog or transfer
    // starts from the state just read, and an error thrown by the import or the refresh keeps it
    // from running.
    void workspace.notices.attempt(async () => {
      const checkout = (await import('./checkout.ts')).checkoutOf(workspace, place);
      await checkout.refresh();
      act?.(checkout);
    });
  });
}
