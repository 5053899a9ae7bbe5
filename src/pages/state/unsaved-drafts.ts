import { parseRecord } from '../../lib/formats/parse-json.ts';
import { isRecord } from '../../lib/validation.ts';
import { UnheardFile } from './unheard-file.ts';

const PREFIX = 'unsaved-draft/';

export interface UnsavedDraft {
  projectId: string;
  threadId: string;
  /** Null for a draft that was emptied. */
  json: string | null;
  /** The words that it was written on, as long as that is known. */
  known?: object | undefined;
  /** Messages that are on their way no more, which the main process has not been told. */
  settled: readonly string[];
}

// The browser holds a window's session storage in its own memory: it outlives a reload and a crash of the page, and needs no disk.

export function keepUnsaved({ projectId, threadId, json, known, settled }: UnsavedDraft): void {
  const key = `${PREFIX}${projectId}/${threadId}`;
  try {
    sessionStorage.setItem(key, JSON.stringify({ json, known, settled }));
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
    const { json, known, settled } = parseRecord(sessionStorage.getItem(key) ?? '') ?? {};
    return {
      projectId,
      threadId,
      json: typeof json === 'string' ? json : null,
      ...(isRecord(known) && { known }),
      settled: Array.isArray(settled) ? settled.map(String) : [],
    };
  });
}

export const unsavedDraftsFile = (): UnheardFile =>
  new UnheardFile('unsaved-drafts.json', () =>
    Object.fromEntries(Object.entries(sessionStorage).filter(([key]) => key.startsWith(PREFIX))),
  );

/** What the browser before this one left behind goes where a page that is loaded again finds it. */
export async function restoreUnsaved(file: UnheardFile): Promise<void> {
  for (const [key, draft] of Object.entries(await file.read()))
    if (sessionStorage.getItem(key) === null) sessionStorage.setItem(key, String(draft));
}
