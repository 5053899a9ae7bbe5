// An app from its start to its end, as a process of its own that `day.ts` starts. `world.ts` is the app with its page and agent,
// `people.ts` lists what happens, `agent.ts` what agents do, `journal.ts` what all of them remember, and `truths.ts` what must
// hold. What is called played stands in for the machine.
import { flushCompileCache } from 'node:module';
import type { News, Order } from './day.ts';
import { DEEDS, type Step } from './people.ts';
import { catchUp, nextDue, play, shareTime } from './played-time.ts';
import { TRUTHS } from './truths.ts';
import { World } from './world.ts';

const tell = (news: News): void => void process.send?.(news);
const world = new World(process.argv[2] ?? '');
/** Nobody does two things in one moment. */
const QUICKEST_MS = 10;
let at = -1;
let goOn = (_due: number): void => {};

/** Asked whenever the world has come to rest, and after every start. */
async function check(): Promise<void> {
  await world.rest();
  // For the next apps. Most are killed, which leaves no time for it.
  flushCompileCache();
  for (const [broken, isBroken] of Object.entries(TRUTHS)) {
    const what = await isBroken(world);
    if (!what) continue;
    tell({ broken, what, at });
    await new Promise(() => {});
  }
}

/** Whoever lost the app in the middle of something may go on at once. */
const isHurried = ([, pick]: Step = ['waits', 0, 0]): boolean => pick >= 0.5;

async function live(steps: readonly Step[], from: number): Promise<void> {
  at = from - 1;
  if (!world.projectId) {
    catchUp();
    await world.start();
    if (!isHurried(steps[from - 1])) await check();
  }
  for (const [deed, pick, pauseMs] of steps.slice(from)) {
    at += 1;
    tell({ step: at });
    console.log(`${at}: somebody ${deed}`);
    if (deed === 'turns to another window of the app') return tell({ due: nextDue() });
    if (deed === 'comes to rest') await check();
    else await DEEDS[deed].run(world, pick);
    await play(Math.max(QUICKEST_MS, pauseMs));
  }
  await check();
  tell({ ended: true });
}

/** Only one app lives at a time, and the others as far as that one. */
async function hear(order: Order): Promise<void> {
  if ('due' in order) return goOn(order.due);
  world.recall();
  try {
    if ('until' in order) {
      shareTime();
      await play(order.until - Date.now());
      return tell({ due: nextDue() });
    }
    shareTime(
      order.isAlone
        ? undefined
        : async (until) => {
            const others = new Promise<number>((resolve) => (goOn = resolve));
            tell({ until });
            const due = await others;
            world.recall();
            return due;
          },
    );
    await live(order.steps, order.from);
  } catch (error) {
    tell({ broken: 'the day goes on', what: String(error instanceof Error ? error.stack : error), at });
  }
}

process.on('message', (order: Order) => void hear(order));
process.once('disconnect', () => process.exit());
