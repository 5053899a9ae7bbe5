/*
 * Checks when `PowerWakeService` holds the computer awake and when it lets go, and that
 * `PowerMonitorService` survives a failing catch-up. A fake `keepAwake` records the open holds in
 * a set, so each test moves the fake clock and reads the set's size: 2 while awake, 0 otherwise.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { PowerMonitorService } from './power-monitor-service.ts';
import { PowerWakeService, type PowerWakeOptions } from './power-wake-service.ts';

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

/**
 * `held` mirrors what is held at this moment, because each release function takes its own target
 * out again. The given options are spread last and replace the defaults.
 */
function setUp(options: Partial<PowerWakeOptions> = {}) {
  const held = new Set<string>();
  let active = false;
  const service = new PowerWakeService({
    keepAwake: (target) => {
      held.add(target);
      return () => {
        held.delete(target);
      };
    },
    hasActiveThread: () => active,
    nextScheduledRun: () => null,
    isIncumbentInstance: () => true,
    ...options,
  });
  const work = (busy: boolean): void => {
    // Set before the update is sent, so that a service asking `hasActiveThread` while handling it
    // sees the new state.
    active = busy;
    service.onThreadUpdate({ status: busy ? 'executing' : 'completed' });
  };
  return { service, held, work };
}

test('the computer stays awake while an agent works, over short gaps, and only when the user wants it', () => {
  const { service, held, work } = setUp();
  work(true);
  expect(held.size).toBe(0);
  // The thread was already busy, so switching on must take up running work without waiting for
  // another update.
  service.setEnabled(true);
  expect([...held]).toEqual(['sleep', 'blank-screen']);
  work(false);
  // A gap of 4 seconds stays below the 5 that release the hold further down. The 60 seconds after
  // it show that no release from the gap is still pending.
  vi.advanceTimersByTime(4_000);
  work(true);
  vi.advanceTimersByTime(60_000);
  expect(held.size).toBe(2);
  work(false);
  vi.advanceTimersByTime(5_000);
  expect(held.size).toBe(0);
  work(true);
  // Switching off lets go at once, although the thread is still busy.
  service.setEnabled(false);
  expect(held.size).toBe(0);
});

test('a planned run keeps it awake ahead of its time, but not for ever, and not from two instances', () => {
  // Counted from here the run is due at 100 s. The checks fall at 30 s with nothing held, at 60 s
  // with both held, and at 220 s, which is 120 s past the due time, with both released.
  const dueAt = Date.now() + 100_000;
  let incumbent = false;
  const { service, held } = setUp({ nextScheduledRun: () => dueAt, isIncumbentInstance: () => incumbent });
  service.setBackgroundPolicy(true, 60_000, 120_000);
  // Nothing tells the service about this change, so it has to ask again by itself as time passes.
  incumbent = true;
  vi.advanceTimersByTime(30_000);
  expect(held.size).toBe(0);
  vi.advanceTimersByTime(30_000);
  expect(held.size).toBe(2);
  vi.advanceTimersByTime(160_000);
  expect(held.size).toBe(0);
  service.setBackgroundPolicy(false, 0, 0);
  service.stop();
});

test('a retry keeps it awake when it is near and the user wants it, and no longer once it is over', () => {
  const { service, held } = setUp();
  service.setEnabled(true);
  service.updateRetryWakeWindow('far', Date.now() + 3_600_000);
  expect(held.size).toBe(0);
  service.updateRetryWakeWindow('near', Date.now() + 60_000);
  expect(held.size).toBe(2);
  service.setEnabled(false);
  expect(held.size).toBe(0);
  // The retry outlives the switch: its hold returns without a second `updateRetryWakeWindow`.
  service.setEnabled(true);
  expect(held.size).toBe(2);
  // `near` is now 6 seconds overdue. `far` would still be almost an hour away, yet it doesn't
  // count as scheduled.
  vi.advanceTimersByTime(66_000);
  expect(service.hasScheduledRetry()).toBe(false);
  vi.advanceTimersByTime(10_000);
  expect(held.size).toBe(0);
  service.updateRetryWakeWindow('next', Date.now() + 60_000);
  expect(held.size).toBe(2);
  service.stop();
  expect(held.size).toBe(0);
});

test('waking up catches up, also after a failure', async () => {
  const listeners: (() => void)[] = [];
  const listen = (listener: () => void) => {
    listeners.push(listener);
    return () => {
      listeners.splice(0);
    };
  };
  const onResume = vi.fn(async () => {
    throw new Error('offline');
  });
  const monitor = new PowerMonitorService({ power: { onResume: listen, onUnlock: listen }, onResume });
  monitor.start();
  // The second start does nothing while subscriptions exist, so there are two listeners, one for
  // resume and one for unlock, and not four.
  monitor.start();
  for (const wake of listeners) wake();
  // Both calls are counted without waiting, since the catch-up calls `onResume` before its first
  // pause; the rejections are caught and logged there.
  expect(onResume).toHaveBeenCalledTimes(2);
  monitor.stop();
  expect(listeners).toEqual([]);
});
