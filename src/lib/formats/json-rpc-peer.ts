import { errorText } from '../error-text.ts';
import { isRecord } from '../validation.ts';

export const JSON_RPC_METHOD_NOT_FOUND = -32601;
export const JSON_RPC_INVALID_PARAMS = -32602;
const JSON_RPC_INTERNAL_ERROR = -32603;

export type JsonRpcId = number | string;

/** The error answer to a request; a handler throws it to answer with one. */
export class JsonRpcError extends Error {
  override readonly name: string = 'JsonRpcError';
  readonly method: string;
  readonly code: number;
  readonly data: unknown;

  constructor(method: string, code: number, message: string, data?: unknown) {
    super(message);
    this.method = method;
    this.code = code;
    this.data = data;
  }
}

export interface JsonRpcPeerOptions {
  /** Begins the messages of failures, such as "Codex app-server". */
  name: string;
  /** Writes one message. */
  send(message: Record<string, unknown>): void;
  /** What it answers, or throws, is the answer; a promise may take as long as it likes. Absent, every request is refused. */
  onRequest?(method: string, params: unknown, id: JsonRpcId): unknown;
  onNotification?(method: string, params: unknown): void;
  /** A request's time is up. It fails with what this answers, or what it gives to `fail`, or says that it timed out. */
  onTimeout?(id: number, method: string, timeoutMs: number): Error | void;
  /** False for a peer that wants messages without the `jsonrpc` member. */
  versioned?: boolean;
}

interface PendingRequest {
  method: string;
  resolve(result: unknown): void;
  reject(error: Error): void;
  timer: ReturnType<typeof setTimeout> | undefined;
}

/** One end of a JSON-RPC connection, whatever carries its messages. */
export class JsonRpcPeer {
  readonly #options: JsonRpcPeerOptions;
  readonly #pending = new Map<number, PendingRequest>();
  #lastId = 0;
  #failure: Error | undefined;

  constructor(options: JsonRpcPeerOptions) {
    this.#options = options;
  }

  /** Requests that wait for their answer. */
  get pendingCount(): number {
    return this.#pending.size;
  }

  /** Fails with a `JsonRpcError` when the other end answers with an error. Without a time limit it waits until `fail`. */
  request(method: string, params?: unknown, timeoutMs?: number): Promise<unknown> {
    if (this.#failure) return Promise.reject(this.#failure);
    const id = ++this.#lastId;
    return new Promise((resolve, reject) => {
      const timer =
        timeoutMs === undefined
          ? undefined
          : setTimeout(() => {
              const error = this.#options.onTimeout?.(id, method, timeoutMs);
              this.#pending.delete(id);
              reject(error ?? new Error(`${this.#options.name} ${method} request timed out`));
            }, timeoutMs);
      this.#pending.set(id, { method, resolve, reject, timer });
      try {
        this.#send({ id, method, ...(params !== undefined && { params }) });
      } catch (error) {
        this.#pending.delete(id);
        clearTimeout(timer);
        throw error;
      }
    });
  }

  notify(method: string, params?: unknown): void {
    if (!this.#failure) this.#send({ method, ...(params !== undefined && { params }) });
  }

  /** Takes in one message of the other end; what is none is ignored. */
  receive(message: unknown): void {
    if (!isRecord(message) || this.#failure) return;
    const { id, method, params } = message;
    if (typeof method === 'string') {
      if (isId(id)) void this.#answer(id, method, params);
      else this.#options.onNotification?.(method, params);
    } else if (typeof id === 'number') {
      this.#settle(id, message);
    }
  }

  /** The connection is over: every request still waiting, and every later one, fails with this error. */
  fail(error: Error): void {
    if (this.#failure) return;
    this.#failure = error;
    for (const { reject, timer } of this.#pending.values()) {
      clearTimeout(timer);
      reject(error);
    }
    this.#pending.clear();
  }

  #settle(id: number, { result, error: refusal }: Record<string, unknown>): void {
    const waiting = this.#pending.get(id);
    if (!waiting) return;
    this.#pending.delete(id);
    clearTimeout(waiting.timer);
    if (!refusal) {
      waiting.resolve(result);
      return;
    }
    const error = isRecord(refusal) ? refusal : { message: refusal };
    const message =
      typeof error.message === 'string' && error.message ? error.message : `${this.#options.name} request failed`;
    waiting.reject(
      new JsonRpcError(
        waiting.method,
        typeof error.code === 'number' ? error.code : JSON_RPC_INTERNAL_ERROR,
        message,
        error.data,
      ),
    );
  }

  async #answer(id: JsonRpcId, method: string, params: unknown): Promise<void> {
    const { onRequest } = this.#options;
    let answer: Record<string, unknown>;
    try {
      if (!onRequest) throw new JsonRpcError(method, JSON_RPC_METHOD_NOT_FOUND, `Reroruv does not support ${method}`);
      answer = { result: (await onRequest(method, params, id)) ?? null };
    } catch (error) {
      answer = { error: errorAnswer(error) };
    }
    if (!this.#failure) this.#send({ id, ...answer });
  }

  #send(message: Record<string, unknown>): void {
    this.#options.send(this.#options.versioned === false ? message : { jsonrpc: '2.0', ...message });
  }
}

function isId(value: unknown): value is JsonRpcId {
  return typeof value === 'number' || typeof value === 'string';
}

function errorAnswer(error: unknown): Record<string, unknown> {
  if (error instanceof JsonRpcError)
    return { code: error.code, message: error.message, ...(error.data !== undefined && { data: error.data }) };
  return { code: JSON_RPC_INTERNAL_ERROR, message: errorText(error) };
}
