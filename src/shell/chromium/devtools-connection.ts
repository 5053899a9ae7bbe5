import type { Duplex } from 'node:stream';
import type { Commands, Events, ExceptionDetails } from './devtools-protocol.ts';
import { Signal } from '../signal.ts';

interface Message {
  readonly id?: number;
  readonly method?: string;
  readonly params?: unknown;
  readonly result?: unknown;
  readonly error?: { readonly message: string };
  readonly sessionId?: string;
}

interface PendingCommand {
  readonly method: string;
  readonly sessionId: string | undefined;
  readonly resolve: (result: unknown) => void;
  readonly reject: (error: Error) => void;
}

/** The line to the browser: JSON messages over a pair of pipes, each ended by a zero byte. */
export class DevToolsConnection {
  /** Speaks to the browser as a whole. */
  readonly root = new DevToolsSession(this, undefined);
  readonly #output: Duplex;
  readonly #sessions = new Map<string | undefined, DevToolsSession>([[undefined, this.root]]);
  readonly #pending = new Map<number, PendingCommand>();
  #unfinished: Buffer[] = [];
  #lastId = 0;
  /** Why nobody answers any more. */
  #ended: string | undefined;

  constructor(output: Duplex, input: Duplex) {
    this.#output = output;
    // A browser that ends breaks both pipes; `close` tells the callers.
    output.on('error', () => {});
    input.on('error', () => {});
    input.on('data', (data: Buffer) => this.#read(data));
  }

  send(method: string, params: unknown, sessionId: string | undefined): Promise<unknown> {
    if (this.#ended !== undefined) return Promise.reject(new Error(this.#ended));
    const id = ++this.#lastId;
    return new Promise((resolve, reject) => {
      this.#pending.set(id, { method, sessionId, resolve, reject });
      this.#output.write(`${JSON.stringify({ id, method, params, sessionId })}\0`);
    });
  }

  session(id: string): DevToolsSession {
    return this.#sessions.getOrInsertComputed(id, () => new DevToolsSession(this, id));
  }

  /** Fails whatever waits for an answer, and all that is sent from here on, with this reason. */
  close(reason: string): void {
    this.#ended = reason;
    for (const { reject } of this.#pending.values()) reject(new Error(reason));
    this.#pending.clear();
  }

  /** What a page was asked before it went is never answered. */
  #endSession(sessionId: string): void {
    this.#sessions.delete(sessionId);
    for (const [id, command] of this.#pending) {
      if (command.sessionId !== sessionId) continue;
      this.#pending.delete(id);
      command.reject(new Error(`${command.method}: the page has closed`));
    }
  }

  #read(data: Buffer): void {
    let start = 0;
    for (let end = data.indexOf(0); end >= 0; end = data.indexOf(0, start)) {
      const text = Buffer.concat([...this.#unfinished, data.subarray(start, end)]).toString();
      this.#unfinished = [];
      start = end + 1;
      this.#take(JSON.parse(text) as Message);
    }
    this.#unfinished.push(data.subarray(start));
  }

  #take({ id, method, params, result, error, sessionId }: Message): void {
    if (id === undefined) {
      try {
        this.#sessions.get(sessionId)?.dispatch(method as keyof Events, params as Events[keyof Events]);
      } catch (error) {
        // A listener's mistake must not cost the messages behind this one.
        setImmediate(() => {
          throw error;
        });
      }
      if (method === 'Target.detachedFromTarget')
        this.#endSession((params as Events['Target.detachedFromTarget']).sessionId);
      return;
    }
    const command = this.#pending.get(id);
    this.#pending.delete(id);
    if (error) command?.reject(new Error(`${command.method}: ${error.message}`));
    else command?.resolve(result);
  }
}

export function thrownText({ text, exception }: ExceptionDetails): string {
  const thrown = exception?.description ?? exception?.value;
  return typeof thrown === 'string' ? thrown.replace(/\n\s+at .*$/s, '') : text;
}

/** One page, worker or the browser itself, as the protocol addresses it. */
export class DevToolsSession {
  readonly #connection: DevToolsConnection;
  readonly #id: string | undefined;
  readonly #signals = new Map<keyof Events, Signal<never>>();

  constructor(connection: DevToolsConnection, id: string | undefined) {
    this.#connection = connection;
    this.#id = id;
  }

  send<Method extends keyof Commands>(
    method: Method,
    params: Commands[Method]['params'],
  ): Promise<Commands[Method]['result']> {
    return this.#connection.send(method, params, this.#id) as Promise<Commands[Method]['result']>;
  }

  /** Of a frame or worker that this one has told of. */
  inner(id: string): DevToolsSession {
    return this.#connection.session(id);
  }

  /** For commands whose failure only means that the page or the browser has gone. */
  tell<Method extends keyof Commands>(method: Method, params: Commands[Method]['params']): void {
    this.send(method, params).catch(() => {});
  }

  /** Answers the expression's value, awaited, or fails with the message of what it threw. */
  async evaluate(expression: string, options: { contextId?: number; userGesture?: boolean } = {}): Promise<unknown> {
    const { result, exceptionDetails } = await this.send('Runtime.evaluate', {
      expression,
      awaitPromise: true,
      returnByValue: true,
      ...options,
    });
    if (exceptionDetails) throw new Error(thrownText(exceptionDetails));
    return result.value;
  }

  on<Name extends keyof Events>(name: Name, listener: (event: Events[Name]) => void): void {
    const signal = this.#signals.getOrInsertComputed(name, () => new Signal<never>()) as unknown as Signal<
      Events[Name]
    >;
    signal.subscribe(listener);
  }

  dispatch<Name extends keyof Events>(name: Name, event: Events[Name]): void {
    (this.#signals.get(name) as unknown as Signal<Events[Name]> | undefined)?.emit(event);
  }
}
