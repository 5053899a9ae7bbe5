import { APP_NAME } from '../../lib/brand.ts';
import type { UpdaterStatus } from '../../lib/types/updater.ts';
import type { MenuItem } from '../../shell/menu-item.ts';
import type { Notifications } from '../../shell/notifications.ts';
import { Logger } from '../base/logger.ts';

export type BackgroundUpdaterStatus = Pick<UpdaterStatus, 'canAutoUpdate' | 'state'> & Partial<UpdaterStatus>;

export interface BackgroundUpdater {
  /** Checks, downloads, installs and starts again, without a window. */
  updateInBackground(): Promise<unknown>;
  status(): BackgroundUpdaterStatus;
  onStatusChange(listener: (status: BackgroundUpdaterStatus) => void): () => void;
}

/** The line of the tray's menu that tells of updates and looks for them. */
export class UpdateItem {
  readonly #notifications: Notifications;
  readonly #changed: () => void;
  #updater: BackgroundUpdater | undefined;
  #status: BackgroundUpdaterStatus | undefined;
  #unsubscribe: (() => void) | undefined;
  /** The user has asked and wants to hear the end of it. */
  #requested = false;

  constructor(notifications: Notifications, changed: () => void) {
    this.#notifications = notifications;
    this.#changed = changed;
  }

  follow(updater: BackgroundUpdater): void {
    this.#unsubscribe?.();
    this.#updater = updater;
    this.#status = updater.status();
    this.#unsubscribe = updater.onStatusChange((status) => this.#statusChanged(status));
    this.#changed();
  }

  stop(): void {
    this.#unsubscribe?.();
  }

  async #check(): Promise<void> {
    const updater = this.#updater;
    if (!updater) return;
    this.#requested = true;
    // At once, so that the click is seen to do something.
    this.#status = { ...updater.status(), state: 'checking' };
    this.#changed();
    try {
      await updater.updateInBackground();
    } catch (error) {
      Logger.error('An update from the menu of the icon failed', error);
      this.#requested = false;
    }
    // It may have changed nothing, and told of nothing. An idle one may only be about to look.
    const status = updater.status();
    if (status.state !== 'idle') return this.#statusChanged(status);
    this.#status = status;
    this.#changed();
  }

  describe(): MenuItem {
    const { canAutoUpdate = false, state = 'idle', downloadProgress, blockedReason } = this.#status ?? {};
    if (!canAutoUpdate) return { label: 'Check for Updates' };
    // An update that is held back goes on only when somebody asks for it.
    const isHeld = blockedReason !== undefined && state !== 'checking';
    switch (isHeld ? 'idle' : state) {
      case 'checking':
        return { label: 'Checking for Updates…' };
      case 'available':
      case 'downloading':
        return {
          label:
            downloadProgress === undefined
              ? 'Downloading Update…'
              : `Downloading Update… ${Math.trunc(downloadProgress)}%`,
        };
      case 'downloaded':
        return { label: 'Restart to Update', click: () => void this.#check() };
      case 'waiting':
        return { label: 'Restarting to Update…' };
      default:
        return { label: 'Check for Updates', click: () => void this.#check() };
    }
  }

  #statusChanged(status: BackgroundUpdaterStatus): void {
    const wasChecking = this.#status?.state === 'checking';
    this.#status = status;
    if (this.#requested && status.state !== 'checking') this.#tellEnd(status, wasChecking);
    this.#changed();
  }

  /** A download or an install goes on without a word, and ends with the new version or with the reason why not. */
  #tellEnd(status: BackgroundUpdaterStatus, wasChecking: boolean): void {
    const { state, availableVersion, currentVersion = 'unknown', blockedReason, errorMessage } = status;
    if (state === 'error')
      this.#notify(
        availableVersion === undefined ? 'Update check failed' : 'The update was not installed',
        errorMessage ?? 'The update could not be completed.',
      );
    else if (blockedReason !== undefined) this.#notify('The update was not installed', blockedReason);
    else if (wasChecking && state === 'idle' && availableVersion === undefined)
      this.#notify(`${APP_NAME} is up to date`, `You are on the latest version (${currentVersion}).`);
  }

  #notify(title: string, body: string): void {
    this.#requested = false;
    void this.#notifications.show({ title, body });
  }
}
