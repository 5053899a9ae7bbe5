/*
 * Finds newer versions, loads them and keeps the one status that listeners see. A check sets the
 * channel and asks the update client, whose reports come back through one handler that moves the
 * status on. An offer that is newer and not refused is first loaded into the cache by the app's
 * own resumable download and then passed to the client's. Once it is downloaded, the install gate
 * takes over and decides when to install. Both sides share the status and the install records, and
 * start() lets the gate recover the last run before the first check.
 */
import type { Changelog, UpdateBlockers, UpdaterStatus } from '../../lib/types/updater.ts';
import { withTimeout } from '../../lib/async/timing.ts';
import { errorText } from '../../lib/error-text.ts';
import { systemFailuresInWords } from '../../lib/failure-words.ts';
import { isRecord } from '../../lib/validation.ts';
import { withoutAbsent } from '../../lib/without-absent.ts';
import { Logger } from '../base/logger.ts';
import type { StorageEngine } from '../storage/storage-engine.ts';
import { updateDownloadSources } from './download-sources.ts';
import type { GitHubReleases } from './github-releases.ts';
import { InstallGate, type InstallGateOptions } from './install-gate.ts';
import { InstallRecords } from './install-records.ts';
import type { UpdateClient, UpdateReport } from './update-client.ts';
import { selectUpdateArtifact, type UpdateInfo } from './update-files.ts';
import { cachedArtifactReady, seedUpdaterCache, type UpdaterCacheLocation } from './updater-cache.ts';
import { compareVersions } from './versions.ts';

const UPDATE_CHECK_INTERVAL_MS = 4 * 3_600_000;
const UPDATE_CHECK_TIMEOUT_MS = 45_000;
/**
 * When the settings take longer than this, the check goes ahead with the channel the client
 * already has.
 */
const SETTINGS_TIMEOUT_MS = 2_000;
const CHANGELOG_CACHE_MS = 3_600_000;
const CHANGELOG_TIMEOUT_MS = 10_000;
const CHANGELOG_MAX_NOTES_CHARS = 20_000;

/**
 * The picked fields are meant for the install gate; the constructor spreads them into its options
 * unchanged.
 */
export interface UpdaterOptions extends Pick<
  InstallGateOptions,
  | 'work'
  | 'isStarting'
  | 'isEditorOpen'
  | 'announceWaiting'
  | 'hasOpenWindow'
  | 'isPersonPresent'
  | 'isRunNear'
  | 'markBackgroundRelaunch'
  | 'purgeStaging'
  | 'delays'
> {
  storage: Pick<StorageEngine, 'getConfig' | 'read' | 'write' | 'remove'>;
  client: UpdateClient;
  currentVersion: string;
  /** An installed build, and not a source tree. */
  shippedBuild: boolean;
  /** Absent where the build names no releases. */
  releases?: Pick<GitHubReleases, 'downloads' | 'describe'> | undefined;
  mirror?: string | undefined;
  /**
   * With null there is no seeding and no cached update to find; the client then downloads by
   * itself.
   */
  cache: UpdaterCacheLocation | null;
  platform?: NodeJS.Platform;
  arch?: string;
  checkTimeoutMs?: number;
}

/** Keeps the app itself up to date: finds a newer version, loads it, and has it installed when nothing is interrupted. */
export class UpdaterService {
  /**
   * Decides when an update may be installed, while this class decides which one is on offer.
   */
  readonly installs: InstallGate;
  /** Runs as each check begins. */
  checkCycleHook: ((explicit: boolean) => Promise<void>) | undefined;
  readonly #options: UpdaterOptions;
  readonly #platform: NodeJS.Platform;
  readonly #records: InstallRecords;
  readonly #listeners = new Set<(status: UpdaterStatus) => void>();
  /**
   * Aborted by stop() and not renewed. It ends a download under way and keeps the resulting error
   * out of the status.
   */
  readonly #stopped = new AbortController();
  /**
   * Replaced as a whole and not changed in place, so a reference taken earlier, as in
   * checkForUpdates(), remains a true picture of that moment.
   */
  #status: UpdaterStatus;
  /**
   * Set by an offer and cleared when there is nothing new. Without it a download request does
   * nothing.
   */
  #pendingUpdate: UpdateInfo | null = null;
  /**
   * Besides keeping checks apart, this tells #failed() to leave an error during a check to the
   * check itself.
   */
  #checking = false;
  #downloading: Promise<void> | undefined;
  #timer: NodeJS.Timeout | undefined;
  /**
   * The answer for one tag, kept with its time. A null answer is kept as well, a failed request is
   * not.
   */
  #changelog: { tag: string; at: number; changelog: Changelog | null } | undefined;

  constructor(options: UpdaterOptions) {
    const { client, currentVersion, shippedBuild, platform = process.platform } = options;
    this.#options = options;
    this.#platform = platform;
    this.#records = new InstallRecords(options.storage);
    // Electron sets windowsStore for a build from the Microsoft Store, where the store does the
    // updating.
    const canAutoUpdate = shippedBuild && client.canUpdate && !('windowsStore' in process && process.windowsStore);
    this.#status = { canAutoUpdate, state: 'idle', currentVersion };
    this.installs = new InstallGate({
      ...options,
      platform,
      records: this.#records,
      // The gate gets functions instead of values, because the status goes on changing after this
      // constructor has run.
      status: () => this.#status,
      updateState: (patch) => this.#updateState(patch),
      // Looks at the disk each time, so a cache that was emptied meanwhile is noticed.
      hasPayload: async () => (await this.cachedUpdateInfo()) !== null,
      purgeStaging: async (dropPendingPayload) => {
        // The record goes first, so a purge that then fails leaves no record pointing to a file
        // that may be half gone.
        if (dropPendingPayload) await this.#records.clearCachedUpdate();
        await options.purgeStaging(dropPendingPayload);
      },
    });
    // The client does not wait for the handling of its report. A check can therefore be over while
    // the download it led to is still running.
    client.onReport = (report) => void this.#follow(report);
  }

  get status(): UpdaterStatus {
    return this.#status;
  }

  /**
   * The callback hears changes from now on, not the present status. Calling the returned function
   * ends that.
   */
  onStatusChange(callback: (status: UpdaterStatus) => void): () => void {
    this.#listeners.add(callback);
    return () => this.#listeners.delete(callback);
  }

  /** Merges the fields; one given as undefined is taken away. */
  #updateState(patch: Partial<UpdaterStatus>): void {
    this.#status = withoutAbsent({ ...this.#status, ...patch });
    for (const listener of this.#listeners) listener(this.#status);
  }

  /** Looks for updates from now on, and takes up what the last run had begun. */
  start(): void {
    // The timer field stays filled after stop(), so a stopped service does not start again.
    if (this.#timer || !this.#status.canAutoUpdate) return;
    this.installs
      .recover(this.#status.currentVersion)
      .catch((error: unknown) => Logger.error('Updater: install recovery failed; continuing update checks', error))
      // A release that failed to install is known only now, and then a newer one is wanted more.
      .then(() => this.checkForUpdates())
      .catch((error: unknown) => Logger.error('Updater: initial check failed', error));
    // Without unref() the interval would keep the process alive. A tick that meets a running check
    // or download returns without doing anything.
    this.#timer = setInterval(() => void this.checkForUpdates(), UPDATE_CHECK_INTERVAL_MS).unref();
  }

  /**
   * The gate and the download are ended first, and then the record writes still under way are
   * awaited, so that a quit does not cut them off.
   */
  async stop(): Promise<void> {
    clearInterval(this.#timer);
    this.installs.stop();
    this.#stopped.abort();
    await this.#records.settled();
  }

  async checkForUpdates(explicit = false): Promise<UpdaterStatus> {
    await this.checkCycleHook?.(explicit).catch((error: unknown) =>
      Logger.error('Updater: check-cycle hook failed', error),
    );
    // Read after the hook, which may take its time. From here to setting #checking nothing is
    // awaited, so two calls cannot both get through.
    const { state, canAutoUpdate } = this.#status;
    // One that waits may do so for days, and be withdrawn meanwhile; who asks reads what it waits for.
    const isBusy =
      this.#checking || this.#downloading || (state === 'waiting' && explicit) || this.installs.isDispatched;
    if (!canAutoUpdate || isBusy) return this.#status;
    this.#checking = true;
    // Kept for a failure: the 'checking' report overwrites the state that has to be restored.
    const before = this.#status;
    try {
      // The channel must be set before the client is asked, so that a changed setting counts for
      // this very check.
      await this.#applyConfiguredChannel();
      const { client, checkTimeoutMs = UPDATE_CHECK_TIMEOUT_MS } = this.#options;
      await withTimeout(client.check(), checkTimeoutMs, 'Update check timed out. Please try again.');
      // A check may end without an offer or a 'none' report; the status would otherwise stay at
      // 'checking'.
      if (this.#status.state === 'checking') this.#updateState({ state: 'idle' });
    } catch (error) {
      Logger.error('Updater: check failed', error);
      this.#settleCheckFailure(error, before, explicit);
    } finally {
      this.#checking = false;
    }
    return this.#status;
  }

  /** Loads the offered update. Who asks while it is being loaded waits for the same download. */
  downloadUpdate(): Promise<void> {
    // The field is emptied on success and on failure alike, so a later call can start a new
    // attempt.
    this.#downloading ??= this.#download().finally(() => {
      this.#downloading = undefined;
    });
    return this.#downloading;
  }

  /** The user's Install, also after a failed one. */
  async retryInstall(): Promise<void> {
    const { state, installRetryable, availableVersion } = this.#status;
    // Nothing offered means nothing to install, and a second request during a hand-over would
    // dispatch it twice.
    if (availableVersion === undefined || this.installs.isDispatched) return;
    if (state !== 'downloaded' && state !== 'waiting' && !(state === 'error' && installRetryable)) return;
    // The gate reads the status through its own function, so the error is cleared before the
    // request is made.
    if (state === 'error')
      this.#updateState({ state: 'downloaded', errorMessage: undefined, installRetryable: undefined });
    await this.installs.request({ approved: true });
  }

  /** For a start that failed: there is no work that it could interrupt. */
  quitAndInstall(): void {
    if (this.#status.state === 'downloaded' && !this.installs.isDispatched) this.installs.dispatch();
  }

  /**
   * Checks, loads, installs without a further question, and starts again as it was; who works in the window is not
   * interrupted. One that is ready is asked for by name.
   */
  async updateInBackground(): Promise<void> {
    // Set before the check, since #offered() skips an earlier refusal for an update asked for in
    // this way.
    this.installs.inBackground = true;
    const { state, blockedReason } = this.#status;
    // One with a blocked reason goes to the gate unapproved: this call alone does not override
    // what holds it.
    if (state === 'downloaded') await this.installs.request({ approved: blockedReason === undefined });
    else await this.checkForUpdates(true);
  }

  forceInstall(): void {
    this.installs.force();
  }

  async blockers(): Promise<UpdateBlockers> {
    // The version is empty while nothing is on offer.
    const { availableVersion: version = '' } = this.#status;
    return { version, asked: this.installs.isApproved, work: await this.installs.interrupted() };
  }

  /** The update that lies complete on this machine, if there is one. */
  async cachedUpdateInfo(): Promise<UpdateInfo | null> {
    try {
      const { cache } = this.#options;
      const info = await this.#records.cachedUpdate();
      const artifact = info && this.#selectArtifact(info);
      // Needs a record, an artifact for this platform and architecture, a cache folder and the
      // finished file. A failure while reading counts as having none.
      if (!info || !artifact || !cache || !(await cachedArtifactReady(cache.pendingDir, artifact))) return null;
      return info;
    } catch (error) {
      Logger.error('Updater: failed to read the cached update', error);
      return null;
    }
  }

  /** The notes of the running version; null when it was never published, or nobody can be asked. */
  async fetchChangelog(): Promise<Changelog | null> {
    const { releases } = this.#options;
    if (!releases) return null;
    // Both 1.2.3 and v1.2.3 become the tag v1.2.3.
    const tag = `v${this.#status.currentVersion.replace(/^v/, '')}`;
    // Within the hour the kept answer is returned, also when it is null, without asking again.
    if (this.#changelog?.tag === tag && Date.now() - this.#changelog.at < CHANGELOG_CACHE_MS)
      return this.#changelog.changelog;
    try {
      const changelog = toChangelog(await releases.describe(tag, CHANGELOG_TIMEOUT_MS));
      this.#changelog = { tag, at: Date.now(), changelog };
      return changelog;
    } catch (error) {
      Logger.error('Updater: changelog fetch failed', error);
      return null;
    }
  }

  async #applyConfiguredChannel(): Promise<void> {
    const { client, storage } = this.#options;
    try {
      const { updateChannel } = await withTimeout(
        storage.getConfig(),
        SETTINGS_TIMEOUT_MS,
        'Update channel settings read timed out',
      );
      // Any value other than 'nightly', a missing one included, means the stable channel.
      const nightly = updateChannel === 'nightly';
      if (client.nightly !== nightly) Logger.dev('Updater: channel set to', nightly ? 'nightly' : 'latest');
      client.nightly = nightly;
    } catch (error) {
      // The client keeps the channel it had, and the check goes on.
      Logger.error('Updater: failed to read update channel', error);
    }
  }

  /** Only who asked for the check hears that it failed; and an update that was there before still is. */
  #settleCheckFailure(error: unknown, before: UpdaterStatus, explicit: boolean): void {
    const { state } = this.#status;
    // The check may time out after its offer has already led to a download, and that must not be
    // overwritten.
    if (state === 'downloading' || state === 'downloaded') return;
    this.installs.inBackground = false;
    // For example, 2.0.0 is waiting for work, a routine check goes to 'checking' and fails: the
    // state returns to 'waiting'. Restoring the state and the message is enough, because
    // 'checking' changed nothing else.
    const wasReady = before.state === 'downloaded' || before.state === 'waiting';
    // An idle one with an offered version is installing it.
    if (wasReady || (before.availableVersion !== undefined && !explicit))
      this.#updateState({ state: before.state, errorMessage: before.errorMessage });
    else if (explicit) this.#updateState({ state: 'error', errorMessage: errorText(error) || 'Update check failed' });
    else if (state === 'checking' || state === 'error') this.#updateState({ state: 'idle', errorMessage: undefined });
  }

  async #follow(report: UpdateReport): Promise<void> {
    switch (report.kind) {
      case 'checking':
        Logger.dev('Updater: checking for update');
        // The offered version is left in place, so that it is still there if the check fails.
        this.#updateState({ state: 'checking', errorMessage: undefined });
        return;
      case 'available':
        await this.#offered(report.info);
        return;
      case 'none':
        Logger.dev('Updater: no update available');
        this.#nothingNew();
        return;
      case 'progress':
        this.#showProgress(report.percent);
        return;
      case 'downloaded':
        await this.#downloaded(report.info);
        return;
      case 'error':
        await this.#failed(report.error);
    }
  }

  async #offered(info: UpdateInfo): Promise<void> {
    const { currentVersion } = this.#status;
    // Equal counts as not newer: running 1.0.0, both 0.9.0 and 1.0.0 end here, and 2.0.0 goes on.
    if (compareVersions(info.version, currentVersion) <= 0) {
      Logger.dev('Updater: offered update is not newer than the running build; ignoring', {
        offered: info.version,
        running: currentVersion,
      });
      this.#nothingNew();
      return;
    }
    Logger.dev('Updater: update available', { version: info.version });
    this.installs.withdraw(info.version);
    // Must be set before the download below, which returns at once without it.
    this.#pendingUpdate = info;
    this.#updateState({
      state: 'available',
      availableVersion: info.version,
      downloadProgress: undefined,
      blockedReason: undefined,
      installRetryable: undefined,
    });
    // Comes before the question about refusal, so that failures of another version are gone when
    // this one is judged.
    await this.installs.forgetOtherFailures(info.version);
    // What was refused for good would only be loaded to lie there.
    const blockedReason = this.installs.inBackground ? undefined : this.installs.refusalOf(info.version);
    if (blockedReason === undefined) await this.downloadUpdate();
    else this.#updateState({ blockedReason });
  }

  /**
   * Also reached when an offer is taken back: the update that was ready is withdrawn from the
   * gate, so a later quit does not install it.
   */
  #nothingNew(): void {
    this.#pendingUpdate = null;
    this.installs.withdraw();
    this.installs.inBackground = false;
    this.installs.endUpdateQuit();
    this.#updateState({ state: 'idle', availableVersion: undefined, blockedReason: undefined });
  }

  async #downloaded(info: UpdateInfo): Promise<void> {
    Logger.dev('Updater: update downloaded', { version: info.version });
    // The record is written before the status changes, because cachedUpdateInfo() finds the file
    // only through it.
    await this.#records.keepCachedUpdate(info);
    this.#updateState({
      state: 'downloaded',
      availableVersion: info.version,
      downloadProgress: 100,
      errorMessage: undefined,
      installRetryable: undefined,
    });
    // Nobody has agreed yet, so the gate may hold the update for work, a person or an open editor.
    await this.installs.request({ approved: false });
  }

  async #failed(error: Error): Promise<void> {
    Logger.error('Updater error:', error.message);
    // The gate is asked first, since an error during a hand-over is its to handle; true means that
    // nothing is left to do here.
    if (await this.installs.failed(error)) return;
    this.installs.endUpdateQuit();
    const { state } = this.#status;
    // During a check the rejected call reports the failure, and an idle updater has nothing that
    // an error could concern.
    if (this.#checking || state === 'idle' || state === 'checking') return;
    this.#updateState({ state: 'error', errorMessage: error.message });
  }

  async #download(): Promise<void> {
    if (!this.#pendingUpdate) return;
    // Asked before a byte is loaded, since a place that cannot be written would make the download
    // useless. A client without this method has no obstacle.
    const blockedReason = await this.#options.client.findObstacle?.();
    if (blockedReason !== undefined) {
      this.installs.inBackground = false;
      this.#updateState({ state: 'available', blockedReason });
      return;
    }
    this.#updateState({
      state: 'downloading',
      downloadProgress: 0,
      errorMessage: undefined,
      blockedReason: undefined,
    });
    try {
      // The file is put into the pending folder first, so the client finds it when its own
      // download begins. The two steps cannot change places.
      await this.#seedResumableDownload(this.#pendingUpdate);
      await this.#options.client.download();
    } catch (error) {
      // What has arrived stays on disk, and the next attempt goes on from there.
      if (this.#stopped.signal.aborted) return;
      Logger.error('Updater error:', error);
      this.installs.inBackground = false;
      const errorMessage = systemFailuresInWords(errorText(error));
      this.#updateState({ state: 'error', errorMessage, downloadProgress: undefined });
    }
  }

  async #seedResumableDownload(info: UpdateInfo): Promise<void> {
    const { cache, releases, mirror } = this.#options;
    const artifact = this.#selectArtifact(info);
    // No failure: without a matching artifact, a cache or a release source, the client's own
    // download does the whole job.
    if (!artifact || !cache || !releases) {
      Logger.dev('Updater: the resumable seed is unavailable; the update client downloads by itself');
      return;
    }
    // The version decides the channel here, not the setting. A follower of nightly builds may be
    // offered a stable release, which has to come from the stable place.
    const sources = () =>
      updateDownloadSources({
        version: info.version,
        channel: info.version.includes('-nightly') ? 'nightly' : 'stable',
        githubBase: releases.downloads,
        artifact,
        mirrorBase: mirror,
      });
    // A total of zero is skipped, as dividing by it gives no usable percentage.
    await seedUpdaterCache({ ...artifact, sources }, cache.pendingDir, this.#stopped.signal, (received, total) => {
      if (total > 0) this.#showProgress((received * 100) / total);
    });
    Logger.dev('Updater: update pre-downloaded; the update client validates it now');
  }

  /** Complete is only what has been verified. */
  #showProgress(percent: number): void {
    // 7 of 13 bytes are 53.8 percent and show as 53; all 13 would be 100 but show as 99. The
    // 'downloaded' report sets 100.
    const downloadProgress = Math.min(99, Math.trunc(percent));
    // Many chunks fall within the same whole percent, and listeners are called only when the
    // number or the state changes.
    if (this.#status.state !== 'downloading' || this.#status.downloadProgress !== downloadProgress)
      this.#updateState({ state: 'downloading', downloadProgress });
  }

  #selectArtifact(info: UpdateInfo): ReturnType<typeof selectUpdateArtifact> {
    return selectUpdateArtifact(info, this.#platform, this.#options.arch ?? process.arch);
  }
}

function toChangelog(release: unknown): Changelog | null {
  // The answer comes from outside and is checked before use. Without a text for the tag or the
  // body there is no changelog.
  if (!isRecord(release) || typeof release.tag_name !== 'string' || typeof release.body !== 'string') return null;
  // A missing date becomes an empty text instead of losing the notes, and long notes are cut after
  // 20,000 characters.
  return {
    tag: release.tag_name,
    publishedAt: typeof release.published_at === 'string' ? release.published_at : '',
    notes: release.body.slice(0, CHANGELOG_MAX_NOTES_CHARS),
  };
}
