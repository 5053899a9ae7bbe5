/*
 * Exercises the service that decides whether the app lives on without its window. `setUp` builds
 * it around a fake shell and collaborators that record icons, notices, and calls to open or quit.
 * The tests then change the mode, the reason to stay or the updater status and read those records.
 * Each test stops its service at the end, and those about staying alive use real pauses measured
 * against a grace of 20 ms.
 */
import { mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { afterAll, expect, test, vi } from 'vitest';
import type { BackgroundMode } from '../../lib/types/app-config.ts';
import { FakeShell } from '../../shell/fake.ts';
import type { NotificationOptions } from '../../shell/notifications.ts';
import type { TrayContent } from '../../shell/tray.ts';
import { ALONE } from '../instances/test-instances.ts';
import { BackgroundLifecycleService, type BackgroundCollaborators } from './background-lifecycle-service.ts';
import type { ResidencyReason } from './background-work.ts';
import { createBootstrapState } from './boot-state.ts';
import type { BackgroundUpdaterStatus } from './tray-update-item.ts';

/**
 * One folder for the whole run, removed at the end. Each set-up makes its own root inside it, so
 * activation files of one test never reach another.
 */
const root = mkdtempSync(join(tmpdir(), 'background-'));
afterAll(() => rmSync(root, { recursive: true, force: true }));

/**
 * Starts a service with an open window. `options` are spread last, so a test can replace any
 * collaborator, the recording ones included.
 */
async function setUp({
  mode = 'scheduled',
  panel = true,
  ...options
}: { mode?: BackgroundMode; panel?: boolean } & Partial<BackgroundCollaborators> = {}) {
  const home = mkdtempSync(join(root, 'root-'));
  const shell = new FakeShell();
  await shell.app.start();
  const state = createBootstrapState();
  const window = shell.windows.create({ url: 'file:///app/pages/index.html', width: 1, height: 1 });
  state.mainWindow = window;
  // The result hands out these same arrays, so a test that took them apart still sees what is
  // added later.
  const seen = { trays: [] as TrayContent[], notices: [] as NotificationOptions[], done: [] as string[] };
  // The service asks for this through `residencyReason`. Changing it tells the service nothing,
  // which is why tests call `evaluateResidency` after clearing it.
  let reason: ResidencyReason | null = null;
  const config = { backgroundMode: mode, backgroundWakeLeadMs: 0, launchAtLogin: true };
  const service = new BackgroundLifecycleService({
    root: home,
    state,
    storage: { getConfig: async () => config },
    windows: shell.windows,
    createTray: (content) => {
      // Updates are written onto this copy and `destroy` takes it out of the list. So `trays[0]`
      // is the icon as it looks now, and the length counts the icons that exist now, not those
      // ever made.
      const tray = { ...content };
      seen.trays.push(tray);
      return {
        isShown: () => panel,
        update: (change) => Object.assign(tray, change),
        destroy: () => {
          seen.trays.splice(seen.trays.indexOf(tray), 1);
        },
      };
    },
    trayArt: join(import.meta.dirname, '../../pages/public/tray'),
    notifications: { show: async (notice) => seen.notices.push(notice) > 0 },
    openWindow: () => seen.done.push('opened'),
    openSettings: () => {},
    restartItems: [],
    quitApp: () => seen.done.push('quit'),
    computeAttention: async () => false,
    countWorkingThreads: async () => 0,
    hasUpcomingWork: () => false,
    residencyReason: () => reason,
    persistWindowState: async () => {},
    newInstance() {},
    releaseWindowServices() {},
    instances: ALONE,
    drainGraceMs: 20,
    ...options,
  });
  state.backgroundLifecycle = service;
  // A window closed by `park` reaches the service the same way as one closed by hand.
  window.onClosed(() => service.windowClosed());
  await service.start();
  return {
    home,
    service,
    state,
    window,
    config,
    ...seen,
    setReason: (next: ResidencyReason | null) => {
      reason = next;
    },
  };
}

// The columns are the mode, whether a panel shows the icon, the number of icons and whether
// closing the window parks the app. Without a panel the icon is still created, but only `always`
// parks.
test.each([
  ['off', true, 0, false],
  ['scheduled', true, 1, true],
  ['scheduled', false, 1, false],
  ['always', false, 1, true],
] as const)('mode %s, panel %s', async (mode, panel, trays, parks) => {
  const logins: boolean[] = [];
  const life = await setUp({
    mode,
    panel,
    setLoginItem: async (enabled) => {
      logins.push(enabled);
    },
  });
  expect([life.trays.length, life.service.shouldPark()]).toEqual([trays, parks]);
  life.service.applyConfig({ ...life.config, backgroundMode: 'off' });
  expect([life.trays.length, life.service.shouldPark()]).toEqual([0, false]);
  // The configuration asks for a start at sign-in throughout, yet `off` overrides it with `false`.
  // Going from `off` to `off` makes no second call, so that row has one entry and the others have
  // two.
  expect(logins).toEqual(mode === 'off' ? [false] : [true, false]);
  life.service.stop();
});

test('whoever changes the start at sign-in hears that it failed, and why', async () => {
  const { service, config, notices } = await setUp({
    setLoginItem: () => Promise.reject(new Error("EROFS: read-only file system, open '/home/ada/app.desktop'")),
  });
  expect(config.launchAtLogin).toBe(true);
  // Setting the login item fails from the start on, but neither the start nor this unrelated
  // change may cause a notice. Only the next call changes `launchAtLogin`, so the notice must say
  // that the app still starts.
  service.applyConfig({ ...config, backgroundWakeLeadMs: 1 });
  service.applyConfig({ ...config, launchAtLogin: false });
  await vi.waitFor(() => expect(notices).toHaveLength(1));
  expect(notices).toMatchObject([
    { title: 'Reroruv still starts when you sign in', body: expect.stringContaining('/home/ada/app.desktop') },
  ]);
  service.stop();
});

test('a launch that another program steers shows no icon', async () => {
  // With the same mode and panel but without `optedOut`, the table above expects one icon and
  // parking.
  const { service, trays } = await setUp({ optedOut: true });
  expect([trays.length, service.shouldPark()]).toEqual([0, false]);
  service.stop();
});

test('a parked app stays as long as there is work, and quits when that runs out', async () => {
  const releaseWindowServices = vi.fn();
  const { service, state, window, notices, done, setReason } = await setUp({ releaseWindowServices });
  setReason('thread-running');
  await service.park();
  expect([
    window.isDestroyed(),
    state.parkingForBackground,
    notices.length,
    releaseWindowServices.mock.calls.length,
  ]).toEqual([true, false, 1, 1]);
  // Twice the grace passes while a thread runs, and the app must still be there.
  await pause(40);
  setReason(null);
  service.evaluateResidency();
  // Work that turns up within the grace, here right after the evaluation that found none, must
  // keep the app from quitting when the 20 ms are over.
  setReason('run-due');
  await pause(40);
  expect(done).toEqual([]);
  setReason(null);
  service.evaluateResidency();
  await vi.waitFor(() => expect(done).toEqual(['quit']));
  service.stop();
});

test('the notice of the first time says how long the app stays, and does not come before it ends at once', async () => {
  // Every call sets up anew, so each park is a first one. The service is stopped straight after,
  // before the grace can end in a quit, and only the first sentence of the notice is kept.
  const told = async (mode: BackgroundMode, reason: ResidencyReason | null) => {
    const { service, notices, setReason } = await setUp({ mode });
    setReason(reason);
    await service.park();
    service.stop();
    return notices.map(({ body }) => body?.split('. ')[0]);
  };
  // In `scheduled` mode with no reason to stay the app is about to quit, so a notice that it stays
  // would be untrue.
  expect([
    await told('scheduled', null),
    await told('scheduled', 'thread-running'),
    await told('scheduled', 'schedule-armed'),
    await told('always', null),
  ]).toEqual([
    [],
    ['It stays in the tray until its work is done'],
    ['It stays in the tray so your schedules keep firing'],
    ['It stays in the tray until you quit it'],
  ]);
});

test('where no panel shows the icon, the notice is the way back', async () => {
  const { service, notices, done } = await setUp({ mode: 'always', panel: false });
  await service.park();
  // A click on the notice itself arrives as `default`, its button as `quit`.
  notices[0]?.onAction?.('default');
  notices[0]?.onAction?.('quit');
  expect(done).toEqual(['opened', 'quit']);
  // In `always` mode the end of the grace must add no quit of its own, so the count stays at two.
  await pause(40);
  expect(done.length).toBe(2);
  service.stop();
});

test('an extra instance goes on without its window only behind an icon: the next start shows another one', async () => {
  const parks = [];
  // A first instance in `always` mode parks without a panel as well. An extra one must not, since
  // nothing would lead back to it.
  for (const panel of [true, false]) {
    const { service } = await setUp({ mode: 'always', panel, isExtra: true });
    parks.push(service.shouldPark());
    service.stop();
  }
  expect(parks).toEqual([true, false]);
});

test('a desktop that does not answer a notice keeps no window open', async () => {
  const { service, window } = await setUp({ notifications: { show: () => new Promise(() => {}) } });
  // Not awaited, because the notice never settles and `park` may wait for it. The window has to
  // close regardless.
  void service.park();
  await vi.waitFor(() => expect(window.isDestroyed()).toBe(true));
  service.stop();
});

test('the icon tells how many threads are at work and that one needs its user; a late answer changes nothing', async () => {
  // Each call of `computeAttention` takes the next promise, which lets the test settle them out of
  // order.
  const answers = [Promise.withResolvers<boolean>(), Promise.withResolvers<boolean>()];
  let asked = 0;
  let count = 1;
  const { service, trays } = await setUp({
    computeAttention: async () => (await answers[asked++]?.promise) ?? false,
    countWorkingThreads: async () => count,
  });
  await service.refreshWorkingCount();
  const [figure] = trays[0]?.icon ?? [];
  expect([figure?.width, trays[0]?.tooltip]).toEqual([22, 'Reroruv is working 1 thread']);
  const refreshes = [service.refreshAttention(), service.refreshAttention()];
  // The newer question is answered first, with `true`. The older `false` that follows must be
  // dropped, or the tooltip below would lose its mention of attention.
  answers[1]?.resolve(true);
  await refreshes[1];
  answers[0]?.resolve(false);
  await refreshes[0];
  count = 3;
  await service.refreshWorkingCount();
  expect(trays[0]?.tooltip).toBe('Reroruv is working 3 threads, and one needs your attention');
  // `figure` was taken while nobody was needed, so the picture itself must differ now, not just
  // the tooltip.
  expect(trays[0]?.icon[0]).not.toEqual(figure);
  service.stop();
});

test('another instance shows no icon until it takes over, and can ask for the window', async () => {
  // Both kinds of listener land in one list, so the takeover below announces itself through each
  // of them.
  const listeners: (() => void)[] = [];
  let incumbent = false;
  const listen = (listener: () => void) => {
    listeners.push(listener);
    return () => {};
  };
  const life = await setUp({
    instances: {
      isIncumbentInstance: () => incumbent,
      incumbentPid: () => 41,
      onLiveInstanceSetChanged: listen,
      onOwnershipChanged: listen,
    },
  });
  expect([life.trays.length, await life.service.requestOwnerActivation()]).toEqual([0, true]);
  const folder = join(life.home, 'background/activation');
  // The name puts the instance that is asked first and the one that asks second.
  expect(readdirSync(folder)).toEqual([`41-${process.pid}.json`]);
  incumbent = true;
  listeners.forEach((changed) => changed());
  expect(life.trays.length).toBe(1);
  // `createdAt` lies far beyond the 60 seconds a request lasts, but age only counts for requests
  // to others. One addressed to this process still opens the window.
  writeFileSync(join(folder, `${process.pid}-41.json`), JSON.stringify({ requesterPid: 41, createdAt: 1 }));
  await vi.waitFor(() => expect(life.done).toEqual(['opened']));
  // The request to 41 stays: it belongs to another process and is still fresh.
  expect(readdirSync(folder)).toEqual([`41-${process.pid}.json`]);
  life.service.stop();
});

test('the menu follows an update that was asked for there', async () => {
  const { service, trays, notices } = await setUp();
  let changed: (status: BackgroundUpdaterStatus) => void = () => {};
  // Looks the line up anew each time, since the menu is replaced as the status changes.
  const line = () => trays[0]?.menu[3];
  // No updater is set yet, so the line has nothing to click.
  expect(line()).toEqual({ label: 'Check for Updates' });
  const idle = { state: 'idle', canAutoUpdate: true, currentVersion: '1.2.3' } as const;
  service.setUpdater({
    updateInBackground: async () => {},
    status: () => idle,
    onStatusChange: (listener) => {
      changed = listener;
      return () => {};
    },
  });
  // Nobody asked for this download in the menu, so it changes the line but must not lead to a
  // notice.
  changed({ ...idle, state: 'downloading', downloadProgress: 42 });
  expect(line()).toEqual({ label: 'Downloading Update… 42%' });
  changed({ ...idle, state: 'downloaded', availableVersion: '1.2.4' });
  const ready = line();
  expect(ready).toMatchObject({ label: 'Restart to Update' });
  if (typeof ready === 'object') ready.click?.();
  changed({ ...idle, availableVersion: '1.2.4' });
  expect(notices).toEqual([]);
  // A download that is blocked can't be offered for a restart: the line goes back to the check,
  // and the reason becomes the first of the notices below.
  changed({ ...idle, state: 'downloaded', blockedReason: 'It failed before.' });
  expect(line()).toMatchObject({ label: 'Check for Updates', click: expect.any(Function) });
  changed(idle);
  const item = line();
  if (typeof item === 'object') item.click?.();
  // The line changes on the click alone, before the updater reports any status.
  expect(line()).toEqual({ label: 'Checking for Updates…' });
  // Back to idle without an available version, a check asked for here ends in the notice that the
  // app is up to date.
  changed(idle);
  // A download that was asked for here may end without a window, too.
  if (typeof item === 'object') item.click?.();
  changed({ ...idle, state: 'downloading', availableVersion: '1.2.4' });
  changed({ ...idle, state: 'error', availableVersion: '1.2.4', errorMessage: 'The disk is full.' });
  expect(notices).toMatchObject([
    { title: 'The update was not installed', body: 'It failed before.' },
    { title: 'Reroruv is up to date', body: 'You are on the latest version (1.2.3).' },
    { title: 'The update was not installed', body: 'The disk is full.' },
  ]);
  service.stop();
});
