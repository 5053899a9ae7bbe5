/*
 * Checks when a heartbeat is due, first on the time calculation alone and then on scheduler
 * instances that share a storage directory. The clock is a variable that the instances read, and
 * the test calls tick itself, so no timer is involved. Pings of all instances gather in one list,
 * and the later counts include the earlier ones.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { StorageEngine } from '../../storage/storage-engine.ts';
import { HeartbeatSchedulerService, mostRecentScheduledMoment } from './heartbeat-scheduler-service.ts';

const log = { dev: () => undefined, info: () => undefined, error: () => undefined };
/**
 * Months count from 0, so 5 is June. The date is built in local time, as the scheduler does it.
 */
const at = (day: number, hours: number, minutes = 0) => new Date(2026, 5, day, hours, minutes).getTime();

test('the latest time that has come is of today or of yesterday', () => {
  const times = ['08:00', '20:00', '9:30', '25:00'];
  expect([at(10, 7, 59), at(10, 8), at(10, 23)].map((now) => mostRecentScheduledMoment(times, now)?.at)).toEqual([
    at(9, 20),
    at(10, 8),
    at(10, 20),
  ]);
  expect(mostRecentScheduledMoment(['8:00'], at(10, 9))).toBeUndefined();
  // Summer time ends that night, and the evening before must not count as later than the first minutes of the day.
  vi.stubEnv('TZ', 'Europe/Berlin');
  onTestFinished(() => void vi.unstubAllEnvs());
  // This day has 25 hours. Taking 24 hours off its 23:30 would give 00:30 of the same day, which
  // is later than 00:15 and would win wrongly; the calendar day before gives 23:30.
  const night = new Date(2026, 9, 25, 0, 15).getTime();
  expect(mostRecentScheduledMoment(['00:15', '23:30'], night)?.at).toBe(night);
});

test('a heartbeat pings once at each of its times, in one of several instances, and tells of a failure', async () => {
  const root = mkdtempSync(join(tmpdir(), 'heartbeats-'));
  let now = at(10, 7);
  const pings: string[] = [];
  const instance = () =>
    new HeartbeatSchedulerService({
      storage: new StorageEngine({ root, log }),
      ping: async ({ name }) => {
        pings.push(name);
        if (name === 'Broken') throw new Error('Signed out');
      },
      isOwner: () => true,
      now: () => now,
      log,
    });
  const [one, other] = [instance(), instance()];
  const model = { harnessId: 'h', providerId: 'p', modelId: 'm', times: ['08:00', '20:00'], enabled: true };
  await one.create({ name: 'Morning', ...model });
  const broken = await one.create({ name: 'Broken', ...model, contextWindow: 1_000 });
  const off = await one.create({ name: 'Off', ...model, enabled: false });
  // At 07:00 the latest time is 20:00 of the day before, which creation marked as done, so nothing
  // is sent.
  await one.tick();
  expect([pings, one.hasHeartbeatOnTheClock()]).toEqual([[], true]);

  now = at(10, 8);
  // Ticks overlap within one instance and across two, and a new instance follows. The mark in the
  // shared file has to let just one of them send.
  await Promise.all([one.tick(), other.tick(), one.tick()]);
  await instance().tick();
  expect(pings.toSorted()).toEqual(['Broken', 'Morning']);
  expect((await other.list()).map(({ lastPing }) => lastPing)).toEqual([
    { at: now },
    { at: now, error: 'Signed out' },
    undefined,
  ]);

  // Switched on after its time: it begins with the next one.
  await other.update(off.id, { enabled: true });
  await other.delete(broken.id);
  await one.tick();
  now = at(10, 20, 5);
  await one.tick();
  expect(pings.slice(2).toSorted()).toEqual(['Morning', 'Off']);

  // Set back, or in another time zone, the clock comes to the same time once more.
  for (now of [at(10, 19), at(10, 20), at(11, 7)]) await one.tick();
  // At 19:00 the latest time is 08:00, which lies before the last firing at 20:05. At 20:00, and
  // at 07:00 the next day, the mark is the one already fired.
  expect(pings).toHaveLength(4);
  // One that ran far ahead holds up nothing.
  for (now of [at(11, 8) + 900 * 86_400_000, at(11, 8), at(11, 20)]) await one.tick();
  // Two heartbeats ping at three moments, 4 + 6 = 10. The second moment counts although the last
  // firing then lies about 900 days ahead.
  expect(pings).toHaveLength(10);
  await expect(one.update(broken.id, { enabled: false })).rejects.toThrow('Heartbeat not found');
  rmSync(root, { recursive: true, force: true });
});
