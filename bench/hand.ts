// Lets impatient hands loose on the window for two minutes and looks for truths that do not hold: `npm run bench hand`. With a seed it repeats that run alone and finds the fewest steps that still break it.
import { planRun } from '../test/hand/deeds.ts';
import { closeHomes } from '../test/hand/home.ts';
import { playRun } from '../test/hand/run.ts';
import { playSeeds } from './support/plays.ts';

await playSeeds('Run', planRun, playRun);
await closeHomes();
process.exit();
