/*
 * Keeps the settings of the added agents in one store and sends requests about them to the app
 * over IPC. `load` and `remove` share `#take`, which replaces the stored settings with the ones
 * that come back and answers whether any came, while `save` lets its failure reach the caller.
 */
import type { PageApi } from '../../lib/ipc/page-api.ts';
import type { AcpAgentInput, AcpAgentSettings, AcpAuthStatus } from '../../lib/types/providers/acp-agent.ts';
import type { Notices } from '../state/notices.ts';
import { Store } from '../state/store.ts';

/** The agents that the person added. */
export class AddedAgents {
  readonly settings = new Store<AcpAgentSettings>({ agents: [], knownAgents: [] });
  readonly #api: PageApi;
  readonly #notices: Notices;

  constructor(api: PageApi, notices: Notices) {
    this.#api = api;
    this.#notices = notices;
  }

  load(): Promise<boolean> {
    return this.#take(() => this.#api.invoke('acpAgents:list'));
  }

  /** Fails with the reason. */
  async save(agent: AcpAgentInput): Promise<void> {
    this.settings.set(await this.#api.invoke('acpAgents:save', agent));
  }

  remove(id: string): Promise<boolean> {
    return this.#take(() => this.#api.invoke('acpAgents:remove', id));
  }

  authStatus(id: string): Promise<AcpAuthStatus> {
    return this.#api.invoke('acpAgents:authStatus', id);
  }

  async signIn(id: string, methodId: string): Promise<boolean> {
    const status = await this.#notices.attempt(() => this.#api.invoke('acpAgents:authenticate', id, methodId));
    // Without a status the attempt itself gave nothing, so no second notice is added and the
    // answer is false.
    if (status && status.state !== 'authenticated')
      this.#notices.add({ kind: 'error', message: status.detail ?? 'The agent did not report a completed sign-in.' });
    return status?.state === 'authenticated';
  }

  async #take(ask: () => Promise<AcpAgentSettings>): Promise<boolean> {
    const settings = await this.#notices.attempt(ask);
    // After an attempt that gives nothing, the settings known so far stay in place.
    if (settings) this.settings.set(settings);
    return settings !== undefined;
  }
}
