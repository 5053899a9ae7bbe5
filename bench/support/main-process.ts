import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import { type RunningApp, waitFor } from '../../test/running-app.ts';

/** In `/proc`, the kernel counts time in hundredths of a second. */
const TICKS_PER_SECOND = 100;

/** The app's main process as a debugger sees it. It must have been started with `NODE_OPTIONS: '--inspect-port=0'`. */
export class MainProcess {
  readonly #socket: WebSocket;
  readonly #pid: number;
  #calls = 0;

  private constructor(socket: WebSocket, pid: number) {
    this.#socket = socket;
    this.#pid = pid;
  }

  static async open(app: RunningApp): Promise<MainProcess> {
    const before = app.output.length;
    app.process.kill('SIGUSR1');
    const address = await waitFor(() => /ws:\/\/127\S+/.exec(app.output.slice(before))?.[0]);
    const socket = new WebSocket(address);
    await once(socket, 'open');
    return new MainProcess(socket, app.process.pid ?? 0);
  }

  async evaluate(expression: string): Promise<unknown> {
    const { result } = await this.#call('Runtime.evaluate', { expression, returnByValue: true }) as { result: { value?: unknown } };
    return result.value;
  }

  /** In megabytes, without what only waits to be cleared away. */
  async memory(): Promise<{ heap: number; resident: number }> {
    await this.#call('HeapProfiler.collectGarbage');
    const [heap, resident] = await this.evaluate('[process.memoryUsage().heapUsed / 1e6, process.memoryUsage().rss / 1e6]') as [number, number];
    return { heap, resident };
  }

  cpuSeconds(): number {
    const fields = readFileSync(`/proc/${this.#pid}/stat`, 'utf8').split(') ')[1]?.split(' ') ?? [];
    return (Number(fields[11]) + Number(fields[12])) / TICKS_PER_SECOND;
  }

  #call(method: string, params: object = {}): Promise<unknown> {
    const id = this.#calls += 1;
    return new Promise((resolve) => {
      const hear = ({ data }: MessageEvent<string>) => {
        const answer = JSON.parse(data) as { id?: number; result?: unknown };
        if (answer.id !== id) return;
        this.#socket.removeEventListener('message', hear);
        resolve(answer.result);
      };
      this.#socket.addEventListener('message', hear);
      this.#socket.send(JSON.stringify({ id, method, params }));
    });
  }
}
