import { setTimeout as pause } from 'node:timers/promises';
import { APP_NAME, DOWNLOAD_URL } from '../../../lib/brand.ts';
import type { UpdaterStatus } from '../../../lib/types/updater.ts';
import { DialogUnavailableError, type Dialogs } from '../../../shell/index.ts';
import { Logger } from '../../base/logger.ts';
import type { BootstrapState } from '../boot-state.ts';
import { type FatalProblem, type Repair, describeFatalProblem } from './fatal-problem.ts';
import { signalNativeSplashReady } from '../native-splash.ts';
import { startupTelemetry } from '../startup-telemetry.ts';

const DOWNLOAD_ACTION = 'Open download page';
const RESTART_ACTION = 'Restart';
const QUIT_ACTION = 'Quit';
const RETRY_DELAY_MS = 1_000;

export type RecoveryUpdaterStatus = Pick<
  UpdaterStatus,
  'state' | 'canAutoUpdate' | 'availableVersion' | 'errorMessage'
>;

export interface RecoveryUpdater {
  status(): RecoveryUpdaterStatus;
  checkForUpdates(explicit: boolean): Promise<unknown>;
  downloadUpdate(): Promise<unknown>;
  /** Settles once the app ends, or goes on after all. */
  quitAndInstall(): Promise<void>;
}

export interface FatalStartupContext {
  state: Pick<BootstrapState, 'startupRecovery' | 'quitCleanupStarted'>;
  dialogs: Pick<Dialogs, 'showMessage'>;
  /** Asks the desktop to open an address. */
  open(url: string): Promise<void>;
  /** Starts the app again once it has ended. */
  relaunch(): void;
  /** Says it beside all windows, where no dialog can be shown. */
  notify(title: string, body: string): Promise<void>;
  /** Ends the app; `failed` when the person could not be asked. */
  quit(failed: boolean): void;
  /** Needs neither the database nor a page; fails when updates are not to be had. */
  startUpdater: () => Promise<RecoveryUpdater>;
}

const inRecovery = new WeakSet<object>();

/** The app can't go on as it is. Tells the person why, and offers ways out until one of them is taken. */
export async function handleFatalStartup(
  error: unknown,
  context: FatalStartupContext,
  problem = describeFatalProblem(error),
): Promise<void> {
  const { state } = context;
  if (inRecovery.has(state)) return;
  inRecovery.add(state);
  state.startupRecovery = true;
  // People read the terminal from the top.
  process.stderr.write(`\n${problem.message}\n${problem.detail}\n\n`);
  Logger.error('Reroruv workspace startup failed; updates remain available', error);
  try {
    signalNativeSplashReady();
    startupTelemetry.stopEventLoopMonitor();
    startupTelemetry.report('startup recovery');
  } catch (failure) {
    Logger.error('Startup recovery diagnostics failed', failure);
  }
  void Logger.flush().catch(() => undefined);

  const recovery = new Recovery(context, problem);
  let ended = false;
  while (!ended && !state.quitCleanupStarted) {
    try {
      ended = await recovery.offer();
    } catch (failure) {
      if (failure instanceof DialogUnavailableError) {
        await recovery.goOnUnasked();
        break;
      }
      Logger.error('Recovery action failed; keeping update recovery available', failure);
      await pause(RETRY_DELAY_MS);
    }
  }
  if (state.startupRecovery) return;
  // Repaired: a later failure is a new one.
  inRecovery.delete(state);
}

class Recovery {
  readonly #context: FatalStartupContext;
  readonly #problem: FatalProblem;
  #updater: RecoveryUpdater | undefined;

  constructor(context: FatalStartupContext, problem: FatalProblem) {
    this.#context = context;
    this.#problem = problem;
  }

  /** Shows the dialog once and does what the person chose; true when that was the way out. */
  async offer(): Promise<boolean> {
    const { message, detail, repair, otherRepair, noUpdateHelps } = this.#problem;
    const status = noUpdateHelps ? undefined : await this.#updateStatus();
    const update = status?.canAutoUpdate ? updateAction(status) : undefined;
    const buttons = [
      ...(repair ? [repair.label] : []),
      ...(otherRepair ? [otherRepair.label] : []),
      ...(update ? [update] : []),
      ...(noUpdateHelps ? [] : [DOWNLOAD_ACTION]),
      RESTART_ACTION,
      QUIT_ACTION,
    ];
    const answer =
      buttons[
        await this.#context.dialogs.showMessage({
          type: 'warning',
          title: `${APP_NAME} recovery`,
          message,
          detail: noUpdateHelps ? detail : `${detail}\n\n${describeStatus(status)}`,
          buttons,
          defaultId: 0,
          // Whoever only closes the question has not asked to end the agents' work.
          cancelId: repair?.harmless ? 0 : buttons.length - 1,
        })
      ];
    switch (answer) {
      case undefined:
      case QUIT_ACTION:
        this.#context.quit(false);
        return true;
      case RESTART_ACTION:
        return this.#restart();
      case DOWNLOAD_ACTION:
        await this.#context.open(DOWNLOAD_URL);
        return false;
      case repair?.label:
        return await this.#repair(repair);
      case otherRepair?.label:
        return await this.#repair(otherRepair);
      default:
        await this.#update();
        return false;
    }
  }

  /** Without a dialog only a repair that loses nothing may go on; all else ends here, with the reason. */
  async goOnUnasked(): Promise<void> {
    const { message, detail, repair } = this.#problem;
    if (repair?.harmless) {
      await this.#repair(repair);
      return;
    }
    await this.#context.notify(message, detail);
    this.#context.quit(true);
  }

  async #repair(repair: Repair | undefined): Promise<boolean> {
    if ((await repair?.run()) === 'restart') return this.#restart();
    this.#context.state.startupRecovery = false;
    return true;
  }

  #restart(): true {
    this.#context.relaunch();
    this.#context.quit(false);
    return true;
  }

  /** A start that failed is tried anew by the next question. */
  async #updateStatus(): Promise<RecoveryUpdaterStatus | undefined> {
    this.#updater ??= await this.#context.startUpdater().catch(() => undefined);
    return this.#updater?.status();
  }

  async #update(): Promise<void> {
    const status = await this.#updateStatus();
    if (!status?.canAutoUpdate) await this.#context.open(DOWNLOAD_URL);
    else if (status.state === 'downloaded') await this.#updater?.quitAndInstall();
    else if (status.state === 'available') await this.#updater?.downloadUpdate();
    else await this.#updater?.checkForUpdates(true);
  }
}

function updateAction({ state }: RecoveryUpdaterStatus): string {
  if (state === 'downloaded') return 'Install update';
  return state === 'available' ? 'Download update' : 'Check for updates';
}

function describeStatus(status: RecoveryUpdaterStatus | undefined): string {
  const version = status?.availableVersion ? ` (${status.availableVersion})` : '';
  return [`Update status: ${status?.state ?? 'unavailable'}${version}`, status?.errorMessage]
    .filter(Boolean)
    .join('\n');
}
