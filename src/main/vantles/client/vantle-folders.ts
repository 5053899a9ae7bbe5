/*
 * Walks a remote folder page by page and gathers its visible entries that are not plain files,
 * with the parent to step up to.
 */
import { posix, win32 } from 'node:path';
import type { VantleFolders } from '../../../lib/types/vantle.ts';
import { vantleFolder } from '../../../lib/vantles/layout.ts';
import type { VantleService } from './vantle-service.ts';

/** What lies in a folder there, for whoever looks for one. Links count: most of them lead to folders. */
export async function listVantleFolders(
  service: Pick<VantleService, 'probe' | 'workspace'>,
  vantleId: string,
  path: string,
): Promise<VantleFolders> {
  const { home } = await service.probe(vantleId);
  // The home's form picks the path rules of the Vantle, whatever this computer runs.
  const { join, dirname } = home.startsWith('/') ? posix : win32;
  // Joining '.' normalises the path and drops a trailing slash, so '/srv/' becomes '/srv'.
  const root = join(vantleFolder(home, path), '.');
  const folders: VantleFolders['folders'] = [];
  let after: string | undefined;
  do {
    const page = await service.workspace(vantleId, { operation: 'list', root, path: '', ...(after && { after }) });
    for (const { path: name, kind } of page.files)
      if (kind !== 'file' && !name.startsWith('.')) folders.push({ name, path: join(root, name) });
    after = page.after;
  } while (after !== undefined);
  // At the top dirname answers its own input, so '/' gets no parent.
  const parent = dirname(root);
  return { path: root, ...(parent !== root && { parent }), folders };
}
