// Has an agent, another one and the user change files for two minutes, takes turns back and looks for truths that do not hold: `npm run bench undo`. With a seed it repeats that play alone and finds the fewest steps that still break it.
import { planPlay } from '../test/undo/deeds.ts';
import { playUndo } from '../test/undo/play.ts';
import { playSeeds } from './support/plays.ts';

await playSeeds('Play', planPlay, playUndo);
