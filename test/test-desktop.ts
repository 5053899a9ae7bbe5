import { execFileSync, spawn, type ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import type { Readable } from 'node:stream';

/** An X server of its own with a small window manager, where windows close, hide and take keys as on a real desktop. */
export class TestDesktop {
  readonly display: string;
  readonly #processes: readonly ChildProcess[];

  private constructor(display: string, processes: readonly ChildProcess[]) {
    this.display = display;
    this.#processes = processes;
  }

  static isAvailable(): boolean {
    return ['Xvfb', 'openbox', 'xdotool'].every((program) => {
      try {
        execFileSync('which', [program]);
        return true;
      } catch {
        return false;
      }
    });
  }

  static async start(): Promise<TestDesktop> {
    const server = spawn('Xvfb', ['-displayfd', '3', '-screen', '0', '1400x900x24', '-nolisten', 'tcp'], {
      stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
    });
    const [number] = (await once(server.stdio[3] as Readable, 'data')) as [Buffer];
    const display = `:${number.toString().trim()}`;
    const manager = spawn('openbox', [], { stdio: 'ignore', env: { ...process.env, DISPLAY: display } });
    await once(manager, 'spawn');
    return new TestDesktop(display, [manager, server]);
  }

  xdotool(...args: string[]): string {
    return execFileSync('xdotool', args, { env: { ...process.env, DISPLAY: this.display }, encoding: 'utf8' }).trim();
  }

  /** The numbers of the windows of this class that can be seen. */
  visible(windowClass: string): string[] {
    try {
      return this.xdotool('search', '--onlyvisible', '--class', windowClass).split('\n');
    } catch {
      return [];
    }
  }

  stop(): void {
    for (const each of this.#processes) each.kill();
  }
}
