/*
 * Plays fixed rows of deeds by an agent, another agent and the user through playUndo, and expects
 * no complaint. A step is a deed with two numbers, which are handed on as they stand, and each
 * play ends with the user undoing a turn. The order of the steps is the case itself: dropping or
 * swapping one tests something else.
 */
import { expect, test } from 'vitest';
import type { Step } from './undo/deeds.ts';
import { playUndo } from './undo/play.ts';

/** Short plays in which a truth did not hold once. `npm run bench undo` finds such plays, and prints them like this. */
const PLAYS: Record<string, readonly Step[]> = {
  'a moved file, and another in its old place': [
    ['the agent deletes a file', 0.27, 985],
    ['the agent writes a file', 0.85, 1975],
    ['the agent moves a file', 0.31, 331],
    ['the agent rests', 0.45, 585],
    ['the agent writes a file', 0.46, 2572],
    ['the user undoes a turn', 0.45, 1654],
  ],
  'a new file in which the user has written, and that the agent deletes': [
    ['the agent writes a file', 0.75, 3],
    ['the user writes on in a file', 0.72, 2114],
    ['the agent links to a file', 0.61, 139],
    ['the agent deletes a file', 0.73, 1842],
    ['the agent rests', 0.35, 1908],
    ['the user undoes a turn', 0.35, 1975],
  ],
  'a file that a script has changed, and in which the user writes on': [
    ['the user deletes a file', 0.21, 1316],
    ['the agent writes a file anew', 0.67, 0],
    ['the user commits all', 0.97, 352],
    ['the user writes on in a file', 0.97, 1715],
    ['the agent writes on in a file', 0.29, 89],
    ['the agent rests', 0.13, 1423],
    ['the user undoes a turn', 0.29, 1654],
  ],
  'a script that has changed a file again where another agent had written before': [
    ['the agent links to a file', 0.02, 6],
    ['the agent deletes a file', 0.24, 1],
    ['another agent writes on in a file', 0.47, 526],
    ['another agent moves a folder', 0.75, 14],
    ['the agent copies a file', 0.78, 1654],
    ['the agent rests', 0.97, 1119],
    ['another agent copies a file', 0.61, 46],
    ['the agent writes a file anew', 0.59, 14],
    ['the agent writes on in a file', 0.49, 238],
    ['the agent rests', 0.39, 1778],
    ['the user undoes a turn', 0.08, 206],
  ],
  'a stash of what the user had written, in a folder that they move right after the next command': [
    ['the user keeps the project in git', 0, 0],
    ['the agent deletes a file', 0.31, 192],
    ['the user writes a file', 0.53, 3],
    ['the agent stashes all', 0.86, 206],
    ['the agent writes on in a file', 0.67, 31],
    ['the user moves a folder', 0.41, 20],
    ['the agent rests', 0.55, 585],
    ['the user undoes a turn', 0.5, 647],
  ],
  'a file that the user had written anew and the agent has moved twice, with another in its old place': [
    ['the agent moves a file', 0.3, 1594],
    ['the agent moves a file', 0.45, 2187],
    ['the user writes a file anew', 0.55, 902],
    ['the agent moves a file', 0.63, 1778],
    ['the user writes a file', 0.18, 0],
    ['the agent moves a file', 0.68, 900],
    ['the agent rests', 0.62, 862],
    ['the user undoes a turn', 0.43, 139],
  ],
  'two files that the user has numbered anew in the app, one of which the agent had moved over another': [
    ['the agent moves a file', 0.87, 46],
    ['the user moves a file', 0.66, 1073],
    ['the user moves a file', 0.05, 2336],
    ['the agent rests', 0.88, 27],
    ['the user undoes a turn', 0.29, 1594],
  ],
};

// Object.entries makes a pair of name and steps from each play, and the name fills the %s in the
// title. A new play needs no more than a new entry above. The plays run side by side, so none may
// count on what another has left behind.
test.concurrent.each(Object.entries(PLAYS))('every truth holds for an undo after %s', async (_name, steps) => {
  // The result is undefined when every truth held. Anything else appears in the failure message,
  // so it is compared as a whole and not just tested for being there.
  expect(await playUndo(steps)).toBeUndefined();
});
