import type { AttachmentScope } from '../../lib/ipc/page-api.ts';
import { DEFAULT_MIME_TYPE, mimeTypeForPath } from '../../lib/formats/mime-types.ts';
import { INBOX_PROJECT_ID, type Thread } from '../../lib/types/thread.ts';
import type { DraftFile } from '../state/drafts.ts';

export function scopeOf(thread: Thread): AttachmentScope {
  return {
    kind: thread.projectId === INBOX_PROJECT_ID ? 'chat' : 'project',
    projectId: thread.projectId,
    threadId: thread.id,
  };
}

export function draftFile(
  path: string,
  name = path.split(/[\\/]/).at(-1) ?? path,
  mime = '',
  size?: number,
): DraftFile {
  const [named = DEFAULT_MIME_TYPE] = mimeTypeForPath(name).split(';', 1);
  return {
    path,
    name,
    // Desktops take a `go.mod` for music and an `.mts` for a film.
    mime: named === DEFAULT_MIME_TYPE ? mime || named : named,
    ...(size !== undefined && { size }),
  };
}

/** A pasted text of this size would push everything else out of a message; it goes along as a file. */
export const isLongText = (text: string): boolean =>
  text.trim() !== '' && (text.length > 8_000 || text.split('\n', 101).length > 100);

/** Where the picture, video or sound lies that is dragged out of a web page. */
export function draggedMedia(data: DataTransfer): string | undefined {
  const markup = new DOMParser().parseFromString(data.getData('text/html'), 'text/html');
  return markup.querySelector<HTMLImageElement | HTMLMediaElement>('img[src], video[src], audio[src]')?.src;
}
