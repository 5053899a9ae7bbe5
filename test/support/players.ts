import type { ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { globSync, mkdirSync, rmSync, existsSync, realpathSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Worker } from 'node:worker_threads';
import { processExists } from '../../src/main/base/process-exists.ts';
import type { Fault } from './plays.ts';

type Play<Step> = (steps: readonly Step[]) => Promise<Fault | undefined>;

/** Where nothing waits for a disk. */
const DISK = existsSync('/dev/shm') ? '/dev/shm' : realpathSync(tmpdir());

/** Goes with this process, with what a process that was killed left behind. */
export function fastFolder(name: string): string {
  const remove = (folder: string) => rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  for (const folder of globSync(join(DISK, `${name}-*`)))
    if (!processExists(Number(folder.split('-').at(-1)))) remove(folder);
  const folder = join(DISK, `${name}-${process.pid}`);
  mkdirSync(folder, { recursive: true });
  process.on('exit', () => remove(folder));
  return folder;
}

/** Has processes of their own play, each one run after another. */
export function playApart<Step>(start: () => ChildProcess): Play<Step> {
  const idle: ChildProcess[] = [];
  const begin = (): ChildProcess => {
    const player = start();
    const fault: Fault = { broken: 'the play goes on', what: 'Its process broke down.', at: -1 };
    return player.once('exit', () => player.emit('message', { fault }));
  };
  return async (steps) => {
    const player = idle.pop() ?? begin();
    player.channel?.ref();
    player.send(steps);
    const [{ fault }] = await once(player, 'message');
    if (player.connected) idle.push(player);
    // Who is done need not wait for it.
    player.unref();
    player.channel?.unref();
    return fault;
  };
}

/** In such a process. */
export function playWhenAsked<Step>(play: Play<Step>): void {
  // As the app does. What has ended leaves many.
  process.on('uncaughtException', (error) => console.error('An error reached nobody', error));
  process.on('message', (steps: Step[]) => {
    play(steps).then(
      (fault) => process.send?.({ fault }),
      (error: unknown) => {
        console.error('The play never ended', error);
        process.exit(1);
      },
    );
  });
  process.once('disconnect', () => process.exit());
  // Nor does it outlive whoever started it while its code goes round in circles.
  const watch = `const { ppid, pid } = process; setInterval(() => process.ppid === ppid || process.kill(pid, 'SIGKILL'), 5_000);`;
  new Worker(watch, { eval: true }).unref();
}
