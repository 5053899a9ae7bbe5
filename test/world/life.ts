// A part of a day, from one start of the app to its end. The process ends with the app.
import type { News } from './day.ts';
import { DEEDS, type Step } from './people.ts';
import { begin, play } from './played-time.ts';
import { TRUTHS } from './truths.ts';
import { World } from './world.ts';

const { steps, from } = await new Promise<{ steps: Step[]; from: number }>((resolve) => {
  process.once('message', (part: { steps: Step[]; from: number }) => resolve(part));
});
process.once('disconnect', () => process.exit());
const tell = (news: News): void => void process.send?.(news);
const world = new World(process.argv[2] ?? '');
let at = from - 1;

/** Asked whenever the world has come to rest, and after every start. */
async function check(): Promise<void> {
  await world.rest();
  for (const [broken, isBroken] of Object.entries(TRUTHS)) {
    const what = await isBroken(world);
    if (!what) continue;
    tell({ broken, what, at });
    await new Promise(() => {});
  }
}

try {
  begin(world.journal.read().now);
  await world.start();
  await check();
  for (const [deed, pick, pauseMs] of steps.slice(from)) {
    at += 1;
    tell({ at });
    world.journal.change((facts) => (facts.now = Date.now()));
    console.log(`${at}: somebody ${deed}`);
    if (deed === 'comes to rest') await check();
    else await DEEDS[deed].run(world, pick);
    await play(pauseMs);
  }
  await check();
  tell({ ended: true });
} catch (error) {
  tell({ broken: 'the day goes on', what: String(error instanceof Error ? error.stack : error), at });
}
