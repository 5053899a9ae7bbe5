import type { AppEvents } from '../../lib/ipc/events.ts';
import type { AppWindow, Windows } from '../../shell/index.ts';
import { sendToRenderer } from '../ipc/renderer-delivery.ts';

/** A short notice; with an `id` it can be withdrawn once its cause is gone. */
export type AppToast = AppEvents['app:toast'][0];

/** Raises notices in every open window. */
export class AppToasts {
  private readonly windows: { all(): readonly Pick<AppWindow, 'contents'>[] };

  constructor(windows: Pick<Windows, 'all'>) {
    this.windows = windows;
  }

  broadcastAppToast(toast: AppToast): void {
    for (const { contents } of this.windows.all()) sendToRenderer(contents, 'app:toast', toast);
  }

  dismissAppToast(id: string): void {
    for (const { contents } of this.windows.all()) sendToRenderer(contents, 'app:toast:dismiss', id);
  }
}
