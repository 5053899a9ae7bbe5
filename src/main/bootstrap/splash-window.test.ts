/*
 * Checks the splash window on a fake shell, and the signal to the native splash over a real local
 * socket.
 */
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { createServer, type Socket } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { expect, test, vi } from 'vitest';
import { FakeShell } from '../../shell/fake.ts';
import { signalNativeSplashReady } from './native-splash.ts';
import { Splash } from './splash-window.ts';

test('a slow start shows a picture, a quick one none', async () => {
  const shell = new FakeShell({ version: '1.2.3' });
  await shell.app.start();
  const quick = new Splash(shell);
  // Even a delay of 0 waits for the timer, so close() in the same tick cancels it. A window from
  // this splash would break the later check for exactly one visible window.
  quick.showLater(0);
  quick.close();
  const slow = new Splash(shell);
  slow.showLater(0);
  await vi.waitFor(() => expect(shell.windows.all().map((window) => window.isVisible())).toEqual([true]));
  expect(shell.windows.all()[0]?.options.url).toBe('file:///app/pages/splash.html?version=1.2.3');
  slow.close();
  expect(shell.windows.all()).toEqual([]);
});

test('the program that started the app is told once', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'splash-'));
  const server = createServer().listen(join(folder, 'socket'));
  await once(server, 'listening');
  const environment: NodeJS.ProcessEnv = { RERORUV_NATIVE_SPLASH_ENDPOINT: join(folder, 'socket') };
  // Set up before the signal is sent, because once() misses events that have already fired.
  const connected = once(server, 'connection') as Promise<[Socket]>;
  signalNativeSplashReady(environment);
  signalNativeSplashReady(environment);
  // text() reads until the sender ends the connection, so this also proves that the signal closes
  // it.
  expect(await text((await connected)[0])).toBe('ready');
  expect(environment).toEqual({});
  server.close();
  rmSync(folder, { recursive: true });
});
