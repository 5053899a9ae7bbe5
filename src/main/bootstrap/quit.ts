import { setTimeout as pause } from 'node:timers/promises';
import { withTimeout } from '../../lib/async/timing.ts';
import { APP_NAME } from '../../lib/brand.ts';
import type { CloseRequest, Work } from '../../lib/types/work.ts';
import { quitWords } from '../../lib/workspace/work-words.ts';
import type { App, Dialogs, VetoableEvent, Windows } from '../../shell/index.ts';
import { sendToRenderer } from '../ipc/renderer-delivery.ts';
import { Logger } from '../base/logger.ts';
import type { WorkUnderWay } from '../system/work-under-way.ts';
import type { BootstrapState } from './boot-state.ts';
import { startKillWatchdog } from './kill-watchdog.ts';
import type { ShutdownPipeline } from './shutdown.ts';

/** How long the confirmed quit's own steps may take. */
const QUIT_FAILSAFE_MS = 15_000;
/** How long the desktop shell may take after them; below the watchdog's deadline. */
const TEARDOWN_GRACE_MS = 8_000;
const TEARDOWN_KILL_MS = 11_000;
/** An agent that no longer answers is often why somebody quits. */
const AGENTS_GRACE_MS = 5_000;
/** In this time pages send what they have not saved yet. */
const PAGE_GRACE_MS = 200;

export interface QuitCollaborators {
  state: BootstrapState;
  app: Pick<App, 'onBeforeQuit' | 'quit' | 'exit'>;
  windows: Pick<Windows, 'all'>;
  dialogs: Pick<Dialogs, 'showMessage'>;
  pipeline: Pick<ShutdownPipeline, 'add' | 'run'>;
  work: Pick<WorkUnderWay, 'list'>;
  /** Ends every harness session that still works; a forced close asks for it. */
  terminateActiveConnections(): Promise<void>;
  /** The updater's side of a quit that installs. */
  installQuit: { pause(): void; declined(): void };
}

/** Every road out of the app: asks the pages first, then runs the shutdown pipeline, then makes sure that the process ends. */
export class QuitController {
  readonly #with: QuitCollaborators;
  #explicitQuit = false;
  #isAsking = false;

  constructor(collaborators: QuitCollaborators) {
    this.#with = collaborators;
    collaborators.app.onBeforeQuit((event) => this.#beforeQuit(event));
    collaborators.pipeline.add('before', 'pages', () => this.#letPagesSave());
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
    Logger.dev('Close requested', { park, reason: state.backgroundLifecycle?.residencyReason() ?? null });
    void this.#requestCloseConfirmation({ park });
  }

  /** The page agrees that the app quits; `forced` after it has asked about threads still at work. */
  async closeConfirmed(forced: boolean): Promise<void> {
    try {
      if (forced) await withTimeout(this.#with.terminateActiveConnections(), AGENTS_GRACE_MS, 'They take too long');
    } catch (error) {
      // The shutdown ends them all the same.
      Logger.error('Active sessions could not be ended before the quit', error);
    }
    this.quitWithoutAsking();
  }

  closeDeclined(): void {
    this.#with.installQuit.declined();
  }

  #beforeQuit(event: VetoableEvent): void {
    const { state, installQuit } = this.#with;
    if (state.quitTeardownStarted) return;
    event.preventDefault();
    // The running shutdown quits by itself; a second wish must not cut off what it still saves.
    if (state.quitCleanupStarted) return;
    if (state.startupRecovery) state.quitConfirmed = true;
    const install = state.quitForUpdate;
    const explicit = this.#explicitQuit;
    state.quitForUpdate = false;
    this.#explicitQuit = false;
    if (state.quitConfirmed) {
      void this.#shutDown();
    } else if (!install && !explicit && this.#shouldPark()) {
      if (this.#hasPage()) void this.#requestCloseConfirmation({ park: true });
    } else {
      installQuit.pause();
      void this.#requestCloseConfirmation({ install });
    }
  }

  async #requestCloseConfirmation({ park = false, install = false }): Promise<void> {
    const { state, work } = this.#with;
    const found = await work.list();
    if (state.quitCleanupStarted || state.quitConfirmed) return;
    if (!this.#hasPage()) {
      if (!park) this.quitWithoutAsking();
      return;
    }
    const request: CloseRequest = {
      // The update has waited for all else, or the person has chosen to stop it.
      work: install ? found.filter(({ kind }) => kind === 'answer') : found,
      ...(park && { park }),
      ...(install && { install }),
    };
    if (!sendToRenderer(state.mainWindow?.contents, 'window:confirmClose', request) && !park)
      await this.#askForPage(request.work);
  }

  /** One that is loading or has crashed can't ask. What was typed there is kept for the next one. */
  async #askForPage(work: readonly Work[]): Promise<void> {
    const detail = quitWords(work.filter(({ kind }) => kind !== 'file'));
    if (!detail) return this.quitWithoutAsking();
    if (this.#isAsking) return;
    this.#isAsking = true;
    const question = { title: APP_NAME, message: 'Quit now?', detail, buttons: ['Stay', 'Quit'], cancelId: 0 };
    const answer = await this.#with.dialogs.showMessage({ type: 'question', ...question }).catch((error: unknown) => {
      Logger.error('Nobody could be asked whether the app may quit', error);
      return 1;
    });
    this.#isAsking = false;
    if (answer === 1) await this.closeConfirmed(true);
    else this.closeDeclined();
  }

  async #shutDown(): Promise<void> {
    const { state, app, pipeline } = this.#with;
    state.quitCleanupStarted = true;
    state.shutdownFailsafe = setTimeout(() => {
      Logger.error('Shutdown did not finish in time   forcing exit');
      this.#exitOnPurpose();
    }, QUIT_FAILSAFE_MS);
    try {
      await pipeline.run();
    } catch (error) {
      Logger.error('Shutdown pipeline failed', error);
    }
    this.#armTeardownWatchdog();
    app.quit();
  }

  async #letPagesSave(): Promise<void> {
    const told = this.#with.windows.all().map(({ contents }) => sendToRenderer(contents, 'window:beforeQuit'));
    if (told.includes(true)) await pause(PAGE_GRACE_MS);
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
    startKillWatchdog(TEARDOWN_KILL_MS, 'Could not start the teardown watchdog');
  }

  #exitOnPurpose(): void {
    this.#with.state.cleanShutdownStore?.recordSync();
    this.#with.app.exit(0);
  }

  #shouldPark(): boolean {
    return this.#with.state.backgroundLifecycle?.shouldPark() ?? false;
  }

  #hasPage(): boolean {
    const window = this.#with.state.mainWindow;
    return window !== null && !window.isDestroyed() && !window.contents.isDestroyed();
  }
}
