/*
 * Sets up a temporary home and project, describes agents that can be launched there, and wraps a
 * description in a driver ready for a test. The agents share one environment whose home and XDG
 * folders lie inside the temporary folder, and they are all pointed at the same model address.
 * Disposing of the home deletes the folder with everything the agents and the storage wrote into
 * it.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import type { TurnSendOptions } from '../../src/lib/types/driver.ts';
import type { AcpAgent } from '../../src/lib/types/harness.ts';
import { AcpDriver } from '../../src/main/drivers/acp/acp-driver.ts';
import { StorageEngine } from '../../src/main/storage/storage-engine.ts';
import { OPENCODE_OFFLINE, waitFor } from '../running-app.ts';
import { estimateCost } from './driver-services.ts';
import { DriverUnderTest } from './driver-under-test.ts';

const root = join(import.meta.dirname, '../..');
const log = { dev: () => undefined, info: () => undefined, error: console.error };

/** A user's home with a project in it, on a machine where the agents they added ask a model of our own. */
export class AcpHome {
  readonly folder = mkdtempSync(join(tmpdir(), 'reroruv-acp-'));
  readonly project = join(this.folder, 'project');
  readonly environment: Record<string, string>;
  readonly #modelUrl: string;

  constructor(modelUrl: string) {
    for (const name of ['project', 'home', 'tmp']) mkdirSync(join(this.folder, name));
    this.#modelUrl = modelUrl;
    const home = join(this.folder, 'home');
    this.environment = {
      HOME: home,
      PATH: [join(root, 'node_modules/.bin'), process.env['PATH']].join(delimiter),
      XDG_CONFIG_HOME: join(home, '.config'),
      XDG_DATA_HOME: join(home, '.local/share'),
      XDG_CACHE_HOME: join(home, '.cache'),
      XDG_STATE_HOME: join(home, '.local/state'),
    };
  }

  /** The small agent of these tests. */
  testAgent(options: Record<string, boolean> = {}): AcpAgent {
    // The options travel as JSON in ACP_AGENT, which the agent reads once as it starts. Other
    // options therefore need another process.
    const env = { ...this.environment, MODEL_URL: this.#modelUrl, ACP_AGENT: JSON.stringify(options) };
    return agent('Test agent', process.execPath, [join(import.meta.dirname, 'acp-agent.ts')], env);
  }

  openCode(): AcpAgent {
    const provider = {
      npm: '@ai-sdk/openai-compatible',
      options: { baseURL: `${this.#modelUrl}/v1`, apiKey: 'key' },
      models: { small: { tool_call: true }, large: { tool_call: true } },
    };
    // Only the scripted provider is enabled, for the small model too, so no request is meant for
    // another one. Commands, edits and the greeter tools are set to "ask", which brings them to
    // the client as permission requests.
    const config = {
      autoupdate: false,
      share: 'disabled',
      enabled_providers: ['scripted'],
      model: 'scripted/small',
      small_model: 'scripted/small',
      permission: { bash: 'ask', edit: 'ask', 'greeter_*': 'ask' },
      provider: { scripted: provider },
    };
    return agent('OpenCode', 'opencode', ['acp'], {
      ...this.environment,
      ...OPENCODE_OFFLINE,
      npm_config_offline: 'true',
      OPENCODE_CONFIG_CONTENT: JSON.stringify(config),
    });
  }

  cline(): AcpAgent {
    const provider = 'openai-compatible';
    const settings = { provider, model: 'gpt-4o', apiKey: 'key', baseUrl: `${this.#modelUrl}/v1` };
    // This has to match HOME in the environment, since the agent looks for its settings below its
    // home. The file is written before the description is returned, and so before anything can
    // start the agent.
    const folder = join(this.folder, 'home/.cline/data/settings');
    mkdirSync(folder, { recursive: true });
    writeFileSync(
      join(folder, 'providers.json'),
      JSON.stringify({
        version: 1,
        lastUsedProvider: provider,
        modes: {},
        providers: { [provider]: { settings, updatedAt: new Date().toISOString(), tokenSource: 'manual' } },
      }),
    );
    return agent('Cline', 'cline', ['--acp'], {
      ...this.environment,
      CLINE_TELEMETRY_DISABLED: '1',
      CLINE_NO_AUTO_UPDATE: '1',
      CLINE_API_KEY: 'key',
      CLINE_PROVIDER: provider,
      // It would leave a server behind otherwise.
      CLINE_SESSION_BACKEND_MODE: 'local',
    });
  }

  driverFor(added: AcpAgent): DriverUnderTest<AcpDriver> {
    // Each call makes a new engine on the same folder, so a second driver for this home finds what
    // the first left on disk.
    const storage = new StorageEngine({ root: join(this.folder, 'config') });
    const driver = new AcpDriver({
      agent: added,
      agents: { findAcpAgent: async (id) => (id === added.id ? added : undefined) },
      storage,
      clientVersion: '1.0.0',
      estimateCost,
      log,
    });
    return new AddedAgentUnderTest(driver, this.project, {
      harnessId: added.id,
      providerId: added.id,
      modelId: 'default',
      permissionLevel: 'auto_review',
    });
  }

  [Symbol.dispose](): void {
    // Processes that are just ending can still hold or write files here, so a failed removal is
    // tried again up to five times, with a growing pause.
    rmSync(this.folder, { recursive: true, force: true, maxRetries: 5, retryDelay: 100 });
  }
}

/** Some agents take ten seconds of a processor before they do anything. */
const START_LIMIT_MS = 60_000;

/** Whether an agent takes a prompt is known only at the end of the turn, so the first sign of its work counts. */
class AddedAgentUnderTest extends DriverUnderTest<AcpDriver> {
  override async send(sessionId: string, text: string, options: Partial<TurnSendOptions> = {}): Promise<void> {
    // Set on success and on failure alike, so the polling below stops as soon as the turn is over
    // instead of running on to its limit.
    let isOver = false;
    const sent = super.send(sessionId, text, options).finally(() => {
      isOver = true;
    });
    // Returns at the first event that is more than a status, or when the turn ends. If sending
    // fails before that, the race passes the error on to the test.
    await Promise.race([
      sent,
      waitFor(() => isOver || this.events.some(({ type }) => type !== 'session.status') || undefined, START_LIMIT_MS),
    ]);
  }
}

function agent(name: string, command: string, args: string[], env: Record<string, string>): AcpAgent {
  return {
    id: `acp-${name.toLowerCase().replace(' ', '-')}`,
    name,
    command,
    args,
    env,
    enabled: true,
    createdAt: 1,
    updatedAt: 1,
  };
}
