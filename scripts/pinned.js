// Runs on whatever Node.js the machine has: nothing here may be younger than Node 18.
import { spawn } from 'node:child_process';
import { setUp } from './setup.js';

/** `node scripts/pinned.js PROGRAM …` runs a program on the pinned Node.js, with all packages installed. */
const node = setUp({ all: true });
const child = spawn(node, process.argv.slice(2), { cwd: new URL('..', import.meta.url), stdio: 'inherit' });
child.on('exit', (code, signal) => process.exit(signal ? 1 : code));
