import { channel } from './channel.ts';

export const invokeNotificationContract = {
  'notification:test': channel<() => unknown>(),
  'notification:getPermissionStatus': channel<() => unknown>(),
  'notification:openSettings': channel<() => boolean>(),
  'notification:listInbox': channel<() => { notifications: unknown[]; dismissed: unknown[] }>(),
  'notification:dismissInbox': channel<(id: string) => void>(),
  'notification:dismissInboxForThread': channel<(projectId: string, threadId: string) => void>(),
  'notification:clearInbox': channel<(family?: 'project' | 'chat' | 'assistant') => void>(),
};
