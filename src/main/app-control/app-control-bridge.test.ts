/*
 * Drives the bridge through a fake shell to see when a request ends. The page first says that it
 * is ready, then an answer given after ten minutes still settles the call. A reload rejects the
 * call that is waiting, and the reloaded page gets no request before it has said that it is ready
 * itself.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import type { AppControlTarget } from '../../lib/types/tools/app-control.ts';
import { FakeShell } from '../../shell/fake.ts';
import { TrustedIpcMain } from '../ipc/trusted-ipc-main.ts';
import { AppControlBridge } from './app-control-bridge.ts';

test('a call of an agent lasts as long as its work, unless the window goes away', async () => {
  const shell = new FakeShell();
  await shell.app.start();
  const window = shell.windows.create({ url: 'file:///index.html', width: 800, height: 600 });
  const bridge = new AppControlBridge(() => window);
  bridge.register(new TrustedIpcMain(shell.ipc, { assertTrustedSender: () => undefined }));
  const { page } = window.contents;
  await vi.waitFor(() => expect(window.contents.isLoadingMainFrame()).toBe(false));
  await page.invoke('appControl:ready');
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());

  // The kind `channel` has a limit of one hour. With the 60 seconds of the other kinds, the ten
  // minutes below would end in a timeout.
  const commit: AppControlTarget = { kind: 'channel', channel: 'git:commit', args: [] };
  const asked = Promise.withResolvers<unknown>();
  page.on('appControl:request', asked.resolve);
  const committed = bridge.requestAppControl(commit);
  // Handled from the start, so that a rejection before the `await` further down does not count as
  // unhandled.
  committed.catch(() => undefined);
  const { requestId } = (await asked.promise) as { requestId: string };
  // A hook runs the project's tests.
  await vi.advanceTimersByTimeAsync(10 * 60_000);
  await page.invoke('appControl:respond', requestId, { ok: true, value: 'a1b2c3d' });
  expect(await committed).toBe('a1b2c3d');

  const lost = bridge.requestAppControl(commit);
  window.contents.reload();
  await expect(lost).rejects.toThrow('may have been done');
  // The next page has loaded, and can't hear yet.
  await vi.waitFor(() => expect(window.contents.isLoadingMainFrame()).toBe(false));
  await expect(bridge.requestAppControl(commit)).rejects.toThrow('No running');
});
