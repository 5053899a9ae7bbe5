import { APP_NAME, APP_SLUG } from '../../lib/brand.ts';
import { createNotifications } from '../../shell/notifications.ts';
import { showPlainMessage } from '../../shell/plain-message.ts';
import { SessionBus } from '../../shell/session-bus.ts';

/** For what no window can say: started by its icon, the program has no terminal either. */
export async function showDesktopNotice(title: string, body: string): Promise<void> {
  const sessionBus = new SessionBus();
  const notifications = createNotifications(sessionBus, { appName: APP_NAME, desktopEntry: APP_SLUG });
  if (!(await notifications.show({ title, body }))) showPlainMessage(`${title}\n\n${body}`);
  await sessionBus.close();
}
