/*
 * Runs the design preview, export and picture code in a real Chromium and judges the results from
 * outside, with unzip, the pdf command-line tools and sharp. The tests share one temporary folder,
 * one browser, one preview service and one exporter, which must exist before the first test runs.
 * A test writes a small design or film under that folder, passes it to the code in question and
 * then reads back files, pixels or page state. The exporter refuses a second export while one is
 * running, so these tests have to run one after another. The shop design is used by several of
 * them and must stay as it was first written.
 */
import { execFileSync } from 'node:child_process';
import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { pathToFileURL } from 'node:url';
import sharp from 'sharp';
import { afterAll, beforeAll, expect, test } from 'vitest';
import {
  compositionRenderReadyScript,
  compositionTransportCommandScript,
  compositionTransportScript,
  compositionTransportStateScript,
  videoCaptureUrl,
} from '../src/lib/design/composition-scripts.ts';
import type { DesignExportFormat } from '../src/lib/types/design.ts';
import { describeVideoProjectManifest } from '../src/lib/design/composition-manifest.ts';
import { validateVideoStudio } from '../src/lib/video/studio-document.ts';
import { exportFilm } from '../src/main/video/jobs/export-film.ts';
import type { Video } from '../src/main/video/video.ts';
import { withHiddenPage } from '../src/main/browser/views/hidden-page.ts';
import { watchCanvasIn } from '../src/main/design/canvas/hung-canvas.ts';
import { DirectoryPreviewService } from '../src/main/design/directory-preview-service.ts';
import { DesignExporter } from '../src/main/design/export/design-export.ts';
import { PagePhotographer } from '../src/main/design/pictures/page-photographer.ts';
import { DesignReferences } from '../src/main/design/preview/design-reference.ts';
import { ScreenStateDiscovery } from '../src/main/design/preview/state-discovery.ts';
import type { Web } from '../src/shell/index.ts';
import { startChromium, type Subject } from './shell-subjects.ts';
import { WebSite } from './support/web-site.ts';

/**
 * A picture with a natural width of 1, which the HTML export test reads back from the page. The
 * same bytes are compared with what comes out of the ZIP.
 */
const DOT = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8BQDwAEhQGAhKmMIQAAAABJRU5ErkJggg==';
const root = mkdtempSync(join(tmpdir(), 'design-pages-'));
const previews = new DirectoryPreviewService();
let subject: Subject;
let web: Web;
let exporter: DesignExporter;

/**
 * Names may contain folders, which are made on the way. An existing file is overwritten and others
 * in the folder stay, so a test can write the same design again with one page changed.
 */
function write(folder: string, files: Record<string, string | Buffer>): void {
  for (const [name, content] of Object.entries(files)) {
    const path = join(root, folder, name);
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, content);
  }
}

/**
 * Exports and returns absolute paths. The answer gives its directory relative to the project root
 * and its files relative to that directory, so both are joined here. Before returning, it checks
 * that the reported files really are on disk; further files beside them are allowed. A null entry
 * asks for the whole design rather than one screen.
 */
const run = async (directory: string, format: DesignExportFormat, entry: string | null = null): Promise<string[]> => {
  const answer = await exporter.exportDesign({ projectRoot: root, directory, entry, format, defaultRoot: 'designs' });
  expect(readdirSync(join(root, answer.directory), { recursive: true })).toEqual(expect.arrayContaining(answer.files));
  return answer.files.map((file) => join(root, answer.directory, file));
};

// The browser profiles lie inside the temporary root, so one removal clears them too. The page
// timeout of 8 seconds bounds how long the endless screen further down can hold up its test. In
// the shop, the style sheet imports another one, the script contains a closing script tag and one
// page frames the other, because the export tests depend on those cases. The buttons serve the
// test of screen states.
beforeAll(async () => {
  subject = await startChromium();
  await subject.shell.app.start();
  web = await subject.shell.openWeb({ folder: join(root, 'profiles'), dialogs: subject.shell.dialogs });
  exporter = new DesignExporter({ previews, web: async () => web, pageTimeoutMs: 8_000 });
  write('designs/shop', {
    'index.html': `<link rel="stylesheet" href="look/main.css"><script src="a.js" defer></script>
      <h1>Fresh bread</h1><p>Baked at night</p><img src="dot.png" alt="">
      <button aria-haspopup="menu" id="more">More</button><button id="plain">Plain</button>
      <span id="a">Open</span><span id="b">hours</span><div hidden><button aria-expanded="false">Hidden</button></div>
      <button aria-expanded="false" aria-labelledby="a b"></button><button aria-expanded="true">Shown</button>`,
    'about.html': '<h1>About us</h1><iframe src="index.html"></iframe>',
    'look/main.css': '@import "base.css"; h1 { background: url(../dot.png) }',
    'look/base.css': 'body { color: teal }',
    'a.js': 'document.title = "</script>"',
    'dot.png': Buffer.from(DOT, 'base64'),
    'canvas.json': '{}',
  });
});
// The folder goes last, because the browser keeps its profiles in it and the previews serve files
// from it.
afterAll(async () => {
  await web.close();
  await subject.stop();
  await previews.dispose();
  rmSync(root, { recursive: true, force: true });
});

test('exports open in other programs', async () => {
  // With -Z1, unzip prints bare names, one to a line. The canvas script is not among the files
  // written for the shop, so finding it shows that the export adds what the design needs to run
  // elsewhere.
  const [archive = ''] = await run('designs/shop', 'zip');
  const names = execFileSync('unzip', ['-Z1', archive], { encoding: 'utf8' }).trim().split('\n');
  expect(names).toEqual(expect.arrayContaining(['index.html', 'about.html', 'look/base.css', '__tdl/canvas.js']));
  expect(execFileSync('unzip', ['-p', archive, 'dot.png'])).toEqual(Buffer.from(DOT, 'base64'));
  // The page sits one folder down and asks for the script from the root of the server. Opened from
  // an unpacked archive there is no such root, so the path has to become relative: pages/deep.html
  // needs one step up, hence "../__tdl/tweaks.js".
  write('designs/controls', { 'pages/deep.html': '<script src="/__tdl/tweaks.js"></script>' });
  const [controls = ''] = await run('designs/controls', 'zip');
  expect(execFileSync('unzip', ['-p', controls, 'pages/deep.html'], { encoding: 'utf8' })).toContain(
    '"../__tdl/tweaks.js"',
  );
  // A screen alone comes with what it shows in a frame.
  const screensWith = async (screen: string) => {
    // The result follows the order of the list below, not that of the archive, so it can be
    // compared exactly. The index page needs its script but not the about page, while the about
    // page frames the index and so brings that page and its script along.
    const [one = ''] = await run('designs/shop', 'zip', screen);
    const kept = execFileSync('unzip', ['-Z1', one], { encoding: 'utf8' });
    return ['about.html', 'index.html', 'a.js'].filter((name) => kept.includes(name));
  };
  expect(await screensWith('index.html')).toEqual(['index.html', 'a.js']);
  expect(await screensWith('about.html')).toEqual(['about.html', 'index.html', 'a.js']);

  // The index comes first although "about" sorts before it, and the text check on the first path
  // relies on that order.
  const pages = await run('designs/shop', 'pdf');
  expect(pages.map((path) => path.split('/').at(-1))).toEqual(['index.pdf', 'about.pdf']);
  expect(execFileSync('pdftotext', [pages[0] ?? '', '-'], { encoding: 'utf8' })).toContain('Baked at night');

  // One file must now hold everything. The closing tag in the title proves that the inlined script
  // did not end early, the teal body that an import inside a style sheet was followed, and the two
  // pictures that both the img and the CSS url were embedded.
  const [html = ''] = await run('designs/shop', 'html', 'index.html');
  const shown = await withHiddenPage(web, 'reader', { width: 800, height: 600 }, async (view) => {
    // From a folder that holds nothing else.
    await view.navigation.load(pathToFileURL(html).href);
    // The parentheses make the braces an object; without them a script would read them as a block.
    // The slice keeps 27 characters, exactly the length of the prefix compared below, so the
    // picture data itself stays out of the comparison.
    return view.mainFrame.evaluate(`({
      title: document.title,
      color: getComputedStyle(document.body).color,
      picture: document.querySelector('img').naturalWidth,
      background: getComputedStyle(document.querySelector('h1')).backgroundImage.slice(0, 27),
    })`);
  });
  expect(shown).toEqual({
    title: '</script>',
    color: 'rgb(0, 128, 128)',
    picture: 1,
    background: 'url("data:image/png;base64,',
  });
  const [markdown = ''] = await run('designs/shop', 'markdown', 'index.html');
  expect(readFileSync(markdown, 'utf8')).toMatch(/^# Fresh bread\n+\s*Baked at night/);
});

test('a PDF shows a screen as it looks, on one sheet of its own size unless its CSS names another', async () => {
  // On screen the page is green and in print it would be red, so the colour of the PDF tells which
  // look was used. The heights add up to one and a half viewports, which must still give a single
  // sheet.
  const look = `<style>body { margin: 0; background: #0f0 } main { height: 100vh } footer { height: 50vh }
    @media print { body { background: #f00 } }</style><main>Top</main><footer>End</footer>
    <script type="application/json" data-tdl-tweaks>[{ "id": "gap", "label": "Gap", "type": "text" }]</script>
    <script src="/__tdl/tweaks.js"></script>`;
  // The last of these pages sets its footer from the window height whenever the window is resized.
  // If the sheet were measured after enlarging the window to fit, the footer would grow with it,
  // so the expected size is the same as for the index page. The frame in canvas.json gives the
  // phone screen a viewport of its own.
  write('designs/paper', {
    'index.html': look,
    'phone.html': look,
    'letter.html': '<style>@page { size: 5in 7in }</style><p>Dear Ada',
    'full.html': `<!doctype html><style>html, body { height: 100%; margin: 0 } main { height: 100% } footer { height: calc(50 * var(--line)) }</style>
      <main>Top</main><footer>End</footer><script>
      const fit = () => document.documentElement.style.setProperty('--line', innerHeight / 100 + 'px');
      addEventListener('resize', fit);
      fit()</script>`,
    'canvas.json': JSON.stringify({ frames: [{ entry: 'phone.html', width: 400, height: 800 }] }),
  });
  const files = await run('designs/paper', 'pdf');
  const sheets = files.map((path) => {
    const about = execFileSync('pdfinfo', [path], { encoding: 'utf8' });
    // pdfinfo reports points, 72 to the inch, while CSS has 96 pixels to the inch, so a pixel is
    // 0.75 points. The phone frame of 400 x 800 holds 800 + 400 = 1200 pixels of content, giving
    // 300 x 900. The letter's 5 x 7 inches give 360 x 504.
    const [, pages, width, height] = /Pages: +(\d+)[^]*Page size: +([\d.]+) x ([\d.]+)/.exec(about) ?? [];
    return `${path.split('/').at(-1)}: ${pages} of ${Math.round(Number(width))} x ${Math.round(Number(height))}`;
  });
  expect(sheets.toSorted()).toEqual([
    'full.pdf: 1 of 1080 x 1014',
    'index.pdf: 1 of 1080 x 1014',
    'letter.pdf: 1 of 360 x 504',
    'phone.pdf: 1 of 300 x 900',
  ]);
  const index = files.find((path) => path.endsWith('index.pdf')) ?? '';
  // Without an output name pdftoppm writes the picture to standard output. The last three bytes
  // are the red, green and blue of the bottom right pixel, so this also shows that the background
  // reaches the corner of the sheet. Nine dots to the inch keep the picture small.
  const picture = execFileSync('pdftoppm', ['-singlefile', '-r', '9', index]);
  expect([...picture.subarray(-3)]).toEqual([0, 255, 0]);
  // Controls to try it with are nothing for paper.
  expect(execFileSync('pdftotext', [index, '-'], { encoding: 'utf8' }).split(/\s+/).filter(Boolean)).toEqual([
    'Top',
    'End',
  ]);
});

test('a PDF shows what a screen shows only to those who scroll to it, and what comes in slowly', async () => {
  // The paragraph fades in when it enters the viewport and fades out again when it leaves, so
  // scrolling past it and back is not enough: it has to be in view when the sheet is made. The
  // heading is transparent until its animation has run. The hidden lazy picture may never load,
  // and waiting for it must not hold up the export.
  write('designs/long', {
    'dot.png': Buffer.from(DOT, 'base64'),
    'index.html': `<style>body { margin: 0 } section { height: 3000px } .late { opacity: 0; transition: opacity 0.2s } .in { opacity: 1 }
      h1 { animation: come 0.3s both } @keyframes come { from { opacity: 0 } }</style>
      <h1>Hello</h1><section></section><p class="late">Prices</p><img loading="lazy" src="dot.png" style="width:100%">
      <img loading="lazy" src="dot.png" hidden>
      <script>new IntersectionObserver(([{ target, isIntersecting }]) => target.classList.toggle('in', isIntersecting))
        .observe(document.querySelector('.late'))</script>`,
  });
  const [page = ''] = await run('designs/long', 'pdf');
  expect(execFileSync('pdftotext', [page, '-'], { encoding: 'utf8' }).split(/\s+/).filter(Boolean)).toEqual([
    'Hello',
    'Prices',
  ]);
  expect(execFileSync('pdfinfo', [page], { encoding: 'utf8' })).toMatch(/Pages: +1\n/);
  // pdfimages prints two heading lines before its entries, so more than two lines mean that at
  // least one picture got into the PDF.
  expect(execFileSync('pdfimages', ['-list', page], { encoding: 'utf8' }).trim().split('\n').length).toBeGreaterThan(2);
});

test('a design that cannot be exported says why, and the next one still can', async () => {
  // The about page contains a frame, so the shop as a whole cannot become single HTML files,
  // though its index alone can.
  await expect(run('designs/shop', 'html')).rejects.toThrow('Frames require ZIP export to preserve their pages');
  write('designs/loop', { 'index.html': '<script>for (;;);</script>' });
  // Deliberately not awaited: the ZIP has to be asked for while this export is still busy with the
  // endless script. Its own failure comes after the page timeout, and the exports that follow show
  // that the exporter is free again.
  const stuck = run('designs/loop', 'pdf');
  await expect(run('designs/shop', 'zip')).rejects.toThrow('Another design export is running.');
  await expect(stuck).rejects.toThrow('PDF rendering timed out for index.html');
  for (const [page, message] of [
    [
      '<link rel="stylesheet" href="https://cdn.example/a.css">',
      'Export needs a local asset: https://cdn.example/a.css',
    ],
    ['<script type="module" src="a.js"></script>', 'Module scripts require ZIP export'],
    ['<img srcset="a.png 2x">', 'Responsive srcset assets require ZIP export'],
    ['<link rel="stylesheet" href="self.css">', 'Stylesheet imports are cyclic or too deep'],
    ['<img src="out.png">', 'Export asset escapes the design folder'],
  ]) {
    // Both files are written on every pass, though self.css matters just to the page that links
    // it. It imports itself, which is the shortest possible cycle.
    write('designs/odd', { 'index.html': page ?? '', 'self.css': '@import "self.css";' });
    rmSync(join(root, 'designs/odd/out.png'), { force: true });
    // The target is resolved from the folder of the link, so it leads to the dot in the shop,
    // outside this design. The old link is removed first because symlinkSync fails when the path
    // exists, as it does from the second pass on.
    symlinkSync('../shop/dot.png', join(root, 'designs/odd/out.png'));
    await expect(run('designs/odd', 'html')).rejects.toThrow(message);
  }
  for (const format of ['pdf', 'zip'] as const)
    await expect(run('designs/shop', format, 'gone.html')).rejects.toThrow('This design has no screen gone.html');
  // The folder exists but holds no page, which is a different failure from naming a screen that is
  // not there.
  mkdirSync(join(root, 'designs/empty'));
  await expect(run('designs/empty', 'pdf')).rejects.toThrow('This design has no screens to export');
});

/**
 * Gives the distinct colours as six hex digits, so pure green is "00ff00". With alpha removed, the
 * step is the channel count that sharp reports. A null data URL turns into an empty buffer, which
 * sharp rejects, so a missing picture fails the test instead of passing as one without colours.
 */
async function coloursOf(dataUrl: string | null): Promise<string[]> {
  const { data, info } = await sharp(Buffer.from(dataUrl?.split(',')[1] ?? '', 'base64'))
    .removeAlpha()
    .raw()
    .toBuffer({ resolveWithObject: true });
  const colours = new Set<string>();
  for (let at = 0; at < data.length; at += info.channels) colours.add(data.subarray(at, at + 3).toString('hex'));
  return [...colours];
}

test('the picture of a canvas waits for a long screen', async () => {
  // Sixty million characters of comment stand before the body, so the parser meets the green
  // background after reading them. A picture taken too soon would not contain that colour.
  const long = `<!--${'x'.repeat(60_000_000)}-->`;
  write('designs/long-screen', { 'index.html': `${long}<body style="margin:0;background:#0f0">` });
  const { url } = await previews.open(join(root, 'designs/long-screen'));
  const { dataUrl } = await new PagePhotographer(async () => web).take(`${url}__tdl/canvas.html`, 480);
  expect(await coloursOf(dataUrl)).toContain('00ff00');
});

test('a screen that loops for ever leaves the others on the canvas', async () => {
  const screen = (colour: string) => `<body style="margin:0;background:${colour}">`;
  // The endless screen sits between two good ones by name, so red and blue together show that the
  // screens on both sides of it were drawn.
  write('designs/canvas', {
    'a.html': screen('#f00'),
    'index.html': '<script>for (;;);</script>',
    'z.html': screen('#00f'),
  });
  const { url } = await previews.open(join(root, 'designs/canvas'));
  const { dataUrl } = await new PagePhotographer(async () => web).take(`${url}__tdl/canvas.html`, 480);
  expect(await coloursOf(dataUrl)).toEqual(expect.arrayContaining(['ff0000', '0000ff']));
  // A tab with the canvas comes to rest, too.
  const frames = await withHiddenPage(web, 'tab', { width: 1_280, height: 800 }, async (view) => {
    // The watch is set before the page loads, so that it is in place when the endless screen
    // starts. The count of three says that the stuck frame stays in the document rather than being
    // taken out.
    watchCanvasIn(view);
    await view.navigation.load(`${url}__tdl/canvas.html`);
    return view.mainFrame.evaluate('document.querySelectorAll("iframe").length');
  });
  expect(frames).toBe(3);
});

test('a film is pictured once it has drawn its second, however long its footage takes', async () => {
  // The page turns green for exactly second 0.5 and red for any other, and does so 900
  // milliseconds after being asked. A picture taken early would show neither.
  write('videos/slow', {
    'index.html': `<canvas></canvas><script>globalThis.tdlRenderFrame = async (second) => {
      await new Promise((resolve) => setTimeout(resolve, 900));
      document.documentElement.style.background = second === 0.5 ? '#0f0' : '#f00';
    }</script>`,
  });
  const { url } = await previews.open(join(root, 'videos/slow'));
  const { dataUrl } = await new PagePhotographer(async () => web).take(videoCaptureUrl(`${url}index.html`, 0.5), 480);
  // Comparing green with red is enough: a blank white page has as much of one as of the other and
  // fails, as does red. sharp takes the dominant colour from a coarse histogram, so an exact value
  // would be the wrong thing to expect.
  const { dominant } = await sharp(Buffer.from(dataUrl?.split(',')[1] ?? '', 'base64')).stats();
  expect(dominant.g).toBeGreaterThan(dominant.r);
});

test('an exported film shows what appears beside its canvas only later', async () => {
  // The title lies over the canvas as an element of its own, and nothing is ever painted on the
  // canvas. An export that copied the canvas alone would therefore miss the white that appears
  // from 0.5 seconds on.
  write('films/late', {
    'index.html': `<!doctype html><body style="margin:0;background:#000"><canvas width="320" height="180"></canvas>
      <h1 style="position:fixed;inset:0;margin:0;background:#fff;opacity:0">Soon</h1><script>
      globalThis.tdlVideoCanvas = document.querySelector('canvas');
      globalThis.tdlRenderFrame = async (seconds) => { document.querySelector('h1').style.opacity = seconds < 0.5 ? 0 : 1; };
      </script>`,
  });
  const manifest = describeVideoProjectManifest({ width: 320, height: 180, fps: 10, duration: 1 });
  const place = { path: root, appOwned: false, gitMode: false, assistantId: null };
  // The cast gives the exporter just the browser and the previews. Should exportFilm come to need
  // another part of Video, the compiler will not notice and this object has to be extended by
  // hand. The folder is passed with links resolved, since the system's temporary directory may be
  // reached through one.
  const { files } = await exportFilm(
    { studio: { web: async () => web }, core: { directoryPreviews: previews } } as unknown as Video,
    {
      placement: { root: place, absolute: join(root, 'films/late'), relative: 'films/late', display: 'films/late' },
      folder: realpathSync(join(root, 'films/late')),
    },
    { document: validateVideoStudio({}), manifest, revision: '' },
    { signal: new AbortController().signal, update: () => undefined },
  );
  // The mean runs from 0 for black to 255 for white. If no file has the name, the path falls back
  // to the root folder, which sharp cannot read, so a missing still fails too.
  const brightness = async (name: string) =>
    (
      await sharp(join(root, files.find((file) => file.endsWith(name)) ?? ''))
        .greyscale()
        .stats()
    ).channels[0]?.mean;
  expect(await brightness('opening.jpg')).toBeLessThan(50);
  expect(await brightness('closing.jpg')).toBeGreaterThan(200);
});

test('the controls by which a screen opens something are found without a click', async () => {
  const states = new ScreenStateDiscovery({ previews, web: async () => web });
  // Of the shop's buttons, the plain one announces nothing, one is hidden and one is already
  // expanded, so two remain. The first is addressed by its id and the other by its position, with
  // its title "Open hours" joined from the two elements that label it. The entry without a file
  // adds nothing and does not spoil the rest.
  expect(await states.discover(join(root, 'designs/shop'), [{ entry: 'index.html' }, { entry: 'gone.html' }])).toEqual([
    { entry: 'index.html', click: 'button#more', title: 'More' },
    { entry: 'index.html', click: expect.stringContaining('button:nth-of-type'), title: 'Open hours' },
  ]);
});

test('the look of a public page is measured, and nothing else is loaded', async () => {
  // The handler for the slow path never answers, so the request stays open until the one-second
  // limit given further down ends the measurement.
  using site = await WebSite.serve({
    '/': '<title>Acme</title><header><img src=/logo.png alt=Acme></header><h1 style="color:rgb(1,2,3)">Hello</h1>',
    '/slow': () => {},
  });
  const references = new DesignReferences(async () => web);
  expect(await references.extractDesignReference(site.origin)).toMatchObject({
    title: 'Acme',
    palette: expect.arrayContaining([{ color: 'rgb(1, 2, 3)', weight: expect.any(Number) }]),
    components: [{ tag: 'h1', text: 'Hello' }],
    logos: [{ alt: 'Acme' }],
  });
  await expect(references.extractDesignReference('file:///etc/passwd')).rejects.toThrow('HTTP or HTTPS URL');
  const hurried = new DesignReferences(async () => web, 1_000);
  await expect(hurried.extractDesignReference(`${site.origin}/slow`)).rejects.toThrow('measurement timed out');
});

test('the app holds the clock of a composition that would play itself', async () => {
  // The page keeps its own reference to the drawing function and calls it on every animation frame
  // with the time since it began. Replacing the global function would not stop that loop. The
  // drawn list records each second before the throw, so it shows who drew last.
  write('videos/film', {
    'index.html': `<canvas></canvas><script>
      globalThis.drawn = [];
      globalThis.tdlRenderFrame = async second => { drawn.push(second); if (second === 3) throw new Error('No third second'); };
      const draw = globalThis.tdlRenderFrame, began = performance.now();
      const play = () => { draw((performance.now() - began) / 1000); requestAnimationFrame(play); };
      play();
    </script>`,
  });
  const { url } = await previews.open(join(root, 'videos/film'));
  await withHiddenPage(web, 'film', { width: 640, height: 360 }, async (view) => {
    const page = (script: string): Promise<unknown> => view.mainFrame.evaluate(script);
    await view.navigation.load(`${url}index.html`);
    expect(await page(compositionRenderReadyScript())).toBe(true);
    // Null here means that no transport has been installed in the page yet; the next script does
    // that.
    expect(await page(compositionTransportStateScript())).toBeNull();
    expect(await page(compositionTransportScript({ duration: 4, fps: 10, autoplay: false }))).toEqual({
      installed: true,
    });
    expect(await page(compositionTransportCommandScript('freeze', 2.5))).toMatchObject({
      time: 2.5,
      playing: false,
      error: null,
    });
    await page('__tdlTransport.settle()');
    // Long enough for many animation frames. Had the page's loop gone on, the last entry would be
    // its running time and no longer 2.5.
    await page('new Promise(resolve => setTimeout(resolve, 300))');
    // The page's own loop draws no more.
    expect(await page('drawn.at(-1)')).toBe(2.5);
    // An error thrown while drawing is handed back in the state, and the transport still obeys the
    // commands after it.
    expect(await page(compositionTransportCommandScript('freeze', 3))).toMatchObject({ error: 'No third second' });
    await page(compositionTransportCommandScript('rate', 4));
    // The seek lands beyond the failing second 3. Half a second of film is left, which at rate 4
    // takes about an eighth of a second. Playback then stops by itself at the duration of 4, and
    // that final second is drawn as well.
    await page(compositionTransportCommandScript('seek', 3.5));
    expect(await page(compositionTransportCommandScript('play'))).toMatchObject({ playing: true, rate: 4 });
    await expect.poll(() => page(compositionTransportStateScript())).toMatchObject({ time: 4, playing: false });
    expect(await page('drawn.at(-1)')).toBe(4);
  });
});
