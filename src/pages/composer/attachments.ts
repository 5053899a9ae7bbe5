import type { AttachmentScope } from '../../lib/ipc/page-api.ts';
import { INBOX_PROJECT_ID, type Thread } from '../../lib/types/thread.ts';
import type { DraftFile } from '../state/drafts.ts';

export function scopeOf(thread: Thread): AttachmentScope {
  return { kind: thread.projectId === INBOX_PROJECT_ID ? 'chat' : 'project', projectId: thread.projectId, threadId: thread.id };
}

const TYPES: Record<string, string> = {
  png: 'image/png', jpg: 'image/jpeg', jpeg: 'image/jpeg', gif: 'image/gif', webp: 'image/webp', svg: 'image/svg+xml',
  pdf: 'application/pdf', json: 'application/json', md: 'text/markdown', csv: 'text/csv', html: 'text/html', txt: 'text/plain', log: 'text/plain',
};

export function draftFile(path: string, name = path.split(/[\\/]/).at(-1) ?? path, mime = '', size?: number): DraftFile {
  const ending = name.split('.').at(-1)?.toLowerCase() ?? '';
  return { path, name, mime: mime || (TYPES[ending] ?? 'application/octet-stream'), ...(size !== undefined && { size }) };
}
