/*
 * Drives dialogs that are pages in windows of their own, with a fake shell in place of the
 * browser. The tests play the page's part: they fetch its question over the dialog channels and
 * send an answer, or they crash the page or lose the browser. A dialog that breaks must reject, so
 * that its caller doesn't mistake the failure for a choice.
 */
import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { DIALOG_CHANNELS, type DialogAnswer } from '../lib/windows/shell-dialog.ts';
import type { BrowserLoss } from './app.ts';
import { DialogUnavailableError } from './dialogs.ts';
import { FakeShell } from './fake.ts';
import { PageDialogs } from './page-dialogs.ts';

test('a file that is there already is written over only by who says so', async () => {
  const { app, windows, ipc } = new FakeShell();
  windows.useEngine();
  const dialogs = new PageDialogs({ app, windows, ipc, pages: '/pages', bridge: '/bridge.js' });
  const book = join(mkdtempSync(join(tmpdir(), 'book-')), 'book.md');
  // The file has to be on the disk, since its being there is what brings up the question about
  // replacing it.
  writeFileSync(book, 'A year of work');
  /** Answers the dialog that is open, once it asks this. */
  const answer = async (question: object, given: DialogAnswer) => {
    const page = await vi.waitUntil(() => windows.all()[0]?.contents.page);
    expect(await page.invoke(DIALOG_CHANNELS.question)).toMatchObject(question);
    page.send(DIALOG_CHANNELS.answer, given);
    // Waits until the answered page has made way for the next or its window is gone. Otherwise the
    // next call could take the old page for the new question.
    await vi.waitUntil(() => windows.all()[0]?.contents.page !== page);
  };

  const saved = dialogs.showSave({ title: 'Export', defaultPath: book });
  await answer({ kind: 'save', name: 'book.md' }, [book]);
  // Null declines to replace the file and leads back to the save dialog; 1, further down, picks
  // the button that replaces it.
  await answer({ message: 'Replace “book.md”?' }, null);
  await answer({ kind: 'save', name: 'book.md' }, [book]);
  await answer({ message: 'Replace “book.md”?' }, 1);
  expect(await saved).toBe(book);

  // Whoever types the name of a folder means a place.
  const beside = dialogs.showSave({ title: 'Export', defaultPath: '/elsewhere/book.md' });
  // The answer is a folder that exists, so the dialog comes again in that folder and keeps the
  // name `book.md`. `book.md.new` doesn't exist yet, so nothing asks about replacing it.
  await answer({ kind: 'save' }, [dirname(book)]);
  await answer({ kind: 'save', folder: dirname(book), name: 'book.md' }, [`${book}.new`]);
  expect(await beside).toBe(`${book}.new`);
});

test('a dialog has the letters of the window in front of which it stands, and is no larger', async () => {
  const { app, windows, ipc } = new FakeShell();
  windows.useEngine();
  const dialogs = new PageDialogs({ app, windows, ipc, pages: '/pages', bridge: '/bridge.js' });
  const front = windows.create({ url: 'file:///index.html', width: 1_000, height: 700 });
  front.contents.setZoomFactor(2);
  // Left unanswered, as only the window it opens matters here.
  void dialogs.showOpen({ title: 'Open', choose: 'folder' });
  const chooser = await vi.waitUntil(() => windows.all().find((each) => each !== front));
  expect(chooser.contents.getZoomFactor()).toBe(2);
  expect(chooser.getBounds()).toMatchObject({ width: 1_000, height: 700 });
});

test('a dialog that stops working is not taken for an answer', async () => {
  const { app, windows, ipc } = new FakeShell();
  windows.useEngine();
  const dialogs = new PageDialogs({ app, windows, ipc, pages: '/pages', bridge: '/bridge.js' });
  const asked = expect(dialogs.showMessage({ title: 'Recovery', message: 'Go on?' })).rejects.toThrow(
    DialogUnavailableError,
  );
  // Nothing is awaited before this, so the window must be there as soon as `showMessage` has
  // returned. Otherwise `?.` would skip the crash and `asked` would never settle.
  windows.all()[0]?.contents.forceCrash();
  await asked;
  expect(windows.all()).toEqual([]);
});

test('once the browser can no longer be kept, nobody waits for a dialog', async () => {
  const shell = new FakeShell();
  const { app, windows, ipc } = shell;
  const dialogs = new PageDialogs({ app, windows, ipc, pages: '/pages', bridge: '/bridge.js' });
  await app.start();
  const ask = () => dialogs.showMessage({ title: 'Recovery', message: 'Go on?' });
  const open = expect(ask()).rejects.toThrow(DialogUnavailableError);
  // Loses the browser again and again until the app reports that it did not recover. Each round
  // listens before it causes the loss, so the report can't be missed.
  for (let recovered = true; recovered;) {
    const lost = new Promise<BrowserLoss>((resolve) => app.onBrowserLost(resolve));
    shell.loseBrowser();
    ({ recovered } = await lost);
  }
  await open;
  // A dialog asked for after the final loss must fail as well as the one that was open.
  await expect(ask()).rejects.toThrow(DialogUnavailableError);
});
