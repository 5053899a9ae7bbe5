import { mkdirSync, renameSync, writeFileSync } from 'node:fs';
import { Session } from 'node:inspector';
import { threadId } from 'node:worker_threads';

/**
 * Loaded before the app, in its process and in each of its threads. Writes down which of the app's functions ran since
 * the last time, whenever the process is asked to, now and then, and when it ends. In plain JavaScript, since each of them
 * would load a compiler first.
 */
const OFTEN_ENOUGH_MS = 5_000;
const folder = new URL(import.meta.url).searchParams.get('to') ?? '';
const session = new Session();
session.connect();
session.post('Profiler.enable');
session.post('Profiler.startPreciseCoverage', { callCount: false, detailed: false });
let count = 0;

function write() {
  session.post('Profiler.takePreciseCoverage', (_error, taken) => {
    const scripts = taken?.result.filter(({ url }) => url.includes('/out/main/')) ?? [];
    const file = `${folder}/${process.pid}-${threadId}-${count++}`;
    mkdirSync(folder, { recursive: true });
    writeFileSync(file, JSON.stringify(scripts));
    renameSync(file, `${file}.json`);
  });
}

process.on('exit', write);
// Who is killed has told most of it.
setInterval(write, OFTEN_ENOUGH_MS).unref();
if (threadId === 0) process.on('SIGUSR2', write);
