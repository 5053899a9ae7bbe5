import { once } from 'node:events';
import { errorText } from '../../../lib/error-text.ts';
import { LineReader } from '../../../lib/formats/line-reader.ts';
import { lastText } from '../../../lib/text-bounds.ts';
import type { RelayCall, RelayCommand, RelayEvent, VantleUtilityTurn } from '../../../lib/vantles/utility-turn.ts';
import { Logger } from '../../base/logger.ts';
import { withoutClientNotes } from '../ssh/remote-failure.ts';
import type { DuplexChannel, VantleSsh } from '../ssh/vantle-ssh.ts';
import { loopbackUrl } from './host-http.ts';
import { parseRelayEvent } from './relay-events.ts';

const MAX_RELAYS_PER_VANTLE = 8;
const MAX_FRAME_BYTES = 8_388_608;
/** The relay itself waits ten seconds for its host. */
const READY_TIMEOUT_MS = 60_000;
/** For a relay to tell its host that the turn is over. */
const STOP_TIMEOUT_MS = 3_000;
const ERROR_TAIL_LENGTH = 1_000;
/** Before a lost connection is opened again; each further try waits twice as long. */
const REOPEN_MS = 1_000;
const LONGEST_PAUSE_MS = 30_000;

/** Where a turn's harness finds the gateway, as the machine sees it. */
export interface VantleGatewayEndpoint {
  port: number;
  url: string;
  close(): void;
}

type ProgressNote = (note: string) => void;

export interface RelayServices {
  ssh: Pick<VantleSsh, 'duplex'>;
  /** Checks the turn's grants again: the machine holds the turn's token and must not be able to widen it. */
  gateway: { callRouteForTurn(turnId: string, route: string, input: unknown): Promise<unknown> };
  /** Sees to it that the machine's utility host runs. */
  ensureHost(vantleId: string, note?: ProgressNote): Promise<unknown>;
}

/** The ways back to the app for turns whose harness runs on another machine, one for each turn. */
export class VantleUtilityRelays {
  readonly #services: RelayServices;
  /** By turn id, the oldest first. */
  readonly #relays = new Map<string, Relay>();

  constructor(services: RelayServices) {
    this.#services = services;
  }

  /** A turn that asks again gets the relay it has. */
  async endpoint(vantleId: string, turn: VantleUtilityTurn, note?: ProgressNote): Promise<VantleGatewayEndpoint> {
    let relay = this.#relays.get(turn.turnId);
    if (relay?.vantleId !== vantleId) {
      void relay?.retire();
      relay = this.#start(vantleId, turn, note);
    }
    const current = relay;
    const port = await current.ready;
    return { port, url: loopbackUrl(port), close: () => void current.retire() };
  }

  /** For a Vantle that was removed or is reached differently now. */
  retire(vantleId: string): void {
    for (const relay of this.#of(vantleId)) void relay.retire();
  }

  retireTurn(turnId: string): void {
    void this.#relays.get(turnId)?.retire();
  }

  /** Settles once the machines know. */
  async retireAll(): Promise<void> {
    await Promise.all([...this.#relays.values()].map((relay) => relay.retire()));
  }

  #start(vantleId: string, turn: VantleUtilityTurn, note?: ProgressNote): Relay {
    const { ssh, gateway, ensureHost } = this.#services;
    const { turnId } = turn;
    let isFirst = true;
    const open = async (): Promise<DuplexChannel> => {
      const told = isFirst ? note : undefined;
      isFirst = false;
      told?.("Starting the Vantle's capability host…");
      await ensureHost(vantleId, told);
      return ssh.duplex(vantleId, ['utility-relay']);
    };
    const relay = new Relay(vantleId, turn, {
      open,
      answer: ({ route, input }) => gateway.callRouteForTurn(turnId, route, input),
      ended: () => {
        if (this.#relays.get(turnId) === relay) this.#relays.delete(turnId);
      },
    });
    this.#relays.set(turnId, relay);
    for (const oldest of this.#of(vantleId).slice(0, -MAX_RELAYS_PER_VANTLE)) {
      const details = { vantleId, turnId: oldest.turnId, limit: MAX_RELAYS_PER_VANTLE };
      Logger.info('Retiring the oldest Vantle utility relay to make room', details);
      void oldest.retire();
    }
    return relay;
  }

  #of(vantleId: string): Relay[] {
    return [...this.#relays.values()].filter((relay) => relay.vantleId === vantleId);
  }
}

interface RelayOwner {
  open(): Promise<DuplexChannel>;
  answer(call: RelayCall): Promise<unknown>;
  ended(): void;
}

/** The channel to a machine for one turn, which has it back with every lost connection. */
class Relay {
  readonly vantleId: string;
  readonly #turn: VantleUtilityTurn;
  readonly #owner: RelayOwner;
  readonly #ready = Promise.withResolvers<number>();
  #lines = new LineReader({ maxBytes: MAX_FRAME_BYTES });
  #channel: DuplexChannel | undefined;
  #late: NodeJS.Timeout | undefined;
  #wasReady = false;
  #isRetired = false;
  #pauseMs = REOPEN_MS;
  #openedAt = 0;
  #errors = '';

  constructor(vantleId: string, turn: VantleUtilityTurn, owner: RelayOwner) {
    this.vantleId = vantleId;
    this.#turn = turn;
    this.#owner = owner;
    // Whoever waits for it hears of the failure; a retired relay may have nobody left.
    this.#ready.promise.catch(() => undefined);
    this.#open().catch((error: unknown) => this.retire(error));
  }

  get turnId(): string {
    return this.#turn.turnId;
  }

  /** The port of the machine's utility host. */
  get ready(): Promise<number> {
    return this.#ready.promise;
  }

  /** The machine forgets the turn, and what that started there ends. */
  async retire(reason: unknown = new Error('This turn is no longer active')): Promise<void> {
    if (this.#isRetired) return;
    this.#send({ kind: 'stop' });
    this.#isRetired = true;
    this.#ready.reject(reason);
    this.#owner.ended();
    const child = this.#channel?.child;
    // Its relay ends by itself when it has heard that.
    if (child?.exitCode === null && child.signalCode === null)
      await once(child, 'exit', { signal: AbortSignal.timeout(STOP_TIMEOUT_MS) }).catch(() => undefined);
    await this.#dispose();
  }

  /** The turn goes on there without the connection, and needs its tools when that is back. */
  #lose(reason: Error): void {
    if (!this.#wasReady) return void this.retire(reason);
    if (this.#isRetired) return;
    Logger.dev('Opening a Vantle utility relay again', { vantleId: this.vantleId, reason: reason.message });
    void this.#dispose();
    if (Date.now() - this.#openedAt > LONGEST_PAUSE_MS) this.#pauseMs = REOPEN_MS;
    const reopen = (): void => {
      if (!this.#isRetired) this.#open().catch((error: unknown) => this.#lose(new Error(errorText(error))));
    };
    setTimeout(reopen, this.#pauseMs).unref();
    this.#pauseMs = Math.min(2 * this.#pauseMs, LONGEST_PAUSE_MS);
  }

  async #open(): Promise<void> {
    const channel = await this.#owner.open();
    this.#channel = channel;
    if (this.#isRetired) return this.#dispose();
    this.#lines = new LineReader({ maxBytes: MAX_FRAME_BYTES });
    this.#errors = '';
    this.#openedAt = Date.now();
    const { child } = channel;
    child.stdout.on('data', (chunk: Buffer) => {
      if (this.#channel === channel) this.#receive(chunk);
    });
    child.stderr.setEncoding('utf8').on('data', (text: string) => {
      this.#errors = lastText(this.#errors + text, ERROR_TAIL_LENGTH);
    });
    child.on('close', () => {
      const detail = withoutClientNotes(this.#errors).trim();
      if (this.#channel === channel)
        this.#lose(new Error(`The Vantle's utility relay ended${detail && `: ${detail}`}`));
    });
    this.#late = setTimeout(
      () => this.#lose(new Error("The Vantle's utility relay did not answer in time.")),
      READY_TIMEOUT_MS,
    );
    this.#send({ kind: 'start', turn: this.#turn });
    Logger.dev('Started a Vantle utility relay', { vantleId: this.vantleId, turnId: this.turnId });
  }

  async #dispose(): Promise<void> {
    clearTimeout(this.#late);
    const channel = this.#channel;
    this.#channel = undefined;
    await channel
      ?.dispose()
      .catch((error: unknown) => Logger.error('Could not clean up after a Vantle utility relay:', error));
  }

  #receive(chunk: Buffer): void {
    try {
      for (const line of this.#lines.push(chunk))
        if (!this.#isRetired && line.trim() !== '' && !this.#channel?.greeting?.covers(line))
          this.#handle(parseRelayEvent(line));
    } catch (error) {
      Logger.error('A Vantle utility relay was ended:', error);
      void this.retire(error);
    }
  }

  #handle(event: RelayEvent): void {
    if (event.kind === 'ready') {
      clearTimeout(this.#late);
      this.#wasReady = true;
      this.#ready.resolve(event.port);
    } else if (event.kind === 'failed') this.#lose(new Error(event.error));
    else void this.#answer(event);
  }

  async #answer(call: RelayCall): Promise<void> {
    const { id } = call;
    try {
      if (call.turnId !== this.turnId) throw new Error('This call does not belong to the turn of this relay.');
      this.#send({ kind: 'answer', id, ok: true, value: (await this.#owner.answer(call)) ?? null });
    } catch (error) {
      this.#send({ kind: 'answer', id, ok: false, error: errorText(error) });
    }
  }

  #send(command: RelayCommand): void {
    if (!this.#isRetired) this.#channel?.child.stdin.write(`${JSON.stringify(command)}\n`);
  }
}
