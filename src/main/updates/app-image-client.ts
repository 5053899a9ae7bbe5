import { constants, type Stats } from 'node:fs';
import { chmod, copyFile, open, rename, rm, stat, writeFile } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { APP_NAME } from '../../lib/brand.ts';
import { whenMissing } from '../../lib/error-code.ts';
import { errorText } from '../../lib/error-text.ts';
import { systemFailuresInWords } from '../../lib/failure-words.ts';
import { succeeds } from '../../lib/async/succeeds.ts';
import { KeyedQueue } from '../../lib/async/keyed-queue.ts';
import { withTimeout } from '../../lib/async/timing.ts';
import { assertDiskSpace } from '../base/disk-space.ts';
import { Logger } from '../base/logger.ts';
import type { UpdateClient, UpdateReport } from './update-client.ts';
import { selectUpdateArtifact, type UpdateArtifact, type UpdateInfo } from './update-files.ts';
import { hashExistingFile, type UpdaterCacheLocation } from './updater-cache.ts';
import type { UpdaterReleaseProvider } from './updater-release-provider.ts';

const CHECKSUM = { algorithm: 'sha512', encoding: 'base64' } as const;
/** A quit that takes longer is cut off, with all that is still to be saved. */
const LAST_PREPARATION_MS = 8_000;

interface Install {
  relaunch: boolean;
  /** The new version, once it lies beside the old one. */
  path?: string;
}

interface AppImageClientOptions {
  /** What the running app was started by. */
  file: string | undefined;
  currentVersion: string;
  provider: Pick<UpdaterReleaseProvider, 'getLatestVersion'> | undefined;
  cache: UpdaterCacheLocation | null;
  quit(): void;
  /** Starts the file once this process has ended. */
  relaunch(): void;
}

/** Replaces the one file that the app lies in. At every moment that file is a whole version, the old or the new. */
export class AppImageClient implements UpdateClient {
  nightly = false;
  onReport: ((report: UpdateReport) => void) | undefined;
  readonly #options: AppImageClientOptions;
  /** The file as the app was started from it. */
  readonly #started: Promise<Stats | undefined>;
  #offered: UpdateInfo | undefined;
  /** The one that is wanted; what an earlier one still does is void. */
  #install: Install | undefined;
  /** What is done to the file of the new version. */
  readonly #staging = new KeyedQueue();

  constructor(options: AppImageClientOptions) {
    this.#options = options;
    this.#started = stat(options.file ?? '').catch(() => undefined);
  }

  get canUpdate(): boolean {
    const { file, provider, cache } = this.#options;
    return file !== undefined && provider !== undefined && cache !== null;
  }

  async check(): Promise<void> {
    const { provider, currentVersion } = this.#options;
    if (!provider) throw new Error('This build names no releases');
    this.onReport?.({ kind: 'checking' });
    const info = await provider.getLatestVersion(this.nightly);
    this.#offered = info.version === currentVersion ? undefined : info;
    this.onReport?.(this.#offered ? { kind: 'available', info } : { kind: 'none' });
  }

  /** Rights alone don't tell: a whole disk may be read-only. */
  async findObstacle(): Promise<string | undefined> {
    const { file = '' } = this.#options;
    try {
      await this.#modeOfFile();
    } catch (error) {
      return errorText(error);
    }
    const trial = `${this.#stagedPath}-trial`;
    try {
      await writeFile(trial, '');
      await rm(trial);
      return undefined;
    } catch {
      return `${dirname(file)} can't be written, so the new version can't be put there. Copy ${basename(file)} into a folder of your own and start it there.`;
    }
  }

  async download(): Promise<void> {
    const { info, artifact, path } = this.#payload();
    if ((await hashExistingFile(path, CHECKSUM)) !== artifact.sha512) {
      await rm(path, { force: true });
      throw new Error('The downloaded update was damaged on this machine. Download it again.');
    }
    this.onReport?.({ kind: 'downloaded', info });
  }

  get installsOnQuit(): boolean {
    return this.#install?.path !== undefined;
  }

  quitAndInstall({ silent, relaunch }: { silent: boolean; relaunch: boolean }): void {
    // Who installs before their eyes expects the app to come back.
    this.#prepare(relaunch || !silent).then(
      (isCurrent) => isCurrent && this.#options.quit(),
      (error: unknown) =>
        this.onReport?.({ kind: 'error', error: error instanceof Error ? error : new Error(errorText(error)) }),
    );
  }

  async installOnQuit(): Promise<void> {
    await this.#prepare(false);
  }

  abandonInstall(): void {
    this.#install = undefined;
    this.#staging.run(this.#stagedPath, () => rm(this.#stagedPath, { force: true })).catch(() => undefined);
  }

  /** A copy that was never put in place, because the app was killed before it could be. */
  async cleanUp(): Promise<void> {
    if (!this.#install) await rm(this.#stagedPath, { force: true }).catch(() => undefined);
  }

  /** The app is on its way out, and nothing can hold it any more. */
  async finishInstall(): Promise<void> {
    const { file, relaunch } = this.#options;
    // Whoever asks for it and leaves at once gets it, too.
    await withTimeout(this.#staging.settled(this.#stagedPath), LAST_PREPARATION_MS, 'It takes too long').catch(
      (error: unknown) => Logger.error('Updater: the new version is not ready', error),
    );
    const { path, relaunch: returns } = this.#install ?? {};
    if (path === undefined || file === undefined) return;
    try {
      await this.#modeOfFile();
      await rename(path, file);
    } catch (error) {
      Logger.error('Updater: the new version could not take its place', error);
      await rm(path, { force: true }).catch(() => undefined);
    }
    if (returns) relaunch();
  }

  /** Who moved or deleted the program meanwhile does not want it back, and who put another version there wants that. */
  async #modeOfFile(): Promise<number> {
    const { file = '' } = this.#options;
    const started = await this.#started;
    const found = await stat(file).catch(whenMissing(undefined));
    if (!found)
      throw new Error(
        `${file} is no longer there. Quit ${APP_NAME}, start it where its file lies now, and install the new version there.`,
      );
    if (started && (found.mtimeMs !== started.mtimeMs || found.size !== started.size))
      throw new Error(
        `${file} was replaced meanwhile. Quit ${APP_NAME} and start it again to use what lies there now.`,
      );
    return found.mode & 0o7777;
  }

  get #stagedPath(): string {
    const { file = '' } = this.#options;
    return join(dirname(file), `.${basename(file)}.next`);
  }

  #payload(): { info: UpdateInfo; artifact: UpdateArtifact; path: string } {
    const { cache } = this.#options;
    const info = this.#offered;
    const artifact = info && selectUpdateArtifact(info, 'linux', process.arch);
    if (!info || !artifact || !cache)
      throw new Error('The release holds no file for this system that could be checked.');
    return { info, artifact, path: join(cache.pendingDir, artifact.fileName) };
  }

  /** False when another install, or none, is wanted by then. */
  async #prepare(relaunch: boolean): Promise<boolean> {
    const install: Install = { relaunch };
    this.#install = install;
    try {
      await this.#staging.run(this.#stagedPath, async () => {
        install.path = await this.#stage();
      });
      return this.#install === install;
    } catch (error) {
      if (this.#install !== install) return false;
      this.abandonInstall();
      throw error;
    }
  }

  /** In the same folder, so that a single step of the file system can put it in the old one's place. */
  async #stage(): Promise<string> {
    const { file = '' } = this.#options;
    const { artifact, path } = this.#payload();
    const mode = await this.#modeOfFile();
    const staged = this.#stagedPath;
    if ((await hashExistingFile(staged, CHECKSUM)) === artifact.sha512) return staged;
    await rm(staged, { force: true });
    // People empty their cache, most of all when the disk is full.
    if (!(await succeeds(stat(path)))) throw new Error('the downloaded file is no longer there');
    // Nobody could save anything while the last of the disk waits for a quit.
    await assertDiskSpace(dirname(file), artifact.size, 'install the update');
    try {
      await copyFile(path, staged, constants.COPYFILE_FICLONE);
      await chmod(staged, mode);
      await using copy = await open(staged, 'r');
      await copy.sync();
    } catch (error) {
      await rm(staged, { force: true }).catch(() => undefined);
      const reason = systemFailuresInWords(`${dirname(file)} can't be written: ${errorText(error)}`);
      throw new Error(reason, { cause: error });
    }
    if ((await hashExistingFile(staged, CHECKSUM)) === artifact.sha512) return staged;
    await rm(staged, { force: true });
    throw new Error('the downloaded file was damaged on this machine');
  }
}
