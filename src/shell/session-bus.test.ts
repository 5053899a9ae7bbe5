/*
 * Checks that `leaveSilentBus` drops the address of a bus that stays silent, and keeps it
 * otherwise.
 */
import { once } from 'node:events';
import { createServer } from 'node:net';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { leaveSilentBus } from './session-bus.ts';
import { TestSessionBus } from './test-session-bus.ts';

test('only a session bus that takes connections and never answers is left', async () => {
  await using desktop = await TestSessionBus.start();
  // Accepts connections and never writes to them, like a bus that hangs.
  const hanging = createServer(() => {}).listen(join(desktop.folder, 'hanging'));
  await once(hanging, 'listening');
  const isLeft = async (address: string) => {
    const env: NodeJS.ProcessEnv = { DBUS_SESSION_BUS_ADDRESS: address };
    return (await leaveSilentBus(env, 200)) && env.DBUS_SESSION_BUS_ADDRESS === undefined;
  };
  expect(await isLeft(`unix:guid=12,path=${join(desktop.folder, 'hanging')}`)).toBe(true);
  // One bus answers, one path has no listener, and the last address is no socket, so no connection
  // is tried.
  for (const address of [desktop.address, `unix:path=${join(desktop.folder, 'none')}`, 'disabled:'])
    expect(await isLeft(address)).toBe(false);
  hanging.close();
});
