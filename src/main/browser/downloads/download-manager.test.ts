/*
 * The tests run the download manager inside a browser held in memory, while the target files, the
 * partial files and the record list are real files under a root folder. `start` builds one such
 * browser, and a restart is played by `prepareForQuit` on the first and a second `start` on the
 * same root. Both then run under one `process.pid`, so the second takes the records as its own and
 * recovers them. Transfers move only when a test advances, pauses, ends or completes their item,
 * and the checks read the list, the folder and the messages sent.
 */
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { startTestBrowser } from '../../../../test/support/browser-in-memory.ts';
import { downloadStatusLabel } from '../../../lib/browser/downloads.ts';
import { FakeSession } from '../../../shell/web/fake-web.ts';
import type { ExtensionDownloadEvent } from './extension-downloads.ts';

const FILE_URL = 'https://shop.example/report.pdf';
const SHOP = { projectId: 'shop', boxId: null };

/** Files go to the downloads folder unasked, as they do for an extension that watches. */
async function start(root?: string) {
  const started = await startTestBrowser(root);
  const { downloads, sessions } = started.browser;
  downloads.downloadWatcher = () => true;
  mkdirSync(join(started.root, 'Partitions'), { recursive: true });
  mkdirSync(downloads.folder, { recursive: true });
  const session = sessions.sessionForProject('shop');
  if (!(session instanceof FakeSession)) throw new Error('The session is not one in memory');
  // Puts real bytes at the partial path, because staging and recovery measure the file and not the
  // counter. The total is 10, so '12345' stands at 50% and ten characters make a whole file. An
  // empty `eTag` makes a download that cannot be continued.
  const begin = (name: string, bytes: string, eTag = '"one"') => {
    const item = session.beginDownload(new URL(name, FILE_URL).href, undefined, { eTag });
    writeFileSync(item.partialPath, bytes);
    item.advance(bytes.length, 10);
    return item;
  };
  const lines = () => downloads.list('shop').map((each) => [each.fileName, downloadStatusLabel(each), each.error]);
  const idAt = (index: number): string => downloads.list('shop')[index]?.id ?? '';
  return { ...started, downloads, begin, lines, idAt };
}

test('a quit keeps the bytes of running downloads, and the next start says what can be done with each', async () => {
  const first = await start();
  first.begin('running', '12345');
  // Paused before the quit, which pauses the rest by itself. `#keepForNextStart` reads the flag
  // before its own pause, so only this row comes back as paused.
  await first.begin('paused', '12').pause();
  first.begin('unversioned', '123', '');
  first.begin('whole', '1234567890');
  await first.downloads.prepareForQuit();

  const { lines, downloads } = await start(first.root);
  // Those begun in one millisecond have no order.
  expect(lines().toSorted(([a = ''], [b = '']) => a.localeCompare(b))).toEqual([
    ['paused', 'Paused - 20% of 10 B', ''],
    [
      'running',
      'Interrupted - 50% kept, resumable',
      'The download stopped when Reroruv closed. Resume it to continue.',
    ],
    ['unversioned', 'Interrupted - 3 B', expect.stringContaining('start over')],
    ['whole', 'Completed - 10 B', ''],
  ]);
  // All 10 of 10 bytes were staged at the quit, so the recovery moves them to the target and calls
  // the download completed.
  expect(readFileSync(join(downloads.folder, 'whole'), 'utf8')).toBe('1234567890');
  // Its 5 of 10 bytes stay in the staged file; the target is not written until the file is whole.
  expect(existsSync(join(downloads.folder, 'running'))).toBe(false);
});

test('a restart keeps the box of a download, and leaves one alone that another instance runs', async () => {
  const first = await start();
  const { session } = await first.show('browser:a', FILE_URL, { boxId: 'box:work' });
  // No view is passed, so the box can come only from the jar that the session was configured for.
  session.download(FILE_URL);
  await first.downloads.prepareForQuit();
  const restarted = await start(first.root);
  const id = restarted.idAt(0);
  await restarted.downloads.retry(id);
  // `start` configured the project's own session, and the retry added that of the box, which the
  // record had kept.
  expect(restarted.browser.sessions.configured).toEqual(['project-shop', 'box-work']);

  // As another living program has written it.
  const list = join(first.root, 'browser/downloads.json');
  // The list is written with a delay, so the test waits until the retry shows up in it.
  await expect.poll(() => readFileSync(list, 'utf8')).toContain('"progressing"');
  // The parent process is surely alive and is not this one, which makes the record look like the
  // running download of another instance.
  const foreign = readFileSync(list, 'utf8').replace(`"pid": ${process.pid}`, `"pid": ${process.ppid}`);
  writeFileSync(list, foreign);
  expect((await start(first.root)).lines()).toEqual([]);
  // The cancel reaches the list only with the delayed write, so the retry right after it still
  // reads the other pid there and is refused.
  restarted.downloads.cancel(id);
  await expect(restarted.downloads.retry(id)).rejects.toThrow('Another window');
});

test('a tab that was opened for a download alone goes, and the download does not', async () => {
  const { downloads, show, sent } = await start();
  for (const [tabId, url] of [
    ['browser:page', 'https://shop.example/'],
    ['browser:file', null],
  ] as const) {
    const view = await show(tabId, url);
    view.session.download(FILE_URL, view);
  }
  // Only the tab without an address is released; the one that shows a page stays, though both
  // began the same download.
  await expect.poll(() => sent('browser:panelShortcut')).toEqual([['browser:file', 'close-tab']]);
  expect(downloads.inFlight()).toHaveLength(2);
});

test('a site overwrites no file of the user, and a start over keeps its row and its target', async () => {
  const { downloads, begin, lines, idAt } = await start();
  // The name is taken before the download begins, so the first free one is 'report (1).pdf'.
  writeFileSync(join(downloads.folder, 'report.pdf'), 'mine');
  begin('report.pdf', '123').end('interrupted');
  // The bytes are staged asynchronously after the end, and the row says interrupted only once they
  // are counted.
  await expect
    .poll(lines)
    .toEqual([
      ['report (1).pdf', 'Interrupted - 30% kept, resumable', 'The download was interrupted. Resume it to continue.'],
    ]);
  const id = idAt(0);
  await downloads.retry(id);
  expect(downloads.list('shop')).toMatchObject([
    { id, fileName: 'report (1).pdf', state: 'progressing', receivedBytes: 0 },
  ]);
  downloads.cancel(id);
  expect(lines()).toEqual([['report (1).pdf', 'Cancelled', '']]);
  expect(readFileSync(join(downloads.folder, 'report.pdf'), 'utf8')).toBe('mine');

  // The row's own target is occupied now, so the next start over gets a number after the whole
  // stem: 'report (1)' becomes 'report (1) (1)'.
  writeFileSync(join(downloads.folder, 'report (1).pdf'), 'saved there since');
  await downloads.retry(id);
  expect(downloads.list('shop')).toMatchObject([{ id, fileName: 'report (1) (1).pdf' }]);
  downloads.cancel(id);
});

test('a download that the server refuses says so', async () => {
  const { begin, lines } = await start();
  // No bytes are written, so nothing can be staged, and the server's reason is followed by the
  // sentence for an empty download.
  const item = begin('report.pdf', '');
  item.failure = 'The server answered 404.';
  item.end('interrupted');
  await expect
    .poll(lines)
    .toEqual([
      ['report.pdf', 'Interrupted - 0 B', 'The server answered 404. Nothing was kept, so it has to start over.'],
    ]);
});

test('what has come to lie at the place of a download meanwhile stays, unless the user chose to replace it', async () => {
  const { shell, downloads, begin, lines } = await start();
  const file = (name: string): string => join(downloads.folder, name);
  const running = begin('report.pdf', '1234567890');
  // The name was free when the download began and got it as its target. The file that appears now
  // is noticed on completion, and the download goes to 'report (1).pdf'.
  writeFileSync(file('report.pdf'), 'mine');
  await running.complete(running.partialPath);
  // Without a watcher the manager asks where to save, and the dialog answers with the occupied
  // name. That is the user's choice, so 'newer' replaces 'mine'.
  downloads.downloadWatcher = undefined;
  shell.dialogs.showSave = async () => file('report.pdf');
  const replacing = begin('newer.pdf', 'newer');
  await replacing.complete(replacing.partialPath);
  expect(lines().map(([name, status]) => `${name} ${status}`)).toEqual([
    'report (1).pdf Completed - 10 B',
    'report.pdf Completed - 10 B',
  ]);
  expect(['report (1).pdf', 'report.pdf'].map((name) => readFileSync(file(name), 'utf8'))).toEqual([
    '1234567890',
    'newer',
  ]);
});

test('the download of a deleted box ends, and a start over does not bring the box back', async () => {
  const { browser, downloads, show, invoke } = await start();
  (await show('browser:a', FILE_URL, { boxId: 'box:work' })).session.download(FILE_URL);
  const [{ id } = { id: '' }] = downloads.list('shop');
  await invoke('browser:forgetBox', 'shop', 'box:work');
  expect(downloads.inFlight()).toEqual([]);
  await downloads.retry(id);
  // The start over runs in the project's own jar: one transfer is in flight, and no session of the
  // box has been configured again.
  expect([downloads.inFlight().length, browser.sessions.configured]).toEqual([1, ['project-shop']]);
  downloads.cancel(id);
});

test('instances keep each other’s records, and a removed one does not come back', async () => {
  const one = await start();
  // Started before the first has any downloads, so it never holds their records in memory. Its
  // later write must still leave them in the list.
  const other = await start(one.root);
  one.begin('first', '1').cancel();
  one.begin('removed', '1').cancel();
  await one.downloads.prepareForQuit();
  other.begin('second', '1').cancel();
  // Index 1 is 'removed', since the list keeps the order in which the downloads began.
  one.downloads.remove(one.idAt(1));
  // Both write at about the same time. The removal must hold against the record that is already on
  // disk, and 'second' must not push out 'first'.
  await Promise.all([one.downloads.prepareForQuit(), other.downloads.prepareForQuit()]);
  expect((await start(one.root)).lines().map(([name]) => name)).toEqual(['first', 'second']);
});

test('an extension takes over a download of its own jar only, and leaves no row', async () => {
  const { downloads, begin, lines } = await start();
  const events: ExtensionDownloadEvent[] = [];
  downloads.extensionObserver = (event) => events.push(event);
  const item = begin('report.pdf', '1');
  // The number is right and the jar is not, so the command does nothing.
  await downloads.applyExtensionCommand({ method: 'cancel', id: 1 }, { projectId: 'blog', boxId: null });
  expect(item.state).toBe('progressing');
  await downloads.applyExtensionCommand({ method: 'cancel', id: 1 }, SHOP);
  expect([item.state, lines()]).toEqual(['cancelled', []]);
  // The row is removed before its transfer is cancelled, so no `onChanged` follows `onErased`. The
  // progress that `begin` reports comes too soon after the first news to be told.
  expect(events.map(({ name }) => name)).toEqual(['onCreated', 'onDeterminingFilename', 'onChanged', 'onErased']);
});
