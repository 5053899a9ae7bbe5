import { sendToRenderer } from '../ipc/renderer-delivery.ts';
import { Logger } from '../system/logger.ts';
import type { App, VetoableEvent, Windows } from '../../shell/index.ts';
import type { ActiveThreadProject } from './active-threads.ts';
import type { BootstrapState } from './boot-state.ts';
import { startKillWatchdog } from './kill-watchdog.ts';
import type { ShutdownPipeline } from './shutdown.ts';

/** How long the confirmed quit's own steps may take. */
const QUIT_FAILSAFE_MS = 15_000;
/** How long the desktop shell may take after them; below the watchdog's deadline. */
const TEARDOWN_GRACE_MS = 8_000;
const TEARDOWN_KILL_MS = 11_000;

export interface QuitCollaborators {
  state: BootstrapState;
  app: Pick<App, 'onBeforeQuit' | 'quit' | 'exit'>;
  windows: Pick<Windows, 'all'>;
  pipeline: ShutdownPipeline;
  /** Projects with threads at work, most threads first. */
  activeProjects(): ActiveThreadProject[];
  /** Whether closing the window lets the app go on in the background. */
  shouldPark?(): boolean;
  park?(): Promise<void>;
  /** Ends every harness session that still works; a forced close asks for it. */
  terminateActiveConnections?(): Promise<void>;
}

/** Every road out of the app: asks the pages first, then runs the shutdown pipeline, then makes sure that the process ends. */
export class QuitController {
  readonly #with: QuitCollaborators;
  #explicitQuit = false;

  constructor(collaborators: QuitCollaborators) {
    this.#with = collaborators;
    collaborators.app.onBeforeQuit((event) => this.#beforeQuit(event));
  }

  /** The user's own quit command, which never parks. */
  quitApp(): void {
    this.#explicitQuit = true;
    this.#with.app.quit();
  }

  /** A quit that nobody is left to confirm: the system asks for it, or the user already agreed. */
  quitWithoutAsking(): void {
    this.#with.state.quitConfirmed = true;
    this.#with.app.quit();
  }

  /** The main window's close button. */
  windowClosing(event: VetoableEvent): void {
    const { state } = this.#with;
    if (state.quitConfirmed || state.quitCleanupStarted) return;
    event.preventDefault();
    const park = !state.quitForUpdate && this.#shouldPark();
    Logger.dev('Close requested', { park });
    this.#requestCloseConfirmation({ park });
  }

  /** The page agrees that the app quits; `forced` after it has asked about threads still at work. */
  async closeConfirmed(forced: boolean): Promise<void> {
    if (forced) await this.#with.terminateActiveConnections?.();
    this.quitWithoutAsking();
  }

  closeDeclined(): void {
    this.#explicitQuit = false;
  }

  #beforeQuit(event: VetoableEvent): void {
    const { state } = this.#with;
    if (state.quitCleanupStarted) return;
    if (state.startupRecovery) state.quitConfirmed = true;
    const forUpdate = state.quitForUpdate;
    state.quitForUpdate = false;
    event.preventDefault();
    if (state.quitConfirmed) {
      void this.#shutDown();
    } else if (!forUpdate && !this.#explicitQuit && this.#shouldPark()) {
      if (this.#hasLivePage()) this.#requestCloseConfirmation({ park: true });
    } else {
      this.#requestCloseConfirmation({ install: forUpdate });
    }
  }

  #requestCloseConfirmation({ park = false, install = false }): void {
    const { state, activeProjects } = this.#with;
    if (state.quitCleanupStarted || state.quitConfirmed) return;
    if (!this.#hasLivePage()) {
      if (!park) this.quitWithoutAsking();
      return;
    }
    const request = { projects: install || park ? [] : activeProjects(), files: [], downloads: [], localAiDownloads: [], ...(park && { park }) };
    // A page that is loading or gone can't answer, and holds nothing that could be lost.
    if (!sendToRenderer(state.mainWindow?.contents, 'window:confirmClose', request) && !park) this.quitWithoutAsking();
  }

  async #shutDown(): Promise<void> {
    const { state, app, windows, pipeline } = this.#with;
    state.quitCleanupStarted = true;
    state.shutdownFailsafe = setTimeout(() => {
      Logger.error('Shutdown did not finish in time   forcing exit');
      this.#exitOnPurpose();
    }, QUIT_FAILSAFE_MS);
    for (const window of windows.all()) sendToRenderer(window.contents, 'window:beforeQuit');
    try {
      await pipeline.run();
    } catch (error) {
      Logger.error('Shutdown pipeline failed', error);
    }
    this.#armTeardownWatchdog();
    app.quit();
  }

  /** What comes now runs inside the shell and the runtime, where no code of the app could help any more. */
  #armTeardownWatchdog(): void {
    const { state } = this.#with;
    if (state.quitTeardownStarted) return;
    state.quitTeardownStarted = true;
    if (state.shutdownFailsafe) clearTimeout(state.shutdownFailsafe);
    state.shutdownFailsafe = setTimeout(() => {
      Logger.error('Process teardown did not finish in time   forcing exit');
      this.#exitOnPurpose();
    }, TEARDOWN_GRACE_MS);
    state.shutdownFailsafe.unref();
    startKillWatchdog(TEARDOWN_KILL_MS);
  }

  #exitOnPurpose(): void {
    this.#with.state.cleanShutdownStore?.recordSync();
    this.#with.app.exit(0);
  }

  #shouldPark(): boolean {
    return this.#with.shouldPark?.() ?? false;
  }

  #hasLivePage(): boolean {
    const window = this.#with.state.mainWindow;
    return window !== null && !window.isDestroyed() && !window.contents.isDestroyed() && !window.contents.isCrashed();
  }
}
