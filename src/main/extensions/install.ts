/*
 * Binds the core and the notifications first, and loads the extensions' own module only when a
 * browser is handed over.
 */
import type { BrowserService } from '../browser/browser-service.ts';
import type { Core } from '../core/core.ts';
import type { NotificationService } from '../notifications/notification-service.ts';

/** Extensions start with the browser, before its first page. */
export const extensionsFor =
  (core: Core, notifications: NotificationService | undefined) =>
  async (browser: BrowserService): Promise<void> => {
    (await import('./start-extensions.ts')).startExtensions(core, browser, notifications);
  };
