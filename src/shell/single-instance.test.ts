/*
 * These tests put several SingleInstance objects into one process, and each object stands for a
 * process of its own. That works because each takes the lock through its own database connection
 * and speaks to the holder over a real socket. The tests cover who becomes first, what a later
 * launch is told, and when the place is handed over. The objects share one process id, so an
 * expected message can be built from `process.pid`. Each test keeps to subfolders of its own under
 * one temporary folder.
 */
import { once } from 'node:events';
import { mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { createConnection } from 'node:net';
import { hostname, tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, expect, test } from 'vitest';
import type { Launch } from './app.ts';
import { screensOf } from './display.ts';
import { SingleInstance } from './single-instance.ts';

const folder = mkdtempSync(join(tmpdir(), 'instance-'));
// This removes the shared parent as well. The next test can still use it, because `request`
// creates the missing folders again.
afterEach(() => rmSync(folder, { recursive: true, force: true }));

// The 120 letters push the socket's path over the limit of 107 bytes, so on Linux both sides reach
// it through `/proc/self/fd`. The short name uses the plain path.
test.each([
  ['short', 'p'],
  ['long', 'x'.repeat(120)],
])(
  'with a %s path a second launch reaches the first process, whose place is free once it has ended',
  async (_length, name) => {
    const profile = join(folder, name);
    const first = new SingleInstance(profile);
    const second = new SingleInstance(profile);
    const launches: Launch[] = [];
    first.onLaunch((launch) => launches.push(launch));
    const launch = { argv: ['app', '/tmp/a b.txt'], cwd: '/home/é' };

    expect(await first.request({ argv: [], cwd: '/' })).toBe(true);
    expect(statSync(join(profile, 'instance')).mode & 0o777).toBe(0o700);
    expect(statSync(join(profile, 'instance/socket')).mode & 0o777).toBe(0o600);
    expect(await second.request(launch)).toBe(false);
    expect(launches).toEqual([launch]);

    first.release();
    // What a crash leaves behind.
    rmSync(join(profile, 'instance/socket'), { force: true });
    // A plain file now stands where the socket belongs. Listening there would fail if `request`
    // didn't remove it first. The lock is free, so the leftover doesn't count as a running
    // process.
    writeFileSync(join(profile, 'instance/socket'), '');
    expect(await second.request(launch)).toBe(true);
    second.release();
  },
);

// The first request has no `hasDisplay`, which marks its holder as unseen. A launch without a
// display is simply passed on to it. One with a display gets "stays" while `makeWay` refuses,
// which turns into the error, and "leaves" once it agrees.
test('a process that nobody sees makes way for one with a display, or says how to end it', async () => {
  const unseen = new SingleInstance(join(folder, 'unseen'));
  const seen = new SingleInstance(join(folder, 'unseen'));
  const launch = { argv: [], cwd: '/' };
  await unseen.request(launch);
  expect(await seen.request(launch)).toBe(false);
  await expect(seen.request({ ...launch, hasDisplay: true })).rejects.toThrow(`kill ${process.pid}`);
  unseen.makeWay = () => {
    // `makeWay` has to answer at once, so the release comes in a later turn. Meanwhile the other
    // side tries the lock every 50 ms until it is free.
    setTimeout(() => unseen.release());
    return true;
  };
  expect(await seen.request({ ...launch, hasDisplay: true })).toBe(true);
  seen.release();
});

test('a launch while the first process ends takes its place', async () => {
  const ending = new SingleInstance(join(folder, 'ending'));
  const next = new SingleInstance(join(folder, 'ending'));
  const launch = { argv: [], cwd: '/', hasDisplay: true };
  await ending.request(launch);
  // A timer object is truthy, so this answers true and still releases later. Here the holder has a
  // display, so it is `makeWay` alone that decides for "leaves".
  ending.makeWay = () => Boolean(setTimeout(() => ending.release()));
  expect(await next.request(launch)).toBe(true);
  next.release();
});

test('a launch in another session of its user reaches the window there, and says where that is', async () => {
  const first = new SingleInstance(join(folder, 'desk'), [':0', 'wayland-0']);
  await first.request({ argv: [], cwd: '/', hasDisplay: true });
  const launches: Launch[] = [];
  first.onLaunch((launch) => launches.push(launch));
  const start = (DISPLAY?: string, WAYLAND_DISPLAY?: string) =>
    new SingleInstance(join(folder, 'desk')).request({
      argv: [],
      cwd: '/',
      hasDisplay: true,
      screens: screensOf({ DISPLAY, WAYLAND_DISPLAY }),
    });
  // One shared screen is enough: ":0.0" matches display ":0", ":9" comes with the same
  // "wayland-0", and a launch that names no screen counts as near.
  for (const seen of [start(':0.0'), start(':9', 'wayland-0'), start()]) expect(await seen).toBe(false);
  await expect(start(':10')).rejects.toThrow(`its window is there. Quit it there, or with "kill ${process.pid}"`);
  // The refused launch from ":10" is among the four. The first process raises the launch even when
  // it answers "elsewhere".
  expect(launches).toHaveLength(4);
  first.release();
});

test('a launch on another machine with the same home folder names the one where the window is', async () => {
  const first = new SingleInstance(join(folder, 'home'));
  await first.request({ argv: [], cwd: '/' });
  const instance = join(folder, 'home/instance');
  expect(readFileSync(join(instance, 'machine'), 'utf8')).toBe(hostname());
  writeFileSync(join(instance, 'machine'), 'lab-12');
  // Without the socket the question fails at once, as it would from another machine. The foreign
  // name in the file then ends the wait before its five seconds are over.
  rmSync(join(instance, 'socket'));
  await expect(new SingleInstance(join(folder, 'home')).request({ argv: [], cwd: '/' })).rejects.toThrow(
    'It already runs on lab-12',
  );
  first.release();
});

test('an extra instance on another machine keeps the first one of this machine from the same data', async () => {
  const [slot, own] = [join(folder, 'slot-1'), join(folder, 'own')];
  const launch = { argv: [], cwd: '/' };
  const extra = new SingleInstance(slot);
  // `slot-2` is never created. A sibling without a machine file is passed over.
  const first = new SingleInstance(own, undefined, [slot, join(folder, 'slot-2')]);
  await extra.request(launch);
  // The machine may have got another name since.
  for (const name of [hostname(), 'lab-12']) {
    writeFileSync(join(slot, 'instance/machine'), name);
    // With this machine's own name the sibling is skipped straight away. With "lab-12" it is
    // skipped because its socket answers here, which proves that it runs on this machine.
    expect(await first.request(launch)).toBe(true);
    // Without this the second round would check nothing, since `request` answers true at once
    // while it holds the lock.
    first.release();
  }
  rmSync(join(slot, 'instance/socket'));
  // The name is foreign, nothing listens here and the lock is held, so the sibling must be running
  // elsewhere. `first` gives up its own lock before it throws, so the request further down runs
  // the whole check again.
  await expect(first.request(launch)).rejects.toThrow('It already runs on lab-12');
  extra.release();
  // The file still says "lab-12", but the lock can now be taken, so nobody is at work there.
  expect(await first.request(launch)).toBe(true);
  first.release();
});

test('a launch that does not wait for its answer harms nobody', async () => {
  const first = new SingleInstance(join(folder, 'hasty'));
  await first.request({ argv: [], cwd: '/' });
  const heard = new Promise((resolve) => first.onLaunch(resolve));
  const hasty = createConnection(join(folder, 'hasty/instance/socket'));
  // The socket is destroyed as soon as the question is written. The launch arrives whole, but the
  // answer has nowhere to go. Without the error listener in `#receive`, that failure would end the
  // process.
  hasty.end(JSON.stringify({ argv: ['app'], cwd: '/' }), () => hasty.destroy());
  await once(hasty, 'close');
  await heard;
  // The failed answer shows in the next turn of the event loop.
  await new Promise(setImmediate);
  expect(await new SingleInstance(join(folder, 'hasty')).request({ argv: [], cwd: '/' })).toBe(false);
  first.release();
});

// The losers may ask before the winner listens. They try again every 50 ms, so they end with false
// and not with an error.
test('of many processes that start at once exactly one is the first', async () => {
  const all = Array.from({ length: 8 }, () => new SingleInstance(join(folder, 'race')));
  const first = await Promise.all(all.map((each) => each.request({ argv: [], cwd: '/' })));
  expect(first.filter(Boolean)).toHaveLength(1);
  // For the seven that hold neither lock nor server this does nothing.
  for (const each of all) each.release();
});
