/*
 * Listens on a test session bus for the launcher signal while a badge is set to 3 and then to 0,
 * and checks what both signals carry.
 */
import { expect, test } from 'vitest';
import { createBadge } from './badge.ts';
import { SessionBus } from './session-bus.ts';
import { TestSessionBus } from './test-session-bus.ts';

test('the dock hears the number of the program, and no dock is no trouble', async () => {
  await using desktop = await TestSessionBus.start();
  const dock = await desktop.client().connect();
  if (!dock) throw new Error('No bus');
  const heard: unknown[] = [];
  dock.bus.connection.on('message', ({ member, body }) => {
    if (member === 'Update') heard.push(body);
  });
  // The bus passes broadcast signals only to connections that asked for them, so this comes before
  // the first count.
  await dock.bus.addMatch("type='signal',interface='com.canonical.Unity.LauncherEntry'");
  const badge = createBadge(desktop.client(), { desktopEntry: 'app' });
  for (const count of [3, 0]) await badge.set(count);
  await expect.poll(() => heard.length).toBe(2);
  // `JSON.stringify` throws on a bigint, hence the conversion to a number.
  expect(JSON.stringify(heard, (_key, value: unknown) => (typeof value === 'bigint' ? Number(value) : value))).toMatch(
    /app\.desktop.*count.*3.*count-visible.*true.*count.*0.*count-visible.*false/,
  );
  // Passes if `set` resolves; a rejection would fail the test.
  await createBadge(new SessionBus({}), { desktopEntry: 'app' }).set(1);
});
