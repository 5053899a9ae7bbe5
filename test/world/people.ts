import { CONVERSATION_DEEDS } from './conversation-deeds.ts';
import { chance } from './journal.ts';
import type { Deed } from './deed.ts';
import { endInWrite, fillDisk } from './played-disk.ts';
import { play } from './played-time.ts';
import { PROJECT_DEEDS } from './project-deeds.ts';

/**
 * One thing that happens, the number that decides whatever it leaves open, and how long it is until the next one. None
 * says more, so that a day without some of its steps is still the same day.
 */
export type Step = readonly [deed: DeedName, pick: number, pauseMs: number];
type DeedName = keyof typeof DEEDS;

export const DEEDS = {
  ...CONVERSATION_DEEDS,
  ...PROJECT_DEEDS,
  waits: { weight: 6, run: () => play(5_000) },
  'sleeps until limits have passed': { weight: 1, run: () => play(3 * 3_600_000) },
  /** Whereupon every truth must hold. */
  'comes to rest': { weight: 7, run: (world) => world.rest() },
  'loads the window again': { weight: 2, run: (world) => world.openWindow() },
  'quits and comes back': {
    weight: 1,
    async run(world) {
      await world.quit();
      process.exit();
    },
  },
  'loses the app in a write': { weight: 2, run: (_world, pick) => endInWrite(1 + Math.floor(pick * 20)) },
  'fills the disk for a while': {
    weight: 1,
    run(_world, pick) {
      fillDisk(true);
      setTimeout(() => fillDisk(false), 1_000 + pick * 30_000);
    },
  },
  /** A second instance on the same data, or back to the first. */
  'turns to another window of the app': { weight: 1, run: () => {} },
  'loses the app': { weight: 2, run: () => process.kill(process.pid, 'SIGKILL') },
} satisfies Record<string, Deed>;

/** Whereupon the person goes on in another one. */
export const TAKES_AN_APP: ReadonlySet<string> = new Set<DeedName>([
  'quits and comes back',
  'loses the app',
  'turns to another window of the app',
]);

/** The same seed plans the same day. */
export function planDay(seed: number, length: number): Step[] {
  const names = Object.entries(DEEDS).flatMap(([name, { weight }]) => Array<DeedName>(weight).fill(name as DeedName));
  const draw = (what: string, index: number): number => Math.floor(chance(`${seed} ${index} ${what}`) * 100) / 100;
  return Array.from({ length }, (_, index) => [
    names[Math.floor(chance(`${seed} ${index}`) * names.length)] ?? 'waits',
    draw('pick', index),
    Math.floor(draw('pause', index) ** 3 * 4_000),
  ]);
}
