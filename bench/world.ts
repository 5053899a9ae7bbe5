// Plays random days for two minutes and looks for truths that do not hold: `npm run bench world`. With a seed it plays that day alone and finds the fewest steps that still break it.
import { playDay } from '../test/world/day.ts';
import { planDay } from '../test/world/people.ts';
import { playSeeds } from './support/plays.ts';

await playSeeds('Day', planDay, playDay);
