import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { CodexDriver, type CodexProviders, type CodexSecrets } from '../../src/main/drivers/codex-driver/codex-driver.ts';
import { StorageEngine } from '../../src/main/storage/storage-engine.ts';
import { DriverUnderTest } from './driver-under-test.ts';

const programs = join(import.meta.dirname, '../../node_modules/.bin');

/** A user's home with a project in it, on a machine where Codex asks a model of our own. */
export class CodexHome {
  readonly folder = mkdtempSync(join(tmpdir(), 'reroruv-codex-'));
  readonly project = join(this.folder, 'project');
  readonly environment: Record<string, string>;

  constructor(modelUrl: string) {
    const home = join(this.folder, 'home');
    for (const folder of [this.project, home, join(home, '.codex')]) mkdirSync(folder);
    this.environment = { HOME: home, CODEX_HOME: join(home, '.codex'), PATH: [programs, process.env['PATH']].join(delimiter), MODEL_KEY: 'token' };
    this.configure(`
model_provider = "scripted"
[model_providers.scripted]
name = "Scripted"
base_url = "${modelUrl}/v1"
wire_api = "responses"
env_key = "MODEL_KEY"
stream_max_retries = 1
`);
  }

  /** Replaces the user's settings; nobody is called at the start. */
  configure(settings: string): void {
    writeFileSync(join(this.folder, 'home/.codex/config.toml'), `${settings}\n[features]\nplugins = false\n[analytics]\nenabled = false\n`);
  }

  startDriver(environment: Record<string, string> = {}, providers?: CodexProviders, secrets?: CodexSecrets): DriverUnderTest<CodexDriver> {
    const storage = new StorageEngine({ root: join(this.folder, 'config') });
    const driver = new CodexDriver(storage, providers, secrets, { ...this.environment, ...environment });
    return new DriverUnderTest(driver, this.project, { harnessId: 'codex', modelId: 'gpt-5.5', permissionLevel: 'auto_review' });
  }

  [Symbol.dispose](): void {
    rmSync(this.folder, { recursive: true, force: true, maxRetries: 5, retryDelay: 100 });
  }
}
