import type { AuthoredWorkPlacement } from '../../design/roots/work-places.ts';
import { videoFolder } from '../files/video-paths.ts';
import type { Video } from '../video.ts';

/** Whose film it is. */
export interface FilmOwner {
  projectId: string;
  threadId: string;
}

export interface FilmFolder {
  placement: AuthoredWorkPlacement;
  /** Canonical. */
  folder: string;
}

/** Finds a composition by any name for it, and refuses one that a link leads out of its checkout. */
export async function findFilm({ studio }: Video, owner: FilmOwner, directory: string): Promise<FilmFolder> {
  const placement = await studio.work.sessions.place(owner, 'video', directory);
  return { placement, folder: await videoFolder(placement.root.path, placement.relative) };
}
