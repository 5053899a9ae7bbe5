// Plays random days for two minutes and looks for truths that do not hold: `npm run bench world`. With a seed it plays that day alone and finds the fewest steps that still break it.
import { availableParallelism } from 'node:os';
import { playDay, shorten } from '../test/world/day.ts';
import { planDay } from '../test/world/people.ts';

const STEPS = 60;
const LASTS_MS = 120_000;

if (process.argv[2]) await explain(Number(process.argv[2]));
else await playOn();

async function explain(seed: number): Promise<void> {
  const day = planDay(seed, STEPS);
  const fault = await playDay(day);
  if (!fault) return console.log(`Day ${seed}: ${STEPS} steps, and every truth holds.`);
  console.log(
    `Day ${seed} breaks a truth at step ${fault.at}: ${fault.broken}\n${fault.what}\nThe fewest steps that do:`,
  );
  for (const step of await shorten(day, fault)) console.log(`${JSON.stringify(step)},`);
}

async function playOn(): Promise<void> {
  const began = performance.now();
  const first = Math.floor(Math.random() * 1e6);
  const broken = new Map<string, number[]>();
  let days = 0;
  const playDays = async (): Promise<void> => {
    while (performance.now() - began < LASTS_MS) {
      const seed = first + (days += 1);
      const fault = await playDay(planDay(seed, STEPS));
      if (!fault) continue;
      console.log(`Day ${seed}, step ${fault.at}: ${fault.broken}\n  ${fault.what.split('\n')[0]}`);
      broken.set(fault.broken, [...(broken.get(fault.broken) ?? []), seed]);
    }
  };
  await Promise.all(Array.from({ length: availableParallelism() }, playDays));
  console.log(`${days} days of ${STEPS} steps, ${broken.size} broken truths`);
  for (const [truth, seeds] of broken) console.log(`${String(seeds.length).padStart(4)} days: ${truth}`);
}
