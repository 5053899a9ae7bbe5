import { type ChildProcess, spawn } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { setTimeout as sleep } from 'node:timers/promises';
import { errorText } from '../../../lib/error-text.ts';
import { lastText } from '../../../lib/text-bounds.ts';
import { buildProcessEnvironmentAsync } from '../../base/process-environment.ts';
import { stopChild } from '../../base/process-group-stop.ts';

/** llama.cpp names its port only once the model is loaded, which takes minutes for a large one. */
const DEFAULT_PORT_TIMEOUT_MS = 180_000;
const DEFAULT_HEALTH_TIMEOUT_MS = 120_000;
const HEALTH_POLL_MS = 200;
const TERMINATE_GRACE_MS = 3_000;
const KEPT_OUTPUT = 4_000;
/** The digits may go on in the next piece, so something must follow them. */
const ADDRESS = /https?:\/\/\S+:(\d+)(?=\D)/;

export interface LocalAiServerRequest {
  runtime: 'llama.cpp';
  /** The GGUF file that the server loads. */
  modelFile: string;
  executable: string;
  /** All of them; `--port 0` among them lets the server choose a free port. */
  args: readonly string[];
  cwd: string;
  /** Names the consumer. */
  label: string;
  onSpawn?: (pid: number, command: string, cwd: string) => void;
  portTimeoutMs?: number;
  healthPath?: string;
  healthTimeoutMs?: number;
}

/** One llama.cpp server that is ready. It answers only who knows its key: without one any web page could ask it. */
export class SpawnedLlamaServer {
  readonly #child: ChildProcess;
  readonly pid: number;
  readonly port: number;
  readonly key: string;
  /** Never rejects. */
  readonly exited: Promise<void>;

  private constructor(child: ChildProcess, pid: number, port: number, key: string, exited: Promise<void>) {
    this.#child = child;
    this.pid = pid;
    this.port = port;
    this.key = key;
    this.exited = exited;
  }

  /** `onStarted` hears of the process before its model is loaded. */
  static async launch(
    request: LocalAiServerRequest,
    onStarted?: (pid: number, exited: Promise<void>) => void,
  ): Promise<SpawnedLlamaServer> {
    const key = randomBytes(24).toString('hex');
    const child = spawn(request.executable, request.args, {
      cwd: request.cwd,
      env: { ...(await buildProcessEnvironmentAsync()), LLAMA_API_KEY: key },
      stdio: ['ignore', 'ignore', 'pipe'],
      detached: process.platform !== 'win32',
      windowsHide: true,
    });
    const exited = new Promise<void>((resolve) => {
      child.once('exit', () => resolve());
      child.once('error', () => resolve());
    });
    const { pid } = child;
    if (pid === undefined) throw new Error('llama-server could not be started.');
    onStarted?.(pid, exited);
    try {
      const port = await waitForReportedPort(child, request.portTimeoutMs ?? DEFAULT_PORT_TIMEOUT_MS);
      const { healthPath = '/health', healthTimeoutMs = DEFAULT_HEALTH_TIMEOUT_MS } = request;
      await waitForHealth(port, healthPath, healthTimeoutMs, () => hasEnded(child));
      return new SpawnedLlamaServer(child, pid, port, key, exited);
    } catch (error) {
      void terminateChild(child);
      throw error;
    }
  }

  get isRunning(): boolean {
    return !hasEnded(this.#child);
  }

  terminate(): Promise<void> {
    return terminateChild(this.#child);
  }
}

/** Asks first, kills after a grace. */
export async function terminateChild(child: ChildProcess, graceMs = TERMINATE_GRACE_MS): Promise<void> {
  if (!hasEnded(child)) await stopChild(child, graceMs);
}

/** The port in the first address that the process writes. */
export function waitForReportedPort(child: ChildProcess, timeoutMs: number): Promise<number> {
  const { promise, resolve, reject } = Promise.withResolvers<number>();
  let output = '';
  const read = (text: string): void => {
    output = lastText(output + text, KEPT_OUTPUT);
    const port = Number(ADDRESS.exec(output)?.[1]);
    if (port > 0) resolve(port);
  };
  const fail = (error: unknown): void => reject(new Error(errorText(error), { cause: error }));
  // The last words may still be in the pipe when the process exits.
  const end = (): void => reject(new Error(output.trim() || 'llama-server exited early.'));
  const timer = setTimeout(() => reject(new Error('llama-server did not report its port.')), timeoutMs).unref();
  child.stderr?.setEncoding('utf8').on('data', read);
  child.once('error', fail);
  child.once('close', end);
  return promise.finally(() => {
    clearTimeout(timer);
    child.off('error', fail).off('close', end);
    // A full pipe would stop the server.
    child.stderr?.off('data', read).resume();
  });
}

/** Waits until the server answers that it is ready; while its model loads it refuses. */
export async function waitForHealth(
  port: number,
  path: string,
  timeoutMs: number,
  isGone: () => boolean = () => false,
): Promise<void> {
  for (const deadline = Date.now() + timeoutMs; Date.now() < deadline;) {
    const signal = AbortSignal.timeout(Math.max(1, deadline - Date.now()));
    const isReady = await fetch(`http://127.0.0.1:${port}${path}`, { signal }).then(
      async (response) => {
        await response.body?.cancel();
        return response.ok;
      },
      () => false,
    );
    if (isReady) return;
    if (isGone()) throw new Error('llama-server exited early.');
    await sleep(HEALTH_POLL_MS);
  }
  throw new Error('llama-server did not become healthy after loading its model.');
}

function hasEnded(child: ChildProcess): boolean {
  return child.exitCode !== null || child.signalCode !== null;
}
