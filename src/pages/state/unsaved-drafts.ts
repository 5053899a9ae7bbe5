const PREFIX = 'unsaved-draft/';

export interface UnsavedDraft {
  projectId: string;
  threadId: string;
  /** Null for a draft that was emptied. */
  json: string | null;
}

// The browser holds a window's session storage in its own memory: it outlives a reload and a crash of the page, and needs no disk.

export function keepUnsaved({ projectId, threadId, json }: UnsavedDraft): void {
  try {
    sessionStorage.setItem(`${PREFIX}${projectId}/${threadId}`, json ?? '');
  } catch {
    // It is too long to be kept, and an older one must not come back in its place.
    forgetUnsaved(projectId, threadId);
  }
}

export function forgetUnsaved(projectId: string, threadId: string): void {
  sessionStorage.removeItem(`${PREFIX}${projectId}/${threadId}`);
}

/** What the page before this one left behind. */
export function readUnsaved(): UnsavedDraft[] {
  return Object.keys(sessionStorage)
    .filter((key) => key.startsWith(PREFIX))
    .map((key) => {
      const [projectId = '', threadId = ''] = key.slice(PREFIX.length).split('/');
      return { projectId, threadId, json: sessionStorage.getItem(key) || null };
    });
}
