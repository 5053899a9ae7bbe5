import { existsSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { Worker } from 'node:worker_threads';
import { KeyedQueue } from '../../lib/async/keyed-queue.ts';
import type { IdeLanguageServer } from '../../lib/types/app-config.ts';
import type { IdeAnswer, IdeProgress, IdeRequest } from '../../lib/types/ide.ts';
import { processExists } from '../base/process-exists.ts';
import { stopProcessGroup } from '../base/process-group-stop.ts';
import { runProgram } from '../base/run-program.ts';
import { sendToRenderer } from '../ipc/renderer-delivery.ts';
import type { EventTarget } from '../ipc/renderer-delivery.ts';

/** What the worker with the language servers takes. */
export type IdeWorkerRequest =
  | { configure: readonly IdeLanguageServer[] }
  | { stop: true }
  | {
      id: number;
      root: string;
      request: IdeRequest;
      env: NodeJS.ProcessEnv;
      servers: readonly IdeLanguageServer[] | undefined;
      /** Whether the user has allowed the project's own programs. */
      runsProjectCode: boolean;
    };

/** `idle` when no editor holds a document and no search runs. */
export type IdeWorkerMessage =
  | { id: number; result?: IdeAnswer; error?: string; idle: boolean }
  | { serverPid: number; add: boolean; idle?: boolean }
  | { progress: IdeProgress };

export interface IdeServiceOptions {
  /** The worker's file. */
  script: URL;
  /** Where servers are installed, apart from every project. */
  toolFolder: string;
  /** What to install for a server's command; nothing for one that the person installs. */
  packagesFor(command: string): readonly string[] | undefined;
  environment(): Promise<NodeJS.ProcessEnv>;
  /** The servers that apply while the settings name none. */
  defaultServers: readonly IdeLanguageServer[];
  /** Hears of each server's process, so that a later launch can end what a crash leaves behind. */
  onServerStarted(pid: number): void;
}

interface Pending {
  resolve(result: IdeAnswer): void;
  reject(error: Error): void;
}

const INSTALL_MS = 10 * 60_000;
const MAX_INSTALL_OUTPUT = 1024 * 1024;
const STOP_GRACE_MS = 1_000;
const STOP_POLL_MS = 20;
const STOPPED = 'IDE Mode has ended with the app';

/** Owns the thread that runs the language servers, installs servers, and ends them all with the app. */
export class IdeService {
  readonly #options: IdeServiceOptions;
  readonly #pending = new Map<number, Pending>();
  readonly #serverPids = new Set<number>();
  readonly #documentOwners = new Set<string>();
  readonly #renderers = new Set<EventTarget>();
  readonly #installs = new KeyedQueue();
  readonly #stopping = new AbortController();
  #worker: Worker | undefined;
  #sequence = 0;

  constructor(options: IdeServiceOptions) {
    this.#options = options;
  }

  /** Whether an editor holds a document that a language server knows. */
  get hasOpenDocuments(): boolean {
    return this.#documentOwners.size > 0;
  }

  /** The root is empty for what concerns no project. */
  async request(
    root: string,
    request: IdeRequest,
    servers?: readonly IdeLanguageServer[],
    runsProjectCode = false,
  ): Promise<IdeAnswer> {
    const env = await this.#environment();
    if (request.action === 'install')
      return this.#installs.run('install', () => this.#install(request, env, servers ?? this.#options.defaultServers));
    if (request.action === 'close') this.#documentOwners.delete(request.owner);
    else if (request.action === 'sync') this.#documentOwners.add(request.owner);
    return this.#ask(root, request, env, servers, runsProjectCode);
  }

  configure(servers: readonly IdeLanguageServer[]): void {
    this.#tell({ configure: servers });
  }

  /** From now on the page hears how far servers are. */
  attachRenderer(target: EventTarget): void {
    for (const known of this.#renderers) if (known.isDestroyed()) this.#renderers.delete(known);
    this.#renderers.add(target);
  }

  #publishProgress(progress: IdeProgress): void {
    for (const target of this.#renderers)
      if (!sendToRenderer(target, 'projectFiles:ideProgress', progress)) this.#renderers.delete(target);
  }

  #killServers(): void {
    for (const pid of this.#serverPids) stopProcessGroup(pid, 'SIGTERM');
    this.#serverPids.clear();
  }

  /** Settles when no server is left: one that ignores the request is killed. */
  async stop(): Promise<void> {
    this.#stopping.abort(new Error(STOPPED));
    this.#tell({ stop: true });
    const pids = [...this.#serverPids];
    this.#killServers();
    for (const deadline = Date.now() + STOP_GRACE_MS; Date.now() < deadline && pids.some(processExists);)
      await sleep(STOP_POLL_MS);
    for (const pid of pids) stopProcessGroup(pid, 'SIGKILL');
    await this.#worker?.terminate();
  }

  async #environment(): Promise<NodeJS.ProcessEnv> {
    const { environment, toolFolder } = this.#options;
    return {
      ...(await environment()),
      ...(existsSync(toolFolder) && { RERORUV_IDE_BIN: join(toolFolder, 'node_modules/.bin') }),
    };
  }

  #ask(
    root: string,
    request: IdeRequest,
    env: NodeJS.ProcessEnv,
    servers: readonly IdeLanguageServer[] | undefined,
    runsProjectCode = false,
  ): Promise<IdeAnswer> {
    if (this.#stopping.signal.aborted) return Promise.reject(new Error(STOPPED));
    const worker = (this.#worker ??= this.#start());
    this.#sequence += 1;
    const id = this.#sequence;
    const { promise, resolve, reject } = Promise.withResolvers<IdeAnswer>();
    this.#pending.set(id, { resolve, reject });
    worker.postMessage({ id, root, request, env, servers, runsProjectCode } satisfies IdeWorkerRequest);
    return promise;
  }

  /** Scripts of the packages do not run: servers need none, and anybody may publish one. */
  async #install(
    request: IdeRequest,
    env: NodeJS.ProcessEnv,
    servers: readonly IdeLanguageServer[],
  ): Promise<IdeAnswer> {
    const server = servers.find(({ id }) => id === request.serverId);
    const packages = server && this.#options.packagesFor(server.command);
    if (!packages)
      throw new Error(
        `${server?.name ?? 'This language server'} cannot be installed by the app. Install it yourself, or configure its path.`,
      );
    const { toolFolder } = this.#options;
    await mkdir(toolFolder, { recursive: true });
    const { end, code, stderr, error } = await runProgram(
      'npm',
      ['install', '--prefix', toolFolder, '--ignore-scripts', '--no-audit', '--no-fund', '--', ...packages],
      { cwd: toolFolder, env, timeoutMs: INSTALL_MS, maxBytes: MAX_INSTALL_OUTPUT, signal: this.#stopping.signal },
    );
    if (end === 'failed')
      throw new Error(
        `${server.name} is installed with npm, which was not found. Install Node.js with npm and try again.`,
      );
    if (end !== 'exit' || code !== 0)
      throw new Error(`${server.name} could not be installed: ${npmFailure(stderr) || (error?.message ?? end)}`);
    return this.#ask('', { ...request, action: 'inventory' }, await this.#environment(), servers);
  }

  #start(): Worker {
    const worker = new Worker(this.#options.script);
    const fail = (error: Error): void => {
      if (worker === this.#worker) this.#lose(error);
    };
    worker.on('message', (message: IdeWorkerMessage) => this.#take(worker, message));
    worker.on('error', (error) => fail(error instanceof Error ? error : new Error(String(error))));
    worker.on('exit', () => fail(new Error('The language servers have stopped. Try again.')));
    worker.unref();
    return worker;
  }

  #take(worker: Worker, message: IdeWorkerMessage): void {
    if ('progress' in message) this.#publishProgress(message.progress);
    else if ('serverPid' in message) {
      this.#serverPids[message.add ? 'add' : 'delete'](message.serverPid);
      if (message.add) this.#options.onServerStarted(message.serverPid);
    } else {
      const pending = this.#pending.get(message.id);
      this.#pending.delete(message.id);
      if (message.error === undefined) pending?.resolve(message.result ?? {});
      else pending?.reject(new Error(message.error));
    }
    // The worker cannot know of a request that is on its way to it.
    const isIdle = 'idle' in message && message.idle && this.#pending.size === 0 && this.#serverPids.size === 0;
    if (!isIdle || worker !== this.#worker) return;
    this.#worker = undefined;
    void worker.terminate();
  }

  /** Its servers would go on without anybody to talk to. */
  #lose(error: Error): void {
    this.#worker = undefined;
    this.#documentOwners.clear();
    this.#killServers();
    const pending = [...this.#pending.values()];
    this.#pending.clear();
    for (const { reject } of pending) reject(error);
  }

  #tell(message: IdeWorkerRequest): void {
    this.#worker?.postMessage(message);
  }
}

/** What npm says, without the words that it begins each line with. */
function npmFailure(output: Buffer): string {
  return output
    .toString()
    .replace(/^npm warn.*\n?/gim, '')
    .replace(/^npm (?:error|ERR!) ?/gm, '')
    .trim();
}
