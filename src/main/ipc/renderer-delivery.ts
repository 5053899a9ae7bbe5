import { errorText } from '../../lib/error-text.ts';
import type { AppEvents, EventChannel } from '../../lib/ipc/events.ts';
import type { PageContents } from '../../shell/index.ts';
import { Logger } from '../base/logger.ts';

export type EventTarget = Pick<PageContents, 'send' | 'isDestroyed' | 'isCrashed' | 'isLoadingMainFrame'>;

/** Settles as soon as the page can hear. */
export async function hasLoaded(page: Pick<PageContents, 'isLoadingMainFrame' | 'onLoaded'>): Promise<void> {
  if (!page.isLoadingMainFrame()) return;
  await new Promise<void>((resolve) => {
    const stop = page.onLoaded(() => {
      stop();
      resolve();
    });
  });
}

/** How the shell says that the page, or its frame, went away between the questions and the send. */
const LIFECYCLE_ERROR = /destroyed|disposed|unreachable|not reachable/;

/**
 * Sends an event to one page and answers whether the shell took it. Never throws: a page may vanish at any moment,
 * and reads the current state when it loads again.
 */
export function sendToRenderer<Name extends EventChannel>(
  target: EventTarget | null | undefined,
  channel: Name,
  ...args: AppEvents[Name]
): boolean {
  if (!target) return false;
  try {
    if (target.isDestroyed() || target.isCrashed() || target.isLoadingMainFrame()) return false;
    target.send(channel, ...args);
    return true;
  } catch (error) {
    const message = errorText(error);
    if (!LIFECYCLE_ERROR.test(message.toLowerCase()))
      Logger.error('Renderer IPC delivery failed', { channel, error: message });
    return false;
  }
}
