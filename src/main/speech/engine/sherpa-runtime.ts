/*
 * Installs the compiled part of sherpa-onnx for this platform and puts the app's own scripts
 * beside it, so that an engine process can load both from one module folder. `ensure` downloads
 * when something is missing, and `prepare` works only with an addon that is already on disk. A
 * download checks and unpacks the archive in a staging folder, moves the package into place and
 * then runs `prepare`. The remembered module root, the cached status and the last failure are
 * shared by these methods, which is why a download clears the first and a preparation that runs
 * clears the second.
 */
import { cp, mkdir, rename, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { SingleFlight } from '../../../lib/async/single-flight.ts';
import { errorText } from '../../../lib/error-text.ts';
import type { SherpaRuntimeStatus } from '../../../lib/types/speech.ts';
import { npmRegistry } from '../../agents/published-versions.ts';
import { extractArchive } from '../../base/extract-archive.ts';
import { fetchVerified } from '../../base/fetch-verified.ts';
import { type Log, Logger } from '../../base/logger.ts';
import { pathIsAccessible } from '../../base/stored-files.ts';
import { SHERPA_WRAPPER } from './sherpa-library.ts';
import { PLATFORM_PACKAGES, SHERPA_VERSION, type SherpaPackage } from './sherpa-release.ts';

/**
 * 64 MiB, or 67,108,864 bytes, for the packed archive; the unpacked files are not measured against
 * it.
 */
const TARBALL_CEILING_BYTES = 64 * 1024 * 1024;
const ADDON_FILE_NAME = 'sherpa-onnx.node';
const NO_BUILD = 'The sherpa-onnx engine has no build for this platform.';

interface SherpaRuntimeOptions {
  /** By platform key. */
  packages?: Readonly<Record<string, SherpaPackage>>;
  platformKey?: string;
  /**
   * Answers the base address without a slash at its end, since the package path is added with one.
   */
  registry?: () => Promise<string>;
  ceilingBytes?: number;
  log?: Pick<Log, 'info'>;
}

/**
 * The ONNX speech engine's library. Its scripts ship with the app; the compiled part for this machine is fetched with
 * the first model that needs it.
 */
export class SherpaRuntime {
  readonly #wrapper: string;
  readonly #root: string;
  /**
   * Undefined where no package is listed for the platform, which makes the engine unsupported.
   */
  readonly #package: SherpaPackage | undefined;
  readonly #options: SherpaRuntimeOptions;
  readonly #preparations = new SingleFlight<string>();
  readonly #downloads = new SingleFlight<SherpaRuntimeStatus>();
  #status: SherpaRuntimeStatus | undefined;
  #prepared: string | undefined;
  /**
   * The message of the last failed preparation; the next successful one clears it.
   */
  #failure: string | undefined;

  /** `wrapper` is the folder of the scripts. */
  constructor(wrapper: string, root: string, options: SherpaRuntimeOptions = {}) {
    const { packages = PLATFORM_PACKAGES, platformKey = `${process.platform}-${process.arch}` } = options;
    this.#wrapper = wrapper;
    this.#root = root;
    this.#package = packages[platformKey];
    this.#options = options;
  }

  #runtimeDirectory(): string {
    // On 64-bit Linux the folder is `1.13.8-sherpa-onnx-linux-x64`. Another version gets another
    // folder, so an addon of the old version does not count as installed.
    return this.#package ? join(this.#root, `${SHERPA_VERSION}-${this.#package.name}`) : this.#root;
  }

  /** What the engine's process loads the library from. */
  #moduleRoot(): string {
    // Below it lie `sherpa-onnx-node` with the scripts and, next to that, the platform package
    // with the addon.
    return join(this.#runtimeDirectory(), 'node_modules');
  }

  unavailableReason(): string | undefined {
    return this.#failure;
  }

  /**
   * Here `available` equals `prepared`, because the engine is looked for in its own folder and
   * nowhere else.
   */
  async status(force = false): Promise<SherpaRuntimeStatus> {
    if (this.#status && !force) return this.#status;
    const isPrepared = await this.isPrepared();
    const name = this.#package?.name;
    return (this.#status = {
      runtimeDirectory: this.#runtimeDirectory(),
      version: SHERPA_VERSION,
      ...(name !== undefined && { packageName: name, downloadName: name }),
      supported: name !== undefined,
      prepared: isPrepared,
      available: isPrepared,
      downloadRequired: name !== undefined && !isPrepared,
      ...(this.#failure !== undefined && { unavailableReason: this.#failure }),
    });
  }

  /**
   * Both halves have to be there: the addon from the download and the scripts from the app.
   */
  async isPrepared(): Promise<boolean> {
    return (
      (await this.#hasAddon()) && (await pathIsAccessible(join(this.#moduleRoot(), SHERPA_WRAPPER, 'package.json')))
    );
  }

  /** Answers the module root. Never fetches anything. */
  async prepare(signal?: AbortSignal): Promise<string> {
    // Later calls skip the copying of the scripts until a download clears this.
    if (this.#prepared !== undefined) return this.#prepared;
    try {
      const root = await this.#preparations.run('engine', () => this.#materialise(signal));
      this.#prepared = root;
      this.#failure = undefined;
      return root;
    } catch (error) {
      this.#failure = errorText(error);
      throw error;
    } finally {
      // Success and failure both make the cached status outdated.
      this.#status = undefined;
    }
  }

  /** Fetches what is missing: the user has asked for a model that needs it. */
  async ensure(signal?: AbortSignal): Promise<SherpaRuntimeStatus> {
    if (!this.#package) throw new Error(NO_BUILD);
    // The download ends with a preparation of its own, so the two ways lead to the same state.
    if (!(await this.isPrepared())) return this.download(signal);
    await this.prepare(signal);
    return this.status();
  }

  download(signal?: AbortSignal): Promise<SherpaRuntimeStatus> {
    return this.#downloads.run('engine', async () => {
      if (!this.#package) throw new Error(NO_BUILD);
      await this.#install(this.#package, signal);
      // Without this, `prepare` would return the remembered root at once and leave an older
      // failure message standing.
      this.#prepared = undefined;
      await this.prepare(signal);
      (this.#options.log ?? Logger).info('Installed the sherpa-onnx engine', this.#runtimeDirectory());
      return this.status(true);
    });
  }

  async #hasAddon(): Promise<boolean> {
    return (
      this.#package !== undefined &&
      (await pathIsAccessible(join(this.#moduleRoot(), this.#package.name, ADDON_FILE_NAME)))
    );
  }

  async #materialise(signal?: AbortSignal): Promise<string> {
    if (signal?.aborted) throw new Error('Speech operation cancelled.');
    if (!this.#package) throw new Error(NO_BUILD);
    // Only the addon is required here, as the scripts can be copied from the app without the
    // network.
    if (!(await this.#hasAddon()))
      throw new Error('The sherpa-onnx engine is not installed yet. Downloading a sherpa-onnx model installs it.');
    // Runs even if a copy exists, so the scripts beside the addon are those of the running app.
    await this.#installWrapper();
    return this.#moduleRoot();
  }

  /** The library finds its compiled part in the folder beside its own. */
  async #installWrapper(): Promise<void> {
    const target = join(this.#moduleRoot(), SHERPA_WRAPPER);
    // Copying over an old folder would leave behind files that the new scripts no longer have.
    await rm(target, { recursive: true, force: true });
    // Links are followed, so the copy holds real files and does not point back into the app's
    // folder.
    await cp(this.#wrapper, target, { recursive: true, dereference: true });
  }

  async #install({ name, integrity }: SherpaPackage, signal?: AbortSignal): Promise<void> {
    const { registry = npmRegistry, ceilingBytes = TARBALL_CEILING_BYTES } = this.#options;
    // Under the runtime's root, so that the package can be renamed into place within one file
    // system.
    const staging = join(this.#root, 'staging');
    const unpacked = join(staging, 'package');
    try {
      await rm(staging, { recursive: true, force: true });
      await mkdir(staging, { recursive: true });
      const archive = join(staging, `${name}-${SHERPA_VERSION}.tgz`);
      // For `sherpa-onnx-linux-x64` the path is
      // `/sherpa-onnx-linux-x64/-/sherpa-onnx-linux-x64-1.13.8.tgz`. The `sha512-` in front of the
      // pinned value is cut off, as the algorithm is passed on its own.
      await fetchVerified({
        url: `${await registry()}/${name}/-/${name}-${SHERPA_VERSION}.tgz`,
        destination: archive,
        checksum: { algorithm: 'sha512', encoding: 'base64', digest: integrity.replace(/^sha512-/, '') },
        maxBytes: ceilingBytes,
        messages: {
          tooLarge: 'The sherpa-onnx download exceeded the expected size.',
          mismatch: 'The sherpa-onnx download failed its integrity verification.',
        },
        signal,
      });
      // The archive brings its own `package` folder, which is why it is unpacked into the staging
      // folder itself.
      await extractArchive('tar', ['-xzf', archive, '-C', staging], signal);
      // Checked before the installed package is removed, so an archive without the addon does not
      // cost the user a working engine.
      if (!(await pathIsAccessible(join(unpacked, ADDON_FILE_NAME))))
        throw new Error('The sherpa-onnx download contained no native addon.');
      const target = join(this.#moduleRoot(), name);
      // A rename cannot replace a folder that still has files in it.
      await rm(target, { recursive: true, force: true });
      await mkdir(this.#moduleRoot(), { recursive: true });
      await rename(unpacked, target);
      await this.#installWrapper();
    } finally {
      // Also runs after a failure, so no partial archive stays behind; an error in clearing up
      // does not replace the original one.
      await rm(staging, { recursive: true, force: true }).catch(() => undefined);
    }
  }
}
