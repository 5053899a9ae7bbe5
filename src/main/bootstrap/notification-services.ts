/*
 * Builds the notification service, connects it and then starts it. The badge and the native
 * notifications share one session bus, a click goes through `revealAndSend` to the page, and chats
 * reach the service through the broadcast and the engine's state. `start` comes last, when
 * handlers and hooks are in place.
 */
import { APP_NAME, APP_SLUG } from '../../lib/brand.ts';
import { createBadge } from '../../shell/badge.ts';
import type { External } from '../../shell/external.ts';
import type { Shell } from '../../shell/index.ts';
import { createNotifications } from '../../shell/notifications.ts';
import type { SessionBus } from '../../shell/session-bus.ts';
import { NotificationService } from '../notifications/notification-service.ts';
import type { MainWindow } from './main-window.ts';
import type { Services } from './services.ts';
import type { ShutdownPipeline } from './shutdown.ts';

interface NotificationServicesOptions {
  shell: Pick<Shell, 'windows'>;
  external: External;
  sessionBus: SessionBus;
  services: Pick<Services, 'chatEngine' | 'database' | 'ipc' | 'storage' | 'threadBroadcast'>;
  mainWindow: Pick<MainWindow, 'revealAndSend'>;
  pipeline: ShutdownPipeline;
}

/** Tells the user what agents want of them, also when another program is in front. */
export async function startNotifications({
  shell,
  external,
  sessionBus,
  services,
  mainWindow,
  pipeline,
}: NotificationServicesOptions): Promise<void> {
  const { chatEngine, database, ipc, storage, threadBroadcast } = services;
  const badge = createBadge(sessionBus, { desktopEntry: APP_SLUG });
  const notifications = new NotificationService({
    storage,
    database,
    windows: shell.windows,
    native: createNotifications(sessionBus, { appName: APP_NAME, desktopEntry: APP_SLUG }),
    // A rejection from the badge ends here, so the service sees the call succeed with undefined.
    setBadge: (count) => badge.set(count).catch(() => undefined),
    openLink: (url) => external.open(url),
    onClick: (click) => void mainWindow.revealAndSend('notification:threadClicked', click),
  });
  notifications.register(ipc);
  // Added before `start` is awaited, so the stop step is there for a quit during the start and
  // stays there if the start fails.
  pipeline.add('before', 'notifications', () => notifications.stop());
  threadBroadcast.setNotificationService(notifications);
  chatEngine.state.notifyTemporaryChat = (...chat) => notifications.notifyTemporaryChat(...chat);
  await notifications.start();
}
