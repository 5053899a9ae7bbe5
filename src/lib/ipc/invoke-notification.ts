/*
 * Declares the request channels for notifications: one to test them, two for the system's
 * permission and its settings, and the rest to list and empty an inbox.
 */
import type {
  NotificationFamily,
  NotificationInbox,
  NotificationPermission,
  NotificationTestResult,
} from '../types/notification.ts';
import { channel } from './channel.ts';

/**
 * `family` may be left out, and `void` answers carry no new inbox.
 */
export const invokeNotificationContract = {
  'notification:test': channel<() => NotificationTestResult>(),
  'notification:getPermissionStatus': channel<() => NotificationPermission>(),
  /** False where the system has no such settings to open. */
  'notification:openSettings': channel<() => boolean>(),
  'notification:listInbox': channel<() => NotificationInbox>(),
  'notification:dismissInbox': channel<(id: string) => void>(),
  'notification:dismissInboxForThread': channel<(projectId: string, threadId: string) => void>(),
  'notification:clearInbox': channel<(family?: NotificationFamily) => void>(),
};
