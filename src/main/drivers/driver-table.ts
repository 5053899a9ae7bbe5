import { AGENTS } from '../../lib/agents.ts';
import type { AdmissionDecision } from '../../lib/types/admission.ts';
import type { AgentDriver } from '../../lib/types/driver.ts';
import type { BaseUrlProvider } from '../../lib/types/providers/base-url-provider.ts';
import type { StorageEngine } from '../storage/storage-engine.ts';
import { agentRecord } from './agent-records.ts';
import type { EstimateModelCost } from './cli-session.ts';

/** What every driver is made with; each takes what it needs. */
export interface DriverOptions {
  storage: StorageEngine;
  estimateCost: EstimateModelCost;
  baseUrlProviders: {
    /** With the folder of a managed account of Pi's, the user's providers of Pi's own folder too. */
    listEnabled(harnessId: string, containerAgentDir?: string): Promise<readonly BaseUrlProvider[]>;
    getProvider(harnessId: string, providerId: string): Promise<BaseUrlProvider | null | undefined>;
    readNativeApiKey(harnessId: string, providerId: string): Promise<string | null | undefined>;
  };
  secretVault: { resolve(reference: string): Promise<string | undefined> };
  /** Whether the device has room for more work. */
  readPressure: () => Promise<Pick<AdmissionDecision, 'action'>>;
  /** Points the harness at a managed account's credentials; empty for the shared driver. */
  environment: Readonly<Record<string, string>>;
}

export type DriverClass = new (options: DriverOptions) => AgentDriver;

/** Makes the drivers of the harnesses that the app knows by itself. */
export class DriverTable {
  readonly ids: readonly string[] = AGENTS.map(({ id }) => id);
  readonly #options: Omit<DriverOptions, 'environment'>;
  readonly #loaded = new Map<string, DriverClass>();

  constructor(options: Omit<DriverOptions, 'environment'>) {
    this.#options = options;
  }

  /** Does nothing for an agent that the user added. */
  async load(harnessId: string): Promise<void> {
    const agent = agentRecord(harnessId);
    if (agent) this.#loaded.set(harnessId, await agent.driver());
  }

  /** Undefined unless its code is loaded. */
  create(harnessId: string, environment: DriverOptions['environment'] = {}): AgentDriver | undefined {
    const Driver = this.#loaded.get(harnessId);
    return Driver && new Driver({ ...this.#options, environment });
  }
}
