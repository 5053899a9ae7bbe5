import { setTimeout as pause } from 'node:timers/promises';
import type { UpdaterStatus } from '../../lib/types/updater.ts';
import type { Windows } from '../../shell/index.ts';
import { isUnpackagedLaunch } from '../base/config-root.ts';
import { INSTALLED_FILE } from '../base/installed-file.ts';
import { Logger } from '../base/logger.ts';
import { instanceSlot } from '../instances/extra-instances.ts';
import { sendToRenderer } from '../ipc/renderer-delivery.ts';
import type { TrustedIpcMain } from '../ipc/trusted-ipc-main.ts';
import type { StorageEngine } from '../storage/storage-engine.ts';
import { markBackgroundRelaunch } from '../updates/background-relaunch.ts';
import type { Updater } from '../updates/create-updater.ts';
import type { InterruptedWork } from '../updates/install-gate.ts';
import type { UpdaterService } from '../updates/updater-service.ts';
import type { BootstrapState } from './boot-state.ts';
import { WITHOUT_FOCUS } from './launch-options.ts';
import type { RecoveryUpdater } from './recovery/fatal-recovery.ts';
import { queueAppRelaunch } from './relaunch.ts';

const QUIT_POLL_MS = 100;
/** Whoever has not touched the window for so long is away. */
const AWAY_MS = 30 * 60_000;
/** A restart would take up to that of an assistant's time. */
const RUN_IS_NEAR_MS = 2 * 60_000;

interface StartupUpdaterOptions {
  state: BootstrapState;
  storage: StorageEngine;
  version: string;
  programRoot: string;
  quit(): void;
  windows?: Pick<Windows, 'all'>;
  ipc?: Pick<TrustedIpcMain, 'handle'>;
  /** Absent where nothing could be under way. */
  work?: InterruptedWork;
}

const NO_WORK: InterruptedWork = { list: async () => [], settleUnverified: async () => 0 };

/** Features that an install waits for, or that work along with it; absent until they are there. */
interface UpdateFeatures {
  language?: { readonly hasOpenDocuments: boolean } | undefined;
  terminals?: { holdsText(): boolean } | undefined;
  market?: { scheduleSkillCheck(options: { explicit: boolean }): Promise<void> } | undefined;
}

/** Starts the app's updater, which needs neither the database nor a page: it may be what mends them. */
export class StartupUpdater {
  readonly #options: StartupUpdaterOptions;
  #updater: Updater | undefined;
  #started: Promise<UpdaterService> | undefined;
  #features: UpdateFeatures = {};
  #presentAt = Date.now();

  constructor(options: StartupUpdaterOptions) {
    this.#options = options;
  }

  /** Once; a start that failed can be tried again. */
  start(): Promise<UpdaterService> {
    this.#started ??= this.#start().catch((error: unknown) => {
      this.#started = undefined;
      Logger.error('Independent updater startup failed; recovery can retry or open downloads', error);
      throw error;
    });
    return this.#started;
  }

  join(features: UpdateFeatures): void {
    this.#features = features;
  }

  /** Somebody works in the window. */
  notePresence(): void {
    this.#presentAt = Date.now();
  }

  /** While the app asks whether it may close for an install. */
  readonly installQuit = {
    pause: (): void => this.#updater?.service.installs.pauseQuitWatchdog(),
    declined: (): void => this.#updater?.service.installs.declined(),
  };

  /** The quit is certain: nothing new is looked for or begun. */
  async stop(): Promise<void> {
    await this.#updater?.service.stop();
  }

  /** Puts a new version in its place, and notes that for the next start. */
  async finishInstall(): Promise<void> {
    await this.#updater?.finishInstall();
    await this.stop();
  }

  /** For the questions that a failed start asks. */
  async forRecovery(): Promise<RecoveryUpdater> {
    const service = await this.start();
    return {
      status: () => service.status,
      checkForUpdates: (explicit) => service.checkForUpdates(explicit),
      downloadUpdate: () => service.downloadUpdate(),
      quitAndInstall: async () => {
        service.quitAndInstall();
        // Asked again before that, the person would see the question vanish with the app.
        while (service.installs.isDispatched && !this.#options.state.quitCleanupStarted) await pause(QUIT_POLL_MS);
      },
    };
  }

  async #start(): Promise<UpdaterService> {
    const { state, ipc } = this.#options;
    const updater = (this.#updater ??= await this.#create());
    const { service } = updater;
    try {
      state.backgroundLifecycle?.setUpdater({
        updateInBackground: () => service.updateInBackground(),
        status: () => service.status,
        onStatusChange: (listener) => service.onStatusChange(listener),
      });
    } catch (error) {
      Logger.error('Update tray integration failed; independent updates continue', error);
    }
    if (ipc) {
      const { registerUpdaterHandlers } = await import('../updates/updater-handlers.ts');
      registerUpdaterHandlers(ipc, service);
    }
    if (instanceSlot() === undefined) {
      // A start that fails may do so beside one that runs, also on another machine, and whose version these files are.
      if (!state.startupRecovery) await updater.cleanUp();
      service.start();
    }
    return service;
  }

  async #create(): Promise<Updater> {
    const { createUpdater } = await import('../updates/create-updater.ts');
    const { state, storage, version, programRoot, quit, windows, work = NO_WORK } = this.#options;
    const updater = createUpdater({
      storage,
      currentVersion: version,
      shippedBuild: !isUnpackagedLaunch(),
      programRoot,
      installedFile: INSTALLED_FILE,
      quit,
      relaunch: () => queueAppRelaunch(WITHOUT_FOCUS),
      work,
      isStarting: () => !state.featuresReady && !state.startupRecovery && !state.startupServicesFailed,
      isEditorOpen: () => this.#features.language?.hasOpenDocuments ?? false,
      hasOpenWindow: () => state.startupRecovery || (state.mainWindow?.isVisible() ?? false),
      // Whoever comes back wants to read what their commands have said, and to finish their line.
      isPersonPresent: () =>
        !state.startupRecovery &&
        (Date.now() - this.#presentAt < AWAY_MS || (this.#features.terminals?.holdsText() ?? false)),
      isRunNear: () => (state.assistantScheduler?.nextDueAt(Date.now()) ?? Infinity) - Date.now() < RUN_IS_NEAR_MS,
      markBackgroundRelaunch: () => markBackgroundRelaunch(storage.root),
      announceWaiting: (interrupted) => {
        for (const { contents } of windows?.all() ?? []) sendToRenderer(contents, 'updater:waiting', interrupted);
      },
    });
    const { service } = updater;
    service.onStatusChange((status: UpdaterStatus) => {
      for (const { contents } of windows?.all() ?? []) sendToRenderer(contents, 'updater:status', status);
    });
    service.installs.attachUpdateQuitHooks(updateQuitHooks(state));
    service.checkCycleHook = async (explicit) => this.#features.market?.scheduleSkillCheck({ explicit });
    return updater;
  }
}

/** A quit that installs never parks, and asks nothing where nobody could answer. */
function updateQuitHooks(state: BootstrapState): { begin(): void; end(): void } {
  let confirmedBefore: boolean | undefined;
  return {
    begin() {
      confirmedBefore = state.quitConfirmed;
      state.quitForUpdate = true;
      const { mainWindow, startupRecovery } = state;
      if (!mainWindow || mainWindow.isDestroyed() || mainWindow.contents.isDestroyed() || startupRecovery)
        state.quitConfirmed = true;
    },
    end() {
      if (confirmedBefore === undefined) return;
      state.quitForUpdate = false;
      if (!state.quitCleanupStarted) state.quitConfirmed = confirmedBefore;
      confirmedBefore = undefined;
    },
  };
}
