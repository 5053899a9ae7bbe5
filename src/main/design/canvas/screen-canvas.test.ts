/*
 * Checks how a folder of HTML files and its `canvas.json` become a canvas plan, and how that plan
 * becomes a page. Each design is a real temporary folder, because the reader goes by files and
 * their times. States found in running screens are held in the module's memory by folder, so a
 * read after remembering them gives a longer plan than the read before. The last test covers the
 * rules for screen names and addresses, without files.
 */
import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { designScreenEntryFromUrl, designScreenName, isDesignScreenEntry } from '../../../lib/design/screen-entries.ts';
import { buildScreenCanvasDocument } from './canvas-page.ts';
import { readScreenCanvas, rememberScreenStates } from './screen-canvas.ts';

/**
 * Keys are paths relative to the new folder. Call it inside a running test, since the cleanup is
 * tied to that test's end.
 */
function designOf(files: Record<string, string>): string {
  const folder = mkdtempSync(join(tmpdir(), 'canvas-'));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  for (const [name, text] of Object.entries(files)) {
    // The `..` cancels the file name: `settings/billing-history.html` leaves `settings`, and a
    // top-level name leaves the folder itself, which the recursive call accepts as existing.
    mkdirSync(join(folder, name, '..'), { recursive: true });
    writeFileSync(join(folder, name), text);
  }
  return folder;
}

test('every screen is on the canvas, those that canvas.json names first', async () => {
  const folderAbsolute = designOf({
    'index.html': '',
    'pay.html': '',
    'settings/billing-history.html': '',
    'canvas.json': JSON.stringify({
      columns: 3,
      frames: [
        { entry: './pay.html', title: 'Pay "now"', state: { click: '#more', wait: 90_000 } },
        { entry: 'old.html' },
        { title: 'Receipt', caption: 'Later' },
        { entry: 'pay.html', state: { wait: 100 }, width: 'wide' },
        7,
      ],
    }),
  });
  const { plan, stamp } = await readScreenCanvas({ folderAbsolute });
  // `old.html` has no file and is reported as an orphan, the frame with a title but no entry
  // becomes a sketch, and the 7 is dropped.
  expect(plan).toMatchObject({
    columns: 3,
    orphanFrames: ['old.html'],
    sketches: [{ title: 'Receipt', note: 'Later', width: null }],
  });
  // The wait of 90,000 comes back as 5,000, and the second frame, which asked for nothing but a
  // wait, comes back without one. Screens that `canvas.json` does not name follow with titles made
  // from their paths.
  expect(plan.frames.map(({ entry, title, state }) => [entry, title, state?.wait ?? null])).toEqual([
    ['pay.html', 'Pay "now"', 5_000],
    ['pay.html', null, null],
    ['index.html', 'Index', null],
    ['settings/billing-history.html', 'Settings / Billing History', null],
  ]);

  const found = (click: string, title: string | null = null) => ({ entry: 'pay.html', click, title });
  // Eight states for one screen: `#more` is already framed by `canvas.json`, and of the other
  // seven the limit of six keeps `#a` to `#f`.
  const states = [found('#more'), found('#a', 'Menu'), ...['b', 'c', 'd', 'e', 'f', 'g'].map((id) => found(`#${id}`))];
  // The stamp has to be that of the current files, or the next read ignores these states.
  rememberScreenStates(folderAbsolute, stamp, states);
  const { frames } = (await readScreenCanvas({ folderAbsolute })).plan;
  // The eighth frame is the second one declared for `pay.html`, which has no click.
  expect(frames.slice(0, 8).map(({ state }) => state?.click)).toEqual([
    '#more',
    '#a',
    '#b',
    '#c',
    '#d',
    '#e',
    '#f',
    undefined,
  ]);
  expect(frames[1]).toMatchObject({ title: 'Menu', state: { wait: 500 } });

  const page = buildScreenCanvasDocument({ plan, title: 'Shop & more', base: '/' });
  expect(page).toContain('<title>Shop &amp; more</title>');
  expect(page).toContain(
    '<section data-tdl-frame="pay.html" data-tdl-title="Pay &quot;now&quot;" data-tdl-state="{&quot;click&quot;:&quot;#more&quot;,&quot;wait&quot;:5000}"></section>',
  );
});

test('a page beyond those that a canvas has room for is not gone, and comes first where canvas.json names it', async () => {
  const pages = Array.from({ length: 30 }, (_, index) => [`page-${index + 10}.html`, ''] as const);
  // The last of the 30 by name, so it would fall outside the 24 places if the listing's order
  // alone decided.
  const frames = [{ entry: 'page-39.html' }];
  const folderAbsolute = designOf({ ...Object.fromEntries(pages), 'canvas.json': JSON.stringify({ frames }) });
  const { plan } = await readScreenCanvas({ folderAbsolute });
  // Orphans are judged against the 30 pages found, not the 24 shown.
  expect(plan.orphanFrames).toEqual([]);
  expect(plan.frames).toHaveLength(24);
  expect(plan.frames.slice(0, 2).map(({ entry }) => entry)).toEqual(['page-39.html', 'page-10.html']);
});

test('a canvas.json that cannot be read leaves the listing, and says why', async () => {
  const read = await readScreenCanvas({ folderAbsolute: designOf({ 'index.html': '', 'canvas.json': '{"frames": ' }) });
  expect(read.metadataError).toMatch(/JSON/);
  expect(read.plan.frames).toHaveLength(1);
  const unpacked = designOf({ 'index.html': '' });
  // Opening a pipe for reading normally waits for a writer, so a reader that did not look at the
  // kind of file first could hang here.
  execFileSync('mkfifo', [join(unpacked, 'canvas.json')]);
  expect((await readScreenCanvas({ folderAbsolute: unpacked })).plan.frames, 'with a pipe').toHaveLength(1);
  const empty = await readScreenCanvas({ folderAbsolute: designOf({ 'canvas.json': '[]' }) });
  expect(buildScreenCanvasDocument({ plan: empty.plan, title: 'None' })).toContain('This design has no screens yet.');
});

test('what a screen is, and is called', () => {
  // Refused are the canvas's own name, a leading `_` or `.`, a second folder level, another
  // extension, an empty path part and a backslash.
  for (const entry of ['canvas.html', '_nav.html', '.hidden.html', 'a/b/c.html', 'page.htm', 'a//b.html', 'a\\b.html'])
    expect(isDesignScreenEntry(entry), entry).toBe(false);
  expect(isDesignScreenEntry('settings/Plan.HTML')).toBe(true);
  expect(designScreenName('pay_by--card.html')).toBe('Pay By Card');
  const origin = 'http://127.0.0.1:8080';
  expect(designScreenEntryFromUrl(`${origin}/?a=1`, `${origin}/`)).toBe('index.html');
  expect(designScreenEntryFromUrl(`${origin}/my%20page.html#x`, origin)).toBe('my page.html');
  // This address begins with the whole text of the origin, so comparing beginnings alone would
  // accept it.
  expect(designScreenEntryFromUrl('http://127.0.0.1:80801/', origin)).toBeNull();
  // The last escape is incomplete. Decoding it throws, and the caller is to get null instead.
  expect(designScreenEntryFromUrl(`${origin}/%E0%A4%A`, origin)).toBeNull();
});
