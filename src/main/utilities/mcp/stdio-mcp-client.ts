import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process';
import { win32 } from 'node:path';
import { errorCode } from '../../../lib/error-code.ts';
import { JsonRpcPeer } from '../../../lib/formats/json-rpc-peer.ts';
import { LineReader } from '../../../lib/formats/line-reader.ts';
import { parseJson } from '../../../lib/formats/parse-json.ts';
import { holdsCredential } from '../../../lib/secrets/project-env.ts';
import { cutText, lastText } from '../../../lib/text-bounds.ts';
import { isRecord } from '../../../lib/validation.ts';
import { buildProcessEnvironmentAsync } from '../../base/process-environment.ts';
import { stopChild } from '../../base/process-group-stop.ts';
import { trustingSystem } from '../../base/proxy-settings.ts';
import { answerServerRequest, BaseMcpClient, MCP_TIMEOUT_MS, type McpClientOwner } from './mcp-client.ts';
import { mcpWorkingFolder, serverInvocation } from './server-launch.ts';

/** For a handshake that first has to download its server. */
export const MCP_STARTUP_TIMEOUT_MS = 180_000;
/** What a server gets to exit by itself, and again after it was told to. */
const RETIRE_GRACE_MS = 1_000;
/** A helper of a dead server may keep its pipes open for good. */
const LAST_OUTPUT_MS = 250;
const STDERR_TAIL_LIMIT = 2_000;
const STDERR_REPORT_LIMIT = 1_600;
const MAX_LINE_BYTES = 64 * 1024 * 1024;

/** They download whatever they are told to run. */
const RUNNERS = /^(?:npx|uvx?(?=\.|$)|pipx|docker|podman)/;
/** The first argument that makes a package manager run a package. */
const RUNNER_VERBS = { bun: 'x', pnpm: 'dlx', yarn: 'dlx', npm: 'exec' };

export function startupBudgetFor(command: string, args: readonly string[]): number {
  const name = win32.basename(command).toLowerCase();
  const installs =
    name === 'bunx' ||
    RUNNERS.test(name) ||
    Object.entries(RUNNER_VERBS).some(([runner, verb]) => name.startsWith(runner) && args[0]?.toLowerCase() === verb);
  return installs ? MCP_STARTUP_TIMEOUT_MS : MCP_TIMEOUT_MS;
}

/** Servers that were told to go. */
const leaving = new Set<Promise<void>>();

/** Before the app ends: nobody would stop a server any more that does not go by itself. */
export async function mcpServersGone(): Promise<void> {
  await Promise.all(leaving);
}

/** An MCP server that runs as a child process, one JSON object to a line. */
export class StdioMcpClient extends BaseMcpClient {
  readonly #child: ChildProcessWithoutNullStreams;
  readonly #command: string;
  readonly #keys: readonly string[];
  readonly #peer: JsonRpcPeer;
  readonly #lines = new LineReader({ maxBytes: MAX_LINE_BYTES });
  #stderrTail = '';
  #retired = false;

  static async connect(
    command: string,
    args: readonly string[],
    environment: Readonly<Record<string, string>>,
    owner: McpClientOwner = {},
    signal?: AbortSignal,
  ): Promise<StdioMcpClient> {
    const [inherited, cwd] = await Promise.all([buildProcessEnvironmentAsync(), mcpWorkingFolder()]);
    const env = trustingSystem({ ...inherited, ...environment }, args);
    const invocation = await serverInvocation(command, args, env);
    // In a group of its own: behind a package runner, the server is a grandchild.
    const detached = process.platform !== 'win32';
    const child = spawn(invocation.command, invocation.args, { cwd, env, detached, windowsHide: true });
    const keys = Object.entries(environment).flatMap(([name, value]) => (holdsCredential(name, value) ? [value] : []));
    const client = new StdioMcpClient(child, command, keys);
    await client.handshake(startupBudgetFor(command, args), owner, signal);
    client.announce(owner, win32.basename(command) || 'MCP server', {
      detail: [command, ...args].join(' '),
      pid: child.pid,
    });
    return client;
  }

  private constructor(child: ChildProcessWithoutNullStreams, command: string, keys: readonly string[]) {
    super();
    this.#keys = keys;
    this.#child = child;
    this.#command = command;
    this.#peer = new JsonRpcPeer({
      name: 'MCP',
      send: (message) => child.stdin.write(`${JSON.stringify(message)}\n`),
      onRequest: answerServerRequest,
      onTimeout: (requestId, method, budgetMs) => {
        const reason = `\`${method}\` exceeded the ${budgetMs} ms request budget`;
        this.notify('notifications/cancelled', { requestId, reason });
        this.#retire(new Error(`MCP request timed out: ${method}`));
      },
    });
    // The exit says better what went wrong than a broken pipe.
    child.stdin.on('error', () => undefined);
    child.stdout.on('data', (chunk: Buffer) => this.#receive(chunk));
    child.stderr.setEncoding('utf8').on('data', (text: string) => {
      this.#stderrTail = lastText(this.#stderrTail + text, STDERR_TAIL_LIMIT);
    });
    child.on('error', (cause) =>
      this.#retire(
        errorCode(cause) === 'ENOENT' ? new Error(`The program \`${command}\` was not found`, { cause }) : cause,
      ),
    );
    child.on('close', () => this.#retire(this.#exitError()));
    child.on('exit', () => setTimeout(() => this.#retire(this.#exitError()), LAST_OUTPUT_MS).unref());
  }

  get usable(): boolean {
    return !this.#retired;
  }

  request(method: string, params: unknown, budgetMs = MCP_TIMEOUT_MS): Promise<unknown> {
    if (this.#retired) return Promise.reject(new Error(`MCP request refused on a retired connection: ${method}`));
    return this.#peer.request(method, params, budgetMs);
  }

  notify(method: string, params: unknown): void {
    this.#peer.notify(method, params);
  }

  /** Does not wait for the server to exit. */
  close(): Promise<void> {
    this.#retire(new Error('MCP client closed'));
    return Promise.resolve();
  }

  /** Fails what waits and ends the process, which is what cancels hung work and frees what it holds. */
  #retire(reason: Error): void {
    if (this.#retired) return;
    this.#retired = true;
    this.withdraw();
    this.#peer.fail(reason);
    this.#child.stdin.end();
    const { promise: gone, resolve } = Promise.withResolvers<void>();
    leaving.add(gone);
    void gone.then(() => leaving.delete(gone));
    const stop = setTimeout(() => void stopChild(this.#child, RETIRE_GRACE_MS).then(resolve), RETIRE_GRACE_MS).unref();
    this.#child.once('close', () => {
      clearTimeout(stop);
      resolve();
    });
  }

  #receive(chunk: Buffer): void {
    try {
      for (const message of this.#lines.push(chunk).map(parseJson))
        if (isRecord(message) && message.jsonrpc === '2.0') this.#peer.receive(message);
    } catch (cause) {
      this.#retire(new Error(`MCP server \`${this.#command}\` sent a message that is too large`, { cause }));
    }
  }

  #exitError(): Error {
    const { exitCode, signalCode } = this.#child;
    const how = signalCode ? `signal ${signalCode}` : `exit code ${exitCode ?? 'unknown'}`;
    // Agents read the report, and a server that refuses a key often repeats it.
    const tail = this.#keys.reduce((text, key) => text.replaceAll(key, '[REDACTED]'), this.#stderrTail).trim();
    const half = STDERR_REPORT_LIMIT / 2;
    const report = tail.length > STDERR_REPORT_LIMIT ? `${cutText(tail, half)}\n…\n${lastText(tail, half)}` : tail;
    return new Error(`MCP server \`${this.#command}\` exited with ${how}${report && `: ${report}`}`);
  }
}
