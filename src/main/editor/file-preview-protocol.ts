/*
 * Turns each `appfile:` request into a file and its preview type, then hands both to the local or
 * the remote server function. The host of the address chooses the lookup, and each lookup yields
 * nothing when the name has no preview type or the file may not be shown. Failures thrown on the
 * way are caught in one place and end as not found, so lookups may simply reject. The media server
 * is created here and passed along for local files, and the caller receives it to stop it.
 */
import { realpath } from 'node:fs/promises';
import { join, sep } from 'node:path';
import { previewTypeForPath } from '../../lib/previews/preview-types.ts';
import type { PreviewType } from '../../lib/previews/preview-types.ts';
import { SAFE_ENTITY_ID } from '../../lib/validation.ts';
import type { Protocol } from '../../shell/index.ts';
import { Logger } from '../base/logger.ts';
import { MediaServer } from './media-server.ts';
import { notFound, serveLocalFile, serveRemoteFile } from './serve-preview.ts';
import { findShownFile, type ShownFile } from './shown-file.ts';

export interface FilePreviewOptions {
  protocol: Protocol;
  configRoot: string;
  /** Waits until the app has opened its stores; fails when it gave up. */
  projectFiles(): Promise<Parameters<typeof findShownFile>[0]>;
  /** The canonical paths that the operating system has handed to the app. */
  openedPaths(): readonly { path: string }[];
  /** The canonical path of a file that pages may see; fails for any other. */
  resolveScopedPath(path: string): Promise<string>;
}

/**
 * Holds either a local `path` or a `remote` reader besides the type; `answer` tells them apart by
 * whether `remote` is there.
 */
type Found = { type: PreviewType } & ShownFile;

/**
 * Answers the `appfile:` addresses through which pages show pictures, documents, sound and film. An address names the project,
 * thread or grant that lets the page see the file; whatever is not served is not found.
 */
export function installFilePreviewProtocol(options: FilePreviewOptions): MediaServer {
  const mediaServer = new MediaServer();
  options.protocol.handle('appfile', async (request) => {
    const began = performance.now();
    const url = new URL(request.url);
    // The page learns nothing of the cause. A failed start of the app is expected to hit many
    // requests, so it goes to the development log and not to the errors.
    const response = await answer(options, mediaServer, url, request).catch((error: unknown) => {
      if (error instanceof Error && error.name === 'BootUnavailableError')
        Logger.dev('appfile preview skipped:', error.message);
      else Logger.error('appfile protocol request failed:', error);
      return notFound();
    });
    Logger.dev('appfile request', {
      host: url.host,
      status: response.status,
      ms: Math.round(performance.now() - began),
    });
    return response;
  });
  return mediaServer;
}

async function answer(
  options: FilePreviewOptions,
  mediaServer: MediaServer,
  url: URL,
  request: Request,
): Promise<Response> {
  const found = await find(options, url);
  if (!found) return notFound();
  return 'remote' in found
    ? serveRemoteFile(found.remote, found.type, request)
    : serveLocalFile(mediaServer, found.path, found.type, request);
}

async function find(options: FilePreviewOptions, url: URL): Promise<Found | undefined> {
  const segments = decodeSegments(url.pathname);
  if (!segments) return undefined;
  switch (url.host) {
    case 'project':
    case 'thread':
      return findInTree(options, url, segments);
    case 'standalone':
      return findStandalone(options, url);
    case 'attachment':
      return findAttachment(options, url, segments);
    default:
      return undefined;
  }
}

async function findInTree(options: FilePreviewOptions, url: URL, names: string[]): Promise<Found | undefined> {
  // Judged by the last segment before the stores are awaited, so a name that cannot be previewed
  // is answered without waiting for them.
  const type = previewTypeForPath(names.at(-1) ?? '', url.searchParams.get('mime'));
  if (!type) return undefined;
  const found = await findShownFile(await options.projectFiles(), url, names);
  return found && { type, ...found };
}

async function findStandalone(
  { openedPaths, resolveScopedPath }: FilePreviewOptions,
  { searchParams }: URL,
): Promise<Found | undefined> {
  const named = searchParams.get('path') ?? '';
  // An empty `name` counts as absent, and the path then decides the type.
  const type = previewTypeForPath(searchParams.get('name') || named, searchParams.get('mime'));
  if (!type || named === '') return undefined;
  const path = await realpath(named).catch(() => undefined);
  if (path === undefined) return undefined;
  // Links are resolved first because both lists hold canonical paths. When the system did not hand
  // over the file, `resolveScopedPath` decides, and its rejection becomes not found.
  return { type, path: openedPaths().some((opened) => opened.path === path) ? path : await resolveScopedPath(path) };
}

async function findAttachment(
  { configRoot }: FilePreviewOptions,
  { searchParams }: URL,
  [projectId = '', id = '', ...rest]: string[],
): Promise<Found | undefined> {
  const type = previewTypeForPath(searchParams.get('name') ?? '', searchParams.get('mime'));
  // The ids become folder names below, so they are checked before any path is built. A third
  // segment is refused, not ignored.
  if (!type || rest.length > 0 || !SAFE_ENTITY_ID.test(projectId) || !SAFE_ENTITY_ID.test(id)) return undefined;
  const folder = join(configRoot, 'projects', projectId, 'spec-context/attachments');
  const path = join(folder, id);
  // Resolved together so that a link in the folder's own path does not count as leaving it, while
  // a link inside it that points elsewhere does.
  const [canonicalFolder, canonicalPath] = await Promise.all(
    [folder, path].map((each) => realpath(each).catch(() => undefined)),
  );
  // The separator keeps a neighbour such as 'attachments-old' from matching. If the folder cannot
  // be resolved, the prefix begins with the word 'undefined', which no absolute path does.
  return canonicalPath?.startsWith(`${canonicalFolder}${sep}`) ? { type, path } : undefined;
}

function decodeSegments(path: string): string[] | undefined {
  try {
    // Split before decoding, so that an encoded slash stays inside its segment: '/p/a%2Fb' gives
    // 'p' and 'a/b'. Empty segments are dropped.
    return path.split('/').filter(Boolean).map(decodeURIComponent);
  } catch {
    // `decodeURIComponent` throws on a malformed sequence such as `%ff`.
    return undefined;
  }
}
