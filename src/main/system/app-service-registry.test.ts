/*
 * Covers three helpers for reporting: the registry of running services, the sending of notices to
 * windows, and the log that folds repeated failures into incidents. Time is a mocked `Date.now` in
 * the first test and an injected clock in the last, so start times and durations are exact.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { AppServiceRegistry, MAX_SERVICES } from './app-service-registry.ts';
import { AppToasts } from './app-toasts.ts';
import { durationText, RepeatedFailures } from '../base/repeated-failure.ts';

test('services are listed oldest first, replaced in place and stopped by their own action', async () => {
  const registry = new AppServiceRegistry();
  const clock = vi.spyOn(Date, 'now').mockReturnValue(5);
  const stop = vi.fn(async () => undefined);
  // The blanks around the id are trimmed, so the later registration of `gateway` meets this entry.
  registry.register({ id: ' gateway ', kind: 'server', name: 'Utility gateway', port: 1 });
  clock.mockReturnValue(9);
  const other = registry.register({ id: '', kind: 'worker', name: 'Job', stop });
  // Registered at 9 but keeps the start time 5, so it is still listed first. Inside the registry
  // it moves behind `other`, which matters for the limit below.
  registry.register({ id: 'gateway', kind: 'server', name: 'Utility gateway', port: 2 });
  clock.mockRestore();
  expect(registry.list()).toEqual([
    {
      id: 'gateway',
      kind: 'server',
      name: 'Utility gateway',
      detail: null,
      scope: 'app',
      projectId: null,
      threadId: null,
      pid: null,
      port: 2,
      url: null,
      startedAt: 5,
      stoppable: false,
    },
    expect.objectContaining({ id: other, startedAt: 9, stoppable: true }),
  ]);
  await registry.stop(other);
  // Stopping runs the action but leaves the row, since a service unregisters itself; hence one
  // call and still 2 rows.
  expect([stop.mock.calls.length, registry.list().length]).toEqual([1, 2]);
  await expect(registry.stop('gateway')).rejects.toThrow('Service Utility gateway cannot be stopped here');
  await expect(registry.stop('x')).rejects.toThrow('Service x is not running');

  // Adds 511 services to the 2 present, one more than the limit of 512. The entry dropped is the
  // one registered longest ago: `other`, because `gateway` was registered again after it.
  for (let at = 1; at < MAX_SERVICES; at += 1) registry.register({ kind: 'mcp', name: String(at) });
  expect(registry.list().map(({ id }) => id)).toContain('gateway');
  expect(registry.list()).toHaveLength(MAX_SERVICES);
  expect(registry.list().some(({ id }) => id === other)).toBe(false);
});

test('a notice reaches every window that can take it', () => {
  const page = (gone: boolean) => ({
    send: vi.fn(),
    isDestroyed: () => gone,
    isCrashed: () => false,
    isLoadingMainFrame: () => false,
  });
  // The middle page is destroyed and must receive neither message, while the page after it still
  // gets both.
  const pages = [page(false), page(true), page(false)];
  const toasts = new AppToasts({ all: () => pages.map((contents) => ({ contents })) });
  toasts.broadcastAppToast({ message: 'Saved', type: 'info' });
  toasts.dismissAppToast('t1');
  expect(pages.map(({ send }) => send.mock.calls)).toEqual(
    [0, 1, 2].map((at) =>
      at === 1
        ? []
        : [
            ['app:toast', { message: 'Saved', type: 'info' }],
            ['app:toast:dismiss', 't1'],
          ],
    ),
  );
});

let now: number;
let lines: string[];
let failures: RepeatedFailures;
beforeEach(() => {
  now = 0;
  lines = [];
  const line = (level: string) => (text: unknown, detail?: unknown) =>
    lines.push(`${level} ${String(text)}${level === 'info' ? JSON.stringify(detail) : ''}`);
  failures = new RepeatedFailures({
    // Reads the variable at each call, so a test moves time by assigning `now`.
    now: () => now,
    log: { dev: line('dev'), info: line('info'), error: line('error') },
  });
});

// The second `locked` is repeat 1 and is logged quietly. Six hours later the next one is raised to
// an error again, and the one after it is repeat 3. Another message, `gone`, starts a new
// incident, which has 1 failure and lasted 0 ms when cleared. The second `clear` finds nothing
// open and logs nothing, and `gone` then counts as new.
test('a lasting failure is one incident', () => {
  const fail = (message: string): void => failures.report('Vault', new Error(message));
  fail('locked');
  fail('locked');
  now = 6 * 3_600_000;
  fail('locked');
  fail('locked');
  fail('gone');
  failures.clear('Vault');
  failures.clear('Vault');
  fail('gone');
  expect(lines).toEqual([
    'error Vault',
    'dev Vault (repeat 1 of a failure already reported at error level)',
    'error Vault (still failing after 6h, 2 times)',
    'dev Vault (repeat 3 of a failure already reported at error level)',
    'error Vault',
    'info Vault recovered{"failures":1,"lastedMs":0}',
    'error Vault',
  ]);
  // Twenty seconds show as the minimum of one minute, and 90 minutes are cut to one hour. From a
  // day on, hours are shown beside the days: 30 hours are 1 day and 6 hours.
  expect([20_000, 59 * 60_000, 90 * 60_000, 30 * 3_600_000].map(durationText)).toEqual(['1m', '59m', '1h', '1d 6h']);
});
