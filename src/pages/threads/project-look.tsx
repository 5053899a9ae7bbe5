/*
 * Ties the general look dialog to one project: it starts from the look that the project's mark is
 * drawn with and from the picture kept under id and icon, and hands what was chosen to the
 * projects store under the project's id.
 */
import type { Project } from '../../lib/types/project.ts';
import { useSelected } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { OwnLookDialog } from '../ui/own-look-dialog.tsx';
import { lookOf } from './project-mark.tsx';

/** Asks for the colour and the icon by which the reader knows a project. */
export function ProjectLook({ project, onClose }: { project: Project; onClose: () => void }) {
  const { projects } = useWorkspace();
  return (
    <OwnLookDialog
      name={project.name}
      look={lookOf(project)}
      stored={useSelected(projects.pictures, (pictures) => pictures.get(`${project.id}/${project.icon}`))}
      hasPicture={Boolean(project.icon)}
      onSave={(look, picture) => projects.changeLook(project.id, look, picture)}
      onClose={onClose}
    />
  );
}
