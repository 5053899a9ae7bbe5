/*
 * Forks `player.ts` with an environment of just the names listed here, so that its home and git
 * author don't come from whoever runs the tests.
 */
import { fork } from 'node:child_process';
import { join } from 'node:path';
import { fastFolder, playApart } from '../support/players.ts';
import type { Step } from './deeds.ts';

/**
 * Any text counts, even `0`; without it the player's output is dropped.
 */
const IS_LOGGED = Boolean(process.env['UNDO_LOG']);
const FOLDER = fastFolder('undo');

/** Answers the first truth that does not hold. */
export const playUndo = playApart<Step>(() =>
  fork(join(import.meta.dirname, 'player.ts'), {
    stdio: IS_LOGGED ? 'inherit' : 'ignore',
    env: {
      TZ: 'UTC',
      PATH: '/usr/local/bin:/usr/bin:/bin',
      TMPDIR: FOLDER,
      HOME: FOLDER,
      RERORUV_CONFIG_ROOT: join(FOLDER, 'config'),
      GIT_AUTHOR_NAME: 'Ada',
      GIT_AUTHOR_EMAIL: 'ada@example.invalid',
      GIT_COMMITTER_NAME: 'Ada',
      GIT_COMMITTER_EMAIL: 'ada@example.invalid',
    },
  }),
);
