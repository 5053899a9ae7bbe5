/*
 * Opens the film page and turns its subject back into a place. Both sides must use the same three
 * field names; `URLSearchParams` escapes the values, and missing fields read as empty strings.
 */
import type { Workspace } from '../state/workspace.ts';
import type { WorkPlace } from '../studio/work-history.ts';

export const FILM_PAGE = 'film';

export function openFilm({ navigation }: Workspace, { projectId, threadId, directory }: WorkPlace): void {
  navigation.openPage(FILM_PAGE, new URLSearchParams({ projectId, threadId, directory }).toString());
}

export function readFilmPlace(subject: string | undefined): WorkPlace {
  const fields = new URLSearchParams(subject);
  const field = (name: string): string => fields.get(name) ?? '';
  return { projectId: field('projectId'), threadId: field('threadId'), directory: field('directory') };
}
