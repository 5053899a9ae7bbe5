import { stripVTControlCharacters } from 'node:util';
import { type IPty, spawn } from '@lydell/node-pty';
import {
  type HostTrustOrder,
  type HostTrustReport,
  type HostTrustStart,
  readHostTrustOutput,
} from './host-trust-messages.ts';
import { HOST_KEY_REFUSED } from '../../../lib/vantles/connection-refusals.ts';

/** Runs the SSH client in a terminal, where alone it asks about a host key, and passes question and answer on. */

const MAX_OUTPUT = 8_192;

let terminal: IPty | undefined;
let output = '';
/** A question is open. There may be several: one for each host on the way. */
let asked = false;
let finished = false;

process.on('message', (order: HostTrustOrder) => {
  if (finished) return;
  if (order.type === 'start') start(order);
  else if (order.type === 'cancel') finish({ type: 'error', message: 'Connection test cancelled.' });
  else if (asked) answer(order.approved);
});

// The app is gone, and nobody will answer.
process.on('disconnect', () => process.exit());

function start({ executable, args, cwd, env }: HostTrustStart): void {
  if (terminal) return;
  try {
    terminal = spawn(executable, args, { name: 'xterm', cols: 160, rows: 24, cwd, env });
  } catch {
    finish({ type: 'error', message: 'Could not open the OpenSSH host verification session.' });
    return;
  }
  terminal.onData(read);
  terminal.onExit(() => finish(asked ? { type: 'error', message: HOST_KEY_REFUSED } : { type: 'done' }));
}

function read(data: string): void {
  output = (output + stripVTControlCharacters(data)).slice(-MAX_OUTPUT);
  const report = readHostTrustOutput(output);
  if (report?.type === 'error') finish(report);
  else if (report && !asked) {
    asked = true;
    output = '';
    process.send?.(report);
  }
}

function answer(decision: unknown): void {
  const approved = decision === true;
  asked = !approved;
  terminal?.write(approved ? 'yes\r' : 'no\r');
  if (!approved) finish({ type: 'error', message: HOST_KEY_REFUSED });
}

function finish(report: HostTrustReport): void {
  if (finished) return;
  finished = true;
  try {
    terminal?.kill();
  } catch {
    // It has ended by itself.
  }
  process.send?.(report);
}
