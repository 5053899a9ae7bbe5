import { spawn } from 'node:child_process';
import { closeSync, existsSync, openSync, readSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { APP_NAME, APP_SLUG } from '../../lib/brand.ts';
import { INSTALLED_FILE } from '../base/installed-file.ts';

/** Its input ends when this process does, however it ends. One that a hanging disk keeps in the system holds nothing any more. */
const STARTER = `
  const [, pid, program, ...args] = process.argv;
  process.stdin.resume().on('end', () => {
    const ended = performance.now();
    const wait = setInterval(() => {
      if (process.ppid === Number(pid) && performance.now() - ended < 3000) return;
      clearInterval(wait);
      require('node:child_process').spawn(program, args, { detached: true, stdio: ['ignore', 'inherit', 'inherit'] }).unref();
    }, 20);
  });
`;

/** The program that an installed build is started through, where that is not the running one. */
function packagedRelaunchTarget(executable = process.execPath, platform = process.platform): string | undefined {
  if (platform === 'darwin') return undefined;
  const supervisor = join(dirname(executable), platform === 'win32' ? `${APP_NAME}.exe` : APP_SLUG);
  return existsSync(supervisor) ? supervisor : undefined;
}

/** What starts the app as it was started this time. */
export function launchCommand(): string[] {
  // It may have been moved or renamed meanwhile.
  const file = INSTALLED_FILE !== undefined && existsSync(INSTALLED_FILE) ? INSTALLED_FILE : undefined;
  const supervisor = file ?? packagedRelaunchTarget();
  return supervisor ? [supervisor] : [process.execPath, ...process.execArgv, ...process.argv.slice(1, 2)];
}

/** The one file of an installed build names its folder among its first lines. */
const FIRST_BYTES = 4_096;

/** Who starts the app while it ends for an update has waited for the new version, and becomes that. */
export function becomeInstalledVersion(programRoot: string, file = INSTALLED_FILE): void {
  if (file === undefined || !existsSync(file)) return;
  const handle = openSync(file, 'r');
  const first = Buffer.alloc(FIRST_BYTES);
  readSync(handle, first);
  closeSync(handle);
  if (!first.includes(basename(programRoot))) process.execve?.(file, [file, ...process.argv.slice(2)], process.env);
}

/** Starts the app again as soon as this process has ended. */
export function queueAppRelaunch(...args: string[]): void {
  const command = [...launchCommand(), ...args];
  const starter = spawn(process.execPath, ['-e', STARTER, `${process.pid}`, ...command], {
    detached: true,
    stdio: ['pipe', 'inherit', 'inherit'],
  });
  starter.on('error', () => {});
  if (starter.pid === undefined) throw new Error(`${APP_NAME} could not be started again. Start it yourself.`);
  starter.unref();
  process.once('exit', () => starter.stdin.destroy());
  if (starter.stdin && 'unref' in starter.stdin && typeof starter.stdin.unref === 'function') starter.stdin.unref();
}
