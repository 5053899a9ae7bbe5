/*
 * Plays a list of steps in a newly copied home and stops at the first fault. After each step come
 * a short rest, a check that the app still runs and has logged no fault, and then the truths in
 * turn. Homes go back to a pool afterwards; a run takes one out before it begins, so runs that
 * overlap never share a folder.
 */
import { setTimeout as pause } from 'node:timers/promises';
import type { Fault } from '../support/plays.ts';
import { DEEDS, type Step } from './deeds.ts';
import { Hand } from './hand.ts';
import { WorkedInHome } from './home.ts';
import { TRUTHS } from './truths.ts';

/** Until what was pressed has begun to show. */
const AFTER_DEED_MS = 80;
/** What is drawn, opened or moved comes to rest within this, most of it soon. */
const SETTLES_MS = [150, 350, 1_000];
const LONGEST_DEED_MS = 60_000;

/** Homes in which nobody plays. */
const idle: WorkedInHome[] = [];

/** Answers the first truth that does not hold. */
export async function playRun(steps: readonly Step[]): Promise<Fault | undefined> {
  const home = idle.pop() ?? new WorkedInHome();
  try {
    await using app = await home.open();
    const hand = new Hand(app, home.configRoot);
    await hand.look();
    for (const [at, step] of steps.entries()) {
      const fault = (await act(hand, step)) ?? (await findFault(hand));
      if (fault) return { ...fault, at, did: hand.did };
    }
    return undefined;
  } finally {
    // The app belongs to the try block and is closed by now, so the next run can replace the
    // folder.
    idle.push(home);
  }
}

type Broken = Pick<Fault, 'broken' | 'what'> | undefined;

async function act(hand: Hand, [deed, pick, pauseMs]: Step): Promise<Broken> {
  // The timer answers null, which sets it apart from a deed that has nothing to tell. Without a
  // ref it does not keep the process alive once the deed has won.
  const did = await Promise.race([DEEDS[deed].run(hand, pick), pause(LONGEST_DEED_MS, null, { ref: false })]);
  if (did === null) return { broken: 'the window answers', what: `not to a hand that ${deed}` };
  if (did) hand.did.push(did);
  await pause(AFTER_DEED_MS + pauseMs);
  if (hand.app.process.exitCode !== null) return { broken: 'the app goes on', what: hand.app.output.slice(-1_500) };
  return hand.faults[0];
}

async function findFault(hand: Hand): Promise<Broken> {
  await hand.look();
  for (const [broken, find] of Object.entries(TRUTHS)) {
    // A truth that fails is asked up to three times more, after 150, 350 and 1,000 ms, each time
    // with a new look. Only what is still wrong after those 1.5 seconds is a fault.
    let what = await find(hand);
    for (const wait of SETTLES_MS) {
      if (!what) break;
      await pause(wait);
      await hand.look();
      what = await find(hand);
    }
    if (what) return { broken, what };
  }
  return undefined;
}
