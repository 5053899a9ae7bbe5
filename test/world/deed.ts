import type { Thread } from '../../src/lib/types/thread.ts';
import { play } from './played-time.ts';
import type { World } from './world.ts';

/** Something that a person does, or that happens to the app. */
export interface Deed {
  /** How often it comes, next to the others. */
  weight: number;
  /** The number decides whatever the deed leaves open, such as which thread. */
  run: (world: World, pick: number) => unknown;
}

export const one = <T>(list: readonly T[], pick: number): T | undefined => list[Math.floor(pick * list.length)];

export const anyThread = (world: World, pick: number): Thread | undefined => one(world.threads, pick);

/** Turns to a thread as a click on its row does. */
export async function open(world: World, thread: Thread): Promise<void> {
  world.workspace.navigation.openThread(thread.id);
  await play(30);
}
