/*
 * Pins the exact sentences people read when work is in the way of closing, quitting, updating,
 * deleting, archiving or moving. A table feeds one piece of work at a time through all the word
 * functions and compares the results with its row as a whole, so a missing key demands silence. A
 * second test mixes several kinds in one list, where order, plurals, shortening and waiting agents
 * come into play. The shared constants hold sentences that recur in the rows.
 */
import { expect, test } from 'vitest';
import type { Work } from '../types/work.ts';
import {
  archiveRefusal,
  closeWords,
  deletionWords,
  endsWithApp,
  outlastsWindow,
  placeRefusal,
  quitWords,
  updateWords,
} from './work-words.ts';

/**
 * closeWords says this whatever the work is: after what goes on, before what is stopped, lost or
 * kept.
 */
const WINDOW_ENDS = 'The browser, previews and terminals of this window end.';
const AGENTS_GO_ON = `Agents go on with their work. ${WINDOW_ENDS}`;
/**
 * Also expected for an unsaved answer: the app outlasts the window for it, but goingOnWords leaves
 * answers out and so falls back to this.
 */
const NONE_AT_WORK = `No agent is at work. ${WINDOW_ENDS}`;
/**
 * Fits a single thing only, as two would take “go on”. closeWords capitalizes the first letter,
 * hence “The work on 1 film”.
 */
const goesOn = (what: string): string => `${what} goes on. ${WINDOW_ENDS}`;
/**
 * The id has to be the one that the table test filters by for deletion. Rows without it expect no
 * deletion words.
 */
const thread = { threadId: 't', projectName: 'ledger' };
const STOP_FIRST = 'Stop active work before archiving this item';
/**
 * Names the first turn found, working or waiting for its provider, and has no full stop at its
 * end.
 */
const MOVES_NOT = '“Round totals” is at work in the project’s folder, so nothing was changed. Stop it first';

/** What a person reads before each of these, for each thing that goes on. Nothing: it is not in the way, or goes on. */
test.each<[string, Work, Partial<Record<'close' | 'quit' | 'update' | 'delete' | 'archive' | 'move', string>>]>([
  [
    'an agent',
    { kind: 'agent', name: 'Round totals', ...thread, endsWith: 'app' },
    {
      close: AGENTS_GO_ON,
      quit: '1 agent is at work in ledger. Quitting stops that.',
      update: '1 agent',
      delete: 'An agent is at work there: that is stopped.',
      archive: STOP_FIRST,
      move: MOVES_NOT,
    },
  ],
  [
    'an agent of another window or machine',
    { kind: 'agent', name: 'Round totals', ...thread, endsWith: 'nothing' },
    {
      close: AGENTS_GO_ON,
      delete: 'An agent is at work there: that is stopped.',
      archive: STOP_FIRST,
      move: MOVES_NOT,
    },
  ],
  [
    'an agent of another machine that asks this one what it may do',
    { kind: 'agent', name: 'Round totals', ...thread, endsWith: 'nothing', asksHere: true },
    {
      close: AGENTS_GO_ON,
      quit: '1 agent works on another machine and stands still there as soon as this computer has to say what it may do.',
      delete: 'An agent is at work there: that is stopped.',
      archive: STOP_FIRST,
      move: MOVES_NOT,
    },
  ],
  [
    'an agent that waits for its provider',
    { kind: 'waiting', name: 'Round totals', ...thread, endsWith: 'nothing' },
    { delete: 'An agent is at work there: that is stopped.', archive: STOP_FIRST, move: MOVES_NOT },
  ],
  [
    'a server that an agent left running',
    { kind: 'server', name: 'npm run dev', ...thread, endsWith: 'app' },
    {
      close: goesOn('“npm run dev”'),
      quit: '“npm run dev” still runs in the background. Quitting stops that.',
      update: '1 command in the background',
      delete: '“npm run dev” still runs in the background: that is stopped.',
    },
  ],
  [
    'a command in a terminal',
    { kind: 'command', name: 'vim a', threadId: 't', endsWith: 'window' },
    {
      close: `${NONE_AT_WORK} “vim a” still runs in a terminal: that is stopped.`,
      quit: '“vim a” still runs in a terminal. Quitting stops that.',
      update: '1 command in a terminal',
      delete: '“vim a” still runs in its terminals: that is stopped.',
    },
  ],
  [
    'an installation or a sign-in',
    { kind: 'command', name: 'npm install codex', endsWith: 'app' },
    {
      close: goesOn('“npm install codex”'),
      quit: '“npm install codex” still runs in a terminal. Quitting stops that.',
      update: '1 command in a terminal',
    },
  ],
  [
    'a download',
    { kind: 'download', name: 'manual.pdf', endsWith: 'app' },
    { close: goesOn('1 download'), quit: '1 download is not finished. Quitting stops that.', update: '1 download' },
  ],
  [
    'an export of a film',
    { kind: 'film', name: 'Tour', threadId: 't', endsWith: 'app' },
    {
      close: goesOn('The work on 1 film'),
      quit: '1 film is being worked on. Quitting stops that.',
      update: 'work on a film',
      delete: '1 film is being worked on: that is stopped.',
    },
  ],
  [
    'a dictation',
    { kind: 'dictation', name: 'Dictation', endsWith: 'window' },
    {
      close: `${NONE_AT_WORK} 1 dictation is not finished: that is stopped.`,
      quit: '1 dictation is not finished. Quitting stops that.',
      update: 'your dictation',
    },
  ],
  [
    'an answer that the disk has no room for',
    { kind: 'answer', name: 'Round totals', ...thread, endsWith: 'app' },
    { close: NONE_AT_WORK, quit: '1 answer is not saved yet, and quitting loses it.', update: '1 unsaved answer' },
  ],
  [
    'a file that is not saved',
    { kind: 'file', name: 'totals.ts', endsWith: 'window' },
    {
      close: `${NONE_AT_WORK} totals.ts is not saved: that is lost.`,
      quit: 'totals.ts is not saved. Quitting loses what you changed there.',
      update: '1 unsaved file',
    },
  ],
  [
    'a file that waits to be saved on a machine out of reach',
    { kind: 'file', name: 'totals.ts', endsWith: 'nothing' },
    {
      close: `${NONE_AT_WORK} totals.ts is not saved yet. What you changed there is kept for next time.`,
      quit: 'totals.ts is not saved yet. What you changed there is kept for next time.',
    },
  ],
])('%s', (_name, work, words) => {
  const all = [work];
  // Without a window the app stays for what goes on, and the question says that it does.
  const stays = outlastsWindow(work);
  // Work that ends with the window has close words too, though the app does not stay for it. An
  // agent waiting for its provider has none, and outlastsWindow is false for it.
  expect(stays).toBe(words.close !== undefined && work.endsWith !== 'window');
  // toEqual treats an undefined property like an absent one, so silence has to arrive as
  // undefined: quitWords gives an empty string instead. updateWords is asked only about work that
  // ends with the app, since it would otherwise answer “running work”.
  expect({
    ...((stays || work.endsWith === 'window') && { close: closeWords(all) }),
    quit: quitWords(all) || undefined,
    update: endsWithApp(work) ? updateWords(all) : undefined,
    delete: deletionWords(all.filter(({ threadId }) => threadId === 't'))[0],
    archive: archiveRefusal(all),
    move: placeRefusal(all, 'the project’s folder'),
  }).toEqual(words);
});

test('several of a kind, and several kinds, are one sentence', () => {
  // atlas stands first but has one agent against two in ledger, so the expected order shows the
  // sorting by number of agents.
  const all: Work[] = [
    { kind: 'agent', name: 'Count', threadId: 'c', projectName: 'atlas', endsWith: 'app' },
    ...['Sum', 'Sort'].map((name): Work => ({ kind: 'agent', name, projectName: 'ledger', endsWith: 'app' })),
    ...['vim a', 'top', 'man ls'].map((name): Work => ({ kind: 'command', name, endsWith: 'window' })),
    { kind: 'server', name: 'npm run dev', endsWith: 'app' },
    { kind: 'download', name: 'manual.pdf', endsWith: 'app' },
  ];
  // Two commands are named and the third is counted: “1 more”.
  expect(quitWords(all)).toBe(
    '3 agents are at work in ledger, atlas, and 1 download is not finished, and “vim a”, “top” and 1 more still run in a terminal, and “npm run dev” still runs in the background. Quitting stops that.',
  );
  // The first three are the agents. Thread c moves to the waiting group, which is told after those
  // at work; agents without a thread id never count as waiting.
  expect(quitWords(all.slice(0, 3), ['c'])).toBe(
    '2 agents are at work in ledger, and 1 agent waits for your answer in atlas. Quitting stops that.',
  );
  // The server and the download make two, hence “so do”. The terminal commands end with the window
  // and get a sentence of their own.
  expect(closeWords(all, ['c'])).toBe(
    'One agent waits for you. The others go on with their work, and so do “npm run dev” and 1 download. The browser, previews and terminals of this window end. “vim a”, “top” and 1 more still run in a terminal: that is stopped.',
  );
  // The only agent is the waiting one, so nothing is said of others, nor that no agent is at work.
  expect(closeWords(all.slice(0, 1), ['c'])).toBe(`One agent waits for you. ${WINDOW_ENDS}`);
  // With nothing to name, the fallback still completes the sentence that these words end.
  expect(updateWords([])).toBe('running work');
});
