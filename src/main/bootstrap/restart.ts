import { APP_NAME } from '../../lib/brand.ts';
import type { AppWindow, Dialogs, PageContents } from '../../shell/index.ts';
import type { MenuItem } from '../../shell/menu-item.ts';
import { Logger } from '../base/logger.ts';
import { startKillWatchdog } from './kill-watchdog.ts';
import { TRAY } from './tray-icon.ts';

const RESTART_GRACE_MS = 15_000;
const RESTART_KILL_MS = 16_000;

interface RestartCollaborators {
  dialogs: Pick<Dialogs, 'showMessage'>;
  mainWindow(): AppWindow | null;
  /** Many desktops show no icons of programs. */
  hasTray(): boolean;
  /** Makes the window if there is none, and brings it forward. */
  openWindow(): void;
  relaunch(): void;
  quitApp(): void;
  /** Ends the process at once. */
  exit(code: number): void;
}

/** Two ways out of an app that is stuck: a new page beside work that goes on, or the whole program anew. */
export class Restarts {
  readonly #with: RestartCollaborators;
  /** Pages that were ended on request: their end is no failure. */
  readonly #requested = new WeakSet<PageContents>();
  #forcing = false;
  #asking = false;
  #offer: AbortController | undefined;

  constructor(collaborators: RestartCollaborators) {
    this.#with = collaborators;
  }

  /** The menu lines that lead here. */
  get menuItems(): MenuItem[] {
    return [
      { label: 'Restart Workspace…', click: () => void this.requestWorkspaceRestart() },
      { label: 'Force Restart…', click: () => void this.requestRestart() },
    ];
  }

  /** Starts the whole program anew, by force when it does not end in time. */
  async requestRestart(): Promise<void> {
    if (this.#forcing) return;
    this.#forcing = true;
    const { dialogs, relaunch, quitApp, exit } = this.#with;
    try {
      const answer = await dialogs.showMessage({
        type: 'warning',
        title: 'Force restart',
        message: `Restart ${APP_NAME}?`,
        detail:
          'The app will try to shut down cleanly. If it does not finish within 15 seconds, it will be forced to exit. ' +
          'Running tasks will stop and unsaved changes may be lost.',
        buttons: ['Cancel', 'Force restart'],
        defaultId: 0,
        cancelId: 0,
      });
      if (answer !== 1) {
        this.#forcing = false;
        return;
      }
      relaunch();
      setTimeout(() => exit(0), RESTART_GRACE_MS).unref();
      startKillWatchdog(RESTART_KILL_MS, 'Could not start restart watchdog');
      quitApp();
    } catch (error) {
      this.#forcing = false;
      Logger.error('Could not restart the application', error);
    }
  }

  /** Asks, then builds only the window anew. */
  async requestWorkspaceRestart(): Promise<void> {
    if (this.#asking) return;
    if (!this.#liveWindow()) {
      this.#with.openWindow();
      return;
    }
    this.#asking = true;
    try {
      const answer = await this.#with.dialogs.showMessage({
        type: 'warning',
        title: 'Restart workspace',
        message: `Restart the ${APP_NAME} workspace?`,
        detail:
          'Only the window is rebuilt. Running tasks keep going. Text you have not sent or saved in the window may be lost.',
        buttons: ['Cancel', 'Restart workspace'],
        defaultId: 1,
        cancelId: 0,
      });
      if (answer === 1) this.#replaceRenderer();
    } catch (error) {
      Logger.error('Could not restart the workspace renderer', error);
    } finally {
      this.#asking = false;
    }
  }

  /** For a page that has stopped answering. */
  async offerWorkspaceRestart(): Promise<void> {
    if (this.#asking || !this.#liveWindow()) return;
    this.#asking = true;
    const offer = new AbortController();
    this.#offer = offer;
    try {
      const answer = await this.#with.dialogs.showMessage({
        type: 'warning',
        title: 'Workspace not responding',
        message: `The ${APP_NAME} workspace is not responding`,
        detail:
          'Running tasks are not affected and keep going. You can wait for the window to recover, or restart it now. ' +
          (this.#with.hasTray()
            ? `Restart workspace is also available from the ${APP_NAME} ${TRAY} icon at any time. `
            : '') +
          'Text you have not sent or saved in the window may be lost on restart.',
        buttons: ['Wait', 'Restart workspace'],
        defaultId: 1,
        cancelId: 0,
        signal: offer.signal,
      });
      if (answer === 1 && !offer.signal.aborted) this.#replaceRenderer();
    } catch (error) {
      Logger.error('Could not offer a workspace restart', error);
    } finally {
      if (this.#offer === offer) this.#offer = undefined;
      this.#asking = false;
    }
  }

  /** The page answers again. */
  withdrawOffer(): void {
    this.#offer?.abort();
  }

  /** Whether this page's end was asked for; true only once. */
  consumeWorkspaceRestartRequest(page: PageContents): boolean {
    return this.#requested.delete(page);
  }

  #replaceRenderer(): void {
    const page = this.#liveWindow()?.contents;
    if (page) {
      Logger.info('Restarting the workspace renderer on request');
      if (page.isCrashed()) {
        page.reload();
      } else {
        this.#requested.add(page);
        page.forceCrash();
      }
    }
    this.#with.openWindow();
  }

  #liveWindow(): AppWindow | null {
    const window = this.#with.mainWindow();
    return window && !window.isDestroyed() ? window : null;
  }
}
