import type { AppWindow } from '../../shell/index.ts';
import type { WorkSchedulers } from '../core/work-schedulers.ts';
import type { PowerWakeService } from '../system/power-wake-service.ts';
import type { BackgroundLifecycleService } from './background-lifecycle-service.ts';
import type { CleanShutdownStore } from './clean-shutdown-store.ts';

/**
 * The process's one record of its long-lived services and of how far start and quit have come.
 * An empty slot means that the service is not, or no longer, available; every reader lives with that.
 */
export interface BootstrapState extends WorkSchedulers {
  /** Null before the window is made and after it is destroyed: an app parked in the background has none. */
  mainWindow: AppWindow | null;
  /** A confirmed quit has begun its teardown; never cleared. */
  quitCleanupStarted: boolean;
  /** The quit needs no further question. */
  quitConfirmed: boolean;
  quitForUpdate: boolean;
  /** Fatal start-up recovery is running. */
  startupRecovery: boolean;
  /** The services that start behind the first picture failed; the app runs without them. */
  startupServicesFailed: boolean;
  quitTeardownStarted: boolean;
  shutdownFailsafe: NodeJS.Timeout | null;
  featuresReady: boolean;
  /** A terminal in the main window has the keyboard. */
  terminalFocused: boolean;
  cleanShutdownStore: CleanShutdownStore | null;
  backgroundLifecycle: BackgroundLifecycleService | null;
  powerWakeService: PowerWakeService | null;
  /** The window is being torn down to go on in the background. */
  parkingForBackground: boolean;
  startupTelemetryReported: boolean;
  packagedSmokeProofStarted: boolean;
}

export function createBootstrapState(): BootstrapState {
  return {
    mainWindow: null,
    quitCleanupStarted: false,
    quitConfirmed: false,
    quitForUpdate: false,
    startupRecovery: false,
    startupServicesFailed: false,
    quitTeardownStarted: false,
    shutdownFailsafe: null,
    featuresReady: false,
    terminalFocused: false,
    cleanShutdownStore: null,
    backgroundLifecycle: null,
    powerWakeService: null,
    retryScheduler: null,
    assistantScheduler: null,
    heartbeatScheduler: null,
    followUpService: null,
    handoffBus: null,
    parkingForBackground: false,
    startupTelemetryReported: false,
    packagedSmokeProofStarted: false,
  };
}
