/*
 * Builds a flat list of menu entries for one project out of the stores of the workspace. Labels
 * and disabled flags are worked out at the call, while the work itself sits in closures that run
 * when an entry is chosen, so a later pin or move shows up once the list is built anew. Renaming,
 * looks, settings and deletion change nothing here: they put a kind and the project's id into the
 * shared editing state, which the project's section reads to show the matching field or dialog.
 */
import type { Project } from '../../lib/types/project.ts';
import type { Editing } from '../state/navigation.ts';
import type { Workspace } from '../state/workspace.ts';
import type { MenuEntry } from '../ui/menu.tsx';

/** What can be done with a project, in its menu and in the palette. */
export function projectEntries(workspace: Workspace, project: Project): MenuEntry[] {
  const { api, features, navigation, notices, projects } = workspace;
  // The first and last of these decide which step is disabled; a project that stands alone among
  // them can move neither way.
  const around = projects.around(project);
  const isHere = project.source === 'local';
  const edit = (kind: Editing['kind']) => () => navigation.editing.set({ kind, id: project.id });
  return [
    // What lies on another machine is looked at beside its threads.
    ...(isHere
      ? [
          { label: 'Scopes and branches', run: () => navigation.openProject(project.id, 'scopes') },
          ...features.all.flatMap(({ projectMenu }) => projectMenu?.(workspace, project) ?? []),
          {
            label: 'Open in editor',
            run: () => void notices.attempt(() => api.invoke('project:openInEditor', project.id)),
          },
        ]
      : []),
    { label: 'Rename', apart: isHere, run: edit('rename') },
    { label: 'Colour and icon…', run: edit('look') },
    { label: 'Settings…', run: edit('settings') },
    { label: project.pinned ? 'Unpin' : 'Pin', run: () => void projects.setPinned(project.id, !project.pinned) },
    { label: 'Move up', disabled: around[0]?.id === project.id, run: () => void projects.step(project, -1) },
    { label: 'Move down', disabled: around.at(-1)?.id === project.id, run: () => void projects.step(project, 1) },
    { label: 'Archive', apart: true, run: () => void projects.archive(project.id) },
    { label: 'Delete…', run: edit('delete') },
  ];
}
