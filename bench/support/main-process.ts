import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import { type RunningApp, waitFor } from '../../test/running-app.ts';
import { cpuSecondsOf } from './processes.ts';

/** The app's main process as a debugger sees it. It must have been started with `NODE_OPTIONS: '--inspect-port=0'`. */
export class MainProcess {
  readonly #socket: WebSocket;
  readonly #pid: number;
  readonly #waiting = new Map<number, (result: unknown) => void>();
  readonly #workers = new Set<string>();
  #calls = 0;

  private constructor(socket: WebSocket, pid: number) {
    this.#socket = socket;
    this.#pid = pid;
    socket.addEventListener('message', ({ data }: MessageEvent<string>) => this.#hear(data));
  }

  static async open(app: RunningApp): Promise<MainProcess> {
    const before = app.output.length;
    app.process.kill('SIGUSR1');
    const address = await waitFor(() => /ws:\/\/127\S+/.exec(app.output.slice(before))?.[0]);
    const socket = new WebSocket(address);
    await once(socket, 'open');
    const main = new MainProcess(socket, app.process.pid ?? 0);
    await main.#call('NodeWorker.enable', { waitForDebuggerOnStart: false });
    return main;
  }

  async evaluate(expression: string): Promise<unknown> {
    const { result } = (await this.#call('Runtime.evaluate', { expression, returnByValue: true })) as {
      result: { value?: unknown };
    };
    return result.value;
  }

  /**
   * In megabytes, without what only waits to be cleared away. `heaps` are those of the main thread and of each worker.
   * `own` is the resident memory less the files that are mapped into it, the program and the database: the system takes those back at will.
   */
  async memory(): Promise<{ heaps: number[]; own: number; resident: number }> {
    const heaps: number[] = [];
    for (const worker of [undefined, ...this.#workers]) {
      await this.#call('HeapProfiler.collectGarbage', {}, worker);
      const { usedSize } = (await this.#call('Runtime.getHeapUsage', {}, worker)) as { usedSize: number };
      heaps.push(usedSize / 1e6);
    }
    const status = readFileSync(`/proc/${this.#pid}/status`, 'utf8');
    const megabytes = (name: string): number =>
      (Number(new RegExp(`${name}:\\s+(\\d+)`).exec(status)?.[1]) * 1_024) / 1e6;
    return { heaps, own: megabytes('RssAnon'), resident: megabytes('VmRSS') };
  }

  cpuSeconds(): number {
    return cpuSecondsOf(this.#pid);
  }

  #call(method: string, params: object = {}, worker?: string): Promise<unknown> {
    const id = (this.#calls += 1);
    const message = JSON.stringify({ id, method, params });
    if (worker === undefined) this.#socket.send(message);
    else void this.#call('NodeWorker.sendMessageToWorker', { sessionId: worker, message });
    return new Promise((resolve) => {
      this.#waiting.set(id, resolve);
    });
  }

  #hear(text: string): void {
    const {
      id = 0,
      result,
      method,
      params,
    } = JSON.parse(text) as {
      id?: number;
      result?: unknown;
      method?: string;
      params: { sessionId: string; message: string };
    };
    if (method === 'NodeWorker.attachedToWorker') this.#workers.add(params.sessionId);
    if (method === 'NodeWorker.detachedFromWorker') this.#workers.delete(params.sessionId);
    if (method === 'NodeWorker.receivedMessageFromWorker') this.#hear(params.message);
    this.#waiting.get(id)?.(result);
    this.#waiting.delete(id);
  }
}
