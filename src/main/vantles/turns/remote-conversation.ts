/*
 * Starts a program on a Vantle, lets a callback exchange JSON lines with it and drops the run
 * afterwards. `hold` is the only way in, as the constructor is private. `write` sends one message
 * per line, and `answer` polls the run's events, gathering lines of standard output until one
 * fits.
 */
import { randomUUID } from 'node:crypto';
import { setTimeout as sleep } from 'node:timers/promises';
import { LineReader } from '../../../lib/formats/line-reader.ts';
import type { VantleRunStart } from '../../../lib/vantles/service-protocol.ts';
import type { VantleService } from '../client/vantle-service.ts';
import { dropRun } from './drop-run.ts';

const LIMIT_MS = 30_000;
const POLL_MS = 250;

type Service = Pick<VantleService, 'start' | 'events' | 'write' | 'stop' | 'remove'>;

/** A few questions to a program on a Vantle, by its standard input. */
export class RemoteConversation {
  readonly #service: Service;
  readonly #vantleId: string;
  readonly #runId = randomUUID();
  readonly #reader = new LineReader();
  readonly #lines: string[] = [];
  /**
   * Set on construction, so the start of the run and all questions share the same 30 seconds.
   */
  readonly #deadline = Date.now() + LIMIT_MS;
  #after = 0;
  #hasEnded = false;

  private constructor(service: Service, vantleId: string) {
    this.#service = service;
    this.#vantleId = vantleId;
  }

  /** The program is ended and forgotten there, however the exchange goes. */
  static async hold<T>(
    service: Service,
    vantleId: string,
    program: Omit<VantleRunStart, 'id'>,
    exchange: (conversation: RemoteConversation) => Promise<T>,
  ): Promise<T> {
    const conversation = new RemoteConversation(service, vantleId);
    await service.start(vantleId, { ...program, id: conversation.#runId });
    try {
      // Without `await` here, `finally` would drop the run while the exchange is still going on.
      return await exchange(conversation);
    } finally {
      // Nobody waits for it.
      dropRun(service, vantleId, conversation.#runId).catch(() => undefined);
    }
  }

  write(message: object): Promise<void> {
    return this.#service.write(this.#vantleId, this.#runId, `${JSON.stringify(message)}\n`);
  }

  /** What the first fitting line says; undefined when the program ends or takes too long. */
  async answer<T>(find: (line: string) => T | undefined): Promise<T | undefined> {
    // `next` starts at 0 in each call, so lines that an earlier call saw are tested again, and
    // `find` must tell its own answer apart.
    for (let next = 0; ;) {
      for (; next < this.#lines.length; next += 1) {
        const found = find(this.#lines[next] ?? '');
        if (found !== undefined) return found;
      }
      if (this.#hasEnded || Date.now() >= this.#deadline) return undefined;
      if (!(await this.#read())) await sleep(POLL_MS);
    }
  }

  async #read(): Promise<boolean> {
    const { run, events } = await this.#service.events(this.#vantleId, this.#runId, this.#after);
    for (const { sequence, stream, text } of events) {
      this.#after = sequence;
      if (stream === 'stdout') this.#lines.push(...this.#reader.push(Buffer.from(text)));
    }
    // A stopped run counts as ended only once a read brings no events, so its last output is still
    // tested.
    this.#hasEnded = run.status !== 'running' && events.length === 0;
    return events.length > 0;
  }
}
