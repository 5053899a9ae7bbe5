import { errorText } from '../../../lib/error-text.ts';
import { Logger } from '../../base/logger.ts';
import { remoteServiceCommand } from '../ssh/remote-commands.ts';
import { remoteShell } from '../ssh/vantle-remote-shell.ts';
import type { VantleSsh } from '../ssh/vantle-ssh.ts';
import { AttachedService, CHANNEL_CLOSED } from './attached-service.ts';
import { decodeAnswer, requestLine, serviceRevisionOf } from './service-answers.ts';

/** A probe may ask every harness for its version. */
const REQUEST_TIMEOUT_MS = 60_000;
const STARTUP_PROBE_TIMEOUT_MS = 30_000;
const START_FAILURES_BEFORE_FALLBACK = 2;
/** Without a channel each request starts a process there, and the line may only have been away. */
const START_RETRY_COOLDOWN_MS = 5_000;
const APP_CLOSING = 'The app is closing.';

/** Nothing was sent, so the request may go another way. */
export class VantleChannelUnavailable extends Error {
  override readonly name = 'VantleChannelUnavailable';
}

/** Each is answered in order, so what agents say and are told does not wait for work on files. */
type ChannelKind = 'work' | 'runs';

export interface ChannelRequestOptions {
  timeoutMs?: number | undefined;
  kind?: ChannelKind;
}

/** What there is with one Vantle until its connection changes. */
interface Link {
  closing: AbortController;
  /** Started, or about to be. */
  services: Map<ChannelKind, Promise<AttachedService>>;
  failures: number;
  failedAt: number;
}

/** Keeps the service of each Vantle at hand, so that a request costs one round trip. */
export class VantleRequestChannel {
  readonly #ssh: VantleSsh;
  readonly #links = new Map<string, Link>();
  /** Of the service that each was attached to. */
  readonly #revisions = new WeakMap<AttachedService, string>();
  readonly #ending = new Set<Promise<void>>();
  #isClosing = false;

  constructor(ssh: VantleSsh) {
    this.#ssh = ssh;
  }

  /** Ahead of the first request, which tells what fails. */
  async warm(vantleId: string): Promise<void> {
    try {
      await this.#acquire(vantleId, 'work');
    } catch (error) {
      Logger.dev('Vantle channel could not be warmed', { vantleId, error: errorText(error) });
    }
  }

  /** Answers the line that the service wrote. */
  async request(
    vantleId: string,
    payload: string,
    { timeoutMs = REQUEST_TIMEOUT_MS, kind = 'work' }: ChannelRequestOptions = {},
  ): Promise<string> {
    const service = await this.#acquire(vantleId, kind);
    // It is only forgotten once its credentials are gone.
    if (service.isClosed) throw new VantleChannelUnavailable(CHANNEL_CLOSED);
    return service.request(payload, timeoutMs);
  }

  /** After the service was installed. What is attached to another revision answers what it was asked, and goes. */
  renew(vantleId: string, revision: string): void {
    const link = this.#links.get(vantleId);
    if (!link) return;
    link.failures = 0;
    for (const [kind, starting] of link.services)
      starting.then(
        (service) => {
          if (this.#revisions.get(service) === revision) return;
          if (link.services.get(kind) === starting) link.services.delete(kind);
          service.retire();
        },
        () => undefined,
      );
  }

  /** After a change of the connection. The next request starts anew. */
  dispose(vantleId: string): void {
    this.#links.get(vantleId)?.closing.abort(new Error(CHANNEL_CLOSED));
    this.#links.delete(vantleId);
  }

  /** For the app's end. */
  async disposeAll(): Promise<void> {
    this.#isClosing = true;
    for (const { closing } of this.#links.values()) closing.abort(new Error(APP_CLOSING));
    this.#links.clear();
    await Promise.all(this.#ending);
  }

  async #acquire(vantleId: string, kind: ChannelKind): Promise<AttachedService> {
    if (this.#isClosing) throw new VantleChannelUnavailable(APP_CLOSING);
    const link = this.#linkTo(vantleId);
    const known = link.services.get(kind);
    if (known) return known;
    if (link.failures >= START_FAILURES_BEFORE_FALLBACK && Date.now() - link.failedAt < START_RETRY_COOLDOWN_MS)
      throw new VantleChannelUnavailable('The Vantle channel could not be started.');
    const starting = this.#start(vantleId, kind, link);
    link.services.set(kind, starting);
    const forget = (): void => {
      if (link.services.get(kind) === starting) link.services.delete(kind);
    };
    starting.then((service) => service.ended.then(forget), forget);
    return starting;
  }

  #linkTo(vantleId: string): Link {
    const known = this.#links.get(vantleId);
    if (known) return known;
    const link = { closing: new AbortController(), services: new Map(), failures: 0, failedAt: 0 };
    this.#links.set(vantleId, link);
    return link;
  }

  async #start(vantleId: string, kind: ChannelKind, link: Link): Promise<AttachedService> {
    try {
      const service = await this.#attach(vantleId, link.closing.signal);
      link.failures = 0;
      return service;
    } catch (error) {
      link.failures += 1;
      link.failedAt = Date.now();
      throw new VantleChannelUnavailable(errorText(error) || 'The Vantle did not answer.', { cause: error });
    }
  }

  async #attach(vantleId: string, signal: AbortSignal): Promise<AttachedService> {
    const shell = await remoteShell(this.#ssh, vantleId);
    const command = remoteServiceCommand(shell, ['attach']);
    const launch = await this.#ssh.prepare(vantleId, { command, isAnswer: true });
    const service = await AttachedService.start(launch, signal);
    this.#ending.add(service.ended);
    void service.ended.then(() => this.#ending.delete(service.ended));
    try {
      const answer = await service.request(requestLine({ method: 'probe' }), STARTUP_PROBE_TIMEOUT_MS);
      const revision = serviceRevisionOf(decodeAnswer(answer, 'The Vantle channel did not answer its startup probe.'));
      signal.throwIfAborted();
      if (revision !== undefined) this.#revisions.set(service, revision);
      return service;
    } catch (error) {
      service.close(errorText(error) || CHANNEL_CLOSED);
      throw error;
    }
  }
}
