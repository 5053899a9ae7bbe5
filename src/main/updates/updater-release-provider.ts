import { Logger } from '../base/logger.ts';
import type { GitHubReleases } from './github-releases.ts';
import type { UpdateInfo } from './update-files.ts';
import { compareVersions } from './versions.ts';

export interface CachedRelease {
  info: UpdateInfo;
  /** It failed to install, so a newer release is wanted more. */
  hasFailed: boolean;
}

interface ProviderOptions {
  releases: Pick<GitHubReleases, 'newestStable' | 'newestNightly'>;
  /** An update that lies complete on this machine. */
  cached(): Promise<CachedRelease | null>;
}

/** Tells the newest version for the user's channel. */
export class UpdaterReleaseProvider {
  readonly #options: ProviderOptions;

  constructor(options: ProviderOptions) {
    this.#options = options;
  }

  async getLatestVersion(nightly: boolean): Promise<UpdateInfo> {
    const cached = await this.#options.cached().catch((error: unknown) => {
      Logger.error('Updater: failed to read the cached update', error);
      return null;
    });
    if (cached && !cached.hasFailed) return useCached(cached);
    try {
      return await (nightly ? this.#newestOfBoth() : this.#options.releases.newestStable());
    } catch (error) {
      if (!cached) throw error;
      return useCached(cached);
    }
  }

  /** Who follows the nightly builds also gets a release that is newer than they are. */
  async #newestOfBoth(): Promise<UpdateInfo> {
    const { releases } = this.#options;
    const [nightly, stable] = await Promise.allSettled([releases.newestNightly(), releases.newestStable()]);
    if (nightly.status === 'fulfilled' && stable.status === 'fulfilled')
      return compareVersions(stable.value.version, nightly.value.version) > 0 ? stable.value : nightly.value;
    if (stable.status === 'fulfilled') {
      Logger.dev('Updater: nightly lookup failed; using the stable feed');
      return stable.value;
    }
    if (nightly.status === 'fulfilled') {
      Logger.dev('Updater: stable lookup failed; using the nightly feed');
      return nightly.value;
    }
    throw new AggregateError([nightly.reason, stable.reason], 'Could not read either update channel');
  }
}

function useCached({ info }: CachedRelease): UpdateInfo {
  Logger.dev('Updater: using the update already downloaded to this machine');
  return info;
}
