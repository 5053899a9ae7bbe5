/*
 * Drives `ConnectivityService` with a scripted probe and a fake clock, then tests the real HTTPS
 * check against a local proxy. The fake clock also moves `Date.now`, which the service uses by
 * default, so probe times and offline windows come out exact. The proxy cases need real sockets
 * and a process of their own, and therefore go back to real timers.
 */
import { execFile } from 'node:child_process';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { promisify } from 'node:util';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { ConnectivityService } from './connectivity-service.ts';

const log = { dev: () => {}, info: () => {}, error: () => {} };

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('an outage is looked at often at first, and its end is told once', async () => {
  let online = false;
  const probes: number[] = [];
  const restored = vi.fn();
  const start = Date.now();
  const service = new ConnectivityService({
    log,
    probe: async () => {
      probes.push(Date.now() - start);
      return online;
    },
  });
  // Registered first and throwing, so `restored` is reached only because the service catches
  // errors for each listener separately.
  service.onRestored(() => {
    throw new Error('A listener of its own');
  });
  service.onRestored(restored);
  // Before the first probe the state is neither online nor offline, and the last outage lies at
  // minus infinity, outside every window.
  expect([service.isOnline(), service.isOffline(), service.wasOfflineWithin(1_000)]).toEqual([false, false, false]);
  service.start();
  await vi.advanceTimersByTimeAsync(102_500);
  // The gaps are 1.5, 3, 6, 12, 20 and 30 seconds, and the last one repeats: 72,500 + 30,000 =
  // 102,500.
  expect(probes).toEqual([0, 1_500, 4_500, 10_500, 22_500, 42_500, 72_500, 102_500]);
  expect(service.isOffline()).toBe(true);

  online = true;
  service.signal('page');
  // Comes within a second of the first signal and is dropped; otherwise it would be queued behind
  // the running probe and cause a tenth.
  service.signal('page again');
  await vi.advanceTimersByTimeAsync(60_000);
  expect(probes).toHaveLength(9);
  expect([service.isOnline(), restored.mock.calls.length]).toEqual([true, 1]);
  // The last failed probe was at 102,500 and the clock now stands at 162,500, so the outage is
  // 60,000 ms old.
  expect([service.wasOfflineWithin(59_000), service.wasOfflineWithin(61_000)]).toEqual([false, true]);
});

test('news during a look causes one more, and a stopped service hears none', async () => {
  const answers: PromiseWithResolvers<boolean>[] = [];
  const service = new ConnectivityService({
    log,
    probe: () => {
      const answer = Promise.withResolvers<boolean>();
      answers.push(answer);
      return answer.promise;
    },
  });
  service.start();
  // All ten arrive while the first probe is pending and set the same flag, which is why only one
  // further probe follows.
  for (let count = 0; count < 10; count += 1) service.invalidate('request failed');
  answers[0]?.resolve(true);
  await vi.advanceTimersByTimeAsync(0);
  expect(answers).toHaveLength(2);
  answers[1]?.resolve(true);
  await vi.advanceTimersByTimeAsync(0);
  expect([answers.length, service.isOnline()]).toEqual([2, true]);

  // Takes the online state back at once, before the third probe has answered.
  service.invalidate('request failed');
  expect(service.isOnline()).toBe(false);
  service.stop();
  // The rejection counts as a failed probe, but the service has been stopped by then, so it
  // neither turns offline nor plans another look.
  answers[2]?.reject(new Error('No network'));
  await vi.advanceTimersByTimeAsync(60_000);
  expect([answers.length, service.isOffline()]).toEqual([3, false]);
});

test.each([
  [403, true],
  [407, true],
  [502, false],
])('a proxy that answers %i for the site that is asked: online is %s', async (status, isOnline) => {
  vi.useRealTimers();
  const proxy = createServer().on('connect', (_request, client) => client.end(`HTTP/1.1 ${status} No\r\n\r\n`));
  await once(proxy.listen(0, '127.0.0.1'), 'listening');
  // The proxy is the whole process's.
  const program = `
    import { followProxySettings } from '../base/proxy-settings.ts';
    import { answersByHttps } from './connectivity-service.ts';
    followProxySettings();
    console.log(await answersByHttps(10_000));`;
  // `cwd` lets the relative imports of the evaluated program resolve from this folder. `env`
  // replaces the inherited environment, so proxy variables of the machine running the test can't
  // change the outcome.
  const { stdout } = await promisify(execFile)(process.execPath, ['--input-type=module', '--eval', program], {
    cwd: import.meta.dirname,
    env: { HTTPS_PROXY: `127.0.0.1:${(proxy.address() as AddressInfo).port}` },
  }).finally(() => proxy.close());
  expect(stdout.trim()).toBe(String(isOnline));
});
