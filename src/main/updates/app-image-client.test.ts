/*
 * Drives a real `AppImageClient` against a temporary folder and reads the result from disk. Before
 * each test the folder gets a program that holds `old` and a pending download that holds `new`,
 * along with the marker of that download. `start` builds a client over them, and `install` also
 * lets it check and then prepare an install, whose end shows in `outcome` as `quit` or as the
 * error's message. Clients of one test share the folder, so a later one meets what an earlier one
 * left there, as a restarted app would.
 */
import { createHash } from 'node:crypto';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { AppImageClient } from './app-image-client.ts';
import type { UpdateReport } from './update-client.ts';

const NAME = 'reroruv-2.0.0.AppImage';
/**
 * The digest of the three bytes `new`, which is also why the size below is 3.
 */
const sha512 = createHash('sha512').update('new').digest('base64');
/**
 * The client selects its file by `process.arch`, so on arm64 the name has to become
 * `reroruv-2.0.0-arm64.AppImage` for the offer to match.
 */
const file = { url: process.arch === 'arm64' ? NAME.replace('.App', '-arm64.App') : NAME, sha512, size: 3 };
const info = { version: '2.0.0', files: [file], path: file.url, sha512, releaseName: null, releaseDate: '' };

let folder: string;
let program: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'reroruv-client-'));
  program = join(folder, 'Reroruv.AppImage');
  // The mode differs from the usual 0o644 and 0o755, so a test can tell that the new file took it
  // over from the old one.
  writeFileSync(program, 'old', { mode: 0o750 });
  mkdirSync(join(folder, 'pending'));
  writeFileSync(join(folder, 'pending', file.url), 'new');
  const marker = { fileName: file.url, sha512, isAdminRightsRequired: false };
  writeFileSync(join(folder, 'pending/update-info.json'), JSON.stringify(marker));
  // Vitest runs a function returned from `beforeEach` after the test.
  return () => rmSync(folder, { recursive: true, force: true });
});

interface Install {
  client: AppImageClient;
  outcome: Promise<string>;
  relaunched: () => boolean;
}

function install(target = program): Install {
  const started = start(target);
  // The check has to end first, because preparing reads the offer that it stores. With `silent:
  // false` the client plans a relaunch although `relaunch` is false here.
  void started.client.check().then(() => started.client.quitAndInstall({ silent: false, relaunch: false }));
  return started;
}

function start(target = program): Install {
  const { promise: outcome, resolve } = Promise.withResolvers<string>();
  let relaunched = false;
  const client = new AppImageClient({
    file: target,
    currentVersion: '1.0.0',
    provider: { getLatestVersion: async () => info },
    cache: { cacheDir: folder, pendingDir: join(folder, 'pending') },
    // Nothing really quits: the test itself calls `finishInstall` where the app would on its way
    // out.
    quit: () => resolve('quit'),
    relaunch: () => (relaunched = true),
  });
  // Reports of other kinds leave `outcome` pending, and once it is settled, later ones change
  // nothing.
  client.onReport = (report: UpdateReport) => {
    if (report.kind === 'error') resolve(report.error.message);
  };
  return { client, outcome, relaunched: () => relaunched };
}

test('the old version stands until the quit is certain, and then the new one in its place', async () => {
  const declined = install();
  expect(await declined.outcome).toBe('quit');
  expect(readFileSync(program, 'utf8')).toBe('old');
  // Taking the install back drops its path, so the `finishInstall` that follows returns before it
  // renames or relaunches anything.
  declined.client.abandonInstall();
  await declined.client.finishInstall();
  expect(readFileSync(program, 'utf8')).toBe('old');
  expect(declined.relaunched()).toBe(false);
  const staged = join(folder, '.Reroruv.AppImage.next');
  // The copy is removed through the client's queue, and `abandonInstall` returns without waiting
  // for that, hence the polling.
  await expect.poll(() => existsSync(staged)).toBe(false);

  const killed = install();
  await killed.outcome;
  // This client still wants its install, so its own `cleanUp` spares the copy. A fresh client
  // wants none, as after a kill and a new start, and removes it.
  await killed.client.cleanUp();
  expect(existsSync(staged)).toBe(true);
  await start().client.cleanUp();
  expect(existsSync(staged)).toBe(false);

  const { client, outcome, relaunched } = install();
  await outcome;
  await client.finishInstall();
  expect(readFileSync(program, 'utf8')).toBe('new');
  expect(statSync(program).mode & 0o777).toBe(0o750);
  expect(relaunched()).toBe(true);
  // The rename uses up the staged copy, so no hidden `.next` file may remain beside the program.
  expect(readdirSync(folder).toSorted()).toEqual(['Reroruv.AppImage', 'pending']);
});

test('what was prepared goes in with any quit, and starts nothing', async () => {
  const { client, relaunched } = start();
  await client.check();
  await client.installOnQuit();
  expect(client.installsOnQuit).toBe(true);
  client.abandonInstall();
  await client.finishInstall();
  expect(readFileSync(program, 'utf8')).toBe('old');
  await client.installOnQuit();
  // What lies beside the program is enough, also where the cache was emptied meanwhile.
  rmSync(join(folder, 'pending'), { recursive: true });
  // The copy from the call before still has the right hash, so staging returns it before it looks
  // for the cached download.
  await client.installOnQuit();
  expect(client.installsOnQuit).toBe(true);
  await client.finishInstall();
  expect([readFileSync(program, 'utf8'), relaunched()]).toEqual(['new', false]);
});

test('an install that is still being prepared as the app ends is done', async () => {
  const { client } = start();
  await client.check();
  client.quitAndInstall({ silent: true, relaunch: false });
  // The path is set only once the copy is complete, and that work has just begun. `finishInstall`
  // waits for the queue and then finds the path.
  expect(client.installsOnQuit).toBe(false);
  await client.finishInstall();
  expect([client.installsOnQuit, readFileSync(program, 'utf8')]).toEqual([true, 'new']);
});

test('a program file that was moved or deleted meanwhile does not come back, and an install says so', async () => {
  const { client } = start();
  await client.check();
  await client.installOnQuit();
  renameSync(program, join(folder, 'Moved.AppImage'));
  expect(await install().outcome).toMatch(/Reroruv\.AppImage is no longer there/);
  // This rejects because the program is missing. The failed preparation abandons the install, so
  // `finishInstall` has no path left to put in place.
  await client.installOnQuit().catch(() => undefined);
  await client.finishInstall();
  expect(readdirSync(folder).toSorted()).toEqual(['Moved.AppImage', 'pending']);
});

test('a version that somebody put in the place of the running one stays there', async () => {
  const { client } = start();
  await client.check();
  await client.installOnQuit();
  // Six bytes instead of three: the size alone gives the change away, even if both writes fell on
  // the same modification time.
  writeFileSync(program, 'theirs');
  await client.finishInstall();
  expect(readFileSync(program, 'utf8')).toBe('theirs');
  await client.installOnQuit().catch(() => undefined);
  expect(client.installsOnQuit).toBe(false);
  expect(await client.findObstacle()).toMatch(/was replaced meanwhile\. Quit Reroruv and start it again/);
});

test('bytes that changed on the disk, and a folder that takes no file, leave the old version and say why', async () => {
  expect(await start().client.findObstacle()).toBeUndefined();
  // The file can be looked up, so the check for a missing program passes, but `/proc/self` takes
  // no new file beside it.
  const { client, outcome } = install('/proc/self/status');
  expect(await client.findObstacle()).toMatch(/^\/proc\/self can't be written/);
  expect(await outcome).toMatch(/^\/proc\/self can't be written/);
  // As long as `new`, so only the hash taken after copying can tell the difference.
  writeFileSync(join(folder, 'pending', file.url), 'bad');
  expect(await install().outcome).toBe('the downloaded file was damaged on this machine');
  expect(readFileSync(program, 'utf8')).toBe('old');
  expect(existsSync(join(folder, '.Reroruv.AppImage.next'))).toBe(false);
  rmSync(join(folder, 'pending'), { recursive: true });
  expect(await install().outcome).toBe('the downloaded file is no longer there');
});
