/*
 * Takes the 'turn_end' handler that piCompactionExtension registers on a mocked Pi, calls it once
 * with a context that is 90 percent full, and checks whether the run is aborted.
 */
import type { ExtensionAPI } from '@earendil-works/pi-coding-agent';
import { expect, test, vi } from 'vitest';
import { piCompactionExtension } from './compaction.ts';
import type { Kit } from './hand-off.ts';

test.each([
  { worksAlone: false, compacts: true, isStopped: true },
  { worksAlone: true, compacts: true, isStopped: false },
  { worksAlone: true, compacts: false, isStopped: true },
])('a run with a full context is stopped for the app to compact it: %o', ({ worksAlone, compacts, isStopped }) => {
  const on = vi.fn();
  const pi = { on, getSettings: () => ({ compaction: { enabled: compacts } }) } as unknown as ExtensionAPI;
  piCompactionExtension(pi, { options: { worksAlone } } as unknown as Kit, () => false);
  const [, endTurn] = on.mock.calls.find(([event]) => event === 'turn_end') ?? [];
  const abort = vi.fn();
  const context = { abort, ui: { setStatus: vi.fn() }, getContextUsage: () => ({ percent: 90 }) };
  // The single tool result is needed: a turn without any has no next step to stop, and the handler
  // would ask for compaction without calling `abort`.
  endTurn({ toolResults: [{}], outcome: 'completed' }, context);
  expect(abort).toHaveBeenCalledTimes(isStopped ? 1 : 0);
});
