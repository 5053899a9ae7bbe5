/*
 * Replays fixed days, each a list of steps, and expects every one to end without a broken truth. A
 * day is plain data: a title, and steps that name an action and carry two numbers. The test at the
 * end hands each list to playDay, which does the acting and the checking, so a new case needs only
 * a new entry. Order and numbers both matter: the deletions of a thread at rest and "at work" name
 * the same three actions and differ only in 0.02 and 5_000 against 0.06 and 2_000 for the message.
 */
import { expect, test } from 'vitest';
import { playDay } from './world/day.ts';
import type { Step } from './world/people.ts';

/** Short days on which a truth did not hold once. `npm run bench world` finds such days, and prints them like this. */
const DAYS: Record<string, readonly Step[]> = {
  'a message, a stop and a start': [
    ['begins a thread', 0, 0],
    ['sends a message', 0.06, 1_000],
    ['stops', 0, 100],
    ['loses the app', 0, 0],
    ['sends a message', 0.02, 900],
  ],
  'two questions at once, and the window loaded again': [
    ['begins a thread', 0, 0],
    ['sends a message', 0.08, 5_000],
    ['loads the window again', 0, 50],
    ['answers a card', 0.9, 500],
    ['answers a card', 0, 1_000],
  ],
  'a question that is answered, and one that is refused': [
    ['begins a thread', 0, 0],
    ['sends a message', 0.07, 4_000],
    ['answers a card', 0, 4_000],
    ['sends a message', 0.1, 4_000],
    ['refuses a card', 0, 100],
  ],
  'a request that comes as its turn ends': [
    ['begins a thread', 0, 0],
    ['sends a message', 0.57, 6_000],
    ['answers a card', 0, 0],
  ],
  'a kill while a card waits': [
    ['begins a thread', 0, 0],
    ['sends a message', 0.07, 4_000],
    ['loses the app', 0, 0],
  ],
  'quitting while a card waits': [
    ['begins a thread', 0, 0],
    ['sends a message', 0.1, 4_000],
    ['quits and comes back', 0, 0],
    ['sends a message', 0.02, 0],
  ],
  'a turn that ends twice, and its undo': [
    ['begins a thread', 0, 0],
    ['makes a file', 0, 0],
    ['sends a message', 0.28, 5_000],
    ['undoes a turn', 0, 0],
  ],
  'a usage limit, its undo and hours of sleep': [
    ['begins a thread', 0, 0],
    ['makes a file', 0, 0],
    ['sends a message', 0.26, 5_000],
    ['undoes a turn', 0, 0],
    ['sleeps until limits have passed', 0, 0],
  ],
  'a usage limit and hours of sleep': [
    ['begins a thread', 0, 0],
    ['sends a message', 0.26, 5_000],
    ['sleeps until limits have passed', 0, 0],
  ],
  'a usage limit, and a kill while the next message is stored': [
    ['begins a thread', 0, 0],
    ['sends a message', 0.26, 5_000],
    ['loses the app in a write', 0.05, 0],
    ['sends a message', 0.02, 1_500],
  ],
  'undo and redo': [
    ['begins a thread', 0, 0],
    ['sends a message', 0.05, 6_000],
    ['undoes a turn', 0, 0],
    ['does a turn again', 0, 0],
    ['undoes a turn', 0, 0],
  ],
  'three messages during one step': [
    ['begins a thread', 0, 0],
    ['sends a message', 0.06, 4_000],
    ['sends another at once', 0.02, 10],
    ['sends another at once', 0.02, 10],
    ['sends another at once', 0.02, 10],
  ],
  'a stop while a message waits for a step, which is sent after all': [
    ['begins a thread', 0, 0],
    ['sends a message', 0.06, 4_000],
    ['sends another at once', 0.02, 10],
    ['stops', 0, 500],
    ['sends an unread message after all', 0, 0],
  ],
  'a stop while the agent thinks': [
    ['begins a thread', 0, 0],
    ['sends a message', 0.02, 100],
    ['sends another at once', 0.02, 20],
    ['stops', 0, 0],
  ],
  'a message that waits for a step, and a kill': [
    ['begins a thread', 0, 0],
    ['sends a message', 0.06, 4_000],
    ['sends another at once', 0.02, 300],
    ['loses the app', 0, 0],
  ],
  'a message for the next turn, and a stop': [
    ['begins a thread', 0, 0],
    ['sends a message', 0.06, 1_000],
    ['leaves a message for the next turn', 0.02, 300],
    ['stops', 0, 0],
  ],
  'a message for the next turn': [
    ['begins a thread', 0, 0],
    ['sends a message', 0.06, 1_000],
    ['leaves a message for the next turn', 0.02, 0],
  ],
  'a message for the next turn, and a kill': [
    ['begins a thread', 0, 0],
    ['sends a message', 0.06, 1_000],
    ['leaves a message for the next turn', 0.02, 30],
    ['loses the app', 0, 0],
  ],
  'a message for the next turn, and a kill as this one ends': [
    ['begins a thread', 0, 0],
    ['sends a message', 0.06, 1_000],
    ['leaves a message for the next turn', 0.02, 100],
    ['loses the app in a write', 0.4, 0],
  ],
  'a reply, and a kill as it is stored': [
    ['begins a thread', 0, 0],
    ['sends a message', 0.02, 5_000],
    ['loses the app in a write', 0, 0],
    ['replies to an answer', 0.02, 1_500],
  ],
  'a message written anew': [
    ['begins a thread', 0, 0],
    ['sends a message', 0.02, 5_000],
    ['writes a message anew', 0.02, 0],
  ],
  'a message written anew while it is on its way': [
    ['begins a thread', 0, 0],
    ['sends a message', 0.81, 0],
    ['writes a message anew', 0.81, 0],
  ],
  'a message written anew after a refused card': [
    ['begins a thread', 0, 0],
    ['sends a message', 0.07, 4_000],
    ['refuses a card', 0, 3_000],
    ['writes a message anew', 0.06, 4_000],
  ],
  'a message sent again': [
    ['begins a thread', 0, 0],
    ['sends a message', 0.02, 5_000],
    ['sends a message again', 0, 0],
  ],
  'a message written anew on a busy computer': [
    ['begins a thread', 0, 0],
    ['sends a message', 0, 5_000],
    ['has a busy computer for a while', 0, 0],
    ['writes a message anew', 0, 10],
  ],
  'a message to a busy computer': [
    ['begins a thread', 0, 0],
    ['has a busy computer for a while', 0, 0],
    ['sends a message', 0, 10],
  ],
  'a sub-agent, and a kill': [
    ['begins a thread', 0, 0],
    ['sends a message', 0.11, 4_500],
    ['loses the app', 0, 0],
  ],
  'a sub-agent': [
    ['begins a thread', 0, 0],
    ['sends a message', 0.11, 0],
  ],
  'a silent agent that is stopped': [
    ['begins a thread', 0, 0],
    ['sends a message', 0.12, 0],
    ['comes to rest', 0, 0],
    ['stops', 0, 0],
  ],
  'a message on a full disk': [
    ['begins a thread', 0, 0],
    ['fills the disk for a while', 0.2, 0],
    ['sends a message', 0.02, 3_000],
  ],
  'a message that a full disk refused, and a kill': [
    ['begins a thread', 0, 0],
    ['fills the disk for a while', 0.9, 0],
    ['sends a message', 0.02, 500],
    ['loses the app', 0, 0],
  ],
  'an answer on a full disk': [
    ['begins a thread', 0, 0],
    ['sends a message', 0.02, 300],
    ['fills the disk for a while', 0.2, 0],
  ],
  'a kill in a write of a turn': [
    ['begins a thread', 0, 0],
    ['loses the app in a write', 0.3, 0],
    ['sends a message', 0.05, 6_000],
  ],
  'a thread that is archived and brought back': [
    ['begins a thread', 0, 0],
    ['sends a message', 0.02, 5_000],
    ['archives', 0, 100],
    ['comes to rest', 0, 0],
    ['brings a thread back', 0, 0],
  ],
  'one thread more than a project has room for': [
    ['allows few threads', 0, 0],
    ['begins a thread', 0, 300],
    ['begins a thread', 0, 300],
    ['begins a thread', 0, 300],
    ['begins a thread', 0, 300],
    ['begins a thread', 0, 300],
  ],
  'a thread that comes back after its scope was merged': [
    ['makes a scope', 0.5, 5_000],
    ['begins a thread', 0.9, 500],
    ['archives', 0, 500],
    ['merges a scope', 0.4, 5_000],
    ['brings a thread back', 0, 1_000],
  ],
  'a thread that is deleted': [
    ['begins a thread', 0, 0],
    ['sends a message', 0.02, 5_000],
    ['deletes a thread', 0, 500],
  ],
  'a thread that is deleted at work': [
    ['begins a thread', 0, 0],
    ['sends a message', 0.06, 2_000],
    ['deletes a thread', 0, 500],
  ],
  'a thread that is deleted while another works beside it': [
    ['begins a thread', 0, 300],
    ['begins a thread', 0, 300],
    ['sends a message', 0.56, 0],
    ['sends a message', 0.19, 6_000],
    ['deletes a thread', 0, 500],
  ],
  'a thread that is deleted at once': [
    ['begins a thread', 0, 0],
    ['deletes a thread', 0, 0],
  ],
  'a deletion, and a kill': [
    ['begins a thread', 0, 0],
    ['sends a message', 0.02, 5_000],
    ['deletes a thread', 0, 25],
    ['loses the app', 0, 0],
  ],
  'a thread that moves to a work tree': [
    ['begins a thread', 0, 0],
    ['makes a scope', 0, 3_000],
    ['sends a message', 0.02, 4_000],
    ['moves a thread', 0.1, 500],
    ['sends a message', 0.02, 0],
  ],
  'a scope that is merged while a thread works there': [
    ['makes a scope', 0, 3_000],
    ['begins a thread', 0.9, 0],
    ['sends a message', 0.06, 2_000],
    ['merges a scope', 0.05, 0],
  ],
  'a work tree that is given up while a thread works there': [
    ['makes a scope', 0, 3_000],
    ['begins a thread', 0.9, 0],
    ['sends a message', 0.06, 2_000],
    ['gives up a work tree', 0.1, 0],
  ],
  'a design in a work tree that is given up': [
    ['makes a scope', 0, 3_000],
    ['makes a file that git ignores', 0.6, 0],
    ['gives up a work tree', 0.1, 0],
  ],
  'an ignored file in a scope that is merged': [
    ['makes a scope', 0, 3_000],
    ['makes a file that git ignores', 0.1, 0],
    ['merges a scope', 0.2, 0],
  ],
  'an undo that is killed half through a write': [
    ['begins a thread', 0, 0],
    ['sends a message', 0.02, 3_000],
    ['comes to rest', 0, 0],
    ['sends a message again', 0, 5_000],
    ['loses the app in a write', 0, 0],
    ['undoes a turn', 0, 0],
  ],
  'an answer while the disk is full': [
    ['begins a thread', 0, 0],
    ['sends a message', 0, 200],
    ['fills the disk for a while', 0.9, 0],
    ['comes to rest', 0, 0],
  ],
  'work that an agent gave to another thread, and a kill': [
    ['begins a thread', 0, 0],
    ['sends a message', 0.3, 2_500],
    ['loses the app', 0, 0],
  ],
  'work that an agent gave to another thread, which is deleted': [
    ['begins a thread', 0, 0],
    ['sends a message', 0.3, 2_500],
    ['deletes a thread', 0.9, 0],
  ],
  'a second window of the app, and back': [
    ['begins a thread', 0, 0],
    ['sends a message', 0.06, 1_000],
    ['turns to another window of the app', 0, 100],
    ['sends a message', 0.02, 100],
    ['turns to another window of the app', 0, 100],
  ],
};

// Makes one test of each entry. The title fills %s, as in "every truth holds on a day of undo and
// redo", and is otherwise unused, while the steps go to playDay unchanged. A day passes only if
// playDay resolves to undefined; any other value fails the test and is printed as the difference,
// so it can tell what went wrong. Days run concurrently, up to the limit set for Vitest, so they
// must not share state or rely on the order of entries. The steps are readonly for the same
// reason: a day cannot alter what another one reads.
test.concurrent.each(Object.entries(DAYS))('every truth holds on a day of %s', async (_name, day) => {
  expect(await playDay(day)).toBeUndefined();
});
