import { afterEach, expect, test, vi } from 'vitest';
import { RunReach } from './run-reach.ts';

afterEach(() => void vi.useRealTimers());

test('only what is known is told of an agent whose Vantle is out of reach', () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  const told: (string | undefined)[] = [];
  const parts = { vantleLabel: 'Attic', tell: (note?: string) => void told.push(note) };
  const lost = new Error('Connection lost.');
  new RunReach({ ...parts, asksHere: () => true }).missed(lost);
  const reach = new RunReach({ ...parts, asksHere: () => false });
  for (const seconds of [0, 50, 20, 120]) {
    vi.setSystemTime(Date.now() + seconds * 1_000);
    reach.missed(lost);
  }
  reach.heard();
  reach.missed(new Error('connect ECONNREFUSED /home/me/service.sock'));
  expect(told).toEqual([
    'Attic is out of reach. It goes on until it has to ask this computer.',
    'Attic is out of reach. The agent goes on there.',
    'Attic is out of reach. The agent was last heard of a minute ago.',
    'Attic is out of reach. The agent was last heard of 3 minutes ago.',
    undefined,
    'Attic is out of reach. The agent was last heard of a moment ago.',
  ]);
});
