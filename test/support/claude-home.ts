import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import type { AgentEvent } from '../../src/lib/types/agent-event.ts';
import type { TurnSendOptions } from '../../src/lib/types/driver.ts';
import { ClaudeCodeDriver, type ClaudeProviders, type ClaudeSecrets } from '../../src/main/drivers/claude-code/claude-code-driver.ts';
import { StorageEngine } from '../../src/main/storage/storage-engine.ts';
import { waitFor } from '../running-app.ts';

const programs = join(import.meta.dirname, '../../node_modules/.bin');

/** A user's home with a project in it, on a machine where Claude Code asks a model of our own. */
export class ClaudeHome {
  readonly folder = mkdtempSync(join(tmpdir(), 'reroruv-claude-'));
  readonly project = join(this.folder, 'project');
  readonly environment: Record<string, string>;

  constructor(modelUrl: string) {
    for (const name of ['project', 'home', 'tmp']) mkdirSync(join(this.folder, name));
    this.environment = {
      HOME: join(this.folder, 'home'), PATH: [programs, process.env['PATH']].join(delimiter), ANTHROPIC_BASE_URL: modelUrl, ANTHROPIC_AUTH_TOKEN: 'token',
      CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: '1', CLAUDE_CODE_MAX_RETRIES: '1',
    };
  }

  startDriver(environment: Record<string, string> = {}, providers?: ClaudeProviders, secrets?: ClaudeSecrets): DriverUnderTest {
    const storage = new StorageEngine({ root: join(this.folder, 'config') });
    return new DriverUnderTest(new ClaudeCodeDriver(storage, providers, secrets, { ...this.environment, ...environment }), this.project);
  }

  [Symbol.dispose](): void {
    rmSync(this.folder, { recursive: true, force: true, maxRetries: 5, retryDelay: 100 });
  }
}

/** A driver with the events it sent. */
export class DriverUnderTest {
  readonly driver: ClaudeCodeDriver;
  readonly project: string;
  readonly events: AgentEvent[] = [];
  /** The processes the driver reported. */
  readonly pids: number[] = [];

  constructor(driver: ClaudeCodeDriver, project: string) {
    this.driver = driver;
    this.project = project;
    driver.setProcessObserver({ watchProcess: (_sessionId, pid) => this.pids.push(pid) });
    driver.onEvent((event) => this.events.push(event));
  }

  /** Sends a prompt; answers once the harness has taken it. */
  send(sessionId: string, text: string, options: Partial<TurnSendOptions> = {}): Promise<void> {
    this.events.length = 0;
    return this.driver.sendPrompt(this.project, {
      sessionId, text, attachments: [], settings: { harnessId: 'claude-code', modelId: 'claude-sonnet-4-5', permissionLevel: 'auto_review' }, ...options,
    });
  }

  /** Runs a whole turn and answers what the agent said at its end. */
  async ask(sessionId: string, text: string, options: Partial<TurnSendOptions> = {}): Promise<string> {
    await this.send(sessionId, text, options);
    await this.next('session.idle');
    return this.answer(sessionId);
  }

  async answer(sessionId: string): Promise<string> {
    const last = (await this.driver.loadMessages(this.project, sessionId)).at(-1);
    return last?.parts.flatMap((part) => (part.type === 'text' ? [part.text] : [])).join('') ?? '';
  }

  /** The first event of a kind since the last prompt, had already or yet to come. */
  next<T extends AgentEvent['type']>(type: T): Promise<Extract<AgentEvent, { type: T }>> {
    return waitFor(() => this.events.find((event): event is Extract<AgentEvent, { type: T }> => event.type === type));
  }

  [Symbol.dispose](): void {
    this.driver.dispose();
  }
}

/** The command lines of everything that runs on behalf of a session. */
export function processesOf(sessionId: string): string[] {
  return readdirSync('/proc').filter((name) => /^\d+$/.test(name)).flatMap((pid) => {
    try {
      const belongs = readFileSync(`/proc/${pid}/environ`, 'utf8').includes(`RERORUV_SESSION=${sessionId}`);
      return belongs ? [readFileSync(`/proc/${pid}/cmdline`, 'utf8').replaceAll('\0', ' ')] : [];
    } catch {
      // It ended while we looked.
      return [];
    }
  }).filter(Boolean);
}
