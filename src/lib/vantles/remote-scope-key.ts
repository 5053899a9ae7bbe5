const PREFIX = 'vantle:';

/** Stands in a scope's place for the checkout of a thread on a Vantle. */
export function remoteScopeKey(vantleId: string, threadId: string): string {
  return `${PREFIX}${vantleId}/${threadId}`;
}

export function parseRemoteScopeKey(value: unknown): { vantleId: string; threadId: string } | undefined {
  if (typeof value !== 'string' || !value.startsWith(PREFIX)) return undefined;
  const [vantleId, threadId] = value.slice(PREFIX.length).split('/');
  return vantleId && threadId ? { vantleId, threadId } : undefined;
}
