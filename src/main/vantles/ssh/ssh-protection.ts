/*
 * Starts the SSH client in verbose mode and reads from its stderr which key exchange was agreed
 * and what version the server has. Only a run that ends with code 0 and has named a key exchange
 * yields post-quantum or classical; a timeout, an abort or a failed start yields unverified, not
 * an error. The launch is used up afterwards and cannot serve a second run.
 */
import { spawn } from 'node:child_process';
import { createInterface } from 'node:readline';
import type { SshProtection } from '../../../lib/types/vantle.ts';
import { ANSWER_VARIABLE } from './credential-folder.ts';
import { isPostQuantum } from './key-exchange.ts';
import type { SshLaunch } from './ssh-launch.ts';

const TIMEOUT_MS = 15_000;
const KEY_EXCHANGE = /^debug\d: kex: algorithm: ([\w@.+-]+)/;
const SERVER_VERSION = /^debug\d: Remote protocol version .*, remote software version ([\w.+-]+)/;

/** Logs in once more, on a connection of its own, to see what the two sides agree on. Disposes the launch. */
export async function inspectSshProtection(launch: SshLaunch, signal?: AbortSignal): Promise<SshProtection> {
  try {
    // The await holds the finally block back until the client has ended, which may need the
    // credentials until then.
    return signal?.aborted ? { state: 'unverified' } : await shakeHands(launch, signal);
  } finally {
    delete launch.env[ANSWER_VARIABLE];
    await launch.dispose();
  }
}

function shakeHands({ executable, args, env }: SshLaunch, signal?: AbortSignal): Promise<SshProtection> {
  return new Promise((resolve) => {
    // ssh takes the first value given for an option, so these two override later ones in args. A
    // shared connection would show no new key exchange.
    const child = spawn(executable, ['-v', '-o', 'ControlMaster=no', '-o', 'ControlPath=none', ...args], {
      env,
      stdio: ['ignore', 'ignore', 'pipe'],
      windowsHide: true,
    });
    let keyExchange: string | undefined;
    let serverVersion: string | undefined;
    createInterface(child.stderr).on('line', (line) => {
      keyExchange ??= KEY_EXCHANGE.exec(line)?.[1];
      serverVersion ??= SERVER_VERSION.exec(line)?.[1];
    });
    // Settling is left to the close event that follows the kill.
    const kill = (): void => void child.kill('SIGKILL');
    const timer = setTimeout(kill, TIMEOUT_MS);
    signal?.addEventListener('abort', kill, { once: true });
    const settle = (authenticated: boolean): void => {
      clearTimeout(timer);
      signal?.removeEventListener('abort', kill);
      if (!authenticated || keyExchange === undefined) return resolve({ state: 'unverified' });
      const state = isPostQuantum(keyExchange) ? 'post-quantum' : 'classical';
      resolve({ state, keyExchange, ...(serverVersion !== undefined && { serverVersion }) });
    };
    child.on('error', () => settle(false));
    child.on('close', (code) => settle(code === 0 && !signal?.aborted));
  });
}
