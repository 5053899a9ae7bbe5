/*
 * Serves two kinds of notes to pages: the one note that belongs to a thread or browser tab, and
 * the free sticky notes. For the first kind, validateNoteSubject decides from the project id which
 * of the two is meant, the handler picks the matching repository method, and a save or delete is
 * then announced to all windows. Sticky notes are checked for appearance and body and go to the
 * repository without such an announcement.
 */
import { isBrowserTabId } from '../../lib/browser/tab-id.ts';
import { sanitizeCustomSvg } from '../../lib/workspace/custom-svg.ts';
import { generateId } from '../../lib/ids.ts';
import { MAX_STICKY_TITLE, type StickyNote, type StickyNoteAppearance, type ThreadNote } from '../../lib/types/note.ts';
import { GLOBAL_BROWSER_PROJECT_ID, type Thread } from '../../lib/types/thread.ts';
import { isRecord, validateBoundedString, validateEntityId, validateStringList } from '../../lib/validation.ts';
import type { Windows } from '../../shell/index.ts';
import type { NoteRepo } from '../database/repositories/note-repo.ts';
import { sendToRenderer } from '../ipc/renderer-delivery.ts';
import type { TrustedIpcMain } from '../ipc/trusted-ipc-main.ts';

interface NoteHandlerContext {
  ipc: Pick<TrustedIpcMain, 'handle'>;
  shell: { windows: Pick<Windows, 'all'> };
  notes: NoteRepo;
  threadManager: { getThread(projectId: string, threadId: string): Promise<Thread | undefined> };
}

/**
 * What a note hangs on. subjectId is a tab id when browserTab is true and a thread id otherwise,
 * so the two must be read together.
 */
interface NoteSubject {
  projectId: string;
  subjectId: string;
  browserTab: boolean;
}

const MAX_BODY = 200_000;
const MAX_ICON = 64;
const MAX_SVG = 65_536;
const MAX_IMAGE_PATH = 4_096;

export function registerNotesHandlers({ ipc, shell, notes, threadManager }: NoteHandlerContext): void {
  // Goes to each window, including the one that made the change. It carries whether a note is
  // present, not its text.
  const announce = ({ projectId, subjectId }: NoteSubject, present: boolean): void => {
    for (const { contents } of shell.windows.all())
      sendToRenderer(contents, 'note:changed', projectId, subjectId, present);
  };
  // Used where something is changed: a thread must exist, or the call rejects. A tab is checked by
  // the form of its id alone.
  const requireSubject = async (...ids: unknown[]): Promise<NoteSubject> => {
    const subject = validateNoteSubject(...ids);
    if (!subject.browserTab && !(await threadManager.getThread(subject.projectId, subject.subjectId)))
      throw new Error('Thread not found');
    return subject;
  };
  // Gives a tab's note the shape of a thread's note, with the tab id in threadId, so pages handle
  // one form.
  const read = ({ subjectId, browserTab }: NoteSubject): ThreadNote | undefined => {
    if (!browserTab) return notes.get(subjectId);
    const note = notes.getForBrowserTab(subjectId);
    return note && { threadId: note.tabId, body: note.body, createdAt: note.createdAt, updatedAt: note.updatedAt };
  };

  // Reading the note of an unknown thread gives null, where saving or deleting it throws.
  ipc.handle('note:get', async (_event, ...ids) => {
    const subject = validateNoteSubject(...ids);
    if (!subject.browserTab && !(await threadManager.getThread(subject.projectId, subject.subjectId))) return null;
    return read(subject) ?? null;
  });
  ipc.handle('note:save', async (_event, projectId, subjectId, text) => {
    const subject = await requireSubject(projectId, subjectId);
    const updatedAt = Date.now();
    // Keeps the creation time of an existing note; a first save uses the same instant for both
    // times.
    const note = {
      body: validateBoundedString(text, 'Note body', 0, MAX_BODY),
      createdAt: read(subject)?.createdAt ?? updatedAt,
      updatedAt,
    };
    if (subject.browserTab) notes.upsertForBrowserTab({ tabId: subject.subjectId, ...note });
    else notes.upsert({ threadId: subject.subjectId, ...note });
    announce(subject, true);
    return { threadId: subject.subjectId, ...note };
  });
  ipc.handle('note:delete', async (_event, ...ids) => {
    const subject = await requireSubject(...ids);
    if (subject.browserTab) notes.deleteForBrowserTab(subject.subjectId);
    else notes.delete(subject.subjectId);
    announce(subject, false);
  });
  ipc.handle('note:listPresence', () => ({ threadIds: notes.listThreadIds(), tabIds: notes.listBrowserTabIds() }));

  const noteId = (value: unknown): string => validateEntityId(value, 'Sticky note ID');
  ipc.handle('note:listSticky', () => notes.listStickyNotesViaWorker());
  ipc.handle('note:getSticky', async (_event, id) => (await notes.getStickyNoteViaWorker(noteId(id))) ?? null);
  // Validates both parts before a note exists, so bad input throws before the repository is
  // called. Creating and saving a body share it; they differ in whether the id is new or comes
  // from the page.
  const stickyNote = (id: string, appearance: unknown, body: unknown): StickyNote => {
    const now = Date.now();
    return {
      id,
      ...validateStickyNoteAppearance(appearance),
      body: validateBoundedString(body, 'Note body', 0, MAX_BODY),
      createdAt: now,
      updatedAt: now,
    };
  };
  // An omitted body becomes an empty one, which the lower bound of 0 allows.
  ipc.handle('note:createSticky', async (_event, appearance, body = '') => {
    const note = stickyNote(generateId(), appearance, body);
    await notes.createStickyNote(note);
    return note;
  });
  ipc.handle('note:updateSticky', (_event, id, appearance) =>
    notes.updateStickyNoteAppearance(noteId(id), validateStickyNoteAppearance(appearance), Date.now()),
  );
  ipc.handle('note:saveStickyBody', (_event, id, body, appearance) =>
    notes.saveStickyNoteBody(stickyNote(noteId(id), appearance, body)),
  );
  ipc.handle('note:deleteSticky', (_event, id) => notes.deleteStickyNote(noteId(id)));
  ipc.handle('note:reorderSticky', (_event, ids) =>
    notes.reorderStickyNotes(validateStringList(ids, 'Sticky note order')),
  );
}

/** One panel of the pages serves threads and tabs, so both come in the same place. */
export function validateNoteSubject(project?: unknown, subject?: unknown): NoteSubject {
  const projectId = validateEntityId(project, 'Project ID');
  if (projectId !== GLOBAL_BROWSER_PROJECT_ID)
    return { projectId, subjectId: validateEntityId(subject, 'Thread ID'), browserTab: false };
  if (!isBrowserTabId(subject)) throw new TypeError('Browser tab ID is invalid');
  return { projectId, subjectId: subject, browserTab: true };
}

/**
 * Builds a new object from the five known fields, so extra ones sent by a page are dropped. Null
 * means that an icon, drawing or picture is not set and skips its check; title and colour are
 * required.
 */
export function validateStickyNoteAppearance(value: unknown): StickyNoteAppearance {
  if (!isRecord(value)) throw new TypeError('Sticky note appearance is invalid');
  const { title, color, iconType, customSvg, imagePath } = value;
  const appearance = {
    title: validateBoundedString(title, 'Sticky note title', 1, MAX_STICKY_TITLE),
    iconType: iconType === null ? null : validateBoundedString(iconType, 'Sticky note icon', 1, MAX_ICON),
    customSvg:
      customSvg === null ? null : sanitizeCustomSvg(validateBoundedString(customSvg, 'Sticky note SVG', 1, MAX_SVG)),
    imagePath:
      imagePath === null ? null : validateBoundedString(imagePath, 'Sticky note image path', 1, MAX_IMAGE_PATH),
    color: validateBoundedString(color, 'Sticky note colour', 7, 7),
  };
  // The bounds above fix the length at 7, and this fixes the form: "#1a2B3c" passes, while
  // "#12345g" does not.
  if (!/^#[0-9a-f]{6}$/i.test(appearance.color)) throw new TypeError('Sticky note colour is invalid');
  // An icon name may hold letters, digits and hyphens, so one with a slash, dot or blank is
  // refused.
  if (appearance.iconType !== null && !/^[A-Za-z0-9-]+$/.test(appearance.iconType))
    throw new TypeError('Sticky note icon is invalid');
  return appearance;
}
