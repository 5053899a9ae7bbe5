const SCHEME = 'appfile://';
/** A name that can exist nowhere: the shell answers every request for it. */
export const FILE_ORIGIN = 'https://files.reroruv.invalid';

/** The form of an `appfile:` address for frames and `fetch`, which know only the web's own schemes. */
export const toWebAddress = (url: string): string =>
  url.startsWith(SCHEME) ? `${FILE_ORIGIN}/${url.slice(SCHEME.length)}` : url;

/** The `appfile:` address behind either form; undefined for any other address. */
export function toAppFileAddress(url: string): string | undefined {
  if (url.startsWith(SCHEME)) return url;
  return url.startsWith(`${FILE_ORIGIN}/`) ? SCHEME + url.slice(FILE_ORIGIN.length + 1) : undefined;
}

/** A file of a project, of one of its scopes or of a thread's workspace. */
export interface TreeFile {
  projectId: string;
  path: string;
  scopeBucketId?: string;
  threadId?: string;
  /** Any text that changes with the file, such as its time of change: another address is loaded anew. */
  version?: string | number;
}

/** The address under which pages show a file: a picture, a document, sound or film. */
export function treeFileAddress({ projectId, path, scopeBucketId, threadId, version }: TreeFile): string {
  const place = threadId === undefined ? ['project', projectId] : ['thread', projectId, threadId];
  const query = new URLSearchParams({
    ...(scopeBucketId !== undefined && { scope: scopeBucketId }),
    ...(version !== undefined && { v: String(version) }),
  });
  const address = SCHEME + [...place, ...path.split('/')].map(encodeURIComponent).join('/');
  return query.size === 0 ? address : `${address}?${query.toString()}`;
}

/** The same for a file outside every project that the person opened or chose. */
export const standaloneFileAddress = (path: string): string => `${SCHEME}standalone/?path=${encodeURIComponent(path)}`;

/**
 * The address for a moment: a page draws a picture that it knows by its address again without asking whether the file has changed.
 * With a time, what an agent has changed since is left out.
 */
export const addressAt = (url: string, moment: string | number, time?: number): string =>
  url.startsWith(SCHEME) && !/[?&]v=/.test(url)
    ? `${url}${url.includes('?') ? '&' : '?'}v=${encodeURIComponent(moment)}${time === undefined ? '' : `&at=${time}`}`
    : url;
