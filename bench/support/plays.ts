/*
 * Searches for step lists that break a truth, and explains a single one. The caller's plan turns a
 * seed into steps, and its play runs them and answers a fault or nothing. The search counts faults
 * by the truth they break and prints their seeds, which can then be explained one at a time.
 */
import { availableParallelism } from 'node:os';
import { shorten, type Fault } from '../../test/support/plays.ts';

/**
 * Both modes use this length, so that a seed found by the search gives the same call of plan when
 * it is explained.
 */
const STEPS = 60;
const LASTS_MS = 120_000;

/** Plays random seeds on all cores for two minutes. With a seed on the command line it plays that alone, and finds the fewest steps that still break its truth. */
export async function playSeeds<Step>(
  name: string,
  plan: (seed: number, length: number) => readonly Step[],
  play: (steps: readonly Step[]) => Promise<Fault | undefined>,
): Promise<void> {
  if (process.argv[2]) await explain(Number(process.argv[2]));
  else await playOn();

  async function explain(seed: number): Promise<void> {
    const steps = plan(seed, STEPS);
    const fault = await play(steps);
    if (!fault) return console.log(`${name} ${seed}: ${STEPS} steps, and every truth holds.`);
    console.log(`${name} ${seed} breaks a truth at step ${fault.at}: ${fault.broken}\n${fault.what}`);
    const shortest = await shorten(steps, fault, play, Math.ceil(availableParallelism() / 2));
    // Plays the short list once more for its own account of the fault. If nothing breaks this
    // time, the first fault is shown.
    const { what, did = [] } = (await play(shortest)) ?? fault;
    console.log(['The fewest steps that do:', ...shortest.map((step) => `${JSON.stringify(step)},`)].join('\n'));
    if (did.length > 0) console.log([...did, what].join('\n'));
  }

  async function playOn(): Promise<void> {
    const began = performance.now();
    const first = Math.floor(Math.random() * 1e6);
    const broken = new Map<string, number[]>();
    let played = 0;
    const playNext = async (): Promise<void> => {
      // The time is checked between plays, so one that has begun is played out.
      while (performance.now() - began < LASTS_MS) {
        // The counter rises before anything is awaited, so no two runners get the same seed: after
        // 500,000 come 500,001 and 500,002.
        const seed = first + (played += 1);
        const fault = await play(plan(seed, STEPS));
        if (!fault) continue;
        console.log(`${name} ${seed}, step ${fault.at}: ${fault.broken}\n  ${fault.what.split('\n')[0]}`);
        broken.set(fault.broken, [...(broken.get(fault.broken) ?? []), seed]);
      }
    };
    await Promise.all(Array.from({ length: availableParallelism() }, playNext));
    console.log(`${played} played, ${STEPS} steps each, ${broken.size} broken truths`);
    for (const [truth, seeds] of broken) console.log(`${String(seeds.length).padStart(4)} times: ${truth}`);
  }
}
