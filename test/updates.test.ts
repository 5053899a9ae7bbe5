/*
 * Updates the app as it is installed, from one built version to the next. Both versions are built
 * once, and each test starts them as programs on a machine of its own. The release server and the
 * model server are shared: a test offers a version through `newest`, breaks the download with
 * `cutAfter` and reads in `ranges` where each request began. As these are plain fields that tests
 * set while the app runs, the tests have to run one after another.
 */
import { execFile, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { chmodSync, mkdirSync, mkdtempSync, readFileSync, rmSync, truncateSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import type { PageApi } from '../src/lib/ipc/page-api.ts';
import { writeInstallable } from '../scripts/installable.ts';
import { waitFor } from './running-app.ts';
import { InstalledMachine } from './support/installed-machine.ts';
import { ModelServer } from './support/model-server.ts';
import { choose, conversationIn, say } from './support/person.ts';
import { TestDesktop } from './test-desktop.ts';
import { ReleaseServer } from './support/release-server.ts';

/**
 * Exists only in the app's page, so it may be used only in what `page.evaluate` runs there.
 */
declare const api: PageApi;

const OLD = '0.1.0';
const NEW = '0.1.1';
// Both versions are unpacked, and one is downloaded twice.
vi.setConfig({ testTimeout: 400_000 });

let folder: string;
let model: ModelServer;
let server: ReleaseServer;
/** Both versions in one file each. */
let program: string;

beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), 'reroruv-releases-'));
  // Before the builds, which need the address in `server.releases`.
  [model, server] = await Promise.all([ModelServer.start(), ReleaseServer.start(folder)]);
  const make = (version: string) =>
    writeInstallable({ version, folder: join(folder, version), releases: server.releases, compression: 1 });
  // Only the path of the old one is kept, as machines start out with it; the new one is found by
  // its name in `folder`.
  [program = ''] = await Promise.all([make(OLD), make(NEW)]);
}, 180_000);
// Offers no release, cuts nothing and forgets the requests so far. `tamper` and `model.decide` are
// not reset here, so a test that changes the feed has to put it back.
beforeEach(() => {
  server.newest = undefined;
  server.cutAfter = Infinity;
  server.ranges.length = 0;
});
afterAll(async () => {
  await Promise.all([model[Symbol.asyncDispose](), server[Symbol.asyncDispose]()]);
  rmSync(folder, { recursive: true, force: true });
});

/**
 * Compares the whole file, because an update replaces the installed file itself.
 */
const holdsNewVersion = ({ file }: InstalledMachine): boolean =>
  readFileSync(file).equals(readFileSync(join(folder, NEW, `reroruv-${NEW}.AppImage`)));
const statusIn = (page: Page) => page.evaluate(() => api.invoke('updater:getStatus'));
/**
 * Waits for the message field first, so that the shortcut doesn't reach a page that is still
 * loading.
 */
const openAbout = async (page: Page) => {
  await page.getByRole('textbox', { name: 'Message', exact: true }).waitFor();
  await page.keyboard.press('Control+,');
  await page.getByRole('navigation', { name: 'Settings' }).getByRole('button', { name: 'About' }).click();
};

/**
 * Blocks until the program ends, so it is only for starts that are expected to fail.
 */
const startAndFail = ({ file, folder: home }: InstalledMachine, environment: Record<string, string> = {}) =>
  spawnSync(file, { env: { HOME: home, PATH: process.env['PATH'], ...environment }, encoding: 'utf8' });

test('an installed version loads the next over a broken line, waits for an agent and for who types, and a quit installs it', async () => {
  using machine = new InstalledMachine(program, model.claudeEnvironment);
  const old = machine.start();
  const page = await machine.window();
  expect(await statusIn(page)).toMatchObject({ canAutoUpdate: true, currentVersion: OLD });
  // The new file is started while the old version runs; the message shows up in the window of the
  // old one.
  machine.start({}, join(folder, NEW, `reroruv-${NEW}.AppImage`));
  await page.getByText(`Version ${OLD} is already running. Quit it first to use ${NEW}.`).waitFor();

  const answer = Promise.withResolvers<void>();
  // Holds the answer back so that the agent is still at work when the update has been loaded.
  // Requests without tools don't wait.
  model.decide = async ({ tools }) => {
    if (tools.length === 0) return undefined;
    await answer.promise;
    return { text: 'Half up, since March.' };
  };
  await choose(page, 'Agent', 'Claude Code');
  await say(page, 'How do invoices round?');
  // The turn has to be running before a release is offered, or there would be no agent to wait
  // for.
  await page.getByRole('button', { name: 'Stop' }).first().waitFor();

  server.newest = NEW;
  server.cutAfter = 20_000_000;
  await openAbout(page);
  await page.getByText('Invoices round half up').waitFor();
  await page.getByRole('button', { name: 'Check for updates' }).click();
  // A second request shows that the line broke and the app went on. Only then is the limit lifted;
  // earlier, the download might come through in one piece.
  await expect.poll(() => server.ranges.length).toBeGreaterThan(1);
  server.cutAfter = Infinity;
  await page.getByText('Waits for 1 agent.').waitFor();
  await page.screenshot({ path: 'test-results/update-about.png' });
  await page.keyboard.press('Escape');
  await page.getByRole('button', { name: `Version ${NEW} waits for 1 agent` }).click();
  const question = page.getByRole('alertdialog');
  await question.getByText('How do invoices round?').waitFor();
  await page.screenshot({ path: 'test-results/update-waits.png' });
  // Leaves the agent at work, so the update goes on waiting.
  await question.getByRole('button', { name: 'Wait' }).click();
  expect(server.ranges[0]).toBe(0);
  // The second request goes on near the cut at 20 million instead of starting again at 0.
  expect(server.ranges[1]).toBeGreaterThan(15_000_000);

  answer.resolve();
  await page.getByRole('button', { name: `Version ${NEW} is ready` }).waitFor();
  const field = page.getByRole('textbox', { name: 'Message', exact: true });
  const words = 'And since when do they round that way, and who decided it, and why? '.repeat(2);
  // Two times 68 characters at 80 ms each are almost eleven seconds of typing. A restart in
  // between would lose some of the words.
  await field.pressSequentially(words, { delay: 80 });
  await expect.poll(() => field.inputValue()).toBe(words);
  // Listens before the signal is sent, or the exit could be missed.
  const ended = once(old, 'exit');
  old.kill('SIGTERM');
  // Nobody waits until it has ended.
  machine.start();
  await ended;
  expect(holdsNewVersion(machine)).toBe(true);
  const renewed = await machine.window();
  // The start that was asked for while the old version was quitting has to come up as the new one.
  await expect.poll(() => statusIn(renewed)).toMatchObject({ currentVersion: NEW, state: 'idle' });
  await renewed.getByRole('button', { name: 'How do invoices round?' }).click();
  await conversationIn(renewed).getByText('Half up, since March.').waitFor();
  // The unpacked old version goes, too, but perhaps only a moment after the window is there.
  await expect.poll(() => machine.unpacked).toEqual([NEW]);
});

test('a release that can’t be trusted is refused, one cut off by a crash goes on after it, and agents that it ends may go on', async () => {
  using machine = new InstalledMachine(program, model.claudeEnvironment);
  const old = machine.start();
  const page = await machine.window();
  await openAbout(page);
  for (const [button, tamper, reason] of [
    ['Check for updates', (feed) => feed.replaceAll('reroruv-', '../reroruv-'), 'names a file that is none of its own'],
    ['Try again', (feed) => feed.replace(/sha512: ../g, 'sha512: AA'), 'does not match its expected checksum'],
  ] as const satisfies [string, (feed: string) => string, string][]) {
    // The first feed points out of its own folder, the second has the first two characters of its
    // checksum replaced. Each has to be refused with its own reason, and the button then reads
    // `Try again`.
    server.tamper = tamper;
    server.newest = NEW;
    await page.getByRole('button', { name: button }).click();
    await page.getByRole('alert').getByText(reason).waitFor();
  }
  server.tamper = (feed) => feed;
  server.cutAfter = 20_000_000;
  // Forgets the requests for the refused releases, so that more than one now means a broken
  // download.
  server.ranges.length = 0;
  await page.getByRole('button', { name: 'Try again' }).click();
  await expect.poll(() => server.ranges.length).toBeGreaterThan(1);
  // Leaves the app no chance to tidy up, so what it had loaded stays as it was at that moment.
  old.kill('SIGKILL');
  await once(old, 'exit');
  expect(holdsNewVersion(machine)).toBe(false);

  server.newest = undefined;
  const again = machine.start();
  const ended = once(again, 'exit');
  const resumed = await machine.window();
  // The agent never finishes by itself, so only stopping it can make way for the update.
  model.decide = ({ tools }) => (tools.length > 0 ? { hang: true } : undefined);
  await choose(resumed, 'Agent', 'Claude Code');
  await say(resumed, 'How do refunds round?');
  await resumed.getByRole('button', { name: 'Stop' }).first().waitFor();
  server.cutAfter = Infinity;
  // The line is whole again and the count starts at zero, so that below a single request proves
  // the rest came in one go.
  server.ranges.length = 0;
  await openAbout(resumed);
  // Earlier, the app would have found it by itself.
  server.newest = NEW;
  await resumed.getByRole('button', { name: 'Check for updates' }).click();
  await resumed.getByRole('button', { name: 'Install now…' }).click();
  await resumed.getByRole('button', { name: 'Stop it and install' }).click();
  // No signal is sent here: the app ends by itself once the agent may be stopped.
  await ended;
  expect(server.ranges).toEqual([expect.any(Number)]);
  // Goes on from what the killed app had loaded, although another process did that.
  expect(server.ranges[0]).toBeGreaterThan(15_000_000);
  expect(holdsNewVersion(machine)).toBe(true);
  const renewed = await machine.window();
  await expect.poll(() => statusIn(renewed)).toMatchObject({ currentVersion: NEW });
  await renewed.getByRole('button', { name: 'How do refunds round?' }).click();
  // The stopped turn is still there after the update, and says why it ended.
  await renewed.getByText('Reroruv was closed while this turn was running.').waitFor();
  await renewed.getByRole('button', { name: 'Continue' }).waitFor();
});

test('a file that came only in part says so, and leaves nothing half unpacked', async () => {
  using machine = new InstalledMachine(program);
  truncateSync(machine.file, 5_000_000);
  const { status, stderr } = startAndFail(machine);
  expect(stderr).toMatch(/could not be unpacked into .*download it again/);
  // The start fails with 1, and not even a started folder is left in the store.
  expect([status, machine.unpacked]).toEqual([1, []]);
});

test('on a disk without room for two, a version takes the place of the one before, even when it is started twice', async () => {
  using machine = new InstalledMachine(program);
  const store = join(machine.folder, '.local/share/reroruv/unpacked');
  const programs = machine.makeFolder('small-disk');
  // An older version and the rest of an unpacking that was killed; both have to go before there is
  // room.
  for (const left of ['0.0.9-old', '.part-killed']) mkdirSync(join(store, left, 'bin'), { recursive: true });
  writeFileSync(join(store, '0.0.9-old/bin/node'), '');
  // Stands in for `tar` on a full disk: it fails unless the store holds exactly one entry, names
  // with a dot included. Leftovers, or a second start that unpacks beside the first, would make it
  // two. The half second gives the two starts time to meet.
  writeFileSync(
    join(programs, 'tar'),
    `#!/bin/sh
[ $(ls -A ${store} | wc -l) = 1 ] || { echo 'No space left on device' >&2; exit 2; }
sleep 0.5
mkdir "$3/bin" && printf '#!/bin/sh\necho started' > "$3/bin/node" && chmod +x "$3/bin/node"`,
    { mode: 0o755 },
  );
  // The folder with the false `tar` comes first, so it is found before the real one.
  const env = { HOME: machine.folder, PATH: `${programs}:${process.env['PATH']}` };
  // A start that ends with an error rejects, and so fails the test by itself.
  const starts = await Promise.all([1, 2].map(() => promisify(execFile)(machine.file, { env })));
  expect(starts.map(({ stdout }) => stdout)).toEqual(['started\n', 'started\n']);
  expect(machine.unpacked).toEqual([OLD]);
  // Who started it in spite of its rights finds it in the menu, too, and back after an update.
  chmodSync(machine.file, 0o644);
  await promisify(execFile)('sh', [machine.file], { env });
  // Started directly, which needs the right to run; so the start through `sh` must have given it
  // back.
  expect((await promisify(execFile)(machine.file, { env })).stdout).toBe('started\n');
});

test('a disk from which no program may be started is named', () => {
  using machine = new InstalledMachine(program);
  // The file begins as a shell script and goes on as binary data. Read as latin1, each byte
  // becomes one character, so the pattern can find the name of the folder it unpacks into.
  const name = /^home="\$store\/(.+)"$/m.exec(readFileSync(machine.file, 'latin1'))?.[1] ?? '';
  const store = join(machine.folder, '.local/share/reroruv/unpacked');
  mkdirSync(join(store, name, 'bin'), { recursive: true });
  // Already in its place but without the right to run, which looks to the start like a disk that
  // forbids programs.
  writeFileSync(join(store, name, 'bin/node'), '', { mode: 0o644 });
  const { status, stderr } = startAndFail(machine);
  expect([status, stderr]).toEqual([
    1,
    expect.stringContaining(`no program may be started from the disk that ${store}`),
  ]);
});

test('a system on which the program can’t run is told so at each start', () => {
  using machine = new InstalledMachine(program);
  const libraries = machine.makeFolder('other-libraries');
  // Found before the system's own library through `LD_LIBRARY_PATH`, but it is only text and can't
  // be loaded.
  writeFileSync(join(libraries, 'libatomic.so.1'), 'Made for another system.');
  // The second start meets whatever the first has left behind and must still give the reason.
  for (let times = 0; times < 2; times += 1) {
    const { status, stderr } = startAndFail(machine, { LD_LIBRARY_PATH: libraries });
    expect([status, stderr]).toEqual([1, expect.stringMatching(/can't run on this system.*libatomic\.so\.1/)]);
  }
});

test.skipIf(!TestDesktop.isAvailable())(
  'an app whose database does not open still updates itself (needs Xvfb, openbox and xdotool)',
  async () => {
    using machine = new InstalledMachine(program, model.claudeEnvironment);
    // A folder where the database file belongs, so that it can't be opened.
    mkdirSync(join(machine.configRoot, 'reroruv.db'), { recursive: true });
    const desktop = await TestDesktop.start();
    try {
      const old = machine.start({ DISPLAY: desktop.display });
      const window = await machine.window();
      // The question is a page of its own beside the window and may come later, so it is looked
      // for until it is there.
      const question = await waitFor(() =>
        window
          .context()
          .pages()
          .find((each) => each.url().includes('/dialog.html')),
      );
      await question.getByText('Update status: idle').waitFor();
      await question.screenshot({ path: 'test-results/update-recovery.png' });
      server.newest = NEW;
      const ended = once(old, 'exit');
      await question.getByRole('button', { name: 'Check for updates' }).click();
      // One click is enough: the app loads the update, installs it and ends by itself.
      await ended;
      expect(holdsNewVersion(machine)).toBe(true);
    } finally {
      desktop.stop();
    }
  },
);
