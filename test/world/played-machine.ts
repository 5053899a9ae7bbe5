import { EventEmitter } from 'node:events';
import { PassThrough } from 'node:stream';
import { type Owner, timersOf } from './played-time.ts';

/** So long an app waits for an answer. */
const PATIENCE_MS = 15_000;

/** What an agent there wanted to do, whose answers it has heard, and whether it did it. */
interface Wish {
  /** The service hands on every answer, and the agent takes the first. */
  takesAll: boolean;
  heard: string[];
  isDone: boolean;
}

/** As the protocol of the service has it. */
export interface MachineRequest {
  method: string;
  answer?: unknown;
  [field: string]: unknown;
}

interface Service {
  answer(request: object): Promise<unknown>;
  isAtWork(): boolean;
}

/** The person's other machine. It outlives every app, as do the agents there, and is reached by a line that can be cut. */
export class PlayedMachine implements Owner {
  readonly hasEnded = false;
  /** By the ids of their requests. */
  readonly wishes = new Map<string, Wish>();
  /** What the person has answered to them, and what the app said of that. */
  readonly replies: { requestId: string; reply: string; isTaken?: boolean; told?: string }[] = [];
  /** Its service knows neither what an answer is for, nor until when it holds. */
  isOld = false;
  readonly #service: Service;
  readonly #agents = new Map<number, PlayedClaude>();
  readonly #held: (() => void)[] = [];
  #isCut = false;

  constructor(start: (builtins: Record<string, object>, process: object) => Service) {
    const spawn = (): PlayedClaude => {
      const agent = new PlayedClaude(this, 2 + this.#agents.size);
      this.#agents.set(agent.pid, agent);
      return agent;
    };
    const kill = (pid: number): boolean => this.#agents.get(Math.abs(pid))?.end(143) ?? true;
    this.#service = start({ 'node:child_process': { spawn } }, Object.create(process, { kill: { value: kill } }));
  }

  cut(): void {
    this.#isCut = true;
  }

  /** What was on its way arrives in its order, also from those who wait no more. */
  mend(): void {
    this.#isCut = false;
    for (const arrive of this.#held.splice(0)) arrive();
  }

  /** No service is replaced while agents work. */
  replaceService(isOld: boolean): void {
    if (!this.#service.isAtWork()) this.isOld = isOld;
  }

  ask(request: MachineRequest, app: Owner): Promise<unknown> {
    const { promise, resolve, reject } = Promise.withResolvers();
    const timers = timersOf(app);
    const patience = timers.setTimeout(() => reject(new Error('The Vantle did not answer in time.')), PATIENCE_MS);
    const back = (settle: () => void) => (): void => {
      timers.clearTimeout(patience);
      if (!app.hasEnded) settle();
    };
    this.#carry(() => {
      const { answer: _answer, ...older } = request;
      this.#service.answer(structuredClone(this.isOld ? older : request)).then(
        (value) => this.#carry(back(() => resolve(this.isOld ? withoutTime(value) : value))),
        (error: unknown) => this.#carry(back(() => reject(error))),
      );
    });
    return promise;
  }

  /** A run that no app knows. Whichever reaches the machine next ends it. */
  forget(runId: string): void {
    this.#carry(() => void this.#service.answer({ method: 'stop', runId }).catch(() => {}));
  }

  #carry(arrive: () => void): void {
    if (this.#isCut) this.#held.push(arrive);
    else arrive();
  }
}

const withoutTime = (value: unknown): unknown =>
  typeof value === 'object' && value !== null && 'now' in value ? { ...value, now: undefined } : value;

/** The process of an agent that wants to delete something, and does so once it may. Of several answers it takes the first. */
class PlayedClaude extends EventEmitter {
  readonly pid: number;
  readonly stdout = new PassThrough();
  readonly stderr = new PassThrough();
  readonly stdin = Object.assign(new EventEmitter(), {
    write: (line: string, taken?: () => void): void => {
      this.#read(JSON.parse(line));
      taken?.();
    },
    end: (): void => void this.end(0),
  });
  readonly #machine: PlayedMachine;
  readonly #wish: Wish;
  #hasEnded = false;

  constructor(machine: PlayedMachine, pid: number) {
    super();
    this.#machine = machine;
    this.#wish = { takesAll: machine.isOld, heard: [], isDone: false };
    this.pid = pid;
  }

  end(code: number): boolean {
    if (this.#hasEnded) return true;
    this.#hasEnded = true;
    this.stdout.end();
    this.stderr.end();
    this.emit('exit', code, null);
    setImmediate(() => this.emit('close', code, null));
    return true;
  }

  #read({ type, response }: { type: string; response?: { response: { behavior: string } } }): void {
    const id = `wish-${this.pid}`;
    if (type === 'user') {
      this.#machine.wishes.set(id, this.#wish);
      const input = { command: `rm -r /srv/${id}` };
      const request = { subtype: 'can_use_tool', tool_name: 'Bash', tool_use_id: `call-${id}`, input };
      this.#after(1_000, () => this.#print({ type: 'control_request', request_id: id, request }));
    }
    if (!response) return;
    const { behavior } = response.response;
    if (this.#wish.heard.push(behavior) > 1) return;
    this.#after(500, () => {
      this.#wish.isDone = behavior === 'allow';
      const content = [{ type: 'text', text: `It is ${this.#wish.isDone ? 'gone' : 'left'}.` }];
      this.#print({ type: 'assistant', message: { id: `said-${id}`, role: 'assistant', content } });
      this.#print({ type: 'result', subtype: 'success', is_error: false, result: '' });
    });
  }

  #print(record: object): void {
    this.stdout.write(`${JSON.stringify({ session_id: `native-${this.pid}`, ...record })}\n`);
  }

  #after(ms: number, work: () => void): void {
    timersOf(this.#machine).setTimeout(() => this.#hasEnded || work(), ms);
  }
}
