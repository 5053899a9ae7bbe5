import { once } from 'node:events';
import {
  chmodSync,
  closeSync,
  cpSync,
  existsSync,
  globSync,
  mkdirSync,
  openSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
  writeSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { type StartOptions, launch, openWindow, RunningApp, TestHome, waitFor } from './running-app.ts';

const projectRoot = join(import.meta.dirname, '..');
/** Polls as patiently as a loaded machine needs. */
const DRAFT = 'Totals are off by a cent when';

/** Opens a folder and leaves half a message in a thread of it. */
async function writeDraft(page: Page): Promise<void> {
  await page.getByRole('button', { name: /^Open a folder/ }).click();
  await page.getByRole('textbox', { name: 'Message' }).fill(DRAFT);
}

const draftIn = (page: Page) => expect.poll(() => page.getByRole('textbox', { name: 'Message' }).inputValue());

/** Starts an app that can't come up, and answers how it ended and what it said. */
async function failingStart(
  home: TestHome,
  options: StartOptions,
): Promise<{ code: number | null; said: () => string }> {
  const { child, output } = launch(home, options);
  const [code] = (await once(child, 'exit')) as [number | null];
  return { code, said: () => output.join('') };
}

test('without a browser the app says what to install', async () => {
  using home = new TestHome();
  const { code, said } = await failingStart(home, {
    environment: { PATH: home.makeFolder('empty') },
    dialogAnswers: [1],
  });
  await expect
    .poll(said)
    .toContain('Reroruv could not open its window.\nNo Chromium browser was found. Install Chromium');
  expect(code).toBe(1);
  expect(home.processes()).toEqual([]);
});

test('a browser that ends at once says why', async () => {
  using home = new TestHome();
  const program = join(home.makeFolder('programs'), 'chromium');
  const words = '[7:7:0101/000000.0:FATAL:zygote_host_impl_linux.cc(128)] No usable sandbox! See the manual.';
  writeFileSync(program, `#!/bin/sh\necho '${words}' >&2\necho '#0 0x5581' >&2\nkill -TRAP $$\n`, { mode: 0o755 });
  const { said } = await failingStart(home, { environment: { PATH: dirname(program) }, dialogAnswers: [2] });
  await expect.poll(said).toContain('\nThe browser was ended by SIGTRAP. No usable sandbox! See the manual.');
  expect(home.processes()).toEqual([]);
});

test('without a writable data folder the app names the folder', async () => {
  using home = new TestHome();
  mkdirSync(dirname(home.configRoot), { recursive: true });
  // Nobody, not even root, can make a folder where a file lies.
  writeFileSync(home.configRoot, '');
  chmodSync(dirname(home.configRoot), 0o500);
  const { code, said } = await failingStart(home, { dialogAnswers: [1] });
  chmodSync(dirname(home.configRoot), 0o700);
  await expect
    .poll(said)
    .toContain(
      `Reroruv can't write to its data folder.\nMake sure that ${home.configRoot} is a folder which your user may write to`,
    );
  expect(code).toBe(1);
  expect(readFileSync(home.configRoot, 'utf8')).toBe('');
});

test.each(['damaged', 'missing'])(
  'a %s database is replaced by its backup, and what was there is kept',
  async (state) => {
    using home = new TestHome();
    const folder = home.makeFolder('ledger-api');
    const database = join(home.configRoot, 'reroruv.db');
    {
      await using app = await RunningApp.start(home, { dialogAnswers: [[folder]] });
      await writeDraft(app.page);
      expect(await app.stop()).toBe(0);
    }
    const backups = join(home.configRoot, 'backups');
    mkdirSync(backups, { recursive: true });
    {
      using source = new DatabaseSync(database);
      source.exec(`VACUUM INTO '${join(backups, 'reroruv-1766700000000.db')}'`);
    }
    writeFileSync(join(backups, 'reroruv-1766800000000.db'), 'a backup that was cut off');
    const damaged = 'This is no database any more. '.repeat(500);
    if (state === 'missing') rmSync(database);
    else writeFileSync(database, damaged);

    const { code, said } = await failingStart(home, { dialogAnswers: [0] });
    await expect.poll(said).toContain(`The database of Reroruv is ${state}.\nThe newest backup is of Dec 25, 2025`);
    expect(code).toBe(0);
    // The app starts again by itself.
    const { browser, page } = await openWindow(home);
    await draftIn(page).toBe(DRAFT);
    await browser.close();
    expect(globSync(join(home.configRoot, 'damaged/*/reroruv.db')).map((path) => readFileSync(path, 'utf8'))).toEqual(
      state === 'missing' ? [] : [damaged],
    );
  },
);

/** Overwrites the first page of a table or an index. */
function damagePage(database: string, name: string): void {
  using reader = new DatabaseSync(database, { readOnly: true });
  const { page, size } = reader
    .prepare('SELECT rootpage AS page, page_size AS size FROM sqlite_schema, pragma_page_size WHERE name = ?')
    .get(name) as { page: number; size: number };
  const file = openSync(database, 'r+');
  writeSync(file, Buffer.alloc(size, 7), 0, size, (page - 1) * size);
  closeSync(file);
}

test('damage that shows while the app runs is repaired by a restart, without a loss where all can still be read', async () => {
  using home = new TestHome();
  const database = join(home.configRoot, 'reroruv.db');
  {
    await using app = await RunningApp.start(home, { dialogAnswers: [[home.makeFolder('ledger-api')]] });
    await writeDraft(app.page);
    expect(await app.stop()).toBe(0);
  }
  damagePage(database, 'idx_threads_activity');
  // "Restart", then "Repair": each process begins with the first answer.
  const { said } = await failingStart(home, { dialogAnswers: [0] });
  expect(said()).toContain('"Restart" looks into it and offers a way to repair it.');
  await expect.poll(() => globSync(join(home.configRoot, 'damaged/*')).length).toBe(1);
  // The window may still be the one that the repair has closed.
  await expect
    .poll(
      async () => {
        const { browser, page } = await openWindow(home);
        const draft = await page
          .getByRole('textbox', { name: 'Message' })
          .inputValue({ timeout: 10_000 })
          .catch(() => undefined);
        await browser.close();
        return draft;
      },
      { timeout: 60_000 },
    )
    .toBe(DRAFT);
  expect(
    readdirSync(home.configRoot)
      .filter((name) => name.startsWith('reroruv.db'))
      .toSorted(),
  ).toEqual(['reroruv.db', 'reroruv.db-shm', 'reroruv.db-wal']);
});

test('damaged settings are kept, and the app starts without them where the user wants that', async () => {
  using home = new TestHome();
  const settings = join(home.configRoot, 'config.json');
  mkdirSync(home.configRoot, { recursive: true });
  writeFileSync(settings, '{"zoomLevel": ');
  const { code, said } = await failingStart(home, { dialogAnswers: [0] });
  await expect.poll(said).toContain(`Reroruv can't read its file config.json.\nMend ${settings}`);
  expect(code).toBe(0);
  const { browser, page } = await openWindow(home);
  await page.getByRole('button', { name: /^Open a folder/ }).waitFor();
  await browser.close();
  expect(globSync(join(home.configRoot, 'damaged/*/config.json')).map((path) => readFileSync(path, 'utf8'))).toEqual([
    '{"zoomLevel": ',
  ]);
});

test('a program that lost a part of itself still offers a new one', async () => {
  using home = new TestHome();
  const built = home.makeFolder('app/out/main');
  cpSync(join(projectRoot, 'out/main'), built, { recursive: true });
  cpSync(join(projectRoot, 'package.json'), join(home.folder, 'app/package.json'));
  symlinkSync(join(projectRoot, 'node_modules'), join(home.folder, 'app/node_modules'));
  const opened = join(home.folder, 'opened');
  const programs = home.makeFolder('programs');
  for (const opener of ['gio', 'xdg-open'])
    writeFileSync(join(programs, opener), `#!/bin/sh\necho "$@" >> '${opened}'\n`, { mode: 0o755 });
  const start = (): ReturnType<typeof failingStart> =>
    failingStart(home, {
      // The download page, then the end.
      program: join(built, 'entry.js'),
      dialogAnswers: [0, 2],
      environment: { PATH: `${programs}:${process.env['PATH']}` },
    });
  const withoutPages = await failingStart(home, { program: join(built, 'entry.js'), dialogAnswers: [3] });
  await expect.poll(withoutPages.said).toContain('The window of Reroruv stopped working.');
  expect(withoutPages.code).toBe(0);

  const lose = (part: string): void => globSync(join(built, `${part}-*.js`)).forEach((path) => rmSync(path));

  lose('startup');
  const first = await start();
  await expect.poll(first.said).toContain('The workspace could not open. You can still update the application.');
  expect(first.code).toBe(1);
  expect(readFileSync(opened, 'utf8')).toMatch(/download\n$/);

  lose('independent-recovery');
  const second = await start();
  await expect.poll(second.said).toContain('The application could not load. Download a replacement to recover.');
  expect(second.code).toBe(1);
  expect(home.processes()).toEqual([]);
});

test('a crashed page is told of, and comes back with the last word that was typed', async () => {
  using home = new TestHome();
  await using app = await RunningApp.start(home, { dialogAnswers: [[home.makeFolder('ledger-api')], 0] });
  await writeDraft(app.page);
  const saved = () =>
    new DatabaseSync(join(home.configRoot, 'reroruv.db'), { readOnly: true })
      .prepare('SELECT draft_json FROM threads')
      .all();
  await expect.poll(() => JSON.stringify(saved())).toContain(DRAFT);

  const client = await app.page.context().newCDPSession(app.page);
  await app.page.getByRole('textbox', { name: 'Message' }).fill(`${DRAFT} taxes are added`);
  void client.send('Page.crash').catch(() => {});
  await expect
    .poll(() => app.output)
    .toContain('The window of Reroruv stopped working.\nEverything that was saved is still there');
  const { browser, page } = await openWindow(home);
  await draftIn(page).toBe(`${DRAFT} taxes are added`);
  await browser.close();
  expect(await app.stop()).toBe(0);
});

test('a draft that cannot be saved is told of, outlives a reload, and is saved once there is room', async () => {
  using home = new TestHome();
  await using app = await RunningApp.start(home, { dialogAnswers: [[home.makeFolder('ledger-api')]] });
  const { page } = app;
  using database = new DatabaseSync(join(home.configRoot, 'reroruv.db'), { timeout: 10_000 });
  await page.getByRole('button', { name: /^Open a folder/ }).waitFor();
  database.exec(
    "CREATE TRIGGER no_room BEFORE UPDATE OF draft_json ON threads BEGIN SELECT RAISE(FAIL, 'database or disk is full'); END",
  );
  await writeDraft(page);
  const warning = page.getByRole('alert').filter({ hasText: 'Your draft could not be saved.' });
  await warning.waitFor();
  await Promise.all([page.waitForEvent('load'), page.evaluate(() => location.reload())]);
  await draftIn(page).toBe(DRAFT);
  await warning.waitFor();
  await app.screenshot('unsaved-draft');

  // Another window is the first to write there once there is room.
  database.exec(
    `BEGIN IMMEDIATE; DROP TRIGGER no_room; UPDATE threads SET draft_json = '{"text":"From elsewhere","files":[]}'; COMMIT`,
  );
  await warning.waitFor({ state: 'detached' });
  const saved = database.prepare("SELECT draft_json ->> 'text' AS text FROM threads").all();
  expect(saved).toContainEqual({ text: `From elsewhere\n\n${DRAFT}` });
});

test('an app that is killed while it saves loses nothing that was confirmed', async () => {
  using home = new TestHome();
  const folder = home.makeFolder('ledger-api');
  let confirmed = 0;
  for (const round of [1, 2]) {
    await using app = await RunningApp.start(home, { dialogAnswers: [[folder]] });
    if (round === 1) await writeDraft(app.page);
    await draftIn(app.page).toBe(DRAFT);
    await app.page.exposeFunction('noteSaved', (count: number) => {
      confirmed = count;
    });
    await app.page.evaluate(async (first) => {
      const { api, noteSaved } = globalThis as unknown as {
        api: { invoke(channel: string, ...args: unknown[]): Promise<unknown> };
        noteSaved(count: number): void;
      };
      const [thread] = (await api.invoke('thread:listRecent')) as { id: string; projectId: string }[];
      const save = async (count: number): Promise<void> => {
        await api.invoke('thread:update', thread!.projectId, thread!.id, { title: `Saved ${count}` });
        noteSaved(count);
        void save(count + 1);
      };
      void save(first);
    }, confirmed + 1);
    const enough = confirmed + 100;
    await waitFor(() => (confirmed > enough ? true : undefined));
    await app.stop('SIGKILL');
    // Its browser ends with it.
    await expect.poll(() => home.processes()).toEqual([]);
  }
  await using app = await RunningApp.start(home);
  await draftIn(app.page).toBe(DRAFT);
  const title = await app.page.getByRole('heading', { level: 1 }).textContent();
  const kept = Number(/Saved (\d+)/.exec(title ?? '')?.[1]);
  // One more may have been written than the page heard of.
  expect([confirmed, confirmed + 1]).toContain(kept);
  expect(existsSync(join(home.configRoot, 'damaged'))).toBe(false);
  expect(await app.stop()).toBe(0);
});

test('an error that nobody waits for is logged, and the app goes on', async () => {
  using home = new TestHome();
  const stray =
    "import { isMainThread } from 'node:worker_threads'; if (isMainThread) setTimeout(() => Promise.reject(new Error('A stray error')), 2_000);";
  const module = join(home.makeFolder('stray'), 'stray.mjs');
  writeFileSync(module, stray);
  await using app = await RunningApp.start(home, {
    dialogAnswers: [[home.makeFolder('ledger-api')]],
    environment: { NODE_OPTIONS: `--import=${module}` },
  });
  await expect.poll(() => app.output).toContain('A stray error');
  await writeDraft(app.page);
  expect(await app.stop()).toBe(0);
});
