const PREFIX = 'vantle:';

/** Stands in a scope's place for the checkout of a thread on a Vantle, in this folder if it is known. */
export function remoteScopeKey(vantleId: string, threadId: string, folder = ''): string {
  return `${PREFIX}${vantleId}/${threadId}${folder && `/${encodeURIComponent(folder)}`}`;
}

/** The same for all scopes that are one folder: threads can share one on a Vantle. */
export const folderKeyOf = (scopeBucketId: string): string =>
  scopeBucketId.startsWith(PREFIX) ? scopeBucketId.replace(/\/[^/]+(?=\/)/, '') : scopeBucketId;

export function parseRemoteScopeKey(value: unknown): { vantleId: string; threadId: string } | undefined {
  if (typeof value !== 'string' || !value.startsWith(PREFIX)) return undefined;
  const [vantleId, threadId] = value.slice(PREFIX.length).split('/');
  return vantleId && threadId ? { vantleId, threadId } : undefined;
}
