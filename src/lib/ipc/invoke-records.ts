import type { StickyNote, StickyNoteAppearance, StickyNoteSummary, ThreadNote } from '../types/note.ts';
import type { RunReceipt } from '../types/run-receipt.ts';
import type { Thread } from '../types/thread.ts';
import { channel } from './channel.ts';

export const invokeRecordsContract = {
  /** The subject is a thread, or a tab in the project of the global browser. */
  'note:get': channel<(projectId: string, subject: string) => ThreadNote | null>(),
  'note:save': channel<(projectId: string, subject: string, body: string) => ThreadNote>(),
  'note:delete': channel<(projectId: string, subject: string) => void>(),
  /** Who has a note, the latest first. */
  'note:listPresence': channel<() => { threadIds: string[]; tabIds: string[] }>(),
  'note:listSticky': channel<() => StickyNoteSummary[]>(),
  'note:getSticky': channel<(id: string) => StickyNote | null>(),
  'note:createSticky': channel<(appearance: StickyNoteAppearance, body?: string) => StickyNote>(),
  'note:updateSticky': channel<(id: string, appearance: StickyNoteAppearance) => void>(),
  /** With its appearance, as another window may have deleted it. */
  'note:saveStickyBody': channel<(id: string, body: string, appearance: StickyNoteAppearance) => void>(),
  'note:deleteSticky': channel<(id: string) => void>(),
  /** All of them, in the order that the user gave them. */
  'note:reorderSticky': channel<(ids: string[]) => void>(),
  'orchestration:dispatches': channel<(projectId: string, threadId: string) => Thread[]>(),
  'orchestration:initiators': channel<() => { threadId: string; count: number }[]>(),
  'receipt:read':
    channel<(projectId: string, threadId: string, scopeBucketId?: string, refresh?: boolean) => RunReceipt>(),
};
