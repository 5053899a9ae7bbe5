import type { AdmissionDecision } from '../../lib/types/admission.ts';
import type { AgentDriver } from '../../lib/types/driver.ts';
import type { BaseUrlProvider } from '../../lib/types/providers/base-url-provider.ts';
import type { StorageEngine } from '../storage/storage-engine.ts';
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

type DriverClass = new (options: DriverOptions) => AgentDriver;

/** A harness is one row, by its id. The code of one that is not installed is never loaded. */
const DRIVERS: Readonly<Record<string, () => Promise<DriverClass>>> = {
  'claude-code': async () => (await import('./claude-code/claude-code-driver.ts')).ClaudeCodeDriver,
  codex: async () => (await import('./codex/codex-driver.ts')).CodexDriver,
  cline: async () => (await import('./cline/cline-driver.ts')).ClineDriver,
  antigravity: async () => (await import('./antigravity/antigravity-driver.ts')).AntigravityDriver,
  muse: async () => (await import('./muse/muse-driver.ts')).MuseDriver,
  opencode: async () => (await import('./opencode/installed-driver.ts')).loadOpenCodeDriver(),
  pi: async () => (await import('./pi/pi-driver.ts')).PiDriver,
};

/** Makes the drivers of the harnesses that the app knows by itself. */
export class DriverTable {
  readonly ids: readonly string[] = Object.keys(DRIVERS);
  readonly #options: Omit<DriverOptions, 'environment'>;
  readonly #loaded = new Map<string, DriverClass>();

  constructor(options: Omit<DriverOptions, 'environment'>) {
    this.#options = options;
  }

  /** Does nothing for a harness without a row. */
  async load(harnessId: string): Promise<void> {
    const row = Object.hasOwn(DRIVERS, harnessId) ? DRIVERS[harnessId] : undefined;
    if (row) this.#loaded.set(harnessId, await row());
  }

  /** Undefined unless its row is loaded. */
  create(harnessId: string, environment: DriverOptions['environment'] = {}): AgentDriver | undefined {
    const Driver = this.#loaded.get(harnessId);
    return Driver && new Driver({ ...this.#options, environment });
  }
}
