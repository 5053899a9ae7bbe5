// An app from its start to its end, as `computer.ts` runs it. `world.ts` is the app with its page and agent, `people.ts` lists what
// happens, `agent.ts` what agents do, `journal.ts` what all of them remember, and `truths.ts` what must hold. What people
// have, as notes or assistants, is a module of its own, with its deeds and truths. What is called played stands in for the machine.
import type { News } from './computer.ts';
import { DEEDS, type Step } from './people.ts';
import { KEPT, TRUTHS } from './truths.ts';
import { World } from './world.ts';

const world = new World();
/** Nobody does two things in one moment. */
const QUICKEST_MS = 10;

/** Asked whenever the world has come to rest, and after every start. */
async function check(): Promise<News> {
  await world.rest();
  const isAlone = !world.services.instances.hasOtherLiveInstance();
  const fault = await findAny();
  if (!fault || isAlone) return fault;
  // What another app has just done, or has left as it ended, is on its way to this one.
  await world.rest();
  return findAny();
}

const findAny = async (): Promise<News> => (await find(KEPT)) ?? find(TRUTHS);

/** Answers the first that does not hold. */
async function find(truths: typeof TRUTHS): Promise<News> {
  for (const [broken, findFaults] of Object.entries(truths))
    for await (const what of findFaults(world)) return { broken, what, at: computer.at };
  return undefined;
}

/** Whoever lost the app in the middle of something may go on at once. */
const isHurried = ([, pick]: Step = ['waits', 0, 0]): boolean => pick >= 0.5;

/** The person does these things, from this one on. */
export async function live(steps: readonly Step[], from: number): Promise<News> {
  computer.at = from - 1;
  if (!world.projectId) {
    await world.start();
    const fault = isHurried(steps[from - 1]) ? undefined : await check();
    if (fault) return fault;
  }
  for (const [deed, pick, pauseMs] of steps.slice(from)) {
    computer.at += 1;
    console.log(`${computer.at}: somebody ${deed}`);
    if (deed === 'turns to another window of the app') return 'turns away';
    await DEEDS[deed].run(world, pick);
    const fault = await (deed === 'comes to rest' ? check() : find(KEPT));
    if (fault) return fault;
    await computer.play(Math.max(QUICKEST_MS, pauseMs));
  }
  return check();
}
