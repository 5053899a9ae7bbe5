/*
 * Checks how a page reaches the files of a project: media through addresses, lists and edits
 * through the api, and drags through a DataTransfer. The first test writes its files before the
 * app starts and then works in a single page, so later steps rely on what earlier ones left on
 * disk. The second draws one picture file anew several times and reads the width of each image to
 * tell which state of the file is shown.
 */
import { execFileSync } from 'node:child_process';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Locator, Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { toWebAddress, treeFileAddress } from '../src/lib/windows/app-file-address.ts';
import type { PageApi } from '../src/lib/ipc/page-api.ts';
import type { ProjectFilesChange } from '../src/lib/types/project-file.ts';
import { RunningApp, TestHome } from './running-app.ts';
import { AgentAtWork } from './support/agents-at-work.ts';

declare const api: PageApi;

const SECONDS = 120;
const RATE = 44_100;

/** A long sound, most of which a page never needs to load. */
function makeSound(): Buffer {
  // One channel with two bytes a sample: 120 × 44,100 × 2 = 10,584,000 bytes.
  const length = SECONDS * RATE * 2;
  // The buffer starts as zeros, which are silence in 16-bit samples, so only the 44 bytes of the
  // header are left to write.
  const sound = Buffer.alloc(44 + length);
  sound.write('RIFF', 0);
  // The RIFF size leaves out the first eight bytes, so it is the 36 other bytes of the header plus
  // the samples.
  sound.writeUInt32LE(36 + length, 4);
  sound.write('WAVEfmt ', 8);
  sound.writeUInt32LE(16, 16);
  sound.writeUInt16LE(1, 20);
  sound.writeUInt16LE(1, 22);
  sound.writeUInt32LE(RATE, 24);
  // Bytes a second, followed by the bytes and the bits of one sample. They have to agree with RATE
  // and the single channel, since the duration follows from them: 10,584,000 / 88,200 = 120
  // seconds.
  sound.writeUInt32LE(RATE * 2, 28);
  sound.writeUInt16LE(2, 32);
  sound.writeUInt16LE(16, 34);
  sound.write('data', 36);
  sound.writeUInt32LE(length, 40);
  return sound;
}

/**
 * A single page that is red all over, so the middle of the window is red wherever the viewer
 * scrolls or zooms within it.
 */
const DOCUMENT = `%PDF-1.4
1 0 obj<</Type/Catalog/Pages 2 0 R>>endobj
2 0 obj<</Type/Pages/Kids[3 0 R]/Count 1>>endobj
3 0 obj<</Type/Page/Parent 2 0 R/MediaBox[0 0 2000 2000]/Contents 4 0 R>>endobj
4 0 obj<</Length 29>>stream
1 0 0 rg 0 0 2000 2000 re f
endstream endobj
trailer<</Root 1 0 R>>`;

/**
 * A screenshot is taken because a script cannot read the pixels of what a frame shows. The page
 * decodes the PNG, so the test needs no image library.
 */
async function colourInTheMiddle(page: Page): Promise<number[]> {
  const picture = (await page.screenshot()).toString('base64');
  return page.evaluate(async (data) => {
    const image = new Image();
    image.src = `data:image/png;base64,${data}`;
    await image.decode();
    const canvas = new OffscreenCanvas(1, 1).getContext('2d');
    // Shifting the picture by half its size puts its centre on the only pixel of the canvas: one
    // of 1280 by 720 is drawn at −640, −360.
    canvas?.drawImage(image, -image.width / 2, -image.height / 2);
    // The fourth value, alpha, is dropped. Without a context the list is empty, which the caller's
    // poll takes as not red yet.
    return [...(canvas?.getImageData(0, 0, 1, 1).data ?? [])].slice(0, 3);
  }, picture);
}

test('a page shows, plays and edits the files of a project, and hears when they change', async () => {
  using home = new TestHome();
  const folder = home.makeFolder('ledger');
  mkdirSync(join(folder, 'media'));
  // The space in the name makes sure that addresses are encoded properly.
  writeFileSync(join(folder, 'media/long song.wav'), makeSound());
  writeFileSync(join(folder, 'media/report.pdf'), DOCUMENT);
  writeFileSync(
    join(folder, 'media/mark.svg'),
    '<svg xmlns="http://www.w3.org/2000/svg" width="30" height="20"><rect width="30" height="20" fill="red"/></svg>',
  );
  writeFileSync(join(folder, 'ledger.ts'), 'one');
  execFileSync('git', ['init', '-q'], { cwd: folder });

  await using app = await RunningApp.start(home);
  const { page } = app;
  const projectId = await page.evaluate(
    async (path) => (await api.invoke('project:create', { name: 'Ledger', path })).id,
    folder,
  );
  const addressOf = (path: string) => treeFileAddress({ projectId, path });

  // Media with byte ranges: the end is heard long before everything is loaded.
  const played = await page.evaluate(async (src) => {
    const sound = new Audio(src);
    // Turns an event into a promise that an error rejects, so a sound that cannot be played fails
    // with the player's message instead of a timeout.
    const next = (event: string) =>
      new Promise((resolve, reject) => {
        sound.addEventListener(event, resolve, { once: true });
        sound.addEventListener('error', () => reject(new Error(sound.error?.message)), { once: true });
      });
    await next('loadedmetadata');
    // The wait is set up before the jump, so that the event cannot be missed.
    const ready = next('canplay');
    sound.currentTime = sound.duration - 5;
    await ready;
    // What is loaded may lie in separate ranges, so their lengths are added up. With the whole
    // file loaded the sum would be 120, and the comparison with SECONDS would fail.
    const buffered = Array.from(
      { length: sound.buffered.length },
      (_, index) => sound.buffered.end(index) - sound.buffered.start(index),
    );
    return { duration: sound.duration, at: sound.currentTime, seconds: buffered.reduce((sum, each) => sum + each, 0) };
  }, addressOf('media/long song.wav'));
  expect(played).toMatchObject({ duration: SECONDS, at: SECONDS - 5 });
  expect(played.seconds).toBeLessThan(SECONDS);
  const width = await page.evaluate(async (src) => {
    const picture = new Image();
    picture.src = src;
    await picture.decode();
    return picture.naturalWidth;
  }, addressOf('media/mark.svg'));
  expect(width).toBe(30);
  await page.evaluate(
    (src) => {
      const frame = document.createElement('iframe');
      frame.style.cssText = 'position:fixed;inset:0;width:100%;height:100%;z-index:99';
      frame.src = src;
      document.body.append(frame);
      return new Promise((resolve) => {
        frame.onload = resolve;
      });
    },
    toWebAddress(addressOf('media/report.pdf')),
  );
  // The frame's load event does not mean that the viewer has painted, hence the poll.
  await expect.poll(() => colourInTheMiddle(page)).toEqual([255, 0, 0]);
  // The frame covers the whole window and would catch the click further down.
  await page.evaluate(() => document.querySelector('body > iframe')?.remove());

  await page.evaluate(() => {
    // The list is kept as a global of the page, because evaluate returns copies and a later call
    // has to read what has come in since. The listener must be in place before new.txt is written.
    const changes: ProjectFilesChange[] = [];
    Object.assign(globalThis, { changes });
    api.on('projectFiles:changed', (change) => {
      changes.push(change);
    });
  });
  const list = (path: string) =>
    page.evaluate(
      async ([project = '', directory = '']) =>
        (await api.invoke('projectFiles:list', project, directory)).map(({ name }) => name),
      [projectId, path],
    );
  expect(await list('')).toEqual(expect.arrayContaining(['media', 'ledger.ts']));
  expect(
    await page.evaluate((project) => api.invoke('projectFiles:search', project, 'song', 'all'), projectId),
  ).toMatchObject([{ path: 'media/long song.wav' }]);
  writeFileSync(join(folder, 'media/new.txt'), '');
  await expect
    .poll(() => page.evaluate(() => (globalThis as unknown as { changes: ProjectFilesChange[] }).changes))
    .toContainEqual({ projectId, directories: ['media'] });
  expect(await list('media')).toContain('new.txt');

  // Both saves carry the revision of the same read. The first one makes it stale, so the second
  // has to be refused and 'two' stays on disk. Had it succeeded, the empty string would fail the
  // expectation.
  const refusal = await page.evaluate(async (project) => {
    const file = await api.invoke('projectFiles:read', project, 'ledger.ts');
    await api.invoke('projectFiles:save', project, 'ledger.ts', 'two', file?.revision ?? '');
    return api.invoke('projectFiles:save', project, 'ledger.ts', 'three', file?.revision ?? '').then(
      () => '',
      (error: Error) => error.message,
    );
  }, projectId);
  expect(refusal).toBe('This file changed on disk. Reload it before saving your draft.');
  expect(readFileSync(join(folder, 'ledger.ts'), 'utf8')).toBe('two');

  // A drag carries the files themselves to other programs, until something else is pressed.
  const carried = () =>
    page.evaluate(() => {
      const dataTransfer = new DataTransfer();
      dispatchEvent(new DragEvent('dragstart', { dataTransfer }));
      return [...dataTransfer.files].map(({ name }) => name);
    });
  await page.evaluate((project) => api.startFileDrag(project, ['ledger.ts', 'media/mark.svg']), projectId);
  await expect.poll(carried).toEqual(['ledger.ts', 'mark.svg']);
  await page.mouse.click(1, 1);
  expect(await carried()).toEqual([]);
});

test('a plot that is drawn anew is shown anew, in a later answer and in the file view', async () => {
  await using work = await AgentAtWork.start('TDL Pi');
  const { page, conversation, folder } = work;
  const draw = (width: number) =>
    writeFileSync(join(folder, 'plot.svg'), `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="9"/>`);
  // An image that has not loaded has a width of 0, and an element that is no image gives false, so
  // neither can pass for a drawn width.
  const widths = (place: Locator) =>
    place
      .getByRole('img', { name: 'plot' })
      .evaluateAll((all) => all.map((each) => each instanceof HTMLImageElement && each.naturalWidth));
  draw(30);
  await work.ask('Plot it', { text: 'Here is the first one: ![plot](plot.svg)' });
  await expect.poll(() => widths(conversation)).toEqual([30]);
  // The first turn has to be over before the file is overwritten.
  await work.answered('Here is the first one');
  draw(40);
  await work.ask('Plot it better', { text: 'Here is the second one: ![plot](plot.svg)' });
  // Both answers name the same path, yet the earlier one has to keep the picture it was given.
  await expect.poll(() => widths(conversation)).toEqual([30, 40]);
  await page.getByRole('tab', { name: 'Files' }).click();
  const files = page.getByRole('tabpanel', { name: 'Files' });
  await files.getByRole('treeitem', { name: 'plot.svg' }).click();
  await expect.poll(() => widths(files)).toEqual([40]);
  // The file view stays open here, so it has to follow the change by itself.
  draw(50);
  await expect.poll(() => widths(files)).toEqual([50]);
});
