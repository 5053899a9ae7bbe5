import type { Ipc } from '../../shell/index.ts';
import { FirstUse, NOT_STARTED } from '../core/first-use.ts';

/** Holds back what pages say to a feature that is not there yet. */
export class FeatureHost {
  readonly #installed = Promise.withResolvers<void>();
  readonly #unloaded: { channels: readonly string[]; feature: FirstUse<unknown> }[] = [];

  /** `hasFailed` tells whether any of them is missing. */
  constructor(ipc: Pick<Ipc, 'whenUnserved'>, hasFailed = () => false) {
    ipc.whenUnserved(async (channel) => {
      await this.installed;
      const owners = this.#unloaded.filter(({ channels }) => channels.some((start) => channel.startsWith(start)));
      if (owners.length === 0 && hasFailed()) throw new Error(`${NOT_STARTED}.`);
      await Promise.all(owners.map(({ feature }) => feature.get()));
    });
  }

  /** Settles once every feature is installed, or known to be missing. */
  get installed(): Promise<void> {
    return this.#installed.promise;
  }

  /** No more features will come. */
  close(): void {
    this.#installed.resolve();
  }

  atFirstUse<Feature>(name: string, channels: readonly string[], load: () => Promise<Feature>): FirstUse<Feature> {
    const feature = new FirstUse(name, load);
    this.#unloaded.push({ channels, feature });
    return feature;
  }
}
