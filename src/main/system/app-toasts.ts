import type { AppEvents } from '../../lib/ipc/events.ts';
import { type EventTarget, sendToRenderer } from '../ipc/renderer-delivery.ts';

/** A short notice; with an `id` it can be withdrawn once its cause is gone. */
type AppToast = AppEvents['app:toast'][0];

interface OpenWindows {
  all(): readonly { contents: EventTarget }[];
}

/** Raises notices in every open window. */
export class AppToasts {
  readonly #windows: OpenWindows;

  constructor(windows: OpenWindows) {
    this.#windows = windows;
  }

  broadcastAppToast(toast: AppToast): void {
    for (const { contents } of this.#windows.all()) sendToRenderer(contents, 'app:toast', toast);
  }

  dismissAppToast(id: string): void {
    for (const { contents } of this.#windows.all()) sendToRenderer(contents, 'app:toast:dismiss', id);
  }
}
