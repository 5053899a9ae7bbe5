/*
 * Checks that `stopSubagent` settles a child's streams only once the stop request has been
 * written: the first write fails and the second goes through.
 */
import { expect, test, vi } from 'vitest';
import { Logger } from '../../base/logger.ts';
import { PiTdlRuntimeFiles } from './pi-runtime-files.ts';
import { stopSubagent } from './pi-session-stop.ts';
import type { PiUnitHost } from './pi-units.ts';

test("a sub-agent that can't be told to stop doesn't pass for stopped", async () => {
  const write = vi.fn().mockRejectedValueOnce(new Error('Out of reach')).mockResolvedValue(undefined);
  const settleChildStreams = vi.fn();
  const units = { subagentStreams: { settleChildStreams }, uiRequests: { cancelPendingDialogs: vi.fn() } };
  const host = { log: Logger, elsewhere: { handOff: () => ({ write }) }, units } as unknown as PiUnitHost;
  // The runtime files take the host in their constructor, so they can join `units` only
  // afterwards; `host` holds the same object and sees them.
  Object.assign(units, { tdlFiles: new PiTdlRuntimeFiles(host) });

  await expect(stopSubagent(host, 'session', 'child')).rejects.toThrow('works on');
  expect(settleChildStreams).not.toHaveBeenCalled();
  await stopSubagent(host, 'session', 'child');
  expect(settleChildStreams).toHaveBeenCalledWith('session', 'aborted', 'child');
});
