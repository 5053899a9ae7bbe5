/*
 * Registers the studio with the app: a dock tab beside a thread, a project tab, actions on answers
 * and two commands. The views are imported lazily, so listing them here doesn't load their code.
 * Whatever leads to the full studio first checks that the project isn't one of the hidden
 * containers.
 */
import { HIDDEN_CONTAINER_PROJECT_IDS } from '../../lib/types/thread.ts';
import { callPanel } from '../dock/dock-focus.ts';
import type { Feature } from '../feature.ts';
import { hasThread } from '../state/conditions.ts';
import { later } from '../ui/later.tsx';
import { openStudio } from './open-studio.ts';

const isProject = (projectId: string): boolean => !HIDDEN_CONTAINER_PROJECT_IDS.includes(projectId);

/** What agents design and film: beside the thread, and all of it in the project. */
export const studio: Feature = {
  dockTabs: [
    {
      id: 'studio',
      name: 'Studio',
      about: 'Designs and films of the project',
      Panel: later(async () => (await import('./studio-panel.tsx')).StudioPanel),
      // An empty subject adds no fields to the address, so readStudioSubject falls back to designs
      // with no directory or screen.
      grow: (workspace, { projectId }) => openStudio(workspace, projectId, {}),
      canGrow: ({ projectId }) => isProject(projectId),
    },
  ],
  projectTabs: [
    { id: 'studio', name: 'Studio', Page: later(async () => (await import('./studio-page.tsx')).StudioPage) },
  ],
  AnswerActions: later(async () => (await import('./answer-link.tsx')).StudioLink, { ahead: true }),
  commands: [
    {
      title: 'Show the designs of this thread',
      also: 'studio screens design video film',
      when: hasThread,
      run: (workspace) => callPanel(workspace, 'studio'),
    },
    {
      title: 'Open the studio',
      also: 'designs videos films screens board history export cut',
      // Without a current thread the first hidden container's id stands in, which isProject
      // refuses. The command is then unavailable, and run can count on a thread.
      when: (workspace) => isProject(workspace.currentThread()?.projectId ?? HIDDEN_CONTAINER_PROJECT_IDS[0] ?? ''),
      run: (workspace) => openStudio(workspace, workspace.currentThread()?.projectId ?? '', {}),
    },
  ],
};
