import { type ChildProcess, execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { freePort } from './free-port.ts';

/** A remote repository that whoever reaches this computer's loopback may push to. */
export class GitServer {
  readonly port: number;
  readonly #folder: string;
  readonly #server: ChildProcess;

  private constructor(port: number, folder: string, server: ChildProcess) {
    this.port = port;
    this.#folder = folder;
    this.#server = server;
  }

  static async start(): Promise<GitServer> {
    const folder = mkdtempSync(join(tmpdir(), 'git-server-'));
    execFileSync('git', ['init', '-q', '--bare', '-b', 'main', join(folder, 'repository')]);
    const port = await freePort();
    // `git daemon` itself would leave the server running.
    const program = join(execFileSync('git', ['--exec-path'], { encoding: 'utf8' }).trim(), 'git-daemon');
    const access = ['--export-all', '--enable=receive-pack', `--base-path=${folder}`];
    const server = spawn(program, ['--verbose', '--listen=127.0.0.1', `--port=${port}`, ...access], {
      stdio: ['ignore', 'ignore', 'pipe'],
    });
    // The daemon announces on stderr that it listens; a client that connects earlier would be
    // refused.
    for await (const line of createInterface(server.stderr)) if (line.includes('Ready')) break;
    // Keeps draining the log, or a full pipe would block the daemon.
    server.stderr.resume();
    return new GitServer(port, folder, server);
  }

  get url(): string {
    return `git://127.0.0.1:${this.port}/repository`;
  }

  async [Symbol.asyncDispose](): Promise<void> {
    // Listens before the kill, so that the exit can't be missed.
    const ended = once(this.#server, 'exit');
    this.#server.kill();
    await ended;
    rmSync(this.#folder, { recursive: true, force: true });
  }
}
