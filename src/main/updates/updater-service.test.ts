/*
 * Tests the updater service with a scripted update client, real storage in a temporary folder and
 * a local HTTP server that hands out the payload. A test launches the service, steers the client
 * and the variables for work, presence and the editor, and then looks at the status, the recorded
 * installs and the stored records. Each launch puts a new client into the shared variable, so a
 * feed or an obstacle must be set after it. Storage outlives a launch, so a second launch within
 * one test stands for the next start of the app. Reports are followed in the background, and most
 * results are therefore polled for.
 */
import { createHash } from 'node:crypto';
import { mkdtempSync, rmSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { once } from 'node:events';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import type { Work } from '../../lib/types/work.ts';
import { StorageEngine } from '../storage/storage-engine.ts';
import { consumeBackgroundRelaunchMarker, markBackgroundRelaunch } from './background-relaunch.ts';
import { InstallRecords } from './install-records.ts';
import type { UpdateClient, UpdateReport } from './update-client.ts';
import type { UpdateInfo } from './update-files.ts';
import { UpdaterService } from './updater-service.ts';

/**
 * The server's answer, the hash and the size all come from this one text. It is plain ASCII, so
 * its length of 13 is also its size in bytes.
 */
const PAYLOAD = 'a new version';
const sha512 = createHash('sha512').update(PAYLOAD).digest('base64');

/**
 * Versions differ in name only: 2.0.0 gives reroruv-2.0.0.zip, with the same hash and size as any
 * other.
 */
function release(version: string): UpdateInfo {
  const file = { url: `reroruv-${version}.zip`, sha512, size: PAYLOAD.length };
  return { version, files: [file], path: file.url, sha512, releaseName: null, releaseDate: '' };
}

/** Does what a system's own update mechanism does, on cue. */
class ScriptedClient implements UpdateClient {
  readonly canUpdate = true;
  nightly = false;
  /**
   * Set by the constructor of UpdaterService; a report made before that goes nowhere.
   */
  onReport: ((report: UpdateReport) => void) | undefined;
  /**
   * Tests replace this to offer another version, to reject, or to leave the check hanging. The
   * default is newer than the 1.0.0 that launch() runs.
   */
  feed: () => UpdateInfo | Promise<UpdateInfo> = () => release('2.0.0');
  readonly installs: { silent: boolean; relaunch: boolean }[] = [];
  transfers = 0;
  installsOnQuit = false;
  obstacle: string | undefined;
  #offered: UpdateInfo | undefined;

  /**
   * A feed that rejects makes the whole check reject after 'checking' was reported, so the service
   * has to find its way back from that state.
   */
  async check(): Promise<void> {
    this.onReport?.({ kind: 'checking' });
    this.#offered = await this.feed();
    this.onReport?.({ kind: 'available', info: this.#offered });
  }

  /**
   * Reports what the last check offered. The bytes themselves were fetched by the service before
   * it calls this.
   */
  async download(): Promise<void> {
    if (this.#offered) this.onReport?.({ kind: 'downloaded', info: this.#offered });
  }

  /**
   * Only notes the call. The process stays alive, which lets the tests count installs and also
   * play an app that fails to quit.
   */
  quitAndInstall(options: { silent: boolean; relaunch: boolean }): void {
    this.installs.push(options);
  }

  async findObstacle(): Promise<string | undefined> {
    return this.obstacle;
  }

  /**
   * Rejects while there is an obstacle, so installsOnQuit stays as it was and the service learns
   * the reason from the error.
   */
  async installOnQuit(): Promise<void> {
    if (this.obstacle !== undefined) throw new Error(this.obstacle);
    this.installsOnQuit = true;
  }

  abandonInstall(): void {
    this.installsOnQuit = false;
  }

  async transferAgain(): Promise<void> {
    this.transfers += 1;
  }

  /**
   * Stands for an error that comes from the client outside any call, as one after the hand-over
   * does.
   */
  fail(message: string, code?: number): void {
    this.onReport?.({ kind: 'error', error: Object.assign(new Error(message), { code }) });
  }
}

const server = createServer((_request, response) => response.end(PAYLOAD));
let root: string;
let storage: StorageEngine;
let records: InstallRecords;
let client: ScriptedClient;
let work: Work[];
let isEditorOpen: boolean;
let present: boolean;
/**
 * beforeEach does not renew this one; the test that sets it puts it back to false within each
 * round.
 */
let isRunNear = false;
let announced: Work[][];
let dropped: boolean[];

beforeAll(async () => {
  // Port 0 lets the system choose a free port. Its number is known only once the server listens,
  // and launch() needs it for the download address.
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
});
afterAll(() => server.close());
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'reroruv-updater-'));
  storage = new StorageEngine({ root });
  records = new InstallRecords(storage);
  [work, isEditorOpen, present, announced, dropped] = [[], false, false, [], []];
  // Vitest runs a function returned from beforeEach after the test, so each folder goes away with
  // the test that used it.
  return () => rmSync(root, { recursive: true, force: true });
});

/** The app as it starts in a version. */
function launch(currentVersion = '1.0.0', watchdogMs = 60_000): UpdaterService {
  client = new ScriptedClient();
  const updater = new UpdaterService({
    storage,
    client,
    currentVersion,
    shippedBuild: true,
    releases: {
      downloads: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
      describe: async () => null,
    },
    cache: { cacheDir: join(root, 'cache'), pendingDir: join(root, 'cache/pending') },
    platform: 'darwin',
    arch: 'x64',
    checkTimeoutMs: 200,
    work: { list: async () => work, settleUnverified: async () => 0 },
    isStarting: () => false,
    // These are functions over the shared variables, so a test can change an answer while the
    // service is running.
    isEditorOpen: () => isEditorOpen,
    announceWaiting: (waiting) => announced.push(waiting),
    hasOpenWindow: () => present,
    isPersonPresent: () => present,
    isRunNear: () => isRunNear,
    markBackgroundRelaunch: () => markBackgroundRelaunch(root),
    purgeStaging: async (dropPendingPayload) => void dropped.push(dropPendingPayload),
    delays: { pollMs: 20, watchdogMs, transferMs: [10, 10] },
  });
  // The service is handed back without start(): recovery and the first check run only in tests
  // that call it.
  return updater;
}

/**
 * Polling is needed because checkForUpdates() can return while the download that it set off is
 * still going on.
 */
const until = (updater: UpdaterService) => expect.poll(() => updater.status);

const AGENT: Work = { kind: 'agent', name: 'Round the totals', endsWith: 'app' };
const VIM: Work = { kind: 'command', name: 'vim notes.txt', endsWith: 'window' };

test('an update waits for work and installs when that ends; a forced one leaves that to the quit', async () => {
  for (const forced of [false, true]) {
    // The third piece of work ends with nothing, so it is neither announced nor listed as a
    // blocker below.
    work = [AGENT, VIM, { ...AGENT, endsWith: 'nothing' }];
    const updater = launch();
    await updater.checkForUpdates();
    await until(updater).toMatchObject({ state: 'waiting', availableVersion: '2.0.0', downloadProgress: 100 });
    expect(announced.at(-1)).toEqual([AGENT, VIM]);
    expect(await updater.blockers()).toEqual({ version: '2.0.0', asked: false, work: [AGENT, VIM] });
    expect(client.installs).toEqual([]);
    if (forced) {
      updater.forceInstall();
    } else {
      // One of two ends first: the announcement shrinks to the one that is left, and the install
      // still waits for that.
      work = [VIM];
      await expect.poll(() => announced.at(-1)).toEqual([VIM]);
      work = [];
    }
    await expect.poll(() => client.installs).toEqual([{ silent: false, relaunch: false }]);
    await updater.stop();
  }
});

test('an update that nobody asked for waits until the person leaves, installs it or quits', async () => {
  for (const way of ['leaves', 'has its run begun', 'installs', 'asks at the icon', 'quits'] as const) {
    // Right before a run it waits, too, whoever is there.
    isRunNear = way === 'has its run begun';
    // Before a run nobody is there, so the nearness of the run alone holds the update. In the
    // other four rounds the person does.
    [work, present] = [[AGENT], !isRunNear];
    const updater = launch();
    // Also one that was looked for from the menu of the icon.
    await (way === 'asks at the icon' ? updater.updateInBackground() : updater.checkForUpdates());
    await until(updater).toMatchObject({ state: 'waiting' });
    work = [];
    await until(updater).toMatchObject({ state: 'downloaded', availableVersion: '2.0.0' });
    // Several looks later the app is still there.
    await pause(100);
    // With pollMs at 20, the pause of 100 ms leaves room for about five looks.
    expect(client.installs).toEqual([]);
    if (way === 'leaves') present = false;
    isRunNear = false;
    if (way === 'installs') await updater.retryInstall();
    // The first call found nothing loaded and started a check. This second one finds the state
    // 'downloaded' without a blocked reason, and so counts as approval.
    if (way === 'asks at the icon') await updater.updateInBackground();
    if (way !== 'quits') await expect.poll(() => client.installs.length).toBe(1);
    await updater.stop();
    expect(client.installsOnQuit).toBe(true);
    // The dispatch stays on record after the stop, so that the next start can tell whether 2.0.0
    // really came.
    expect([await records.dispatch(), await records.pendingInstall()]).toMatchObject([{ version: '2.0.0' }, undefined]);
  }
  // One that is withdrawn meanwhile is not installed by the next quit.
  for (const state of ['downloaded', 'waiting'] as const) {
    // The rounds above left a dispatch behind; without this the null expected at the end would
    // prove nothing.
    await records.clearDispatch();
    // The person is still present from the last round, which is what keeps the update without work
    // at 'downloaded'.
    work = state === 'waiting' ? [AGENT] : [];
    const updater = launch();
    await updater.checkForUpdates();
    await until(updater).toMatchObject({ state });
    // A failed check is no withdrawal, so the state from before it has to come back.
    client.feed = () => Promise.reject(new Error('Offline'));
    await updater.checkForUpdates();
    await until(updater).toMatchObject({ state, availableVersion: '2.0.0' });
    // The feed now names the running version itself. That is not newer, so the offer is withdrawn
    // and the quit has nothing to install.
    client.feed = () => release('1.0.0');
    await updater.checkForUpdates();
    await updater.stop();
    expect([client.installsOnQuit, await records.dispatch()]).toEqual([false, null]);
  }
});

test('an update that a quit would not install says why, also after the agents have ended', async () => {
  [work, present] = [[AGENT], true];
  const updater = launch();
  // The obstacle appears only during the download. Set earlier, it would already stop the service
  // before loading, and the state would stay 'available'.
  client.download = async () => {
    client.obstacle = 'the disk is full';
    client.onReport?.({ kind: 'downloaded', info: release('2.0.0') });
  };
  await updater.checkForUpdates();
  await until(updater).toMatchObject({ state: 'waiting' });
  work = [];
  const blockedReason = "It can't be installed yet: the disk is full";
  await until(updater).toMatchObject({ state: 'downloaded', blockedReason });
  await updater.stop();
});

test('nothing is loaded for a place that can’t be written, until it can', async () => {
  const updater = launch();
  client.obstacle = '/opt can’t be written';
  await updater.checkForUpdates();
  await until(updater).toMatchObject({ state: 'available', blockedReason: client.obstacle });
  client.obstacle = undefined;
  // No new check is needed, since the service still holds the offered update.
  await updater.downloadUpdate();
  await expect.poll(() => client.installs.length).toBe(1);
  await updater.stop();
});

test('an open editor holds an update until the user installs it', async () => {
  isEditorOpen = true;
  const updater = launch();
  await updater.checkForUpdates();
  await until(updater).toMatchObject({
    state: 'downloaded',
    blockedReason: 'IDE Mode is open. Restart to install when you have finished editing.',
  });
  // The user's own request counts as approval and gets past the open editor.
  await updater.retryInstall();
  expect(client.installs).toHaveLength(1);
  await updater.stop();
});

test('a declined close leaves the install to the next quit, and the next start counts no failure', async () => {
  const updater = launch();
  await updater.checkForUpdates();
  await expect.poll(() => client.installs.length).toBe(1);
  updater.installs.declined();
  expect(updater.status).toMatchObject({ state: 'downloaded', downloadProgress: 100 });
  expect(client.installsOnQuit).toBe(true);
  await updater.stop();
  // Starting as 2.0.0 on the same storage plays the quit that did install. The dispatch then
  // matches the running version and is cleared without a failure.
  const renewed = launch('2.0.0');
  renewed.start();
  await expect.poll(() => records.dispatch()).toBe(null);
  await renewed.stop();
  expect([await records.pendingInstall(), await records.failure()]).toEqual([undefined, null]);
});

test('an install that did not happen is not tried again by itself, and its file goes after the third time', async () => {
  for (const attempts of [1, 2, 3]) {
    // Written by hand as if the last run had handed over 2.0.0. As the app then starts as 1.0.0,
    // that install counts as failed.
    await records.keepDispatch({ version: '2.0.0', dispatchedAt: Date.now() });
    const updater = launch();
    updater.start();
    // After the first and second failure the update is still loaded and then held. After the third
    // its file is dropped, and it remains an offer that is not loaded.
    const state = attempts < 3 ? 'downloaded' : 'available';
    await until(updater).toMatchObject({ state, blockedReason: expect.stringContaining('2.0.0 has failed') });
    expect(client.installs).toEqual([]);
    expect(dropped.at(-1)).toBe(attempts === 3);
    await updater.stop();
    expect(await records.failure()).toMatchObject({ version: '2.0.0', attempts });
  }
  // A newer version is another matter.
  const updater = launch();
  // Failures belong to a version: the three of 2.0.0 do not hold back 2.0.1.
  client.feed = () => release('2.0.1');
  updater.start();
  await expect.poll(() => client.installs.length).toBe(1);
  await updater.stop();
  const renewed = launch('2.0.1');
  client.feed = () => release('2.0.1');
  renewed.start();
  await expect.poll(() => records.dispatch()).toBeNull();
  await renewed.stop();
  expect([await records.failure(), await records.cachedUpdate()]).toEqual([null, null]);
});

test('a version that the person went back from is installed again only when they ask for it', async () => {
  const newer = launch('2.0.0');
  newer.start();
  // The stop must wait until 2.0.0 is on record as the newest version run, or the older start
  // would not look like a step back.
  await expect.poll(() => records.newestRun()).toBe('2.0.0');
  await newer.stop();
  const older = launch();
  older.start();
  await until(older).toMatchObject({ state: 'available', blockedReason: expect.stringContaining('back from 2.0.0') });
  await older.downloadUpdate();
  await until(older).toMatchObject({ state: 'downloaded', blockedReason: expect.stringContaining('back from 2.0.0') });
  // Asking for the download is no consent to the install, so a quit must not install it either.
  expect([client.installs, client.installsOnQuit]).toEqual([[], false]);
  await older.retryInstall();
  expect(client.installs).toHaveLength(1);
  await older.stop();
  // The next one may be without what drove them away.
  const later = launch();
  client.feed = () => release('2.0.1');
  later.start();
  await expect.poll(() => client.installs.length).toBe(1);
  await later.stop();
});

test('an app that is still there long after its install says that this failed', async () => {
  // The watchdog waits 30 ms here instead of a minute, and the scripted client never quits the
  // app, so it runs out.
  const updater = launch('1.0.0', 30);
  await updater.checkForUpdates();
  await until(updater).toMatchObject({
    state: 'error',
    errorMessage: 'The update to 2.0.0 did not install. Try again, or download it from the releases page.',
    installRetryable: true,
  });
  await updater.retryInstall();
  expect(client.installs).toHaveLength(2);
  // Who has emptied the cache meanwhile is offered the download again.
  rmSync(join(root, 'cache'), { recursive: true });
  // The pending folder lay inside the removed cache. Without a complete file on disk, a retry
  // would have nothing to install.
  client.fail('The downloaded file is no longer there');
  await until(updater).toMatchObject({ state: 'error', installRetryable: false });
  await updater.stop();
});

test('a hand-over that macOS cancels is repeated, and then left to the user without being counted', async () => {
  const updater = launch();
  await updater.checkForUpdates();
  await expect.poll(() => client.installs.length).toBe(1);
  // launch() gives two transfer delays, so two failures are each answered by another transfer and
  // the third ends in the error.
  for (const transfer of [1, 2]) {
    client.fail('The network connection was lost.');
    await expect.poll(() => client.transfers).toBe(transfer);
  }
  client.fail('Offline', -1009);
  await until(updater).toMatchObject({
    state: 'error',
    installRetryable: true,
    errorMessage: expect.stringContaining('macOS kept cancelling'),
  });
  await updater.stop();
  expect([await records.dispatch(), await records.failure()]).toEqual([null, null]);
});

test('an update brings no window where there was none, unless it failed', async () => {
  for (const [hasWindow, fails, startsUnseen] of [
    [false, false, true],
    [false, true, false],
    [true, false, false],
  ] as const) {
    present = hasWindow;
    const updater = launch();
    await updater.checkForUpdates();
    // The same variable answers for the window and for the person, so with a window open the
    // update waits to be asked for.
    if (hasWindow) {
      await until(updater).toMatchObject({ state: 'downloaded' });
      await updater.retryInstall();
    }
    await expect.poll(() => client.installs.length).toBe(1);
    if (fails) client.fail('The folder is read-only');
    if (fails) await until(updater).toMatchObject({ state: 'error' });
    await updater.stop();
    expect(consumeBackgroundRelaunchMarker(root)).toBe(startsUnseen);
    // Storage is shared between the rounds, and a failure of 2.0.0 kept from this one could hold
    // the next install.
    await records.clearFailure();
  }
});

test('an older version is ignored, and only who asked for a check hears that it failed', async () => {
  const updater = launch();
  client.feed = () => release('0.9.0');
  await updater.checkForUpdates();
  // No polling here: an offer that is not newer is dismissed before the report handler first
  // waits. The exact match also shows that cleared fields are gone from the status.
  expect(updater.status).toEqual({ canAutoUpdate: true, state: 'idle', currentVersion: '1.0.0' });
  // This feed never answers, so the check ends by the limit of 200 ms from launch().
  client.feed = () => new Promise(() => {});
  await updater.checkForUpdates(true);
  expect(updater.status).toMatchObject({
    state: 'error',
    errorMessage: 'Update check timed out. Please try again.',
  });
  // The same timeout, but nobody asked: the earlier error is cleared instead of being shown again.
  await updater.checkForUpdates();
  expect(updater.status).toEqual({ canAutoUpdate: true, state: 'idle', currentVersion: '1.0.0' });
  // An offer that still waits for the person is not taken for one that is being installed.
  client.feed = () => release('2.0.0');
  // The obstacle keeps the offer at 'available', a state in which the next check may run and fail.
  client.obstacle = '/opt can’t be written';
  await updater.checkForUpdates();
  const offer = { state: 'available', availableVersion: '2.0.0', blockedReason: client.obstacle };
  await until(updater).toMatchObject(offer);
  client.feed = () => Promise.reject(new Error('This computer is offline'));
  await updater.checkForUpdates();
  expect(updater.status).toMatchObject(offer);
  await updater.stop();
});
