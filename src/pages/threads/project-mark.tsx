/*
 * Derives how a project looks and draws it, with its picture read from a map in the projects store
 * that loading fills.
 */
import { useEffect } from 'react';
import { pickColorForSeed } from '../../lib/workspace/project-colors.ts';
import type { Project } from '../../lib/types/project.ts';
import { useSelected } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { LookMark, type Look } from '../ui/look-mark.tsx';

/**
 * The default applies where no colour is stored, so such a project may change its colour with its
 * name.
 */
export function lookOf({ name, color = pickColorForSeed(name), iconType, customSvg }: Project): Look {
  return { color, ...(iconType && { iconType }), ...(customSvg && { customSvg }) };
}

export function ProjectMark({ project }: { project: Project }) {
  const { projects } = useWorkspace();
  const picture = useSelected(projects.pictures, (pictures) => pictures.get(`${project.id}/${project.icon}`));
  // Runs after the render, so the mark can appear without its picture first.
  useEffect(() => {
    void projects.loadPicture(project);
  }, [projects, project]);
  return <LookMark look={lookOf(project)} picture={picture} />;
}
