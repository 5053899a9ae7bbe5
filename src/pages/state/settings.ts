import type { PageApi } from '../../lib/ipc/page-api.ts';
import type { AppConfig } from '../../lib/types/app-config.ts';
import type { ThreadSettings } from '../../lib/types/thread.ts';
import type { Notices } from './notices.ts';
import { Store } from './store.ts';

export class Settings {
  readonly config = new Store<AppConfig | null>(null);
  readonly #api: PageApi;
  readonly #notices: Notices;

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
  async save(patch: Partial<AppConfig>): Promise<void> {
    this.config.set(await this.#api.invoke('config:update', patch));
  }

  /** Answers whether the settings were taken. */
  change(patch: Partial<AppConfig>): Promise<boolean> {
    return this.#notices.succeeds(() => this.save(patch));
  }
}
