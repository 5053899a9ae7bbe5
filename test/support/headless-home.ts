/*
 * Builds a temporary home in which the Cline, Antigravity and Muse drivers run against a model
 * server at a given URL. The settings and programs are written first, and the variables that lead
 * to them go to every driver through its options. Each driver comes back wrapped, so that its
 * turns carry the conversation so far where the agent can't resume it. Disposal removes the whole
 * folder.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, dirname, join } from 'node:path';
import { formatHistoryRecap } from '../../src/lib/conversation/history-recap.ts';
import type { AgentDriver, TurnSendOptions } from '../../src/lib/types/driver.ts';
import type { ThreadSettings } from '../../src/lib/types/thread.ts';
import { AntigravityDriver } from '../../src/main/drivers/antigravity/antigravity-driver.ts';
import { ClineDriver } from '../../src/main/drivers/cline/cline-driver.ts';
import { MuseDriver } from '../../src/main/drivers/muse/muse-driver.ts';
import { StorageEngine } from '../../src/main/storage/storage-engine.ts';
import { driverServices } from './driver-services.ts';
import { DriverUnderTest } from './driver-under-test.ts';
import { searchPath } from './programs.ts';

/**
 * Makes the folders above the file as well. Strings are written as they are, everything else as
 * JSON. The mode counts only when the file is new.
 */
export function writeInto(path: string, content: unknown, mode = 0o644): void {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, typeof content === 'string' ? content : JSON.stringify(content), { mode });
}

/** Signs a home in to Cline and gives it stand-ins for Antigravity and Zado Code. Answers the variables they need. */
export function setUpHeadlessAgents(home: string, modelUrl: string): Record<string, string> {
  const settings = {
    provider: 'cline',
    apiKey: 'key',
    model: 'model-x',
    contextWindow: 64_000,
    baseUrl: `${modelUrl}/v1`,
  };
  const cline = { settings, updatedAt: new Date().toISOString(), tokenSource: 'manual' };
  writeInto(join(home, '.cline/data/settings/providers.json'), { version: 1, providers: { cline } });
  writeInto(join(home, '.local/share/muse/model-catalog/meta.json'), {
    rows: [
      { model_id: 'zado-small', display_label: 'Zado Small' },
      { model_id: 'zado-large', display_label: 'Zado Large', context_limit: 200_000, is_default: true },
    ],
  });
  const bin = join(home, 'bin');
  for (const program of ['agy', 'muse']) {
    const script = join(import.meta.dirname, `stand-in-${program}.ts`);
    writeInto(join(bin, program), `#!/bin/sh\nexec "${process.execPath}" "${script}" "$@"\n`, 0o755);
  }
  return {
    PATH: [bin, searchPath(join(home, '.cline-programs'), ['cline'])].join(delimiter),
    MODEL_URL: modelUrl,
    RERORUV_CLINE_API_URL: modelUrl,
    RERORUV_CLOUD_CODE_URLS: modelUrl,
    CLINE_API_BASE_URL: modelUrl,
    CLINE_TELEMETRY_DISABLED: '1',
    CLINE_NO_AUTO_UPDATE: '1',
  };
}

/** A user's home with a project in it, on a machine where the agents that take one prompt a run ask a model of our own. */
export class HeadlessHome {
  readonly folder = mkdtempSync(join(tmpdir(), 'reroruv-headless-'));
  readonly project = join(this.folder, 'project');
  readonly home = join(this.folder, 'home');
  readonly environment: Record<string, string>;

  constructor(modelUrl: string) {
    // Only the project needs making here; `writeInto` makes the home along with its first file.
    mkdirSync(this.project);
    this.environment = { ...setUpHeadlessAgents(this.home, modelUrl), HOME: this.home };
  }

  cline(services = driverServices()): DriverUnderTest<ClineDriver> {
    return this.#start(new ClineDriver(this.#options(services)), 'cline', 'default');
  }

  antigravity(): DriverUnderTest<AntigravityDriver> {
    return this.#start(new AntigravityDriver(this.#options()), 'google', 'gemini-3.6-flash');
  }

  /**
   * The model has to be one of those in the catalog that `setUpHeadlessAgents` writes.
   */
  zadoCode(): DriverUnderTest<MuseDriver> {
    return this.#start(new MuseDriver(this.#options()), 'meta', 'zado-large');
  }

  [Symbol.dispose](): void {
    // Tries again for a while, as an agent that is just ending may still hold or write files in
    // there.
    rmSync(this.folder, { recursive: true, force: true, maxRetries: 5, retryDelay: 100 });
  }

  #options(services = driverServices()) {
    // Every driver gets its own engine on the same folder.
    const storage = new StorageEngine({ root: join(this.folder, 'config') });
    return { ...services, storage, environment: this.environment };
  }

  #start<Driver extends AgentDriver>(driver: Driver, providerId: string, modelId: string): DriverUnderTest<Driver> {
    const settings: ThreadSettings = { harnessId: driver.id, providerId, modelId, permissionLevel: 'auto_review' };
    return new RemindedDriver(driver, this.project, settings);
  }
}

/** A harness that remembers nothing is told the conversation with every turn, as the app does. */
class RemindedDriver<Driver extends AgentDriver> extends DriverUnderTest<Driver> {
  override async send(sessionId: string, text: string, options: Partial<TurnSendOptions> = {}): Promise<void> {
    // A driver that leaves the capability undefined counts as one that remembers.
    const forgets = this.driver.capabilities.nativeResume === false;
    // Loaded before the turn is sent, so that the recap ends with the turn before and doesn't
    // repeat the new text.
    const historyRecap = formatHistoryRecap(forgets ? await this.driver.loadMessages(this.project, sessionId) : []);
    // The options come last, so a test can pass a `historyRecap` of its own.
    return super.send(sessionId, text, { historyRecap, ...options });
  }
}
