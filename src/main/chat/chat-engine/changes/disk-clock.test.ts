import { lstatSync } from 'node:fs';
import { expect, test, vi } from 'vitest';
import { shareContents, startTurns } from './test-turns.ts';

/** As on a disk of the network. */
vi.mock('node:fs/promises', async (load) => ({
  ...(await load<typeof import('node:fs/promises')>()),
  statfs: async () => ({ type: 0x6969 }),
}));
shareContents();
const now = Date.now.bind(Date);

test.each([-5_000, 5_000])('who changed a file is known where the disk’s clock is off by %i ms', async (ahead) => {
  vi.spyOn(Date, 'now').mockImplementation(() => now() - ahead);
  await using turns = await startTurns();
  const turn = await turns.begin('thread');
  await turn.wait(700);
  turns.write('by-user.txt', 'one');
  await turn.wait(700);
  const end = await turns.command(turn, 'python3 clean.py');
  turns.write('by-script.txt', 'one');
  end('');
  await turns.settle(turn);
  await turn.wait(700);
  turns.write('by-user-later.txt', 'one');
  expect(lstatSync(turns.project).ctimeMs - Date.now()).toBeCloseTo(ahead, -3);
  expect((await turns.finish(turn)).changes.map(({ path }) => path)).toEqual(['by-script.txt']);
});
