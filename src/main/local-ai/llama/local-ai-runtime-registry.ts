import { SingleFlight } from '../../../lib/async/single-flight.ts';
import { unloadWindowMs } from '../../../lib/local-ai/unload-window.ts';
import type { UnloadOption } from '../../../lib/types/app-config.ts';
import { stopProcessGroup } from '../../base/process-group-stop.ts';
import type { LocalAiServerRequest, SpawnedLlamaServer } from './spawned-llama-server.ts';

/** One consumer's use of a server, which is reached at 127.0.0.1 with the key as its bearer token. */
export interface LocalAiServerHandle {
  readonly port: number;
  readonly key: string;
}

export interface LocalAiServerHooks {
  /** Keeps the process in mind beyond a crash. */
  registerProcess(pid: number, command: string, cwd: string): void;
  unregisterProcess(pid: number): void;
  /** Lets the user see a server and stop it; answers what takes it off the list. */
  listServer(server: ListedServer): () => void;
}

export interface ListedServer {
  label: string;
  modelFile: string;
  pid: number;
  port: number;
  stop(): Promise<void>;
}

interface RunningServer {
  readonly server: SpawnedLlamaServer;
  /** By the consumer's label. */
  readonly handles: Map<string, LocalAiServerHandle>;
  idleTimer?: NodeJS.Timeout;
}

/** Owns the model servers that the app starts for itself: one for each command line, ended when nobody uses it. */
export class LocalAiRuntimeRegistry {
  readonly #launch: typeof SpawnedLlamaServer.launch;
  readonly #hooks: LocalAiServerHooks;
  readonly #servers = new Map<string, RunningServer>();
  readonly #starts = new SingleFlight<RunningServer>();
  /** Processes whose model still loads. */
  readonly #loading = new Set<number>();
  #idleMs: number | undefined;
  #isClosed = false;

  constructor(launch: typeof SpawnedLlamaServer.launch, hooks: LocalAiServerHooks, unload: UnloadOption) {
    this.#launch = launch;
    this.#hooks = hooks;
    this.#idleMs = unloadWindowMs(unload);
  }

  /** A server that is ready; callers with the same command line share one. */
  async ensureServer(request: LocalAiServerRequest): Promise<LocalAiServerHandle> {
    const { runtime, executable, modelFile, args, cwd, label } = request;
    const key = JSON.stringify([runtime, executable, modelFile, args, cwd]);
    const running = await this.#starts.run(key, () => this.#runningOrNew(key, request));
    // Its last other user may have released it meanwhile.
    if (this.#servers.get(key) !== running) return this.ensureServer(request);
    const { port, key: secret } = running.server;
    const handle = running.handles.get(label) ?? { port, key: secret };
    running.handles.set(label, handle);
    this.#restOnceIdle(key, running);
    return handle;
  }

  /** Asked before each request, which also counts as use. */
  isAlive(handle: LocalAiServerHandle): boolean {
    const [key, running] = this.#find(handle) ?? [];
    if (key === undefined || !running?.server.isRunning) return false;
    this.#restOnceIdle(key, running);
    return true;
  }

  /** Whether its model is in memory. Asking does not keep it there. */
  isLoaded(handle: LocalAiServerHandle): boolean {
    return this.#find(handle)?.[1].server.isRunning === true;
  }

  /** The last user's release ends the server: its model fills much memory. */
  async release(handle: LocalAiServerHandle): Promise<void> {
    const [key, running] = this.#find(handle) ?? [];
    if (key === undefined || !running) return;
    for (const [label, own] of running.handles) if (own === handle) running.handles.delete(label);
    if (running.handles.size === 0) await this.#retire(key, running);
  }

  setUnloadOption(option: UnloadOption): void {
    this.#idleMs = unloadWindowMs(option);
    for (const [key, running] of this.#servers) this.#restOnceIdle(key, running);
  }

  /** Ends every server, and starts none any more. */
  async dispose(): Promise<void> {
    this.#isClosed = true;
    for (const pid of this.#loading) stopProcessGroup(pid, 'SIGKILL');
    await Promise.all([...this.#servers].map(([key, running]) => this.#retire(key, running)));
  }

  async #runningOrNew(key: string, request: LocalAiServerRequest): Promise<RunningServer> {
    const known = this.#servers.get(key);
    if (known?.server.isRunning) return known;
    if (this.#isClosed) throw new Error('The app is closing.');
    const server = await this.#launch(request, (pid, exited) => this.#follow(request, pid, exited));
    this.#loading.delete(server.pid);
    const running: RunningServer = { server, handles: new Map() };
    this.#servers.set(key, running);
    const { label, modelFile } = request;
    const { pid, port } = server;
    const unlist = this.#hooks.listServer({ label, modelFile, pid, port, stop: () => this.#retire(key, running) });
    void server.exited.then(() => {
      this.#forget(key, running);
      unlist();
    });
    return running;
  }

  #follow({ executable, cwd, onSpawn }: LocalAiServerRequest, pid: number, exited: Promise<void>): void {
    this.#loading.add(pid);
    // What a later launch looks for in the command line of a left-over.
    this.#hooks.registerProcess(pid, executable, cwd);
    void exited.then(() => {
      this.#loading.delete(pid);
      this.#hooks.unregisterProcess(pid);
    });
    if (this.#isClosed) stopProcessGroup(pid, 'SIGKILL');
    onSpawn?.(pid, executable, cwd);
  }

  #find(handle: LocalAiServerHandle): [key: string, RunningServer] | undefined {
    return [...this.#servers].find(([, { handles }]) => [...handles.values()].includes(handle));
  }

  #restOnceIdle(key: string, running: RunningServer): void {
    clearTimeout(running.idleTimer);
    if (this.#idleMs === undefined) return;
    running.idleTimer = setTimeout(() => void this.#retire(key, running), this.#idleMs).unref();
  }

  async #retire(key: string, running: RunningServer): Promise<void> {
    this.#forget(key, running);
    await running.server.terminate();
  }

  #forget(key: string, running: RunningServer): void {
    clearTimeout(running.idleTimer);
    if (this.#servers.get(key) === running) this.#servers.delete(key);
  }
}
