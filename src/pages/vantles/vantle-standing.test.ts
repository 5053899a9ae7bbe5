import { expect, test } from 'vitest';
import type { VantlePeek } from '../../lib/types/vantle-setup.ts';
import type { PresentedVantleEntry, VantleConnectionStatus } from '../../lib/types/vantle.ts';
import { standingOf } from './vantle-standing.ts';

const NOW = Date.now();
const specs = { diskAvailableBytes: 20_000_000_000 };
const heard = (minutesAgo: number) =>
  ({ checkedAt: NOW - minutesAgo * 60_000, probe: { activeRuns: 2, specs } }) as unknown as VantlePeek;
const last = (state: VantleConnectionStatus['state']) =>
  ({ connectionStatus: { state, checkedAt: NOW } }) as PresentedVantleEntry;

test.each([
  ['was just heard', last('connected'), heard(1), false, 'done', /^2 agents, /],
  ['was heard an hour ago', last('connected'), heard(60), false, 'done', 'Answered when it was last asked'],
  ['was heard an hour ago and is asked again', last('connected'), heard(60), true, 'run', 'Being asked'],
  ['was heard an hour ago and not since', last('disconnected'), heard(60), false, 'fail', 'The last check failed'],
  ['this page has not asked yet', last('disconnected'), undefined, false, 'fail', 'The last check failed'],
])('a machine that %s is shown so', (_name, vantle, peek, isChecking, mark, words) => {
  expect(standingOf(vantle, peek, null, isChecking, NOW)).toEqual({ mark, words: expect.stringMatching(words) });
});
