// Time that passes only when it is told to, for code that runs as it stands: nothing may be imported before this.
import fs from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import promises from 'node:timers/promises';
import { PlayedDisk } from '../world/played-disk.ts';
import { awaitDisk, play, timersOf } from '../world/played-time.ts';

const owner = { hasEnded: false };
const { pause, ...timers } = timersOf(owner);
const disk = new PlayedDisk({ mustLive() {} } as typeof computer).files();
Object.assign(globalThis, timers);
Object.assign(promises, { setTimeout: pause });
Object.assign(fs.promises, disk.promises);
for (const name of ['statSync', 'lstatSync', 'fstatSync'] as const)
  Object.assign(fs, { [name]: disk[name as 'statSync'] });
// Whoever asks which programs write in a file would read about all of this machine.
const { readdirSync } = fs;
Object.assign(fs, {
  readdirSync: (path: string, ...more: []) => (path === '/proc' ? [] : readdirSync(path, ...more)),
});
syncBuiltinESMExports();

export async function pass(ms: number): Promise<void> {
  await play(ms, owner);
  awaitDisk();
}

/** As much time as the work takes. */
export async function during<T>(work: Promise<T>): Promise<T> {
  let isDone = false;
  const end = () => (isDone = true);
  work.then(end, end);
  while (!isDone) await play(10, owner);
  return work;
}
