import type { Thread } from '../types/thread.ts';
import { channel } from './channel.ts';

export const invokeRecordsContract = {
  'note:get': channel<(
    projectId: string, subject: string,
  ) => { threadId: string; body: string; createdAt: number; updatedAt: number } | null>(),
  'note:save': channel<(projectId: string, subject: string, body: string) => unknown>(),
  'note:delete': channel<(projectId: string, subject: string) => void>(),
  'note:listPresence': channel<() => { threadIds: string[]; tabIds: string[] }>(),
  'note:listSticky': channel<() => unknown>(),
  'note:getSticky': channel<(id: string) => unknown>(),
  'note:createSticky': channel<(appearance: unknown) => unknown>(),
  'note:updateSticky': channel<(id: string, appearance: unknown) => void>(),
  'note:saveStickyBody': channel<(id: string, body: string) => void>(),
  'note:deleteSticky': channel<(id: string) => void>(),
  'note:reorderSticky': channel<(ids: string[]) => void>(),
  'orchestration:dispatches': channel<(projectId: string, threadId: string) => Thread[]>(),
  'orchestration:initiators': channel<() => { threadId: string; count: number }[]>(),
  'receipt:read': channel<(projectId: string, threadId: string, scopeBucketId?: string, refresh?: boolean) => unknown>(),
};
