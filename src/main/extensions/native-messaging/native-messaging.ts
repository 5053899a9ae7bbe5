/*
 * Links one extension to the native programs it asks for. A connect request looks up the manifest,
 * starts the process and stores it under a random port id; posts then go to the process, and its
 * messages and its end come back through the `deliver` callback. The map of ports is the shared
 * state that decides everything: a port that has left it gets no more messages and reports no end.
 * A timer for each port tells when a host has not answered its first message.
 */
import { randomUUID } from 'node:crypto';
import type { BridgeCommand, NativeMessagingRequest } from '../../../lib/extensions/wire.ts';
import { isRecord } from '../../../lib/validation.ts';
import { Logger } from '../../base/logger.ts';
import { buildProcessEnvironmentAsync } from '../../base/process-environment.ts';
import { describeLookupFailure, type NativeHostLookupOptions, resolveNativeHostManifest } from './host-manifests.ts';
import { NativeHostProcess } from './native-host-process.ts';

/**
 * Counted from the first post that waits for an answer; further posts don't restart it, as a timer
 * already set is kept.
 */
const SILENT_AFTER_MS = 15_000;
/**
 * No other field of a message reaches the log, so a name added here exposes its value there.
 */
const TRACED_FIELDS = ['type', 'command', 'action', 'method', 'id', 'messageId', 'requestId', 'status'];
const MAX_TRACED_LENGTH = 120;

type NativeDelivery = Extract<
  BridgeCommand,
  { kind: 'native-connect-result' | 'native-message' | 'native-disconnect' }
>;

interface NativePort {
  readonly application: string;
  readonly host: NativeHostProcess;
  /** Runs while a message waits for the host's first word. */
  silence?: NodeJS.Timeout | undefined;
  /**
   * Once true it stays so: silence is only watched for until the first message of a port.
   */
  hasSpoken: boolean;
}

/** The programs that one extension talks to from one jar. */
export class BrowserExtensionNativeMessaging {
  readonly #origin: string;
  readonly #options: NativeHostLookupOptions;
  readonly #deliver: (delivery: NativeDelivery) => void;
  /**
   * Called with true when the wait runs out, and with false at a port's first message, even if no
   * silence was reported before.
   */
  readonly #reportSilence: (application: string, isSilent: boolean) => void;
  /**
   * Holds open ports only. An id that is unknown or already ended finds nothing, and calls with it
   * do nothing.
   */
  readonly #ports = new Map<string, NativePort>();
  /** Grows with each `dispose`: what was being looked up before is not started after. */
  #generation = 0;

  constructor(
    extensionId: string,
    options: NativeHostLookupOptions,
    deliver: (delivery: NativeDelivery) => void,
    reportSilence: (application: string, isSilent: boolean) => void,
  ) {
    this.#origin = `chrome-extension://${extensionId}/`;
    this.#options = options;
    this.#deliver = deliver;
    this.#reportSilence = reportSilence;
  }

  /**
   * The connect is not awaited; its outcome comes as a delivery that carries the request id.
   */
  handle(request: NativeMessagingRequest): void {
    if (request.op === 'connect') void this.connect(request.requestId, request.application);
    else if (request.op === 'post') this.post(request.portId, request.message);
    else this.disconnect(request.portId);
  }

  /** Never fails: the answer is delivered. */
  async connect(requestId: number, application: string): Promise<void> {
    const generation = this.#generation;
    const answer = (portId: string | null, error: string | null): void =>
      this.#deliver({ kind: 'native-connect-result', requestId, portId, error });
    const [found, environment] = await Promise.all([
      resolveNativeHostManifest(application, this.#origin, this.#options),
      buildProcessEnvironmentAsync(),
    ]);
    // A `dispose` during the lookup raised the number, say from 0 to 1, so no process is started
    // and no answer is given.
    if (generation !== this.#generation) return;
    if ('reason' in found) return answer(null, describeLookupFailure(application, found.reason));

    const portId = randomUUID();
    // Keeps the reason when the host fails while `start` is still running, as `start` itself only
    // tells whether it worked.
    let failure: string | undefined;
    const host = new NativeHostProcess(
      found.host.path,
      environment,
      (message) => this.#heard(portId, message),
      (error) => {
        // If the port is not stored yet, `#ended` finds nothing and delivers nothing, and the
        // reason goes into the connect answer instead.
        failure = error;
        this.#ended(portId, error);
      },
    );
    if (!host.start()) return answer(null, failure ?? describeLookupFailure(application, 'not-found'));
    // Stored before the answer goes out, so that a post made in response already finds its port.
    this.#ports.set(portId, { application, host, hasSpoken: false });
    answer(portId, null);
  }

  post(portId: string, message: unknown): void {
    const port = this.#ports.get(portId);
    if (!port) return;
    traceNativeMessage('to host', port.application, message);
    if (!port.host.send(message)) {
      // The port is forgotten before the kill, so this reason is the one delivered and the exit
      // that follows adds no second disconnect.
      this.#ended(portId, 'the message could not be sent to the host');
      port.host.kill();
    } else if (!port.hasSpoken)
      port.silence ??= setTimeout(() => this.#reportSilence(port.application, true), SILENT_AFTER_MS).unref();
  }

  /**
   * Delivers no disconnect: the port is gone from the map by the time the process ends.
   */
  disconnect(portId: string): void {
    this.#forget(portId)?.host.kill();
  }

  /** Ends every host. It can be used again. */
  dispose(): void {
    this.#generation += 1;
    // Deleting the current key while walking a Map's keys is allowed and skips none of the others.
    for (const portId of this.#ports.keys()) this.disconnect(portId);
  }

  #heard(portId: string, message: unknown): void {
    const port = this.#ports.get(portId);
    if (!port) return;
    // It may only have been slow, as while it asks for a password.
    if (!port.hasSpoken) this.#reportSilence(port.application, false);
    port.hasSpoken = true;
    clearTimeout(port.silence);
    traceNativeMessage('from host', port.application, message);
    this.#deliver({ kind: 'native-message', portId, message });
  }

  /**
   * Only the first call for a port gets it back from `#forget`, so a port's end is delivered at
   * most once.
   */
  #ended(portId: string, error: string | undefined): void {
    if (this.#forget(portId)) this.#deliver({ kind: 'native-disconnect', portId, error: error ?? null });
  }

  /**
   * The one place where ports leave the map. It stops the silence timer too, which would otherwise
   * report on a port that is gone.
   */
  #forget(portId: string): NativePort | undefined {
    const port = this.#ports.get(portId);
    clearTimeout(port?.silence);
    this.#ports.delete(portId);
    return port;
  }
}

/** Enough to follow a conversation, and none of what it is about. */
function traceNativeMessage(direction: string, application: string, message: unknown): void {
  // Nested values under a listed name are dropped, and strings are cut to 120 characters. Anything
  // that is no record is logged by its kind alone.
  const known = isRecord(message)
    ? Object.fromEntries(
        TRACED_FIELDS.map((field) => [field, message[field]] as const)
          .filter(([, value]) => ['number', 'boolean', 'string'].includes(typeof value))
          .map(([field, value]) => [field, typeof value === 'string' ? value.slice(0, MAX_TRACED_LENGTH) : value]),
      )
    : { message: Array.isArray(message) ? 'array' : typeof message };
  Logger.dev('Extension native message:', direction, application, known);
}
