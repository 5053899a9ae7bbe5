import { errorText } from '../../../lib/error-text.ts';
import { JsonRpcError, JsonRpcPeer } from '../../../lib/formats/json-rpc-peer.ts';
import { LineReader } from '../../../lib/formats/line-reader.ts';
import { parseJson } from '../../../lib/formats/parse-json.ts';
import { redact } from '../../../lib/secrets/redaction.ts';
import { lastText } from '../../../lib/text-bounds.ts';
import { stopChild, stopProcessGroup } from '../../base/process-group-stop.ts';
import { type HarnessProcess, startHarnessProcess } from '../harness-process.ts';
import { describeHarnessExit, prepareHarnessInvocation } from '../harness-runtime.ts';
import { killTree } from '../../base/process-tree-stop.ts';
import { AcpError, type AcpExitInfo } from './acp-protocol.ts';

/** For requests that wait on the agent's own start, or on the user. */
export const DEFAULT_REQUEST_TIMEOUT_MS = 900_000;
const GROUP_EXIT_GRACE_MS = 1_500;
/** A message can carry a picture. */
const MAX_LINE_BYTES = 64 * 1024 * 1024;
const MAX_DIAGNOSTICS = 8_192;
const LAST_WORDS_MS = 250;

export interface AcpClientOptions {
  command: string;
  args: readonly string[];
  cwd: string;
  env: Record<string, string>;
  onNotification(method: string, params: unknown): void;
  /** What it answers goes back to the agent; it throws a `JsonRpcError` to refuse. */
  onRequest(method: string, params: unknown): Promise<unknown>;
  onExit(info: AcpExitInfo): void;
}

/** One agent process and the JSON-RPC messages exchanged with it, a line each. It gives no method a meaning. */
export class AcpClient {
  readonly #options: AcpClientOptions;
  readonly #peer: JsonRpcPeer;
  #child: HarnessProcess | undefined;
  #stopped = false;
  #exited = false;
  #reported = false;
  /** The end of what the process wrote to its error output. */
  #diagnostics = '';

  constructor(options: AcpClientOptions) {
    this.#options = options;
    this.#peer = new JsonRpcPeer({
      name: 'ACP agent',
      send: (message) => this.#child?.stdin.write(`${JSON.stringify(message)}\n`),
      onNotification: options.onNotification,
      onRequest: options.onRequest,
    });
  }

  get alive(): boolean {
    return this.#child !== undefined && !this.#exited && !this.#stopped;
  }

  /** Nobody waits for an answer. */
  get idle(): boolean {
    return this.#peer.pendingCount === 0;
  }

  get process(): HarnessProcess | undefined {
    return this.#child;
  }

  async start(): Promise<void> {
    const { command, args, cwd, env } = this.#options;
    const child = await startHarnessProcess(
      await prepareHarnessInvocation(command, args, { cwd, env }),
      'The ACP agent',
    );
    this.#child = child;
    const reader = new LineReader({ maxBytes: MAX_LINE_BYTES });
    child.stdout.on('data', (chunk: Buffer) => {
      try {
        // Agents also print what is no message.
        for (const line of reader.push(chunk)) this.#peer.receive(parseJson(line));
      } catch (error) {
        this.#diagnostics = errorText(error);
        this.#kill();
      }
    });
    child.stderr.setEncoding('utf8').on('data', (text: string) => {
      this.#diagnostics = lastText(this.#diagnostics + text, MAX_DIAGNOSTICS);
    });
    child.once('exit', (code, signal) => {
      this.#exited = true;
      // Its last words may still be on their way, but a helper can hold the pipes open for ever.
      const report = (): void => this.#ended(code, signal);
      const limit = setTimeout(report, LAST_WORDS_MS);
      child.once('close', () => {
        clearTimeout(limit);
        report();
      });
    });
    if (this.#stopped) this.#kill();
  }

  async request(method: string, params: unknown, timeoutMs = DEFAULT_REQUEST_TIMEOUT_MS): Promise<unknown> {
    try {
      return await this.#peer.request(method, params, timeoutMs);
    } catch (error) {
      throw error instanceof JsonRpcError ? new AcpError(error.method, error.code, error.message, error.data) : error;
    }
  }

  notify(method: string, params: unknown): void {
    this.#peer.notify(method, params);
  }

  /** The agent and all it started have a moment to end by themselves. */
  stop(): void {
    if (this.#stopped) return;
    this.#stopped = true;
    this.#peer.fail(new Error('The ACP agent was stopped'));
    const child = this.#child;
    if (child?.pid === undefined || this.#exited) return;
    // Agents run commands in groups of their own, which are found only as long as the agent is there.
    void killTree(child.pid)
      .catch(() => undefined)
      .then(() => {
        child.stdin.end();
        return stopChild(child, GROUP_EXIT_GRACE_MS);
      });
  }

  #kill(): void {
    if (this.#child?.pid !== undefined) stopProcessGroup(this.#child.pid, 'SIGKILL');
  }

  #ended(code: number | null, signal: NodeJS.Signals | null): void {
    if (this.#reported) return;
    this.#reported = true;
    // What the agent started must not outlive it.
    this.#kill();
    // Told first: the owner knows how to explain the end of its turns.
    this.#options.onExit({ expected: this.#stopped, code, signal, diagnostics: this.#diagnostics.trim() });
    const [reason] = this.#diagnostics.trim().split('\n').slice(-1);
    this.#peer.fail(
      new Error(
        `${describeHarnessExit('The ACP agent', code, signal)}. Check its command under Settings, Harnesses, or pick a different agent.${reason ? ` It said: ${redact(reason.trim())}` : ''}`,
      ),
    );
  }
}
