/*
 * Brings up a display, a D-Bus session bus and the accessibility launcher, in that order, because
 * each one needs what the step before it yields. The display and the bus address are then kept as
 * the environment that dialogs and the installed driver get, so that they all meet on the same
 * bus. The started processes share one list, which disposal kills from front to back before it
 * stops the desktop.
 */
import { execFileSync, spawn, type ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Readable } from 'node:stream';
import { TestDesktop } from '../test-desktop.ts';

const BUS_LAUNCHER = '/usr/libexec/at-spi-bus-launcher';

/** A desktop whose programs say what is in their windows, as a screen reader and the computer-use driver need it. */
export class AccessibleDesktop {
  readonly display: string;
  readonly #desktop: TestDesktop;
  readonly #environment: Record<string, string>;
  readonly #processes: ChildProcess[];

  private constructor(desktop: TestDesktop, environment: Record<string, string>, processes: ChildProcess[]) {
    this.display = desktop.display;
    this.#desktop = desktop;
    this.#environment = environment;
    this.#processes = processes;
  }

  static isAvailable(): boolean {
    try {
      // `which` exits with an error if even one of the three is missing, and execFileSync throws
      // on that, so the catch answers false.
      execFileSync('which', ['zenity', 'dbus-daemon', BUS_LAUNCHER]);
      return TestDesktop.isAvailable();
    } catch {
      return false;
    }
  }

  static async start(): Promise<AccessibleDesktop> {
    const desktop = await TestDesktop.start();
    const inherited = { ...process.env, DISPLAY: desktop.display };
    const bus = spawn('dbus-daemon', ['--session', '--nofork', '--print-address'], {
      stdio: ['ignore', 'pipe', 'ignore'],
      env: inherited,
    });
    // The daemon prints its address to stdout, which is why that is a pipe. The launcher has to
    // wait for it, and trim() takes off the line break that would otherwise end up in the
    // variable.
    const [address] = (await once(bus.stdout, 'data')) as [Buffer];
    const environment = { DISPLAY: desktop.display, DBUS_SESSION_BUS_ADDRESS: address.toString().trim() };
    const launcher = spawn(BUS_LAUNCHER, ['--launch-immediately'], {
      stdio: 'ignore',
      env: { ...inherited, ...environment },
    });
    return new AccessibleDesktop(desktop, environment, [launcher, bus]);
  }

  /** Opens a dialog with these fields; answers what it was told, once OK is pressed. */
  ask(title: string, ...fields: string[]): Promise<string> {
    const entries = fields.map((field) => `--add-entry=${field}`);
    const dialog = spawn('zenity', ['--forms', `--title=${title}`, `--text=${title}`, ...entries], {
      stdio: ['ignore', 'pipe', 'ignore'],
      env: { ...process.env, ...this.#environment },
    });
    // New dialogs go to the front, so that they are killed before the launcher and the bus that
    // they are connected to.
    this.#processes.unshift(dialog);
    // Settles when the dialog closes its output. Zenity joins the fields with a bar by default:
    // "a" and "b" give "a|b".
    return textOf(dialog.stdout);
  }

  /** Installs the computer-use driver, with its real engine, for the user of a home. */
  async installDriver(home: string): Promise<void> {
    const folder = join(home, '.local/bin');
    const program = join(import.meta.dirname, 'cua-driver-program.ts');
    // The quotes keep the shell from reading characters such as a semicolon in the bus address as
    // its own.
    const environment = Object.entries(this.#environment).map(([name, value]) => `${name}='${value}'`);
    await mkdir(folder, { recursive: true });
    await writeFile(
      join(folder, 'cua-driver'),
      `#!/bin/sh\nexport ${environment.join(' ')}\nexec '${process.execPath}' '${program}' "$@"\n`,
      { mode: 0o755 },
    );
  }

  /** The title of the window that has the keys. */
  get frontWindow(): string {
    return this.#desktop.xdotool('getactivewindow', 'getwindowname');
  }

  [Symbol.dispose](): void {
    for (const each of this.#processes) each.kill();
    this.#desktop.stop();
  }
}

async function textOf(stream: Readable): Promise<string> {
  const chunks = await stream.toArray();
  return Buffer.concat(chunks).toString('utf8').trim();
}
