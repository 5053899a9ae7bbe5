import { join } from 'node:path';
import type { Locator, Page } from 'playwright-core';
import type { PageApi } from '../../src/lib/ipc/page-api.ts';
import type { UnknownRecord } from '../../src/lib/validation.ts';
import { TestKeyring } from '../../src/shell/test-keyring.ts';
import { TestSessionBus } from '../../src/shell/test-session-bus.ts';
import { RunningApp, TestHome } from '../running-app.ts';
import { AcpHome } from './acp-home.ts';
import { configureCodex } from './codex-configuration.ts';
import { ModelServer, type ModelStep } from './model-server.ts';
import { writePiFolder } from './pi-home.ts';
import { choose, conversationIn, say } from './person.ts';
import { programPath } from './programs.ts';

declare const api: PageApi;

/** What each agent's model calls a tool of the gateway by. */
const PREFIXES = { 'Claude Code': 'mcp__utilities__', 'Codex CLI': '', 'TDL Pi': '', 'Added agent': 'utilities_' };
export type AgentName = keyof typeof PREFIXES;
export const AGENTS = ['Claude Code', 'Codex CLI', 'TDL Pi', 'Added agent'] as const satisfies AgentName[];

/** The app with a keyring, an open project and a real agent that asks a scripted model. */
export class AgentAtWork {
  readonly app: RunningApp;
  readonly page: Page;
  readonly conversation: Locator;
  readonly home: TestHome;
  readonly model: ModelServer;
  readonly folder: string;
  readonly #agent: AgentName;
  readonly #held: AsyncDisposableStack;

  private constructor(
    agent: AgentName,
    app: RunningApp,
    home: TestHome,
    model: ModelServer,
    held: AsyncDisposableStack,
  ) {
    this.#agent = agent;
    this.#held = held;
    this.app = app;
    this.page = app.page;
    this.conversation = conversationIn(app.page);
    this.home = home;
    this.model = model;
    this.folder = home.makeFolder('ledger-api');
  }

  static async start(
    agent: AgentName,
    environment: Record<string, string> = {},
    agents = agent === 'Codex CLI' ? ['codex'] : [],
  ): Promise<AgentAtWork> {
    await using held = new AsyncDisposableStack();
    const model = held.use(await ModelServer.start());
    const home = held.use(new TestHome());
    const desktop = held.use(await TestSessionBus.start());
    await TestKeyring.start(desktop);
    configureCodex(join(home.folder, '.codex'), model.url);
    if (agent === 'TDL Pi') writePiFolder(home.makeFolder('.pi/agent'), model.url);
    const { command, args, env } = held.use(new AcpHome(model.url)).openCode();
    const { OPENCODE_CONFIG_CONTENT = '' } = env;
    // It asks before each call of the gateway's tools.
    const added = { OPENCODE_CONFIG_CONTENT: OPENCODE_CONFIG_CONTENT.replace('greeter_*', 'utilities_*') };
    const app = held.use(
      await RunningApp.start(home, {
        dialogAnswers: [[home.makeFolder('ledger-api')]],
        agents,
        environment: {
          ...model.claudeEnvironment,
          ...added,
          npm_config_offline: 'true',
          DBUS_SESSION_BUS_ADDRESS: desktop.address,
          ...environment,
        },
      }),
    );
    const { page } = app;
    if (agent === 'Added agent')
      await page.evaluate((input) => api.invoke('acpAgents:save', input), {
        name: agent,
        command: programPath(command),
        args,
      });
    await page.getByRole('button', { name: /^Open a folder/ }).click();
    await choose(page, 'Agent', agent);
    // The scripted server knows the tools of this model.
    if (agent === 'Codex CLI') await choose(page, 'Model', 'GPT-5.5');
    return new AgentAtWork(agent, app, home, model, held.move());
  }

  /** A step that calls a tool of the gateway. An input that is a function is asked for when the step is played. */
  call(tool: string, input: UnknownRecord | (() => UnknownRecord) = {}): ModelStep {
    return {
      tool: PREFIXES[this.#agent] + tool,
      get input() {
        return typeof input === 'function' ? input() : input;
      },
    };
  }

  /** Starts a turn that the model plays by these steps. */
  async ask(words: string, ...steps: ModelStep[]): Promise<void> {
    this.model.script(...steps);
    await say(this.page, words);
  }

  /** Waits for the end of the turn that answers so. */
  async answered(text: string): Promise<void> {
    await this.conversation.getByText(text).last().waitFor({ timeout: 90_000 });
    await this.page.getByRole('main').getByRole('button', { name: 'Stop', exact: true }).waitFor({ state: 'detached' });
  }

  card(name: string): Locator {
    return this.conversation.getByRole('region', { name });
  }

  /** All that the agent has told the model by its latest step, without the escapes of nested JSON. */
  get heard(): string {
    return (this.model.requests.findLast(({ tools }) => tools.length > 0)?.text ?? '').replaceAll('\\', '');
  }

  [Symbol.asyncDispose](): Promise<void> {
    return this.#held.disposeAsync();
  }
}
