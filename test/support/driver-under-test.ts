import type { AgentEvent } from '../../src/lib/types/agent-event.ts';
import type { AgentDriver, TurnSendOptions } from '../../src/lib/types/driver.ts';
import type { ThreadSettings } from '../../src/lib/types/thread.ts';
import { waitFor } from '../running-app.ts';

/** Some harnesses ask a failing service again and again, each time later. Nearly all the time of a test. */
const TURN_LIMIT_MS = 150_000;

/** A driver with the events it sent. */
export class DriverUnderTest<Driver extends AgentDriver = AgentDriver> {
  readonly driver: Driver;
  readonly project: string;
  readonly events: AgentEvent[] = [];
  /** The processes the driver reported. */
  readonly pids: number[] = [];
  readonly #settings: ThreadSettings;

  /** Turns run with these settings unless a test names others. */
  constructor(driver: Driver, project: string, settings: ThreadSettings) {
    this.driver = driver;
    this.project = project;
    this.#settings = settings;
    driver.setProcessObserver?.({ watchProcess: (_sessionId, pid) => this.pids.push(pid) });
    this.listen();
  }

  /** Also when somebody else has listened meanwhile. */
  listen(): void {
    this.driver.onEvent((event) => this.events.push(event));
  }

  /** Sends a prompt; answers once the harness has taken it. */
  send(sessionId: string, text: string, options: Partial<TurnSendOptions> = {}): Promise<void> {
    this.events.length = 0;
    return this.driver.sendPrompt(this.project, {
      sessionId,
      text,
      attachments: [],
      settings: this.#settings,
      ...options,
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
    return waitFor(
      () => this.events.find((event): event is Extract<AgentEvent, { type: T }> => event.type === type),
      TURN_LIMIT_MS,
    );
  }

  [Symbol.dispose](): void {
    this.driver.dispose();
  }
}
