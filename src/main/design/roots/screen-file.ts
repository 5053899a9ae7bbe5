import { realpath } from 'node:fs/promises';
import { join } from 'node:path';
import type { AuthoredWorkKind } from '../../../lib/types/thread.ts';
import type { UnknownRecord } from '../../../lib/validation.ts';
import { isInside } from '../../base/contained-path.ts';
import { resolveServedEntry, type ServedEntry } from './served-folder.ts';
import type { AuthoredWorkPlacement, WorkOwner, WorkPlaces } from './work-places.ts';

/** A page of a design or video that an agent names by folder and entry. */
export interface ScreenFile {
  place: AuthoredWorkPlacement;
  page: ServedEntry;
  entry: string;
  /** Canonical. */
  path: string;
}

/** Refuses a page that lies outside its folder, also behind a link. */
export async function findScreenFile(
  places: Pick<WorkPlaces, 'find'>,
  owner: WorkOwner,
  kind: AuthoredWorkKind,
  input: UnknownRecord,
): Promise<ScreenFile> {
  const place = await places.find(owner, kind, input['directory']);
  const page = resolveServedEntry(place.absolute, input['entry']);
  if (!page) throw new TypeError('entry is required');
  const entry = page.segments.join('/');
  const [folder, path] = await Promise.all([realpath(place.absolute), realpath(join(place.absolute, entry))]);
  if (!isInside(folder, path)) throw new Error(`"${entry}" is not a page of this folder`);
  return { place, page, entry, path };
}
