const PREFIX = 'unsaved-draft/';

export interface UnsavedDraft {
  projectId: string;
  threadId: string;
  /** Null for a draft that was emptied. */
  json: string | null;
}

// The browser holds a window's session storage in its own memory: it outlives a reload and a crash of the page, and needs no disk.

export function keepUnsaved({ projectId, threadId, json }: UnsavedDraft): void {
  const key = `${PREFIX}${projectId}/${threadId}`;
  try {
    sessionStorage.setItem(key, json ?? '');
  } catch {
    // It is too long to be kept, and an older one must not come back in its place.
    sessionStorage.removeItem(key);
  }
}

export function forgetUnsaved(projectId: string, threadId: string): void {
  sessionStorage.removeItem(`${PREFIX}${projectId}/${threadId}`);
}

/** What the page before this one left behind. */
export function readUnsaved(): UnsavedDraft[] {
  const keys = Object.keys(sessionStorage).filter((key) => key.startsWith(PREFIX));
  return keys.map((key) => {
    const [projectId = '', threadId = ''] = key.slice(PREFIX.length).split('/');
    return { projectId, threadId, json: sessionStorage.getItem(key) || null };
  });
}
