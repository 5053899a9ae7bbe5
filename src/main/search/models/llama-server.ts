/*
 * Starts a llama.cpp server as a child process and sends it JSON requests over the loopback
 * interface. A start draws a random key, spawns the program with it and waits until its output
 * names the port; an instance exists only from then on, so a request has a port to go to. A start
 * that fails, takes too long or is cancelled kills the process and rejects. After that the caller
 * owns the server and has to stop it, since nothing here ends it when it falls idle.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { lastText } from '../../../lib/text-bounds.ts';
import { isRecord } from '../../../lib/validation.ts';
import { buildProcessEnvironmentAsync } from '../../base/process-environment.ts';
import { stopChild, stopProcessGroup } from '../../base/process-group-stop.ts';

/** It names its port only once the model is loaded. */
const START_TIMEOUT_MS = 180_000;
const STOP_GRACE_MS = 2_000;
const KEPT_OUTPUT = 4_000;
const MAX_ERROR_CHARS = 2_000;
const LISTENING = /listening on http:\/\/127\.0\.0\.1:(\d+)/;

interface LlamaServerOptions {
  program: string;
  args: readonly string[];
  /** Ends a server that still loads. */
  signal: AbortSignal;
  onStarted?: (pid: number) => void;
}

/** One llama.cpp server, which answers only this app: any web page could ask one without a key. */
export class LlamaServer {
  readonly #child: ChildProcess;
  readonly #port: number;
  readonly #key: string;

  private constructor(child: ChildProcess, port: number, key: string) {
    this.#child = child;
    this.#port = port;
    this.#key = key;
  }

  static async start({ program, args, signal, onStarted }: LlamaServerOptions): Promise<LlamaServer> {
    const key = randomBytes(24).toString('hex');
    // Port 0 lets the system pick a free port, which the server then prints. Outside Windows the
    // child leads a process group of its own, which is what the group kill below relies on.
    const child = spawn(program, ['--host', '127.0.0.1', '--port', '0', ...args], {
      env: { ...(await buildProcessEnvironmentAsync()), LLAMA_API_KEY: key },
      stdio: ['ignore', 'pipe', 'pipe'],
      detached: process.platform !== 'win32',
      windowsHide: true,
    });
    // This comes long before the model is loaded, so the caller knows the pid even of a start that
    // fails later.
    child.once('spawn', () => onStarted?.(child.pid ?? 0));
    try {
      return new LlamaServer(child, await portOf(child, signal), key);
    } catch (error) {
      // There is no pid when the program could not be spawned at all, and then nothing to kill.
      if (child.pid !== undefined) stopProcessGroup(child.pid, 'SIGKILL');
      throw error;
    }
  }

  get isRunning(): boolean {
    // A process ended by a signal keeps a null exitCode, so both have to be asked.
    return this.#child.exitCode === null && this.#child.signalCode === null;
  }

  async post(path: string, body: unknown, signal: AbortSignal): Promise<unknown> {
    const response = await fetch(`http://127.0.0.1:${this.#port}${path}`, {
      method: 'POST',
      headers: { 'content-type': 'application/json', authorization: `Bearer ${this.#key}` },
      body: JSON.stringify(body),
      signal,
    });
    await requireSuccessfulResponse(response);
    return response.json();
  }

  stop(): Promise<void> {
    return stopChild(this.#child, STOP_GRACE_MS);
  }
}

function portOf(child: ChildProcess, signal: AbortSignal): Promise<number> {
  const { promise, resolve, reject } = Promise.withResolvers<number>();
  let output = '';
  const read = (text: string): void => {
    // The announcement may arrive in pieces, so the pattern runs over the kept tail of both
    // streams and not over one chunk.
    output = lastText(output + text, KEPT_OUTPUT);
    const port = LISTENING.exec(output)?.[1];
    if (port !== undefined) resolve(Number(port));
  };
  child.stdout?.setEncoding('utf8').on('data', read);
  child.stderr?.setEncoding('utf8').on('data', read);
  const timer = setTimeout(() => reject(new Error('The local model took too long to load.')), START_TIMEOUT_MS);
  child.once('error', reject);
  // By now both streams have ended, so the last line is complete. Once the port is known, this
  // rejection has no effect.
  child.once('close', () => {
    const reason = output.trim().split('\n').at(-1) ?? '';
    reject(new Error(`The local model could not be loaded. ${reason}`.trim()));
  });
  const cancel = (): void => reject(signal.reason);
  // A signal that was aborted earlier fires no event any more.
  if (signal.aborted) cancel();
  signal.addEventListener('abort', cancel, { once: true });
  // The data listeners stay on purpose of draining: a full pipe would block the running server.
  return promise.finally(() => {
    clearTimeout(timer);
    signal.removeEventListener('abort', cancel);
  });
}

/** Says what the server said. */
export async function requireSuccessfulResponse(response: Response): Promise<void> {
  if (response.ok) return;
  // A JSON body longer than the limit is cut, no longer parses, and is then shown as plain text.
  const detail = detailOf((await response.text()).slice(0, MAX_ERROR_CHARS));
  const failed = `The embedding model request failed (${response.status})`;
  throw new Error(detail ? `${failed}: ${detail}` : `${failed}.`);
}

/**
 * A body of {"error":{"message":"too long"}} gives "too long", other JSON gives an empty string,
 * and what isn't JSON is returned as it came.
 */
function detailOf(text: string): string {
  try {
    const body: unknown = JSON.parse(text);
    const error = isRecord(body) ? body['error'] : undefined;
    return isRecord(error) && typeof error['message'] === 'string' ? error['message'] : '';
  } catch {
    return text;
  }
}
