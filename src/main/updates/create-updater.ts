/*
 * Wires the parts of the updater together for one build. The settings in the resources folder
 * decide whether there is a releases page and a mirror. From these come the release provider, the
 * client that replaces the program file, and the service that is given both the client and the
 * releases. The returned object exposes the service, a clean-up of leftovers, and the last step of
 * an install, which goes straight to the client.
 */
import { readFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import { APP_SLUG } from '../../lib/brand.ts';
import { Logger } from '../base/logger.ts';
import { AppImageClient } from './app-image-client.ts';
import { readUpdateBuildSettings, userCacheFolder } from './build-settings.ts';
import { GitHubReleases } from './github-releases.ts';
import { purgeAbandonedInstallStaging } from './install-staging.ts';
import { removeOtherUnpackedVersions } from './unpacked-versions.ts';
import { cleanUpdaterCache, resolveUpdaterCacheLocation } from './updater-cache.ts';
import { UpdaterReleaseProvider } from './updater-release-provider.ts';
import { UpdaterService, type UpdaterOptions } from './updater-service.ts';

/**
 * What the caller passes through to the service. The client, releases, mirror, cache and staging
 * purge that the service also takes are made in `createUpdater`.
 */
interface CreateOptions extends Pick<
  UpdaterOptions,
  | 'storage'
  | 'currentVersion'
  | 'shippedBuild'
  | 'work'
  | 'isStarting'
  | 'isEditorOpen'
  | 'announceWaiting'
  | 'hasOpenWindow'
  | 'isPersonPresent'
  | 'isRunNear'
  | 'markBackgroundRelaunch'
> {
  /** Holds `resources`. */
  programRoot: string;
  /**
   * When undefined, the client reports that it can't update, and the sweep of unpacked versions is
   * skipped.
   */
  installedFile: string | undefined;
  quit(): void;
  relaunch(): void;
}

export interface Updater {
  service: UpdaterService;
  /** Removes what earlier versions and installs left behind. */
  cleanUp(): Promise<void>;
  /** For the quit, once nothing can hold it any more. */
  finishInstall(): Promise<void>;
}

/** The updater of this build, as its settings say. */
export function createUpdater(options: CreateOptions): Updater {
  const { programRoot, installedFile, quit, relaunch, ...rest } = options;
  const { platform } = process;
  const resources = join(programRoot, 'resources');
  const { releases: page, mirror } = readUpdateBuildSettings(resources);
  const releases = page === undefined ? undefined : new GitHubReleases(page);
  // Null for a build that was not shipped, which turns updating off in the client and ends
  // `cleanUp` early.
  const cache = options.shippedBuild ? resolveUpdaterCacheLocation(resources) : null;
  // Client and service need each other. `cached` reads `service` only when it is called, so it
  // must not run before the constant further down is set; until then, touching it throws.
  const client = new AppImageClient({
    file: installedFile,
    currentVersion: options.currentVersion,
    provider: releases && new UpdaterReleaseProvider({ releases, cached: () => service.cachedUpdateInfo() }),
    cache,
    quit,
    relaunch,
  });
  // Used twice: by the service, which chooses the flag itself, and by `cleanUp` on Windows with
  // false.
  const purgeStaging = async (dropPendingPayload: boolean): Promise<void> => {
    const bundleId = platform === 'darwin' ? await readBundleId() : null;
    if (platform === 'darwin' && bundleId === null)
      Logger.dev('Updater: no bundle identifier resolved, skipping ShipIt staging sweep');
    await purgeAbandonedInstallStaging(
      {
        platform,
        tmpDir: tmpdir(),
        cacheHome: userCacheFolder(),
        updaterCacheDir: cache?.cacheDir ?? null,
        bundleId,
        appName: APP_SLUG,
      },
      { dropPendingPayload },
    );
  };
  const service: UpdaterService = new UpdaterService({ ...rest, client, releases, mirror, cache, purgeStaging });
  return {
    service,
    async cleanUp() {
      // Nobody waits for that, and a build that does not update itself is replaced by hand.
      if (installedFile !== undefined) {
        // Stands before the early return, so it also happens where automatic updates are off.
        void removeOtherUnpackedVersions(programRoot);
        // Where earlier versions lay.
        void removeOtherUnpackedVersions(join(userCacheFolder(), APP_SLUG, 'unpacked', basename(programRoot)));
      }
      if (!cache || !service.status.canAutoUpdate) return;
      await client.cleanUp();
      await cleanUpdaterCache(cache.cacheDir, { installedVersion: options.currentVersion });
      if (platform === 'win32') await purgeStaging(false);
    },
    finishInstall: () => client.finishInstall(),
  };
}

/** Of the application bundle that the running program lies in. */
async function readBundleId(): Promise<string | null> {
  // From `Contents/MacOS/<program>` this leads to `Contents/Info.plist`. A file that can't be read
  // counts as empty text, which matches nothing and gives null; so does a property list in binary
  // form, since the pattern expects XML.
  const properties = await readFile(join(dirname(process.execPath), '../Info.plist'), 'utf8').catch(() => '');
  return /<key>CFBundleIdentifier<\/key>\s*<string>([^<]+)<\/string>/.exec(properties)?.[1] ?? null;
}
