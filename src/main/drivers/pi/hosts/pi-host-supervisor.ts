import { KeyedQueue } from '../../../../lib/async/keyed-queue.ts';
import { errorText } from '../../../../lib/error-text.ts';
import { parseJson } from '../../../../lib/formats/parse-json.ts';
import type { AdmissionDecision } from '../../../../lib/types/admission.ts';
import { isRecord, type UnknownRecord } from '../../../../lib/validation.ts';
import { recordOf, textOf } from '../../../../lib/wire-readers.ts';
import { type Log, Logger } from '../../../base/logger.ts';
import type { PiCommand, PiDialogAnswer } from '../pi-client.ts';
import { parsePiThinkingLevel } from '../pi-thinking.ts';
import { type CreateSessionCommand, modelField } from '../session-host/host-protocol.ts';
import type { PiHostListeners, PiHostTransport } from './host-process.ts';
import { SessionOwnership } from './session-ownership.ts';

/** A host that cannot even drop a session in this time is stuck. */
const DISPOSE_TIMEOUT_MS = 15_000;
/** What a session is told again on its next host. */
const KEPT_SETTINGS: ReadonlySet<string> = new Set(['set_auto_compaction', 'set_auto_retry']);

export type ReadPressure = () => Promise<Pick<AdmissionDecision, 'action'>>;

export interface PiHostSupervisorOptions {
  spawn(listeners: PiHostListeners): PiHostTransport;
  /** A host has come or gone, or carries other work than before. */
  onHostsChanged(): void;
  readPressure?: ReadPressure;
  requestTimeoutMs?: number;
  sessionsPerHost?: number;
  rebalanceMs?: number;
  log?: Log;
}

/** Hears what a host says of one session. */
export interface HostedSessionListener {
  onEvent(event: UnknownRecord): void;
  onUiRequest(request: UnknownRecord): void;
  /** Its host is gone, or no host would take it. */
  onLost(): void;
}

interface Host {
  id: string;
  transport: PiHostTransport;
  waiting: Map<string, Waiting>;
}

interface Waiting {
  sessionId: string;
  isCompaction: boolean;
  timer: NodeJS.Timeout;
  resolve(data: unknown): void;
  reject(error: Error): void;
}

/** What another host needs to go on with a session. */
interface PiHostSessionRecord {
  creation: CreateSessionCommand;
  settings: Map<string, PiCommand>;
  listener: HostedSessionListener;
  /** A turn is in progress. */
  isBusy: boolean;
}

/**
 * Places sessions on host processes. One primary host keeps memory low; another is opened only while the processors are
 * busy or the primary is full, and is drained into the primary once there is room.
 */
export class PiHostSupervisor {
  readonly #options: PiHostSupervisorOptions;
  readonly #log: Log;
  readonly #cap: number;
  readonly #hosts = new Map<string, Host>();
  readonly #ownership = new SessionOwnership();
  readonly #records = new Map<string, PiHostSessionRecord>();
  /** Creating, moving and disposing of one session never overlap. */
  readonly #placements = new KeyedQueue();
  #primary: Host | undefined;
  #requestCount = 0;
  #hostCount = 0;
  #rebalanceTimer: NodeJS.Timeout | undefined;
  #isRebalancing = false;

  constructor(options: PiHostSupervisorOptions) {
    this.#options = options;
    this.#log = options.log ?? Logger;
    this.#cap = Math.max(1, options.sessionsPerHost ?? 8);
  }

  createSession(sessionId: string, creation: CreateSessionCommand, listener: HostedSessionListener): Promise<unknown> {
    return this.#placements.run(sessionId, async () => {
      const isCrowded = (await this.#pressure()) !== 'proceed';
      const primary = (this.#primary ??= this.#startHost());
      const carried = this.#sessionsOn(primary).length;
      // A second process gains nothing beside an empty one.
      const host = carried >= this.#cap || (isCrowded && carried > 0) ? this.#startHost() : primary;
      if (host !== primary) this.#armRebalance();
      return this.#mount(sessionId, host, { creation, listener, settings: new Map(), isBusy: false });
    });
  }

  disposeSession(sessionId: string): Promise<void> {
    return this.#placements.run(sessionId, () => this.#unmount(sessionId));
  }

  /** Answers the session's state there. */
  moveToNewHost(sessionId: string): Promise<unknown> {
    return this.#placements.run(sessionId, async () => {
      const state = await this.#send(sessionId, { type: 'get_state' });
      return this.#move(sessionId, isRecord(state) ? state : {}, () => this.#startHost());
    });
  }

  /** Answers the command's data. A session that is being moved gets it on its next host. */
  async request(sessionId: string, command: PiCommand): Promise<unknown> {
    while (this.#placements.has(sessionId)) await this.#placements.settled(sessionId);
    if (KEPT_SETTINGS.has(command.type)) this.#records.get(sessionId)?.settings.set(command.type, command);
    return this.#send(sessionId, command);
  }

  /** Never waits: an extension may ask while its session is still being created. */
  respondToUi(sessionId: string, requestId: string, response: PiDialogAnswer): void {
    this.#send(sessionId, { type: 'ui_response', requestId, response }).catch(() => undefined);
  }

  setBusy(sessionId: string, isBusy: boolean): void {
    const record = this.#records.get(sessionId);
    if (!record || record.isBusy === isBusy) return;
    record.isBusy = isBusy;
    this.#options.onHostsChanged();
  }

  /** The process id of the session's host. */
  hostOf(sessionId: string): number | undefined {
    return this.#hostOf(sessionId)?.transport.pid;
  }

  pids(): number[] {
    return [...this.#hosts.values()].map(({ transport }) => transport.pid);
  }

  sessions(): string[] {
    return [...this.#records.keys()];
  }

  /** How many sessions of that host have a turn in progress. */
  busyOn(pid: number): number {
    return [...this.#records].filter(([sessionId, { isBusy }]) => isBusy && this.hostOf(sessionId) === pid).length;
  }

  stopHost(pid: number): void {
    const host = [...this.#hosts.values()].find(({ transport }) => transport.pid === pid);
    if (host) this.#stopHost(host);
  }

  /** One pass that brings idle sessions back to the primary. */
  async rebalance(): Promise<void> {
    if (this.#isRebalancing) return;
    this.#isRebalancing = true;
    try {
      if (!this.#primary || (await this.#pressure()) !== 'proceed') return;
      for (const sessionId of this.sessions()) {
        await this.#placements
          .run(sessionId, () => this.#drain(sessionId))
          .catch((error: unknown) =>
            this.#log.dev('Host rebalance: session stayed on its temporary host', sessionId, errorText(error)),
          );
      }
    } finally {
      this.#isRebalancing = false;
    }
  }

  async #drain(sessionId: string): Promise<void> {
    const isMovable = (): boolean => {
      const [host, primary] = [this.#hostOf(sessionId), this.#primary];
      if (!host || !primary || host === primary || this.#sessionsOn(primary).length >= this.#cap) return false;
      const isAsked = [...host.waiting.values()].some((waiting) => waiting.sessionId === sessionId);
      return !isAsked && !this.#records.get(sessionId)?.isBusy;
    };
    if (!isMovable()) return;
    const state = await this.#send(sessionId, { type: 'get_state' });
    // A move is a resume: an answer under way would lose its process.
    if (!isRecord(state) || state['isStreaming'] || state['isCompacting'] || !state['sessionFile']) return;
    if (isMovable()) await this.#move(sessionId, state, () => (this.#primary ??= this.#startHost()));
  }

  /** The source lets go first, so that two hosts never write one transcript. */
  async #move(sessionId: string, state: UnknownRecord, target: () => Host): Promise<unknown> {
    const record = this.#records.get(sessionId);
    if (!record) throw new Error(`Unknown session: ${sessionId}`);
    record.creation = {
      ...record.creation,
      sessionPath: textOf(state, 'sessionFile'),
      model: modelField(state),
      thinkingLevel: parsePiThinkingLevel(state['thinkingLevel']),
    };
    await this.#unmount(sessionId);
    try {
      return await this.#mount(sessionId, target(), record);
    } catch (error) {
      record.listener.onLost();
      throw error;
    }
  }

  async #mount(sessionId: string, host: Host, record: PiHostSessionRecord): Promise<unknown> {
    this.#ownership.claim(sessionId, host.id);
    this.#records.set(sessionId, record);
    try {
      const state = await this.#send(sessionId, { ...record.creation });
      await Promise.all([...record.settings.values()].map((command) => this.#send(sessionId, command)));
      this.#options.onHostsChanged();
      return state;
    } catch (error) {
      await this.#unmount(sessionId);
      throw error;
    }
  }

  async #unmount(sessionId: string): Promise<void> {
    const host = this.#hostOf(sessionId);
    if (!host) return;
    // Its listener hears no more, also not of the host's end.
    this.#records.delete(sessionId);
    const stopStuck = () => this.busyOn(host.transport.pid) === 0 && this.#stopHost(host);
    const limit = setInterval(stopStuck, DISPOSE_TIMEOUT_MS).unref();
    await this.#send(sessionId, { type: 'dispose_session' }).catch(() => undefined);
    clearInterval(limit);
    if (!this.#hosts.has(host.id)) return;
    this.#ownership.release(sessionId, host.id);
    if (this.#sessionsOn(host).length === 0) this.#stopHost(host);
    else this.#options.onHostsChanged();
  }

  #send(sessionId: string, command: PiCommand): Promise<unknown> {
    const host = this.#hostOf(sessionId);
    if (!host) return Promise.reject(new Error(`Unknown session: ${sessionId}`));
    const { requestTimeoutMs = 600_000 } = this.#options;
    this.#requestCount += 1;
    const id = `req-${this.#requestCount}`;
    return new Promise((resolve, reject) => {
      const timer = setTimeout(() => {
        host.waiting.delete(id);
        reject(new Error(`Host did not answer ${command.type} in ${requestTimeoutMs} ms`));
      }, requestTimeoutMs).unref();
      host.waiting.set(id, { sessionId, isCompaction: command.type === 'compact', timer, resolve, reject });
      host.transport.send(JSON.stringify({ type: 'request', id, sessionId, command }));
    });
  }

  #read(host: Host, text: string): void {
    const line = parseJson(text);
    if (!isRecord(line)) return;
    const sessionId = textOf(line, 'sessionId') ?? '';
    // A compaction takes as long as it shows signs of life.
    for (const waiting of host.waiting.values()) {
      if (waiting.isCompaction && waiting.sessionId === sessionId) waiting.timer.refresh();
    }
    const listener = this.#hostOf(sessionId) === host ? this.#records.get(sessionId)?.listener : undefined;
    const [event, request] = [recordOf(line, 'event'), recordOf(line, 'request')];
    if (line['type'] === 'event' && event) listener?.onEvent(event);
    else if (line['type'] === 'ui_request' && request) listener?.onUiRequest(request);
    else if (line['type'] === 'host_notice') this.#log.error(`[pi host] ${textOf(line, 'message')}`);
    else if (line['type'] === 'response') this.#answer(host, textOf(line, 'id') ?? '', line);
  }

  #answer(host: Host, id: string, response: UnknownRecord): void {
    const waiting = host.waiting.get(id);
    if (!waiting) return;
    host.waiting.delete(id);
    clearTimeout(waiting.timer);
    if (response['ok'] === true) waiting.resolve(response['data']);
    else waiting.reject(new Error(textOf(response, 'error') ?? 'Pi command failed'));
  }

  #startHost(): Host {
    this.#hostCount += 1;
    const host: Host = {
      id: `host-${this.#hostCount}`,
      waiting: new Map(),
      transport: this.#options.spawn({
        onSpawn: () => this.#options.onHostsChanged(),
        onLine: (line) => this.#read(host, line),
        onExit: () => this.#forgetHost(host, 'Host exited'),
      }),
    };
    this.#hosts.set(host.id, host);
    return host;
  }

  #stopHost(host: Host): void {
    this.#forgetHost(host, 'Host stopped');
    host.transport.stop();
  }

  #forgetHost(host: Host, error: string): void {
    if (!this.#hosts.delete(host.id)) return;
    // One that is left takes its place, or its sessions would never have a primary to share.
    if (this.#primary === host) [this.#primary] = this.#hosts.values();
    for (const id of host.waiting.keys()) this.#answer(host, id, { error });
    for (const sessionId of this.#sessionsOn(host)) {
      const record = this.#records.get(sessionId);
      this.#ownership.release(sessionId, host.id);
      this.#records.delete(sessionId);
      record?.listener.onLost();
    }
    if (this.#hosts.size < 2) {
      clearInterval(this.#rebalanceTimer);
      this.#rebalanceTimer = undefined;
    }
    this.#options.onHostsChanged();
  }

  #armRebalance(): void {
    const period = Math.max(250, this.#options.rebalanceMs ?? 5_000);
    this.#rebalanceTimer ??= setInterval(() => void this.rebalance(), period).unref();
  }

  async #pressure(): Promise<AdmissionDecision['action']> {
    return (await this.#options.readPressure?.().catch(() => undefined))?.action ?? 'proceed';
  }

  #hostOf(sessionId: string): Host | undefined {
    return this.#hosts.get(this.#ownership.owner(sessionId) ?? '');
  }

  /** Those that are still being created count. */
  #sessionsOn(host: Host): string[] {
    return this.#ownership.ownedBy(host.id);
  }
}
