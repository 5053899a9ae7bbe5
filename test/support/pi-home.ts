import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { PiDriver, type PiDriverOptions } from '../../src/main/drivers/pi/pi-driver.ts';
import { StorageEngine } from '../../src/main/storage/storage-engine.ts';
import { driverServices } from './driver-services.ts';
import { DriverUnderTest } from './driver-under-test.ts';

const QUIET = { dev() {}, info() {}, error: console.error };

export const PI_MODEL = { providerId: 'scripted', modelId: 'small' };

export interface PiFolderOptions {
  contextWindow?: number;
  /** The address of a second provider, `other`. */
  otherUrl?: string;
}

/** Pi's own files of a user whose provider is the model at this address. */
export function writePiFolder(
  agentDirectory: string,
  modelUrl: string,
  { contextWindow = 100_000, otherUrl }: PiFolderOptions = {},
): void {
  const cost = { input: 1, output: 2, cacheRead: 0, cacheWrite: 0 };
  const model = { reasoning: true, input: ['text', 'image'], contextWindow, maxTokens: 1_000, cost };
  const models = ['small', 'large'].map((id) => ({ id, ...model }));
  const provider = (name: string, url: string) => ({ name, baseUrl: `${url}/v1`, api: 'openai-completions', models });
  const other = otherUrl && { other: { ...provider('Other', otherUrl), apiKey: 'local' } };
  const files = {
    'models.json': { providers: { scripted: provider('Scripted', modelUrl), ...other } },
    'auth.json': { scripted: { type: 'api_key', key: 'token' } },
    // So that a short conversation can be compacted, and no test waits for a retry.
    'settings.json': { compaction: { keepRecentTokens: 1, reserveTokens: 1 }, retry: { baseDelayMs: 10 } },
  };
  mkdirSync(agentDirectory, { recursive: true });
  for (const [name, value] of Object.entries(files)) writeFileSync(join(agentDirectory, name), JSON.stringify(value));
}

/** An account of Pi with a project, on a machine where Pi asks a model of our own. */
export class PiHome {
  readonly folder = mkdtempSync(join(tmpdir(), 'reroruv-pi-'));
  readonly project = join(this.folder, 'project');
  readonly agentDirectory = join(this.folder, 'agent');
  readonly storage = new StorageEngine({ root: join(this.folder, 'config') });
  readonly #environment: Record<string, string>;

  constructor(modelUrl: string, place: 'host' | 'process' = 'host') {
    mkdirSync(this.project);
    writePiFolder(this.agentDirectory, modelUrl);
    // An account with a variable of its own shares no process.
    this.#environment = { PI_CODING_AGENT_DIR: this.agentDirectory, ...(place === 'process' && { PI_OFFLINE: '1' }) };
  }

  startDriver(options: Partial<PiDriverOptions> = {}): DriverUnderTest<PiDriver> {
    const { storage } = this;
    const environment = this.#environment;
    const driver = new PiDriver({ ...driverServices(), storage, log: QUIET, environment, ...options });
    return new DriverUnderTest(driver, this.project, { harnessId: 'pi', ...PI_MODEL, permissionLevel: 'auto_review' });
  }

  [Symbol.dispose](): void {
    rmSync(this.folder, { recursive: true, force: true, maxRetries: 5, retryDelay: 100 });
  }
}
