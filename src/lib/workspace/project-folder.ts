import type { Project } from '../types/project.ts';

/** Whether the project's folder lies on this machine, and not on another of the user's. A container has none. */
export function hasFolderHere<Place extends Pick<Project, 'source' | 'path'>>(
  project: Place | null | undefined,
): project is Place {
  return project?.source === 'local' && project.path.trim() !== '';
}
