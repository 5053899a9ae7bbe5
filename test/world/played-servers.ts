import type { SpawnOptions } from 'node:child_process';
import { EventEmitter } from 'node:events';

interface Server {
  /** The app that started it. */
  app: number;
  command: string;
  startedAt: number;
  env: NodeJS.ProcessEnv;
  child: EventEmitter;
}

/** Programs that agents have started and left running. They outlive the app, unless it ends them. */
export class PlayedServers {
  readonly #running = new Map<number, Server>();
  #lastPid = 20_000;

  /** In the place of `spawn`, for one app. */
  spawnIn = (app: number) => (program: string, args: readonly string[], options: SpawnOptions) => {
    const pid = (this.#lastPid += 1);
    const child = Object.assign(new EventEmitter(), { pid, unref() {} });
    const command = [program, ...args].join(' ');
    this.#running.set(pid, { app, command, startedAt: Date.now(), env: options.env ?? {}, child });
    return child;
  };

  has(pid: number): boolean {
    return this.#running.has(pid);
  }

  end(pid: number): void {
    const server = this.#running.get(pid);
    this.#running.delete(pid);
    setImmediate(() => server?.child.emit('exit', null, 'SIGTERM'));
  }

  /** As `ps` lists them, with the apps that live. */
  list(apps: readonly { pid: number; startedAt: number }[]): string {
    const now = Date.now();
    const row = (pid: number, parent: number, startedAt: number, command: string): string => {
      const seconds = Math.floor((now - startedAt) / 1_000);
      const [days, hours, minutes] = [seconds / 86_400, (seconds / 3_600) % 24, (seconds / 60) % 60].map(Math.floor);
      return `${pid} ${parent} 0.0 1 ${days}-${hours}:${minutes}:${seconds % 60} ? ${command}`;
    };
    const rows = [...this.#running].map(([pid, { app, command, startedAt }]) =>
      row(pid, apps.some((living) => living.pid === app) ? app : 1, startedAt, command),
    );
    return [...apps.map(({ pid, startedAt }) => row(pid, 1, startedAt, 'reroruv')), ...rows].join('\n');
  }

  /** What `/proc` tells of it. */
  environmentOf(pid: number): string {
    const { env = {} } = this.#running.get(pid) ?? {};
    return Object.entries(env)
      .map((entry) => entry.join('='))
      .join('\0');
  }
}
