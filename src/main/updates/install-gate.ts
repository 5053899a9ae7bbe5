import { errorText } from '../../lib/error-text.ts';
import type { UpdaterStatus } from '../../lib/types/updater.ts';
import type { Work } from '../../lib/types/work.ts';
import { endsWithApp } from '../../lib/workspace/work-words.ts';
import { Logger } from '../base/logger.ts';
import {
  allowsAutomaticInstall,
  describeSuppression,
  type InstallFailure,
  type InstallRecords,
  MAX_INSTALL_ATTEMPTS,
  resolveDispatchOutcome,
} from './install-records.ts';
import type { UpdateClient } from './update-client.ts';
import { compareVersions } from './versions.ts';

const DEFERRED_POLL_MS = 5_000;
/** An orderly quit takes at most half of this. */
const INSTALL_QUIT_WATCHDOG_MS = 60_000;
const LOCAL_TRANSFER_RETRY_DELAYS_MS = [2_000, 10_000, 30_000];
const EDITOR_IS_OPEN = 'IDE Mode is open. Restart to install when you have finished editing.';
const TRANSFER_CANCELLED =
  'The update is downloaded and verified, but macOS kept cancelling the hand-off to its installer. Nothing needs downloading again: choose Install to retry from the cached update.';
const LOST_CONNECTION = /network connection was lost|internet connection appears to be offline/i;
const LOST_CONNECTION_CODES = [-1005, -1009];

interface UpdateQuitHooks {
  /** An install has been handed over, and the app ends for it. */
  begin(): void;
  /** It goes on after all. */
  end(): void;
}

/** All that goes on; an install would interrupt some of it. */
export interface InterruptedWork {
  list(): Promise<Work[]>;
  /** Ends what only seems to run: it would hold an install back for ever. */
  settleUnverified(): Promise<unknown>;
}

export interface InstallGateOptions {
  client: UpdateClient;
  records: InstallRecords;
  work: InterruptedWork;
  /** The app's services are not all there yet. */
  isStarting(): boolean;
  /** Whoever edits there decides themselves. */
  isEditorOpen(): boolean;
  platform: NodeJS.Platform;
  status(): UpdaterStatus;
  updateState(patch: Partial<UpdaterStatus>): void;
  /** Tells every window what an install waits for. */
  announceWaiting(work: Work[]): void;
  hasOpenWindow(): boolean;
  /** Somebody works in the window, or would miss what stands in it. */
  isPersonPresent(): boolean;
  /** An assistant begins its work any moment. */
  isRunNear(): boolean;
  /** The next start shows no window. Answers what takes that back. */
  markBackgroundRelaunch(): () => void;
  /** Removes what given-up installs left behind, and the downloaded update too when it was refused for good. */
  purgeStaging(dropPendingPayload: boolean): Promise<void>;
  /** Whether the downloaded update is still there. */
  hasPayload(): Promise<boolean>;
  delays?: { pollMs?: number; watchdogMs?: number; transferMs?: readonly number[] };
}

/** Decides when a downloaded update may end the app, hands it over, and finds out afterwards what became of it. */
export class InstallGate {
  /** The update was asked for where there may be no window: it installs silently and starts again. */
  inBackground = false;
  readonly #with: InstallGateOptions;
  readonly #pollMs: number;
  readonly #watchdogMs: number;
  readonly #transferMs: readonly number[];
  #hooks: UpdateQuitHooks | undefined;
  #failure: InstallFailure | null = null;
  /** The person has put the running version in the place of this newer one. */
  #left: string | undefined;
  /** Why a quit would not install what is ready. */
  #quitObstacle: string | undefined;
  #unmarkRelaunch: (() => void) | undefined;
  #pending = false;
  #approved = false;
  #dispatched = false;
  #recovering = false;
  #deciding = false;
  #transferAttempts = 0;
  #poll: NodeJS.Timeout | undefined;
  #watchdog: NodeJS.Timeout | undefined;
  #transferRetry: NodeJS.Timeout | undefined;

  constructor(options: InstallGateOptions) {
    this.#with = options;
    const { pollMs, watchdogMs, transferMs } = options.delays ?? {};
    this.#pollMs = pollMs ?? DEFERRED_POLL_MS;
    this.#watchdogMs = watchdogMs ?? INSTALL_QUIT_WATCHDOG_MS;
    this.#transferMs = transferMs ?? LOCAL_TRANSFER_RETRY_DELAYS_MS;
  }

  get isDispatched(): boolean {
    return this.#dispatched;
  }

  /** The person has asked for it. */
  get isApproved(): boolean {
    return this.#approved;
  }

  attachUpdateQuitHooks(hooks: UpdateQuitHooks): void {
    this.#hooks = hooks;
  }

  endUpdateQuit(): void {
    this.#hooks?.end();
  }

  /** The app ends; the next start finds out whether that has installed anything. */
  stop(): void {
    const { client, status } = this.#with;
    const { availableVersion: version } = status();
    if (client.installsOnQuit && !this.#dispatched && version !== undefined) this.#recordHandOver(version);
    clearInterval(this.#poll);
    clearTimeout(this.#watchdog);
    clearTimeout(this.#transferRetry);
  }

  /** A newer offer makes an old failure pointless. */
  async forgetOtherFailures(version: string): Promise<void> {
    if (!this.#failure || this.#failure.version === version) return;
    this.#failure = null;
    await this.#with.records.clearFailure();
  }

  /** Why this version is not even downloaded by itself any more, if that is so. */
  refusalOf(version: string): string | undefined {
    if (version === this.#left) return describeReturn(version);
    const failure = this.#failure;
    return failure?.version === version && failure.attempts >= MAX_INSTALL_ATTEMPTS
      ? describeSuppression(failure)
      : undefined;
  }

  /** At the start: how the last install ended, and whether one is still to be done. */
  async recover(currentVersion: string): Promise<void> {
    this.#recovering = true;
    try {
      await this.#reconcileDispatch(currentVersion);
      await this.#noticeReturn(currentVersion);
      await this.#resumePendingInstall();
    } finally {
      this.#recovering = false;
    }
  }

  /** Installs as soon as nothing is interrupted. With the user's approval it waits for work, but for nothing else. */
  async request({ approved }: { approved: boolean }): Promise<void> {
    if (this.#dispatched) return;
    this.#pending = true;
    this.#approved ||= approved;
    await this.#evaluate();
  }

  /** Nobody asked for the install, and somebody would lose what they type, or a run its time. */
  #isHeld(): boolean {
    const { hasOpenWindow, isPersonPresent, isRunNear } = this.#with;
    return !this.#approved && ((hasOpenWindow() && isPersonPresent()) || isRunNear());
  }

  async #evaluate(): Promise<void> {
    if (!this.#pending || this.#deciding) return;
    // Nothing else is looked at while it is ready and held: that may take days.
    if (this.#poll && this.#with.status().state === 'downloaded' && this.#isHeld()) return;
    this.#deciding = true;
    try {
      const { work } = this.#with;
      await work
        .settleUnverified()
        .catch((error: unknown) => Logger.error('Updater: failed to reconcile active work', error));
      const interrupted = await this.interrupted();
      if (this.#pending) this.#decide(interrupted);
    } finally {
      this.#deciding = false;
    }
  }

  /** What an install would cut off now. */
  async interrupted(): Promise<Work[]> {
    return (await this.#with.work.list()).filter(endsWithApp);
  }

  /** Waits no longer. The quit ends what is at work once nothing can hold the install any more, and the next start offers to go on. */
  force(): void {
    if (this.#pending) this.dispatch();
  }

  /** Hands the update over: from here on the app ends. */
  dispatch(): void {
    const { client, status, updateState, hasOpenWindow, markBackgroundRelaunch } = this.#with;
    const { availableVersion: version } = status();
    this.#transferAttempts = 0;
    clearTimeout(this.#transferRetry);
    this.#transferRetry = undefined;
    this.#stopPolling();
    this.#pending = false;
    this.#approved = false;
    updateState({ state: 'idle', blockedReason: undefined });
    this.#dispatched = version !== undefined;
    this.#recordHandOver(version);
    const silent = this.inBackground;
    this.inBackground = false;
    if (!hasOpenWindow()) this.#unmarkRelaunch = markBackgroundRelaunch();
    this.#hooks?.begin();
    client.quitAndInstall({ silent, relaunch: silent });
    if (this.#dispatched) this.#armWatchdog(version);
  }

  /** Another version is offered than the one that waits, or none. */
  withdraw(offered?: string): void {
    this.#pending = false;
    if (offered === undefined) this.#approved = false;
    this.#stopPolling();
    const { client, status } = this.#with;
    if (offered !== status().availableVersion) client.abandonInstall?.();
  }

  /** A question stands in front of the quit, and the user may take their time. */
  pauseQuitWatchdog(): void {
    clearTimeout(this.#watchdog);
  }

  /** The user stays: the update waits for the next quit, as if it had never been handed over. */
  declined(): void {
    if (!this.#dispatched) return;
    const { client, records, status, updateState } = this.#with;
    this.#endDispatch();
    this.#hooks?.end();
    this.#transferAttempts = 0;
    this.#pending = false;
    this.#approved = false;
    this.#stopPolling();
    void records.clearDispatch('failed to clear the declined install dispatch');
    void records.keepPendingInstall(
      { pending: false, approved: false },
      'failed to clear the declined pending install',
    );
    Logger.info('Updater: install declined at the close prompt; the update stays downloaded');
    if (status().availableVersion === undefined) {
      client.abandonInstall?.();
      updateState({ state: 'idle', blockedReason: undefined });
      return;
    }
    updateState({ state: 'downloaded', downloadProgress: 100, blockedReason: undefined });
    this.#prepareForQuit();
  }

  /** A failure while the app should be ending; false when none is being installed. */
  async failed(error: Error & { code?: unknown }): Promise<boolean> {
    const wasCancelled = this.#isLocalTransferFailure(error);
    if (wasCancelled && this.#scheduleTransferRetry(error)) return true;
    this.inBackground = false;
    if (!this.#dispatched) return false;
    const { records, status, updateState } = this.#with;
    const { availableVersion: version } = status();
    const installRetryable = wasCancelled || (await this.#payloadSurvives(version));
    this.#endDispatch();
    if (wasCancelled) await records.clearDispatch('failed to clear the local transfer dispatch');
    else await this.#recordFailure(version);
    this.#hooks?.end();
    updateState({
      state: 'error',
      installRetryable,
      errorMessage: wasCancelled ? TRANSFER_CANCELLED : `The update could not be installed: ${errorText(error)}`,
    });
    return true;
  }

  #decide(work: Work[]): void {
    const { records, updateState, announceWaiting, isStarting, isEditorOpen } = this.#with;
    const isAutomatic = !this.#approved && !this.inBackground;
    if (isAutomatic && !this.#recovering && !this.#permitsTarget()) return;
    if (!this.#approved && isEditorOpen()) {
      this.#pending = false;
      this.#stopPolling();
      updateState({ state: 'downloaded', blockedReason: EDITOR_IS_OPEN });
      // The next start takes it up again.
      void records.keepPendingInstall({ pending: true, approved: false });
      this.#prepareForQuit();
      return;
    }
    const interruptsNothing = work.length === 0 && !isStarting() && !(this.#recovering && isAutomatic);
    if (interruptsNothing && !this.#isHeld()) {
      this.dispatch();
      return;
    }
    if (!this.#poll) {
      void records.keepPendingInstall({ pending: true, approved: this.#approved });
      this.#poll = setInterval(() => void this.#evaluate(), this.#pollMs);
      this.#prepareForQuit();
    }
    if (interruptsNothing) {
      // The person installs it, or leaves.
      updateState({ state: 'downloaded', blockedReason: this.#quitObstacle, errorMessage: undefined });
      return;
    }
    updateState({ state: 'waiting', blockedReason: undefined, errorMessage: undefined });
    announceWaiting(work);
  }

  #prepareForQuit(): void {
    const { client, status, updateState } = this.#with;
    this.#quitObstacle = undefined;
    client.installOnQuit?.().catch((error: unknown) => {
      Logger.error('Updater: a quit will not install the update', error);
      this.#quitObstacle = `It can't be installed yet: ${errorText(error)}`;
      if (status().state === 'downloaded') updateState({ blockedReason: this.#quitObstacle });
    });
  }

  /** False holds the update: it failed to install before, or was given up, and is left to the user. */
  #permitsTarget(): boolean {
    const { status, updateState } = this.#with;
    const { availableVersion: version } = status();
    if (version === undefined) return true;
    const failure = allowsAutomaticInstall(this.#failure, version, Date.now()) ? null : this.#failure;
    const blockedReason = failure ? describeSuppression(failure) : this.refusalOf(version);
    if (blockedReason === undefined) return true;
    Logger.error('Updater: automatic install suppressed', { version, reason: blockedReason });
    this.#pending = false;
    this.#stopPolling();
    updateState({ state: 'downloaded', blockedReason });
    return false;
  }

  async #reconcileDispatch(currentVersion: string): Promise<void> {
    const { records, purgeStaging } = this.#with;
    try {
      const [dispatch, failure] = await Promise.all([records.dispatch(), records.failure()]);
      const result = resolveDispatchOutcome(dispatch, currentVersion);
      if (result.outcome === 'none') {
        this.#failure = failure;
      } else if (result.outcome === 'applied') {
        await records.clearDispatch();
        Logger.dev(`Updater: install of ${result.version} applied`);
        this.#failure = null;
        await Promise.all([records.clearFailure(), records.clearCachedUpdate()]);
      } else {
        const { version, dispatchedAt } = result;
        const counted = countFailure(failure, version, dispatchedAt);
        this.#failure = counted;
        await Promise.all([records.clearDispatch(), records.keepFailure(counted)]);
        Logger.error(
          `Updater: install of ${version} did not apply (attempt ${counted.attempts} of ${MAX_INSTALL_ATTEMPTS})`,
        );
        await purgeStaging(counted.attempts >= MAX_INSTALL_ATTEMPTS);
      }
    } catch (error) {
      Logger.error('Updater: failed to reconcile the previous install', error);
    }
  }

  async #noticeReturn(currentVersion: string): Promise<void> {
    const { records } = this.#with;
    try {
      const newest = await records.newestRun();
      if (newest !== undefined && compareVersions(newest, currentVersion) > 0) this.#left = newest;
      else if (newest !== currentVersion) await records.keepNewestRun(currentVersion);
    } catch (error) {
      Logger.error('Updater: failed to read which versions have run', error);
    }
  }

  async #resumePendingInstall(): Promise<void> {
    try {
      const pending = await this.#with.records.pendingInstall();
      if (!pending) return;
      this.#pending = true;
      this.#approved = pending.approved;
      if (this.inBackground || this.#with.status().state !== 'downloaded') return;
      if (this.#approved || this.#permitsTarget()) await this.#evaluate();
    } catch (error) {
      Logger.error('Updater: failed to resume pending install', error);
    }
  }

  #armWatchdog(version: string | undefined): void {
    clearTimeout(this.#watchdog);
    this.#watchdog = setTimeout(() => void this.#quitOverdue(version), this.#watchdogMs).unref();
  }

  /** Still being here is the only sign that an installer refused. */
  async #quitOverdue(version: string | undefined): Promise<void> {
    if (!this.#dispatched) return;
    Logger.error(`Updater: install of ${version ?? 'the update'} did not restart the app`);
    this.#endDispatch();
    this.#with.client.abandonInstall?.();
    this.#hooks?.end();
    const installRetryable = await this.#payloadSurvives(version);
    await this.#recordFailure(version);
    this.#with.updateState({
      state: 'error',
      installRetryable,
      errorMessage: `The update to ${version ?? 'the latest version'} did not install. Try again, or download it from the releases page.`,
    });
  }

  #endDispatch(): void {
    this.#dispatched = false;
    this.#unmarkRelaunch?.();
    this.#unmarkRelaunch = undefined;
    clearTimeout(this.#watchdog);
    clearTimeout(this.#transferRetry);
    this.#transferRetry = undefined;
  }

  async #payloadSurvives(version: string | undefined): Promise<boolean> {
    if (version === undefined) return true;
    const { attempts } = countFailure(this.#failure, version, 0);
    return attempts < MAX_INSTALL_ATTEMPTS && (await this.#with.hasPayload());
  }

  async #recordFailure(version: string | undefined): Promise<void> {
    if (version === undefined) return;
    const { records, purgeStaging } = this.#with;
    const failure = countFailure(this.#failure, version, Date.now());
    this.#failure = failure;
    Logger.error(`Updater: install of ${version} failed (attempt ${failure.attempts} of ${MAX_INSTALL_ATTEMPTS})`);
    await Promise.all([records.clearDispatch(), records.keepFailure(failure)]);
    await purgeStaging(failure.attempts >= MAX_INSTALL_ATTEMPTS);
  }

  /** macOS loads the verified file from this process, and drops that when the network changes. */
  #isLocalTransferFailure({ message, code }: Error & { code?: unknown }): boolean {
    return (
      this.#with.platform === 'darwin' &&
      this.#dispatched &&
      (LOST_CONNECTION.test(message) || LOST_CONNECTION_CODES.some((known) => known === code))
    );
  }

  #scheduleTransferRetry(error: Error): boolean {
    if (this.#transferRetry) return true;
    const delay = this.#transferMs[this.#transferAttempts];
    const { client, status } = this.#with;
    if (delay === undefined || !client.transferAgain) return false;
    this.#transferAttempts += 1;
    Logger.info(
      `Updater: macOS cancelled the local update transfer (attempt ${this.#transferAttempts} of ${this.#transferMs.length}: ${error.message}); retrying in ${delay}ms`,
    );
    clearTimeout(this.#watchdog);
    this.#transferRetry = setTimeout(() => {
      this.#transferRetry = undefined;
      if (!this.#dispatched) return;
      client.transferAgain?.().catch((failure: unknown) => {
        if (this.#dispatched)
          client.onReport?.({
            kind: 'error',
            error: failure instanceof Error ? failure : new Error(errorText(failure)),
          });
      });
      this.#armWatchdog(status().availableVersion);
    }, delay).unref();
    return true;
  }

  #recordHandOver(version: string | undefined): void {
    const { records } = this.#with;
    void records.keepPendingInstall({ pending: false, approved: false }, 'failed to clear pending install');
    if (version !== undefined) void records.keepDispatch({ version, dispatchedAt: Date.now() });
  }

  #stopPolling(): void {
    clearInterval(this.#poll);
    this.#poll = undefined;
  }
}

const describeReturn = (version: string): string =>
  `You went back from ${version} to an older version, so it is no longer installed by itself. Install it when it suits you.`;

function countFailure(before: InstallFailure | null, version: string, failedAt: number): InstallFailure {
  return { version, attempts: before?.version === version ? before.attempts + 1 : 1, failedAt };
}
