import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { createPower } from './power.ts';
import { SessionBus } from './session-bus.ts';
import { TestSessionBus } from './test-session-bus.ts';

test('tells of sleep and of an unlocked screen, and keeps the computer awake as long as asked', async () => {
  await using system = await TestSessionBus.start();
  await using desktop = await TestSessionBus.start();
  const login = await system.serve('org.freedesktop.login1', '/org/freedesktop/login1', {
    name: 'org.freedesktop.login1.Manager',
    signals: { PrepareForSleep: { args: { start: 'b' } } },
  });
  const held: unknown[] = [];
  const saver = await desktop.serve('org.freedesktop.ScreenSaver', '/org/freedesktop/ScreenSaver', {
    name: 'org.freedesktop.ScreenSaver',
    methods: {
      Inhibit: {
        in: { app: 's', reason: 's' },
        out: { cookie: 'u' },
        // `push` returns the new length, so the first call hands out cookie 1, which `UnInhibit`
        // must bring back below.
        handler: ({ app, reason }: Record<string, string>) => held.push(`${app}: ${reason}`),
      },
      UnInhibit: {
        in: { cookie: 'u' },
        handler: ({ cookie }: { cookie: number }) => {
          held.push(cookie);
        },
      },
    },
    signals: { ActiveChanged: { args: { active: 'b' } } },
  });
  // Stands for the real program: writes down its call, runs the command behind it, and then says that it has ended.
  const log = join(desktop.folder, 'inhibit');
  // `cat` needs its full path because `PATH` holds only the test folder. It runs until its input
  // closes, so `released` is written only after the lock is let go.
  writeFileSync(
    join(desktop.folder, 'systemd-inhibit'),
    `#!/bin/sh\necho "$*" > ${log}\n/bin/cat\necho released >> ${log}\n`,
  );
  chmodSync(join(desktop.folder, 'systemd-inhibit'), 0o700);

  const power = createPower({
    sessionBus: desktop.client(),
    systemBus: system.client(),
    appName: 'App',
    env: { PATH: desktop.folder },
  });
  const heard: string[] = [];
  power.onResume(() => heard.push('wakes'));
  power.onUnlock(() => heard.push('unlocked'));
  // The listeners and bus matches are set up here, so signals must be sent afterwards.
  await power.start();
  // True announces sleep and must raise nothing; false tells of waking. That is why one `wakes` is
  // expected from two signals.
  login.emit.PrepareForSleep?.(true);
  login.emit.PrepareForSleep?.(false);
  await expect.poll(() => heard).toEqual(['wakes']);
  saver.emit.ActiveChanged?.(true);
  saver.emit.ActiveChanged?.(false);
  await expect.poll(() => heard.slice(1)).toEqual(['unlocked']);

  const releases = [
    power.keepAwake('sleep', 'A thread is at work'),
    power.keepAwake('blank-screen', 'A thread is at work'),
  ];
  await expect.poll(() => held).toEqual(['App: A thread is at work']);
  // The program starts only after the delay in `preventSleep`, so the log does not exist at first.
  await expect
    .poll(() => existsSync(log) && readFileSync(log, 'utf8'))
    .toBe('--what=sleep:idle --who=App --why=A thread is at work --mode=block cat\n');
  for (const release of releases) release();
  await expect.poll(() => held).toEqual(['App: A thread is at work', 1]);
  await expect.poll(() => readFileSync(log, 'utf8')).toContain('released');

  rmSync(log);
  // With the first name gone, spawning it fails and `hold` moves on to the second.
  renameSync(join(desktop.folder, 'systemd-inhibit'), join(desktop.folder, 'elogind-inhibit'));
  const release = power.keepAwake('sleep', 'Another one is');
  await expect.poll(() => existsSync(log) && readFileSync(log, 'utf8')).toContain('Another one is');
  release();
  await expect.poll(() => readFileSync(log, 'utf8')).toContain('released');
});

test('tells whether the computer runs on its own battery', async () => {
  const supplies = mkdtempSync(join(tmpdir(), 'supplies-'));
  const power = createPower({
    sessionBus: new SessionBus({}),
    systemBus: new SessionBus({}),
    appName: 'App',
    supplies,
  });
  const set = (supply: string, facts: Record<string, string>) => {
    mkdirSync(join(supplies, supply), { recursive: true });
    for (const [fact, value] of Object.entries(facts)) writeFileSync(join(supplies, supply, fact), `${value}\n`);
  };
  // The mouse is both a battery and online, yet its `Device` scope must keep it out of either
  // question.
  set('mouse', { type: 'Battery', scope: 'Device', online: '1' });
  expect(power.isOnBattery()).toBe(false);
  // There is no `scope` file here; it reads as empty, so the supply counts as the computer's own.
  set('BAT0', { type: 'Battery' });
  expect(power.isOnBattery()).toBe(true);
  set('AC', { type: 'Mains', online: '1' });
  expect(power.isOnBattery()).toBe(false);
  // A folder that cannot be listed means no known battery.
  rmSync(supplies, { recursive: true });
  expect(power.isOnBattery()).toBe(false);
});

// The first path does not exist, the second leads through a file, so a failing spawn is met both
// as an event and as a thrown error.
test.each(['/nowhere', '/etc/passwd'])(
  'without buses and programs, as with the path %s, nothing fails',
  async (PATH) => {
    const power = createPower({
      sessionBus: new SessionBus({}),
      systemBus: new SessionBus({}),
      appName: 'App',
      env: { PATH },
    });
    await power.start();
    // Faked before `keepAwake` is called, so that its delay passes at once in `runAllTimers`.
    vi.useFakeTimers({ toFake: ['setTimeout'] });
    const releases = [power.keepAwake('sleep', 'Nothing'), power.keepAwake('blank-screen', 'Nothing')];
    vi.runAllTimers();
    vi.useRealTimers();
    // Releasing must also work where no lock was ever obtained.
    for (const release of releases) release();
  },
);
