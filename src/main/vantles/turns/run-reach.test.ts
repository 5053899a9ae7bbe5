/*
 * Checks what `RunReach` tells the user, and how long it pauses between tries, while a Vantle
 * can't be reached. The first test moves the clock by hand and gathers the notes of three
 * instances in one list, so the order of the calls is the order expected. The second repeats a
 * refused login and reads the pause after each try.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { VantleConnectionError } from '../ssh/connection-failure.ts';
import { RunReach } from './run-reach.ts';

afterEach(() => void vi.useRealTimers());

test('only what is known is told of an agent whose Vantle is out of reach', async () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  const told: (string | undefined)[] = [];
  let waitsForUser = false;
  const parts = {
    name: async () => 'Attic',
    waitsForUser: () => waitsForUser,
    tell: (note?: string) => void told.push(note),
  };
  const lost = new Error('Connection lost.');
  await new RunReach({ ...parts, asksHere: () => true }).missed(lost);
  const reach = new RunReach({ ...parts, asksHere: () => false });
  // The steps add up: after 50 seconds the note is still the same and isn't told again, 70 seconds
  // make a minute, and 190 make 3 minutes. Five misses thus give four notes.
  for (const seconds of [0, 50, 20, 120, 26 * 3_600]) {
    vi.setSystemTime(Date.now() + seconds * 1_000);
    await reach.missed(lost);
  }
  waitsForUser = true;
  await reach.missed(lost);
  waitsForUser = false;
  // `seek` forgets the time of construction, so the miss after it has no last word to count from.
  const found = new RunReach({ ...parts, asksHere: () => false });
  await found.seek();
  await found.missed(lost);
  // Being heard clears the note, which is the `undefined` in the list, and restarts the count for
  // the next miss.
  reach.heard();
  await reach.missed(new Error('connect ECONNREFUSED /home/me/service.sock'));
  await reach.missed(Object.assign(new Error('database or disk is full'), { errcode: 13 }));
  expect(told).toEqual([
    'Attic is out of reach. It goes on until it has to ask this computer.',
    'Attic is out of reach. The agent goes on there.',
    'Attic is out of reach. The agent was last heard of a minute ago.',
    'Attic is out of reach. The agent was last heard of 3 minutes ago.',
    'Attic is out of reach. The agent was last heard of 26 hours ago.',
    'Attic is out of reach. It can take your answer once it is back.',
    'Connecting to Attic…',
    'Attic is out of reach. Nothing was heard of the agent since the app started.',
    undefined,
    'Attic is out of reach. The agent was last heard of a moment ago.',
    'What the agent says cannot be saved on this computer now. It goes on, and nothing is lost.',
  ]);
});

test('a Vantle that refuses its user is asked less and less often', async () => {
  const tell = vi.fn();
  const reach = new RunReach({ name: async () => 'Attic', tell, asksHere: () => false });
  const refusal = VantleConnectionError.of('ada@attic: Permission denied (publickey).', 'linux', 'attic');
  const pauses: number[] = [];
  // The pause doubles from 5 seconds before it is read, so the first is 10, and the fifth would be
  // 160 but is capped at 120.
  for (let tries = 0; tries < 7; tries += 1) {
    await reach.missed(refusal);
    pauses.push(reach.pauseMs / 1_000);
  }
  expect(pauses).toEqual([10, 20, 40, 80, 120, 120, 120]);
  expect(tell).toHaveBeenLastCalledWith(
    'No word from Attic. The Vantle refused the login. Check the user name and the key or password in its connection settings. The next try is in 120 seconds.',
  );
  reach.heard();
  expect(reach.pauseMs).toBe(5_000);
});
