import { keepText, keysFrom } from './kept-texts.ts';

const PREFIX = 'unsaved-draft/';

export interface UnsavedDraft {
  projectId: string;
  threadId: string;
  /** Null for a draft that was emptied. */
  json: string | null;
}

// The browser holds a window's session storage in its own memory: it outlives a reload and a crash of the page, and needs no disk.

export function keepUnsaved({ projectId, threadId, json }: UnsavedDraft): void {
  keepText(sessionStorage, `${PREFIX}${projectId}/${threadId}`, json ?? '');
}

export function forgetUnsaved(projectId: string, threadId: string): void {
  sessionStorage.removeItem(`${PREFIX}${projectId}/${threadId}`);
}

/** What the page before this one left behind. */
export function readUnsaved(): UnsavedDraft[] {
  return keysFrom(sessionStorage, PREFIX).map((key) => {
    const [projectId = '', threadId = ''] = key.slice(PREFIX.length).split('/');
    return { projectId, threadId, json: sessionStorage.getItem(key) || null };
  });
}
