/*
 * Lays out a temporary home with two Codex configurations, one for a scripted provider with a key
 * and one that only redirects the OpenAI address. Drivers use the first unless `CODEX_HOME` is
 * overridden. Each started driver is remembered, because disposal has to kill its processes before
 * the folder can go.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { CodexDriver } from '../../src/main/drivers/codex/codex-driver.ts';
import { StorageEngine } from '../../src/main/storage/storage-engine.ts';
import { stopProcessGroup } from '../../src/main/base/process-group-stop.ts';
import { driverServices } from './driver-services.ts';
import { DriverUnderTest } from './driver-under-test.ts';

const programs = join(import.meta.dirname, '../../node_modules/.bin');

/** A user's home with a project in it, on a machine where Codex asks a model of our own. */
export class CodexHome {
  readonly folder = mkdtempSync(join(tmpdir(), 'reroruv-codex-'));
  readonly project = join(this.folder, 'project');
  readonly environment: Record<string, string>;
  readonly #started: DriverUnderTest<CodexDriver>[] = [];

  constructor(modelUrl: string) {
    const home = join(this.folder, 'home');
    for (const folder of [this.project, home]) mkdirSync(folder);
    // `MODEL_KEY` is the variable that `env_key` names in the configuration below, so the two have
    // to change together.
    this.environment = { HOME: home, PATH: [programs, process.env['PATH']].join(delimiter), MODEL_KEY: 'token' };
    this.#configure('.codex', [
      'model_provider = "scripted"',
      '[model_providers.scripted]',
      'name = "Scripted"',
      `base_url = "${modelUrl}/v1"`,
      'wire_api = "responses"',
      'env_key = "MODEL_KEY"',
      'stream_max_retries = 1',
    ]);
    // Names no provider and no key variable, so Codex keeps its built-in provider and finds no
    // sign-in in this folder.
    this.#configure('signed-out', [`openai_base_url = "${modelUrl}/v1"`]);
  }

  startDriver(environment: Record<string, string> = {}, services = driverServices()): DriverUnderTest<CodexDriver> {
    const storage = new StorageEngine({ root: join(this.folder, 'config') });
    // `CODEX_HOME` stands before the caller's variables, which is what lets the signed-out driver
    // replace it.
    const driver = new CodexDriver({
      ...services,
      storage,
      environment: { ...this.environment, CODEX_HOME: join(this.folder, 'home/.codex'), ...environment },
    });
    const started = new DriverUnderTest(driver, this.project, {
      harnessId: 'codex',
      modelId: 'gpt-5.5',
      permissionLevel: 'auto_review',
    });
    // The driver itself is kept, not its process ids, so that disposal also sees processes started
    // later.
    this.#started.push(started);
    return started;
  }

  /** With OpenAI's own service, which wants an account. */
  startSignedOutDriver(): DriverUnderTest<CodexDriver> {
    return this.startDriver({ CODEX_HOME: join(this.folder, 'home/signed-out') });
  }

  /** The user's settings; nobody is called at the start. */
  #configure(folder: string, settings: readonly string[]): void {
    const home = join(this.folder, 'home', folder);
    // Not recursive: the home has to exist already, and a second call for the same folder would
    // throw.
    mkdirSync(home);
    // The given settings come first because in TOML a key belongs to the table header above it.
    // After `[analytics]`, `model_provider` would no longer be a top-level key.
    writeFileSync(
      join(home, 'config.toml'),
      [
        ...settings,
        '[features]',
        'plugins = false',
        'request_permissions_tool = true',
        '[analytics]',
        'enabled = false',
        '',
      ].join('\n'),
    );
  }

  [Symbol.dispose](): void {
    // A server that still ends would write into the folder once more.
    for (const pid of this.#started.flatMap(({ pids }) => pids)) stopProcessGroup(pid, 'SIGKILL');
    rmSync(this.folder, { recursive: true, force: true, maxRetries: 5, retryDelay: 100 });
  }
}
