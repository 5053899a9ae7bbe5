/*
 * Sets up a throwaway home, project and provider configuration in which either generation of
 * OpenCode asks the model at a given URL. `OpenCodeHome` makes the folders, writes the
 * configuration in its constructor and hands one environment to each driver it starts. It
 * remembers those drivers, because their process groups must be killed before the folder they
 * share is deleted. `installOpenCode` works apart from the class: it serves an app that looks for
 * the program on its PATH, whereas the drivers here get the program's path directly.
 */
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { stopProcessGroup } from '../../src/main/base/process-group-stop.ts';
import { OpenCodeDriver } from '../../src/main/drivers/opencode/opencode-driver.ts';
import { OPENCODE_PROTOCOL } from '../../src/main/drivers/opencode/v1/protocol.ts';
import { OPENCODE_V2_PROTOCOL } from '../../src/main/drivers/opencode/v2/protocol.ts';
import { StorageEngine } from '../../src/main/storage/storage-engine.ts';
import { OPENCODE_OFFLINE } from '../running-app.ts';
import { estimateCost } from './driver-services.ts';
import { DriverUnderTest } from './driver-under-test.ts';

export type Generation = 1 | 2;

export const openCodeProgram = (generation: Generation): string =>
  join(import.meta.dirname, '../../node_modules/.bin', generation === 1 ? 'opencode' : 'opencode2');

export function openCodeProvider(name: string, baseURL: string, apiKey: string, modelId: string): object {
  const model = {
    reasoning: true,
    tool_call: true,
    modalities: { input: ['text', 'image'], output: ['text'] },
    limit: { context: 200_000, output: 8_000 },
    cost: { input: 1, output: 2 },
  };
  return { npm: '@ai-sdk/openai-compatible', name, options: { baseURL, apiKey }, models: { [modelId]: model } };
}

/** The user's own configuration, which both generations read. */
export function configureOpenCode(
  home: string,
  modelUrl: string,
  { provider = {}, ...more }: Record<string, object> = {},
): void {
  const folder = join(home, '.config/opencode');
  // `startDriver` selects its model by the ids `scripted` and `small`, so they must change
  // together. A caller's provider that is also keyed `scripted` replaces this one, as it is spread
  // later.
  const scripted = openCodeProvider('Scripted', `${modelUrl}/v1`, 'scripted-key', 'small');
  mkdirSync(folder, { recursive: true });
  // Replaces the whole file: what an earlier call added is gone unless it is passed again.
  writeFileSync(join(folder, 'opencode.json'), JSON.stringify({ provider: { scripted, ...provider }, ...more }));
}

/** Makes an app in this home find OpenCode of this generation, and no other. Answers what its environment needs. */
export function installOpenCode(home: string, generation: Generation): { PATH: string } {
  const folder = join(home, 'bin');
  mkdirSync(folder, { recursive: true });
  // `symlinkSync` throws when the name is taken, so switching the generation in the same home
  // needs the old link gone. With `force`, a first call without a link passes too.
  rmSync(join(folder, 'opencode'), { force: true });
  // The link is called `opencode` for both generations, although the second one's program is
  // `opencode2`.
  symlinkSync(openCodeProgram(generation), join(folder, 'opencode'));
  const others = (process.env['PATH'] ?? '').split(delimiter).filter((each) => !each.includes('node_modules/.bin'));
  return { PATH: [folder, ...others].join(delimiter) };
}

/** A user's home with a project in it, on a machine where OpenCode asks a model of our own. */
export class OpenCodeHome {
  readonly folder = mkdtempSync(join(tmpdir(), 'reroruv-opencode-'));
  readonly project = join(this.folder, 'project');
  readonly environment: Record<string, string>;
  readonly #generation: Generation;
  readonly #modelUrl: string;
  readonly #started: DriverUnderTest[] = [];

  constructor(generation: Generation, modelUrl: string) {
    const home = join(this.folder, 'home');
    this.#generation = generation;
    this.#modelUrl = modelUrl;
    // Configuration, data, cache and state all lie below `folder`, so they vanish with it.
    // `XDG_CONFIG_HOME` must stay `.config` in this home, where `configureOpenCode` writes.
    this.environment = {
      ...OPENCODE_OFFLINE,
      npm_config_offline: 'true',
      HOME: home,
      XDG_CONFIG_HOME: join(home, '.config'),
      XDG_DATA_HOME: join(home, '.local/share'),
      XDG_CACHE_HOME: join(home, '.cache'),
      XDG_STATE_HOME: join(home, '.local/state'),
    };
    mkdirSync(this.project);
    this.configure();
  }

  configure(more?: Record<string, object>): void {
    configureOpenCode(join(this.folder, 'home'), this.#modelUrl, more);
  }

  startDriver(): DriverUnderTest<OpenCodeDriver> {
    const driver = new OpenCodeDriver(this.#generation === 1 ? OPENCODE_PROTOCOL : OPENCODE_V2_PROTOCOL, {
      storage: new StorageEngine({ root: join(this.folder, 'config') }),
      estimateCost,
      command: () => openCodeProgram(this.#generation),
      environment: this.environment,
    });
    const started = new DriverUnderTest(driver, this.project, {
      harnessId: 'opencode',
      providerId: 'scripted',
      modelId: 'small',
      permissionLevel: 'auto_review',
    });
    this.#started.push(started);
    return started;
  }

  [Symbol.dispose](): void {
    // A server that still ends would write into the folder once more.
    for (const pid of this.#started.flatMap(({ pids }) => pids)) stopProcessGroup(pid, 'SIGKILL');
    // Retries while entries are busy or still appear as the killed processes end.
    rmSync(this.folder, { recursive: true, force: true, maxRetries: 5, retryDelay: 100 });
  }
}
