import { useState } from 'react';
import type { Project } from '../../lib/types/project.ts';
import { pickIconFile, type IconFile } from '../state/icon-file.ts';
import { useSelected } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { LookDialog } from '../ui/look-dialog.tsx';
import { lookOf } from './project-mark.tsx';

/** Asks for the colour and the icon by which the reader knows a project. */
export function ProjectLook({ project, onClose }: { project: Project; onClose: () => void }) {
  const { api, projects, notices } = useWorkspace();
  const stored = useSelected(projects.pictures, (pictures) => pictures.get(`${project.id}/${project.icon}`));
  const [look, setLook] = useState(lookOf(project));
  const [picked, setPicked] = useState<IconFile | 'stored' | null>(project.icon ? 'stored' : null);
  const picture = picked === 'stored' ? stored : picked && 'address' in picked ? picked.address : undefined;
  const choose = () =>
    void notices.attempt(async () => {
      const file = await pickIconFile(api);
      if (!file) return;
      setPicked(file);
      setLook(({ color }) => ('customSvg' in file ? { color, customSvg: file.customSvg } : { color }));
    });
  const save = () =>
    projects.changeLook(
      project.id,
      { color: look.color, iconType: look.iconType ?? null, customSvg: look.customSvg ?? null },
      picked === 'stored' ? undefined : picked && 'picture' in picked ? picked.picture : null,
    );
  return (
    <LookDialog
      name={project.name}
      look={look}
      picture={picture}
      onChange={(next) => {
        if (next.color === look.color) setPicked(null);
        setLook(next);
      }}
      onSave={save}
      onClose={onClose}
    >
      <button type="button" className="quiet" onClick={choose}>
        Use a picture or an SVG…
      </button>
    </LookDialog>
  );
}
