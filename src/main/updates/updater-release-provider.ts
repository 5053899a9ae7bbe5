import { Logger } from '../base/logger.ts';
import { type GitHubReleases, NothingPublishedError } from './github-releases.ts';
import type { UpdateInfo } from './update-files.ts';
import { compareVersions } from './versions.ts';

interface ProviderOptions {
  releases: Pick<GitHubReleases, 'newestStable' | 'newestNightly'>;
  /** An update that lies complete on this machine. */
  cached(): Promise<UpdateInfo | null>;
}

/** Tells the newest version for the user's channel. */
export class UpdaterReleaseProvider {
  readonly #options: ProviderOptions;

  constructor(options: ProviderOptions) {
    this.#options = options;
  }

  /** A release may have been withdrawn since it was loaded, so what lies here counts only when nobody can be asked. */
  async getLatestVersion(nightly: boolean): Promise<UpdateInfo> {
    try {
      return await (nightly ? this.#newestOfBoth() : this.#options.releases.newestStable());
    } catch (error) {
      const cached = error instanceof NothingPublishedError ? null : await this.#options.cached();
      if (!cached) throw error;
      Logger.dev('Updater: using the update already downloaded to this machine');
      return cached;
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
