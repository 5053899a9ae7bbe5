import { KeyedQueue } from '../../lib/async/keyed-queue.ts';
import type { PageApi } from '../../lib/ipc/page-api.ts';
import type { AppConfig } from '../../lib/types/app-config.ts';
import type { ThreadSettings } from '../../lib/types/thread.ts';
import type { Notices } from './notices.ts';
import { Store } from './store.ts';

/** What is part of a list or a group is changed in that as it is by then: the disk may still be at the change before. */
export type SettingsChange = Partial<AppConfig> | ((now: AppConfig) => Partial<AppConfig>);

export class Settings {
  readonly config = new Store<AppConfig | null>(null);
  readonly #api: PageApi;
  readonly #notices: Notices;
  readonly #changes = new KeyedQueue();

  constructor(api: PageApi, notices: Notices) {
    this.#api = api;
    this.#notices = notices;
    api.on('config:changed', (config) => this.config.set(config));
  }

  async load(): Promise<void> {
    this.config.set(await this.#api.invoke('config:get'));
  }

  /** New threads begin with the model that was chosen last, unless the person wants always the same. */
  async followModel({ harnessId, providerId, modelId, accountId, thinkingLevel }: ThreadSettings): Promise<void> {
    if (!harnessId || !providerId || !modelId || !this.config.get()?.agentDefaults.syncFromThreadChanges) return;
    const selection = {
      harnessId,
      providerId,
      modelId,
      ...(accountId && { accountId }),
      ...(thinkingLevel && { thinkingLevel }),
    };
    const config = await this.#notices.attempt(() =>
      this.#api.invoke('config:syncAgentRole', 'seniorEngineer', selection),
    );
    if (config) this.config.set(config);
  }

  /** Rejects with the reason when they are refused. */
  async save(change: SettingsChange): Promise<void> {
    const send = async (patch: Partial<AppConfig>) => this.config.set(await this.#api.invoke('config:update', patch));
    if (typeof change !== 'function') return send(change);
    await this.#changes.run('', async () => send(change(await this.#api.invoke('config:get'))));
  }

  /** Answers whether the settings were taken. */
  change(change: SettingsChange): Promise<boolean> {
    return this.#notices.succeeds(() => this.save(change));
  }
}
