/*
 * Shows an error toast when told of a full disk, then looks at the folder at intervals and
 * dismisses the toast once there is room.
 */
import { APP_NAME } from '../../lib/brand.ts';
import { hasRoom } from '../base/disk-space.ts';
import type { AppToasts } from '../system/app-toasts.ts';

const NOTICE = 'disk-full';
const LOOK_MS = 5_000;

/** Stands for as long as it is true. */
export class FullDiskNotice {
  readonly #folder: string;
  readonly #toasts: AppToasts;
  #looking: NodeJS.Timeout | undefined;

  constructor(folder: string, toasts: AppToasts) {
    this.#folder = folder;
    this.#toasts = toasts;
  }

  tell(): void {
    const message = `The disk is full, and ${APP_NAME} can't save what you do. Free some space.`;
    this.#toasts.broadcastAppToast({ id: NOTICE, type: 'error', message });
    // Telling again shows the toast anew but keeps the one interval.
    this.#looking ??= setInterval(() => this.#look(), LOOK_MS).unref();
  }

  #look(): void {
    if (!hasRoom(this.#folder)) return;
    clearInterval(this.#looking);
    // Without this, the next `tell` would start no interval.
    this.#looking = undefined;
    this.#toasts.dismissAppToast(NOTICE);
  }
}
