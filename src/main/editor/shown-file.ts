import { stat } from 'node:fs/promises';
import { SAFE_ENTITY_ID } from '../../lib/validation.ts';
import type { ProjectFilesService, RemoteFile } from './project-files-service.ts';

export type ShownFile = { path: string } | { remote: RemoteFile };

type Files = Pick<
  ProjectFilesService,
  'resolveForExternalEditor' | 'resolveMountRoot' | 'remoteFileReader' | 'contentAt'
>;

/** The file of a project, a scope or a thread that an `appfile:` address names; with a time in the address, as it was then. */
export async function findShownFile(
  files: Files,
  { host, searchParams }: URL,
  names: string[],
): Promise<ShownFile | undefined> {
  const [projectId = '', ...rest] = names;
  const threadId = host === 'thread' ? (rest.shift() ?? '') : undefined;
  const path = rest.join('/');
  const scope = searchParams.get('scope') ?? undefined;
  if (path === '' || [projectId, threadId, scope].some((id) => id !== undefined && !SAFE_ENTITY_ID.test(id)))
    return undefined;
  const remote = threadId === undefined ? undefined : await files.remoteFileReader?.(projectId, threadId, path);
  if (remote) return { remote };
  const time = Number(searchParams.get('at'));
  // What is gone now may have been there then.
  const file = await files.resolveForExternalEditor(projectId, path, scope, threadId).catch((error: unknown) => {
    if (time === 0) throw error;
  });
  if (file && (time === 0 || (await stat(file)).ctimeMs <= time)) return { path: file };
  const root = await files.resolveMountRoot(projectId, scope, threadId);
  const content = await files.contentAt?.(projectId, root, path, time);
  if (content) return { remote: { size: content.length, read: async (offset) => content.subarray(offset) } };
  return file ? { path: file } : undefined;
}
