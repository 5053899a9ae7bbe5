import { randomBytes } from 'node:crypto';
import { homedir } from 'node:os';
import { createInterface } from 'node:readline';
import { setTimeout as sleep } from 'node:timers/promises';
import { parseJson } from '../../../../lib/formats/parse-json.ts';
import { SseReader } from '../../../../lib/formats/sse-reader.ts';
import { isRecord, type UnknownRecord } from '../../../../lib/validation.ts';
import { Logger } from '../../../base/logger.ts';
import { stopChild, stopProcessGroup } from '../../../base/process-group-stop.ts';
import { type HarnessProcess, startHarnessProcess } from '../../harness-process.ts';
import { prepareHarnessInvocation } from '../../harness-runtime.ts';
import { BASIC_AUTH_USER, isConnectionRefused, isSuccess, OpenCodeClient } from './client.ts';

const START_TIMEOUT_MS = 60_000;
const SHUTDOWN_GRACE_MS = 3_000;
const SSE_RECONNECT_MS = 500;
/** A stream that says nothing at first does not hold up the work for longer. */
const FIRST_EVENT_MS = 15_000;
/** Time for the exit of a dead server to be reported, which says more than its refused connection. */
const EXIT_REPORT_MS = 200;
const LISTENING_PATTERN = /listening on (http:\/\/127\.0\.0\.1:\d+)/;
const PASSWORD_PATTERN = /server password (\S+)/;

export interface ServerOptions {
  /** "OpenCode" or "OpenCode V2", in what is said of the server. */
  name: string;
  command: string;
  /** Absent for a server that works in no project. */
  projectPath?: string | undefined;
  env: Record<string, string>;
  /** Gives up the start. */
  signal?: AbortSignal | undefined;
}

class EarlyExitError extends Error {}

/** One `opencode serve` of the app's own, on a loopback port and behind a password that is made for it. */
export class OpenCodeServer {
  readonly client: OpenCodeClient;
  readonly pid: number;
  readonly startedAt = Date.now();
  /** Settles once it is of no more use: with the reason, or with nothing when it was told to stop. */
  readonly ended: Promise<string | undefined>;
  readonly #name: string;
  readonly #child: HarnessProcess;
  readonly #ending = new AbortController();
  readonly #end: (reason: string | undefined) => void;
  #stopped: Promise<void> | undefined;

  private constructor(name: string, child: HarnessProcess, client: OpenCodeClient) {
    const { promise, resolve } = Promise.withResolvers<string | undefined>();
    this.#name = name;
    this.#child = child;
    this.client = client;
    this.pid = child.pid ?? 0;
    this.ended = promise;
    this.#end = resolve;
    const exited = () =>
      this.fail(
        `${name} server exited unexpectedly (code ${child.exitCode ?? 'unknown'}, signal ${child.signalCode ?? 'none'})`,
      );
    if (child.exitCode === null && child.signalCode === null) child.once('exit', exited);
    else exited();
  }

  /** Tries twice: when two of OpenCode's processes set up its database at the same moment, one fails. */
  static start(options: ServerOptions): Promise<OpenCodeServer> {
    return OpenCodeServer.#start(options).catch((error: unknown) => {
      if (!(error instanceof EarlyExitError)) throw error;
      return OpenCodeServer.#start(options);
    });
  }

  static async #start({ name, command, projectPath, env, signal }: ServerOptions): Promise<OpenCodeServer> {
    signal?.throwIfAborted();
    const password = randomBytes(24).toString('base64url');
    const invocation = await prepareHarnessInvocation(command, ['serve', '--hostname', '127.0.0.1', '--port', '0'], {
      ...(projectPath && { cwd: projectPath }),
      env: {
        ...env,
        OPENCODE_SERVER_USERNAME: BASIC_AUTH_USER,
        OPENCODE_SERVER_PASSWORD: password,
        // The second generation prefers this one where the user has set it.
        ...(env['OPENCODE_PASSWORD'] && { OPENCODE_PASSWORD: password }),
      },
    });
    signal?.throwIfAborted();
    const child = await startHarnessProcess({ ...invocation, cwd: invocation.cwd ?? homedir() }, 'OpenCode');
    child.stdin.end();
    try {
      const client = await handshake(child, name, password, signal);
      Logger.dev(`${name} server up on ${client.baseUrl}`, projectPath ?? '');
      return new OpenCodeServer(name, child, client);
    } catch (error) {
      stopProcessGroup(child.pid ?? 0, 'SIGKILL');
      throw error;
    }
  }

  get isAvailable(): boolean {
    return !this.#ending.signal.aborted;
  }

  /** Reads the events for as long as the server lives. Settles once the first are on their way, so that none is missed. */
  subscribe(path: string, listener: (frame: UnknownRecord) => void): Promise<void> {
    const { promise, resolve } = Promise.withResolvers<void>();
    void this.#readEvents(path, (frame) => {
      resolve();
      try {
        listener(frame);
      } catch (error) {
        Logger.error(`An event of ${this.#name} could not be handled:`, error);
      }
    }).finally(resolve);
    return Promise.race([promise, sleep(FIRST_EVENT_MS, undefined, { ref: false })]);
  }

  /** It is dead or out of reach. Only the first reason counts. */
  fail(reason: string): void {
    this.#end(reason);
    void this.stop();
  }

  /** Settles when the process has ended. */
  stop(): Promise<void> {
    this.#end(undefined);
    this.#ending.abort();
    return (this.#stopped ??= stopChild(this.#child, SHUTDOWN_GRACE_MS));
  }

  async #readEvents(path: string, listener: (frame: UnknownRecord) => void): Promise<void> {
    const { signal } = this.#ending;
    while (!signal.aborted) {
      const openedAt = Date.now();
      try {
        const stream = await this.client.request(path, { headers: { accept: 'text/event-stream' }, signal });
        if (!isSuccess(stream))
          return this.fail(`${this.#name} event stream became unavailable (HTTP ${stream.statusCode})`);
        const reader = new SseReader();
        for await (const chunk of stream) {
          for (const { data } of reader.push(chunk)) {
            const frame = parseJson(data);
            if (isRecord(frame)) listener(frame);
          }
        }
      } catch (error) {
        if (signal.aborted) return;
        if (isConnectionRefused(error)) {
          await sleep(EXIT_REPORT_MS);
          return this.fail('OpenCode stopped accepting event stream connections');
        }
        Logger.dev(`${this.#name} SSE connection dropped, reconnecting:`, error);
      }
      // Events are not repeated, so only a stream that ends again and again is left waiting.
      await sleep(Math.max(0, openedAt + SSE_RECONNECT_MS - Date.now()), undefined, { ref: false });
    }
  }
}

/** Waits for the line that names the port. Whole lines are read: a piece of output may end inside the number. */
function handshake(
  child: HarnessProcess,
  name: string,
  installedPassword: string,
  signal: AbortSignal | undefined,
): Promise<OpenCodeClient> {
  const { promise, resolve, reject } = Promise.withResolvers<OpenCodeClient>();
  let password = installedPassword;
  let complaint = '';
  for (const input of [child.stdout, child.stderr]) {
    createInterface({ input }).on('line', (line) => {
      password = PASSWORD_PATTERN.exec(line)?.[1] ?? password;
      const baseUrl = LISTENING_PATTERN.exec(line)?.[1];
      if (baseUrl) resolve(new OpenCodeClient(baseUrl, password));
      if (input !== child.stderr || line.trim() === '') return;
      complaint = line.trim().replaceAll(password, '…');
      Logger.dev(`${name} serve:`, complaint);
    });
  }
  const cancel = () => reject(new Error(`The start of the ${name} server was cancelled`));
  const timer = setTimeout(
    () => reject(new Error(`Timed out after ${START_TIMEOUT_MS}ms waiting for the ${name} server`)),
    START_TIMEOUT_MS,
  );
  child.once('close', (code) => {
    const message = `${name} server exited before announcing its endpoint (code ${code})`;
    reject(new EarlyExitError(message, complaint ? { cause: complaint } : {}));
  });
  if (signal?.aborted) cancel();
  signal?.addEventListener('abort', cancel);
  return promise.finally(() => {
    clearTimeout(timer);
    signal?.removeEventListener('abort', cancel);
  });
}
