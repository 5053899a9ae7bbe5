/*
 * Builds the one notification service from the core's parts and ties it to the core. Calls from
 * pages, thread broadcasts, temporary chats and three hooks lead into that instance, and its start
 * and stop are queued with the core's own.
 */
import type { Core } from '../core/core.ts';
import { NotificationService } from './notification-service.ts';

/** Tells the user what agents want of them, also when another program is in front. */
export function installNotifications(core: Core): NotificationService {
  const notifications = new NotificationService({
    storage: core.storage,
    database: core.database,
    windows: core.shell.windows,
    native: core.desktopNotifications,
    // NotificationAttention ignores what setBadge returns, so a rejection has to end here or it
    // would go unhandled.
    setBadge: (count) => core.setBadge(count).catch(() => undefined),
    openLink: (url) => core.external.open(url),
    onClick: (click) => void core.revealAndSend('notification:threadClicked', click),
  });
  notifications.register(core.ipc);
  core.threadBroadcast.setNotificationService(notifications);
  core.chatEngine.state.notifyTemporaryChat = (...chat) => notifications.notifyTemporaryChat(...chat);
  core.hooks.threadDeleted.add((_projectId, threadId) => notifications.forgetThread(threadId));
  core.hooks.archiveChanged.add(() => notifications.archiveChanged());
  core.hooks.windowReleased.add(() => notifications.remindOfQuestions());
  core.onStart('services', 'notifications', () => notifications.start());
  core.onQuit('before', 'notifications', () => notifications.stop());
  return notifications;
}
