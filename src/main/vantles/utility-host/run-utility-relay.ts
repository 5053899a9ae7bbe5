/*
 * Links an app, which speaks in JSON lines over a pair of streams, to the utility host of this
 * machine, which speaks HTTP. The relay waits for the host's state, listens on a loopback port and
 * reports `ready`; a `start` frame then registers a turn with the host together with the relay's
 * own URL. Calls that arrive at that URL go out as `ask` events, and each HTTP request stays open
 * until an `answer` frame with the same id comes in. The map of pending calls joins the two
 * directions, and the current turn id decides which calls are let through.
 */
import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type IncomingMessage } from 'node:http';
import type { Readable, Writable } from 'node:stream';
import { errorText } from '../../../lib/error-text.ts';
import { LineReader } from '../../../lib/formats/line-reader.ts';
import { parseJson } from '../../../lib/formats/parse-json.ts';
import { isRecord, type UnknownRecord } from '../../../lib/validation.ts';
import type { VantleAnswer } from '../../../lib/vantles/service-protocol.ts';
import type { RelayCall, RelayEvent } from '../../../lib/vantles/utility-turn.ts';
import { Logger } from '../../base/logger.ts';
import {
  callVantleUtility,
  loopbackUrl,
  readVantleUtilityJson,
  sendAnswer,
  VantleUtilityHttpError,
} from './host-http.ts';
import { type VantleUtilityHostState, waitForVantleUtilityHostState } from './host-state.ts';
import { HOST_TURN, HOST_TURN_KEEP } from './utility-host.ts';

const HOST_WAIT_MS = 10_000;
const REGISTER_TIMEOUT_MS = 15_000;
/** The host forgets a turn that is idle for an hour. */
const KEEP_INTERVAL_MS = 600_000;
/** An answer may bring pictures along. */
const MAX_FRAME_BYTES = 64 * 1024 * 1024;

interface RelayOptions {
  home: string;
  input: Readable;
  output: Writable;
  hostWaitMs?: number;
}

/** Registers the turn that the app names, and carries the calls that the machine cannot answer to the app. */
export async function runVantleUtilityRelay({
  home,
  input,
  output,
  hostWaitMs = HOST_WAIT_MS,
}: RelayOptions): Promise<void> {
  // A stream error without a listener would be thrown and end the process before `close` could
  // settle the waiting calls.
  output.on('error', () => undefined);
  const emit = (event: RelayEvent): void => void output.write(`${JSON.stringify(event)}\n`);
  const host = await waitForVantleUtilityHostState(home, hostWaitMs);
  // Failures of the relay are told to the app as events; the promise itself still resolves.
  if (!host)
    return emit({
      kind: 'failed',
      error: 'The Vantle utility host is not running. Install the current Vantle service, then start the turn again.',
    });
  const relay = new Relay(host, emit);
  // Listening comes before any frame is read, because a registration carries the URL that is built
  // from the port.
  try {
    await relay.listen();
  } catch (error) {
    return emit({ kind: 'failed', error: `The relay could not listen on this Vantle: ${errorText(error)}` });
  }
  // The port named here is the host's, not the one the relay listens on.
  emit({ kind: 'ready', port: host.port, hostProtocolVersion: host.protocolVersion });
  try {
    await relay.follow(input);
  } catch (error) {
    emit({ kind: 'failed', error: errorText(error) });
  }
  // Reached after a failed registration as well, so waiting calls are answered and the port is
  // given up. After a `stop` no turn id is left, and the host is not asked again.
  await relay.close();
}

class Relay {
  readonly #host: VantleUtilityHostState;
  readonly #emit: (event: RelayEvent) => void;
  readonly #pending = new Map<string, (answer: VantleAnswer) => void>();
  /** Other users of this machine reach the port, too, and would speak to the app as the turn. */
  readonly #path = `/${randomBytes(32).toString('hex')}`;
  readonly #server = createServer((request, response) => void sendAnswer(response, () => this.#forward(request)));
  #url = '';
  /**
   * Undefined until the host has accepted a turn and again once it is retired. A call always names
   * a turn as text, so none passes `#forward` in between.
   */
  #turnId: string | undefined;

  constructor(host: VantleUtilityHostState, emit: (event: RelayEvent) => void) {
    this.#host = host;
    this.#emit = emit;
  }

  async listen(): Promise<void> {
    // Port 0 lets the system choose a free one, and `once` rejects if the server reports an error
    // instead.
    await once(this.#server.listen(0, '127.0.0.1'), 'listening');
    const address = this.#server.address();
    if (typeof address !== 'object' || !address) throw new Error('this Vantle did not resolve a loopback port');
    this.#url = `${loopbackUrl(address.port)}${this.#path}`;
  }

  /** Settles when the app ends the turn or is out of reach; fails when a turn cannot be registered. */
  async follow(input: Readable): Promise<void> {
    // Ten minutes against the host's hour leaves room for several failed attempts in a row. The
    // timer is unreferenced so that it cannot hold the process open.
    setInterval(() => void this.#keep(), KEEP_INTERVAL_MS).unref();
    const lines = new LineReader({ maxBytes: MAX_FRAME_BYTES });
    for await (const chunk of input as AsyncIterable<Buffer>) {
      // Frames are handled strictly in order: while a `start` waits for the host, the answers
      // behind it wait too.
      for (const line of lines.push(chunk)) {
        if (line.trim() === '') continue;
        const frame = parseJson(line);
        if (isRecord(frame) && frame.kind === 'stop') return this.#retire();
        if (isRecord(frame) && frame.kind === 'start' && isRecord(frame.turn)) await this.#register(frame.turn);
        else if (!this.#settle(frame)) Logger.dev('Vantle utility relay ignored a frame it could not read.');
      }
    }
  }

  /** A turn that the app has not ended goes on, and has its tools on this machine. */
  async close(): Promise<void> {
    await this.#keep(this.#url);
    // Requests that still wait for the app would keep the server from closing, so they are settled
    // first. Each settle deletes its own entry, which a Map allows during iteration.
    for (const settle of this.#pending.values())
      settle({ ok: false, error: 'The connection to the app ended before it answered.' });
    // Subscribed before `close()` is called, so the event cannot be missed.
    const closed = once(this.#server, 'close');
    this.#server.close();
    this.#server.closeIdleConnections();
    await closed;
  }

  async #register(turn: UnknownRecord): Promise<void> {
    // A `start` for the current turn registers it anew without retiring it. Going from turn `a` to
    // `b` sends a DELETE for `a` and then the POST for `b`; for the first turn there is nothing to
    // retire.
    if (turn['turnId'] !== this.#turnId) await this.#retire();
    const { status, answer } = await this.#askHost('POST', HOST_TURN, { ...turn, relayUrl: this.#url }).catch(
      (error: unknown) => {
        throw new Error(`The Vantle utility host did not answer: ${errorText(error)}`, { cause: error });
      },
    );
    if (answer && !answer.ok) throw new Error(answer.error);
    // The id in the host's answer counts, not the one in the frame; without it the registration
    // fails.
    const turnId = isRecord(answer?.value) ? answer.value['turnId'] : undefined;
    if (typeof turnId !== 'string' || turnId === '')
      throw new Error(`The Vantle utility host did not register this turn (HTTP ${status}).`);
    this.#turnId = turnId;
  }

  async #retire(): Promise<void> {
    const turnId = this.#turnId;
    // Cleared before the request goes out, so calls that arrive meanwhile are already refused. A
    // failed DELETE is only logged and does not stop the next registration.
    this.#turnId = undefined;
    if (turnId === undefined) return;
    await this.#askHost('DELETE', HOST_TURN, { turnId, relayUrl: this.#url }).catch((error: unknown) =>
      Logger.dev('A Vantle utility relay could not retire its turn:', error),
    );
  }

  async #keep(closedRelayUrl?: string): Promise<void> {
    if (this.#turnId === undefined) return;
    await this.#askHost('POST', HOST_TURN_KEEP, { turnId: this.#turnId, closedRelayUrl }).catch((error: unknown) =>
      Logger.dev('A Vantle utility relay could not reach its host:', error),
    );
  }

  #askHost(method: 'POST' | 'DELETE', path: string, body: object) {
    const { port, hostToken: token } = this.#host;
    return callVantleUtility(`${loopbackUrl(port)}${path}`, body, {
      method,
      token,
      timeoutMs: REGISTER_TIMEOUT_MS,
    });
  }

  /** False for a frame that is no answer. One that nobody waits for any more is dropped. */
  #settle(frame: unknown): boolean {
    if (!isRecord(frame) || frame.kind !== 'answer' || typeof frame.id !== 'string' || typeof frame.ok !== 'boolean')
      return false;
    // A failure without a usable text gets a general one, and a success without a value is passed
    // on as null.
    const error = typeof frame.error === 'string' && frame.error ? frame.error : 'The app could not answer.';
    this.#pending.get(frame.id)?.(frame.ok ? { ok: true, value: frame.value ?? null } : { ok: false, error });
    return true;
  }

  async #forward(request: IncomingMessage): Promise<unknown> {
    // The path is compared before the body is read, so a caller who does not know it gets a 404
    // and nothing more.
    if (request.url !== this.#path) throw new VantleUtilityHttpError(404, 'Unknown relay address.');
    const call = forwardedCall(await readVantleUtilityJson(request));
    if (call.turnId !== this.#turnId) throw refusal('This call does not belong to the turn of this relay.');
    const answer = await this.#ask(call);
    if (!answer.ok) throw refusal(answer.error);
    return answer.value;
  }

  /** How long the app may take is the app's to decide. */
  #ask(call: RelayCall): Promise<VantleAnswer> {
    // The earlier caller is answered with a failure before its entry is replaced; otherwise its
    // request would stay open for good.
    this.#pending.get(call.id)?.({ ok: false, error: 'The host reused a call id the relay already carried.' });
    return new Promise((resolve) => {
      const settle = (answer: VantleAnswer): void => {
        // Deletes only its own entry, since a newer call may by then be registered under the same
        // id.
        if (this.#pending.get(call.id) === settle) this.#pending.delete(call.id);
        resolve(answer);
      };
      // Registered before the event is sent, so an answer finds its caller.
      this.#pending.set(call.id, settle);
      this.#emit({ kind: 'ask', ...call });
    });
  }
}

function forwardedCall(body: unknown): RelayCall {
  if (!isRecord(body)) throw refusal('A forwarded call must be an object.');
  // Only these fields travel on to the app; anything else in the body is dropped, and a missing
  // input becomes null.
  const { kind, id, turnId, route, input = null } = body;
  if (kind !== 'ask' || typeof id !== 'string' || typeof turnId !== 'string')
    throw refusal('The relay can only carry an ask frame.');
  if (typeof route !== 'string' || route === '') throw refusal('A forwarded call needs its route.');
  return { id, turnId, route, input };
}

function refusal(message: string): VantleUtilityHttpError {
  return new VantleUtilityHttpError(502, message);
}
