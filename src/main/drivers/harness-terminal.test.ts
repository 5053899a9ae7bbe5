/*
 * Runs both handoff functions unmocked, so `sh` must be installed: its bare name has to come back
 * as a path ending in `/sh` with its arguments unchanged, and an unknown command has to reject
 * with its own name.
 */
import { expect, test } from 'vitest';
import { prepareHarnessTerminalHandoff, prepareTerminalCommandHandoff } from './harness-terminal.ts';

test('commands are handed to the terminal as the file they mean', async () => {
  expect(await prepareHarnessTerminalHandoff('sh', ['-c', 'echo "a b"'])).toMatchObject({
    command: expect.stringMatching(/\/sh$/),
    args: ['-c', 'echo "a b"'],
  });
  expect(await prepareTerminalCommandHandoff('sh', [])).toEqual({ command: expect.stringMatching(/\/sh$/), args: [] });
  await expect(prepareHarnessTerminalHandoff('no-such-harness', [])).rejects.toThrow('no-such-harness was not found');
  await expect(prepareTerminalCommandHandoff('no-such-installer', [])).rejects.toThrow(
    'no-such-installer was not found',
  );
});
