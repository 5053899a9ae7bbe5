/*
 * Registers the commands that bring in a project, together with the dialogs that two of them need.
 * Those two only set a flag in the workspace; the dialogs in the overlay watch the flags and show
 * themselves.
 */
import type { Feature } from '../feature.ts';
import { CloneDialog } from './clone-dialog.tsx';
import { NewProjectDialog } from './new-project-dialog.tsx';

/** The ways in which a project comes into the window. */
export const firstStart: Feature = {
  commands: [
    { id: 'open-folder', title: 'Open a folder', keys: 'Mod O', run: (workspace) => void workspace.openFolder() },
    { title: 'Clone a repository', run: ({ asksForClone }) => asksForClone.set(true) },
    {
      title: 'New project',
      where: 'In an empty folder',
      also: 'create',
      run: ({ asksForNewProject }) => asksForNewProject.set(true),
    },
  ],
  Overlay: () => (
    <>
      <CloneDialog />
      <NewProjectDialog />
    </>
  ),
};
