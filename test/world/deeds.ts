import type { Thread } from '../../src/lib/types/thread.ts';
import { isUnderWay } from '../../src/lib/workspace/thread-status.ts';
import { one } from '../support/plays.ts';
import type { World } from './world.ts';

/** Something that a person does, or that happens to the app. The number decides whatever it leaves open, such as which thread. */
export type Happening<Things extends unknown[] = []> = (world: World, pick: number, ...things: Things) => unknown;

/** Not while it waits for its provider. */
export const isAtWork = ({ status }: Thread): boolean => isUnderWay(status) && status !== 'working-paused';

/** The weight says how often it comes, next to the others. */
export const deed = (weight: number, run: Happening) => ({ weight, run });

export const toAnyThread = (weight: number, run: Happening<[Thread]>) =>
  deed(weight, (world, pick) => {
    const thread = one(world.listed, pick);
    return thread && run(world, pick, thread);
  });

export const inOpenThread = (weight: number, run: Happening<[Thread]>) =>
  deed(weight, (world, pick) => {
    const thread = world.workspace.currentThread();
    return thread && run(world, pick, thread);
  });
