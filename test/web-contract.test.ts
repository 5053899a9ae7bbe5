/*
 * Holds two implementations of the web shell to one contract: describeWeb registers the shared
 * tests for the subject its start function yields, and the Chromium run adds further tests through
 * the second argument. Both load their pages from one local site, whose routes some tests add or
 * replace while they run. Each run starts its shell once and shares one Web, one session and one
 * folder among its tests, so cookies and policies outlast a test unless it clears them. Views
 * opened through the bench are closed after each test, and the folder is removed once the shell
 * has stopped.
 */
import { existsSync, mkdtempSync, readFileSync, readlinkSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import sharp from 'sharp';
import { afterAll, afterEach, beforeAll, describe, expect, test, vi } from 'vitest';
import { WebSocket } from 'ws';
import type { FromLayers, LayerInput, ToLayers } from '../src/lib/windows/view-layers.ts';
import { extensionIdFromManifestKey, generateExtensionKey } from '../src/main/extensions/packages/extension-key.ts';
import type { Download, View, Web, WebSession } from '../src/shell/index.ts';
import { FakeWeb } from '../src/shell/web/fake-web.ts';
import { startChromium, startFake, type Subject } from './shell-subjects.ts';
import { WebSite } from './support/web-site.ts';

/**
 * The seven-letter pattern makes a wrongly joined download visible. Byte 1000 is 'g', since 1000
 * leaves 6 when divided by 7, so a rest that started again at 'a' would not equal the file.
 */
const FILE = Buffer.alloc(300_000, 'abcdefg');
const REFUSED = 'http://127.0.0.1:2/';
let site: WebSite;
/**
 * Replaced by each request for /file.bin that comes without a cookie; calling it ends the response
 * that is being held open.
 */
let sendRestOfFile = (): void => {};

beforeAll(async () => {
  site = await WebSite.serve({
    '/one': '<title>One</title><body style="height:3000px">one needle, <b>two nee</b>dles',
    '/two': '<title>Two</title>two',
    '/three': '<title>Three</title>three',
    '/gone': (_, response) =>
      response.writeHead(410, 'Gone', { 'content-type': 'text/html' }).end('<title>No</title>no'),
    '/button': `<body style="margin:0;background:#00f"><button style="width:99px;height:99px" onclick="document.body.style.background='#f00';console.warn('hit',event.isTrusted)"></button>`,
    '/headers': (request, response) => response.end(JSON.stringify(request.headers)),
    '/line': ({ socket }, response) => response.end(String(socket.remotePort)),
    '/to-two': (_, response) => response.writeHead(302, { location: '/two' }).end(),
    '/to-app': (_, response) => response.writeHead(302, { location: 'someapp://done' }).end(),
    '/busy': `<body style="margin:0"><input style="height:40px" value=word><br><a href=/two><img src=/dot.png width=40 height=40></a>
      <marquee>moving</marquee>`,
    '/dot.png': (_, response) =>
      void sharp({ create: { width: 1, height: 1, channels: 3, background: 'red' } })
        .png()
        .pipe(response),
    '/upload': '<input type=file><p>needle',
    '/secret': (request, response) =>
      request.headers.authorization === `Basic ${btoa('ada:pw')}`
        ? response.end('welcome')
        : response.writeHead(401, { 'www-authenticate': 'Basic realm="Staff"' }).end(),
    '/invoice': ({ headers }, response) =>
      response
        .writeHead(200, { 'content-disposition': `attachment; filename="x"; filename*=UTF-8''M%C3%A4rz.pdf` })
        .end(headers.referer),
    '/file.bin': ({ headers }, response) => {
      // A range counts only when If-Range names the current tag. 'bytes=1000-' then gives 1000,
      // while a missing Range header gives no match, and Number(null) is 0, which means the whole
      // file.
      const from = headers['if-range'] === '"v1"' ? Number(/\d+/.exec(headers.range ?? '')) : 0;
      // At 0 this is the number 0, which spreads to nothing below. At 1000 it is 'bytes
      // 1000-299999/300000', beside a content length of 299000.
      const range = from && { 'content-range': `bytes ${from}-${FILE.length - 1}/${FILE.length}` };
      const head = { 'content-type': 'application/octet-stream', 'content-length': FILE.length - from, etag: '"v1"' };
      response.writeHead(from ? 206 : 200, { ...head, ...range });
      // With a cookie the rest is sent in one go. Without one, 100,000 bytes are sent and the
      // response stays open although its header promises them all, which gives a test time to
      // pause the download.
      if (headers.cookie) return void response.end(FILE.subarray(from));
      response.write(FILE.subarray(0, 100_000));
      sendRestOfFile = () => response.end(FILE.subarray(100_000));
    },
  });
  // Added after the site is up, because the far frame needs the site's other origin in its
  // address.
  site.routes['/frames'] =
    `<iframe name=near src=/two></iframe><iframe name=far src=${site.otherOrigin}/upload></iframe>`;
});
afterAll(() => site[Symbol.dispose]());

const at = (path: string): string => site.origin + path;
/**
 * Resolves with the first value only, since a promise settles once, and leaves the listener
 * subscribed. Events are not replayed here, so call it before the act that fires the event, or at
 * least in the same synchronous run.
 */
const next = <T>(subscribe: (listener: (value: T) => void) => unknown): Promise<T> => new Promise(subscribe);

/**
 * The returned array keeps filling after the call. Tests empty it with splice(0) so that the
 * events of the next load are compared on their own.
 */
function record({ navigation }: View): string[] {
  const events: string[] = [];
  navigation.onStarted(() => events.push('started'));
  navigation.onCommitted(({ status }) => events.push(`committed ${status}`));
  navigation.onFailed(({ code, description }) => events.push(`failed ${code} ${description}`));
  navigation.onDocumentReady(() => events.push('ready'));
  navigation.onLoaded(() => events.push('loaded'));
  return events;
}

interface Bench {
  readonly subject: Subject;
  readonly web: Web;
  readonly session: WebSession;
  readonly folder: string;
  open(path?: string): Promise<View>;
}

/**
 * The tests are registered before any hook has run, when the bench does not exist yet. That is why
 * further tests receive a function that fetches it, to be called inside a test and not while
 * registering.
 */
function describeWeb(start: () => Subject | Promise<Subject>, more?: (bench: () => Bench) => void): void {
  let subject: Subject;
  let bench: Bench;
  const views: View[] = [];
  beforeAll(async () => {
    subject = await start();
    await subject.shell.app.start();
    const folder = mkdtempSync(join(tmpdir(), 'reroruv-web-'));
    const web = await subject.shell.openWeb({ folder, dialogs: subject.shell.dialogs });
    // The web in memory is given its answers by fetching from the same local site, so both
    // subjects see the same statuses and titles: /gone yields 410, 'Gone' and 'No'. A fetch that
    // throws is reported as a refused connection, whatever its cause.
    if (web instanceof FakeWeb) {
      web.serve = async (url) => {
        const response = await fetch(url).catch(() => undefined);
        if (!response) return { error: 'ERR_CONNECTION_REFUSED' };
        const { status, statusText } = response;
        return { status, statusText, title: /<title>(.*?)</.exec(await response.text())?.[1] };
      };
    }
    const session = web.session('first');
    // Without a path the view is returned before anything was loaded in it; with one, the load has
    // finished by the time the caller gets the view.
    const open = async (path?: string): Promise<View> => {
      const view = session.createView();
      views.push(view);
      if (path) await view.navigation.load(at(path));
      return view;
    };
    bench = { subject, web, session, folder, open };
  });
  // Taking the views out of the list keeps them from being closed again after the next test. A
  // view that its own test has closed is closed a second time here, so closing has to bear
  // repetition.
  afterEach(() => views.splice(0).forEach((view) => view.close()));
  // The web closes while its shell still runs, and the folder goes last, with retries for files
  // that are still busy.
  afterAll(async () => {
    await bench.web.close();
    await subject.stop();
    rmSync(bench.folder, { recursive: true, force: true, maxRetries: 5 });
  });

  test('a view tells of its loads in order, and keeps a history without its blank beginning', async () => {
    const view = await bench.open();
    const { navigation } = view;
    const events = record(view);
    await navigation.load(at('/one'));
    expect(events.splice(0)).toEqual(['started', 'committed 200', 'ready', 'loaded']);
    await expect
      .poll(() => [navigation.title, navigation.canGoBack, navigation.isLoading])
      .toEqual(['One', false, false]);

    await navigation.load(at('/gone'));
    expect(events.splice(0)).toEqual(['started', 'committed 410', 'ready', 'loaded']);
    await expect(navigation.load(REFUSED)).rejects.toMatchObject({ code: -102 });
    // A refused load reports no commit, but the error page that takes its place still becomes
    // ready and loaded. Those two can come after the rejection, hence the polling.
    await expect.poll(() => events).toEqual(['started', 'failed -102 ERR_CONNECTION_REFUSED', 'ready', 'loaded']);
    expect([navigation.url, navigation.showsErrorPage]).toEqual([REFUSED, true]);

    // The history is /one, /gone and the refused address, so two steps back from index 2 lead to
    // index 0. That nothing lies behind it shows that the blank start left no entry.
    navigation.go(-2);
    await expect
      .poll(() => [navigation.url, navigation.canGoBack, navigation.canGoForward])
      .toEqual([at('/one'), false, true]);
  });

  test('a newer load wins over an older one, and a closed view says so once', async () => {
    const view = await bench.open();
    // The catch is attached at once and turns the error into a value, so the rejection that the
    // second load causes is never unhandled.
    const first = view.navigation.load(at('/one')).catch((error: unknown) => error);
    await view.navigation.load(at('/two'));
    expect(await first).toMatchObject({ code: -3 });
    let closings = 0;
    view.onClosed(() => (closings += 1));
    // The second close must be silent: the listener counts one closing, not two.
    view.close();
    view.close();
    expect([closings, view.isDestroyed()]).toEqual([1, true]);
    await expect(view.mainFrame.evaluate('1')).rejects.toThrow('The page was destroyed');
  });

  test('a document that is on its way has arrived before all its parts have', async () => {
    const { navigation } = await bench.open('/one');
    // One promise tells that the server has received the request, the other holds back its
    // response. The test can thus look at the view both before and after the request has reached
    // the server.
    const [asked, answer] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
    site.routes['/late'] = (_, response) => {
      asked.resolve();
      void answer.promise.then(() => response.end('<img src=/never>'));
    };
    // This image is never answered, so the document cannot finish loading. Waiting for the load
    // instead of the arrival would hang the test.
    site.routes['/never'] = () => {};
    const seen: string[] = [];
    const look = (): Promise<unknown> => navigation.arrived().then(() => seen.push(navigation.url));
    await look();
    // The load is not awaited, because its image keeps it unfinished, and the catch takes the
    // rejection that closing the view may bring.
    navigation.load(at('/late')).catch(() => {});
    const early = look();
    await asked.promise;
    const late = look();
    // Gives a premature arrival the time to show itself: after it, only the look taken at /one may
    // have been noted.
    await pause(50);
    expect(seen).toEqual([at('/one')]);
    answer.resolve();
    await Promise.all([early, late]);
    expect(seen.slice(1)).toEqual([at('/late'), at('/late')]);
  });

  test('a history is put back without asking for more than its active page', async () => {
    const { navigation } = await bench.open();
    // The '?back' suffix sets these requests apart from others for the same pages, and the stored
    // titles are in lower case so that a title read from a loaded page can be told from a restored
    // one.
    const entries = ['one', 'two', 'three'].map((name) => ({ url: at(`/${name}?back`), title: name }));
    site.requests.length = 0;
    await navigation.restore({ entries, index: 1 });
    expect(site.requests.filter((path) => path.endsWith('?back'))).toEqual(['/two?back']);
    // Only the middle title has changed to 'Two', since only that page was loaded. The neighbours
    // keep their stored titles until someone goes to them, as the step back then does.
    await expect.poll(() => navigation.history.entries.map(({ title }) => title)).toEqual(['one', 'Two', 'three']);
    navigation.go(-1);
    await expect.poll(() => navigation.title).toBe('One');
  });

  test('sessions share no cookie, keep theirs without a page, tell of changes and can be cleared', async () => {
    const { web, session, open } = bench;
    const last = await open('/one');
    // Subscribed before the cookie is set, since the change could otherwise pass unheard.
    const changed = next<void>(session.cookies.onChanged);
    await session.cookies.set({ url: site.origin, name: 'who', value: 'ada', httpOnly: true });
    await changed;
    last.close();
    // The page is closed first, and the pause leaves time for its remains to go, so the cookie
    // read next is one that the session holds without any page of this test.
    await pause(500);
    expect(await session.cookies.get({ session: true })).toMatchObject([
      { value: 'ada', hostOnly: true, httpOnly: true },
    ]);
    expect(await web.session('second', { temporary: true }).cookies.get()).toEqual([]);
    // A semicolon ends the name and value pair in a cookie, so it cannot be part of a name. The
    // call has to reject rather than store something else.
    await expect(session.cookies.set({ url: site.origin, name: 'a;b', value: '' })).rejects.toThrow(/cookie/);
    await session.clear();
    expect(await session.cookies.get()).toEqual([]);
    await web.forget('second');
  });

  more?.(() => bench);
}

// No second argument is passed here, so the web in memory answers for the shared tests alone.
describe('the web in memory', () => describeWeb(startFake));
describe('the web on Chromium', () =>
  describeWeb(
    () => startChromium(),
    (bench) => {
      // Each step is awaited before the next, which keeps move, down and up in order. The last
      // argument adds modifiers, such as control, to all three.
      const click = async ({ input }: View, x: number, y: number, more = {}): Promise<void> => {
        for (const type of ['move', 'down', 'up'] as const) await input.mouse({ type, x, y, ...more });
      };

      test('what was typed into a page waits until its server runs again, and gives way to newer words', async () => {
        const { navigation, mainFrame, input } = await bench().open();
        const pageState = JSON.stringify({
          typed: [
            [0, 'who', 'Ada'],
            [1, 'town', 'Bath'],
          ],
        });
        // Dropping the connection makes the restored entry end on an error page. The typed words
        // must stay in the entry unchanged, as they are to be filled in once the server answers
        // again.
        site.routes['/typed'] = (_, response) => response.destroy();
        const entries = [{ url: at('/typed'), title: 'Typed', pageState }];
        await navigation.restore({ entries, index: 0 });
        await expect.poll(() => navigation.showsErrorPage).toBe(true);
        expect(navigation.history.entries[0]?.pageState).toBe(pageState);
        const slow = Promise.withResolvers<void>();
        // The image holds the page in its loading state until the promise is resolved, so that
        // 'Grace' is typed before the load is over.
        site.routes['/slow'] = (_, response) => void slow.promise.then(() => response.end());
        site.routes['/typed'] = '<title>Typed</title><input id=who><input id=town><img src=/slow>';
        navigation.reload();
        // An element with an id is also a global of that name. The optional call bears a document
        // that has no such field yet, and the poll goes on until the field has the focus.
        await expect.poll(() => mainFrame.evaluate('globalThis.who?.focus(), document.activeElement?.id')).toBe('who');
        await input.insertText('Grace');
        slow.resolve();
        // The field that the person has changed keeps 'Grace' although 'Ada' was stored for it,
        // while the untouched one receives the stored 'Bath'.
        await expect.poll(() => mainFrame.evaluate('[who.value, town.value]')).toEqual(['Grace', 'Bath']);
        await expect.poll(() => navigation.history.entries[0]?.pageState).toMatch(/Grace.*Bath/);

        for (const keepsWords of [true, false]) {
          // Marks the old document. As long as it still answers, words() returns true instead of
          // the two values, so the poll cannot pass on what the page held before its reload.
          await mainFrame.evaluate('globalThis.isOld = true');
          navigation.reload({ keepsWords });
          const words = () => mainFrame.evaluate('globalThis.isOld || [who.value, town.value]').catch(() => undefined);
          await expect.poll(words).toEqual(keepsWords ? ['Grace', 'Bath'] : ['', '']);
        }
      });

      test.for<[string, (navigation: View['navigation']) => unknown, string, number]>([
        ['a reload', (navigation) => navigation.reload(), '/two?back', 1],
        ['a stop', (navigation) => navigation.stop(), '/two?back', 1],
        ['an address', (navigation) => navigation.load(at('/three?typed')), '/three?typed', 2],
      ])('a history that is being put back stays whole through %s', async ([, press, path, index]) => {
        const { navigation, mainFrame } = await bench().open();
        const entries = ['one', 'two', 'three'].map((name) => ({ url: at(`/${name}?back`), title: name }));
        navigation.restore({ entries, index: 1 }).catch(() => {});
        // Looks every millisecond to catch the restoring halfway, while the frame is at the first
        // entry and not yet at the active one. Pressing later would test an ordinary reload, stop
        // or load.
        await vi.waitUntil(() => mainFrame.url === at('/one?back'), { interval: 1 });
        press(navigation);
        // Reload and stop end on the active entry, index 1 of 3. A new address from there becomes
        // index 2 and replaces the old third entry, so the length is 3 again.
        await expect
          .poll(() => [
            navigation.isLoading,
            navigation.url,
            navigation.history.entries.length,
            navigation.history.index,
          ])
          .toEqual([false, at(path), 3, index]);
        expect(await mainFrame.evaluate('location.href')).toBe(at(path));
      });

      test('an extension for all sites reads no file of the disk', async () => {
        const { session, folder } = bench();
        const key = generateExtensionKey();
        // The id follows from the key in the manifest, which lets the test name the extension's
        // page before the extension is loaded.
        const id = extensionIdFromManifestKey(key) ?? '';
        const files = {
          'manifest.json': `{"manifest_version":3,"name":"All","version":"1","key":"${key}","host_permissions":["<all_urls>"],"content_scripts":[{"matches":["<all_urls>"],"js":["c.js"]}]}`,
          'c.js': `document.title += ' +'`,
          'page.html': '<!doctype html><title>Page</title>',
        };
        const own = mkdtempSync(join(folder, 'extension-'));
        for (const [name, text] of Object.entries(files)) writeFileSync(join(own, name), text);
        await session.extensions.load(id, own);
        const page = await session.extensions.openHiddenPage(`chrome-extension://${id}/page.html`);
        await expect.poll(() => page.evaluate('document.title').catch(() => '')).toBe('Page');
        const read = (url: string) => page.evaluate(`fetch('${url}').then(() => 'read', () => 'refused')`);
        // The read from the site is the control: it shows that fetching works in this page, so the
        // refusal of the file that follows is not just a broken fetch.
        expect(await read(at('/one'))).toBe('read');
        expect(await read(`file://${own}/page.html`)).toBe('refused');
        page.close();
        const view = await bench().open('/one');
        // The content script turns 'One' into 'One +', which proves that the wide host pattern
        // really took effect on the site.
        await expect.poll(() => view.mainFrame.evaluate('document.title')).toBe('One +');
        await session.extensions.unload(id);
      });

      test('a view that is parked, or placed nowhere, takes clicks and is captured', async () => {
        const [parked, nowhere] = [await bench().open('/button'), await bench().open('/button')];
        // A further view is opened so that neither of the two under test is the latest one.
        await bench().open('/two');
        parked.surface.park({ width: 400, height: 300 });
        for (const view of [parked, nowhere]) {
          const logged = next(view.onConsole);
          await click(view, 20, 20);
          // 'hit true' holds the event's isTrusted, so the click came in as real input and not as
          // an event made by a script.
          expect(await logged).toMatchObject({ level: 'warning', message: 'hit true', frameUrl: at('/button') });
          const { data, info } = await sharp(await view.capture())
            .raw()
            .toBuffer({ resolveWithObject: true });
          // The last pixel lies in the bottom right corner, outside the button of 99 by 99. It is
          // red only if the capture shows the page after the click, since the background starts
          // out blue.
          expect([info.width, ...data.subarray(-info.channels).subarray(0, 3)]).toEqual([
            view.surface.bounds.width,
            255,
            0,
            0,
          ]);
        }
        expect(await parked.mainFrame.evaluate('document.visibilityState')).toBe('visible');
      });

      test('a clearing closes the lines to servers, which could tell from them who was there', async () => {
        const { session, open } = bench();
        // The /line route answers with the client's port. A connection that is kept and used again
        // would give the same number twice, so a different one shows that the old line was closed.
        const { navigation, mainFrame } = await open('/line');
        const before = await mainFrame.evaluate('document.body.innerText');
        await session.clear(['cookies']);
        await navigation.load(at('/line'));
        expect(await mainFrame.evaluate('document.body.innerText')).not.toBe(before);
      });

      test('a shown view streams to its window, and the keys and right clicks of the person pass the program first', async () => {
        const { web, subject, open } = bench();
        const { window } = await subject.open();
        // Showing the view makes the shell send a message to the window. The spy picks the socket
        // address out of it, and from there the test plays the window's part.
        const invited = vi.spyOn(window.contents, 'send');
        const view = await open('/busy');
        view.surface.show(window, { x: 10, y: 10, width: 400, height: 300 });
        const socket = new WebSocket(String(invited.mock.lastCall?.[1]), { origin: 'https://app.reroruv.invalid' });
        const send = (message: FromLayers): void => socket.send(JSON.stringify(message));
        const person = (input: LayerInput): void => send({ kind: 'input', layer: view.id, input });
        const heard: ToLayers[] = [];
        let pictures = 0;
        const screen = { width: 800, height: 600, scale: 1, dark: false, visible: true };
        socket.on('open', () => send({ kind: 'screen', screen }));
        socket.on('message', (data: Buffer, isPicture) => {
          // Binary messages are pictures and the rest is JSON. Each picture is answered with
          // 'drawn', and the moving text in the page keeps giving reason for new ones.
          if (!isPicture) return void heard.push(JSON.parse(data.toString()) as ToLayers);
          pictures += 1;
          send({ kind: 'drawn', layer: view.id });
        });
        await expect.poll(() => pictures).toBeGreaterThan(5);
        // Subscribing after the sending is in time here, as both happen in one synchronous run and
        // no reply can come in between. At height 60 the click meets the linked image, at 20 the
        // text field.
        const rightClick = (y: number) => {
          for (const type of ['down', 'up'] as const)
            person({ kind: 'mouse', action: { type, x: 15, y, button: 'right' } });
          return next(view.onContextMenu);
        };
        const answer = async (value: unknown): Promise<void> => {
          // Every attempt empties the list, so messages of other kinds that came before the
          // question are lost. Look for those before calling this.
          const asked = await vi.waitUntil(() => heard.splice(0).find((message) => message.kind === 'ask'), 10_000);
          send({ kind: 'answer', id: asked.id, answer: value });
        };

        expect(await rightClick(60)).toMatchObject({
          x: 15,
          y: 60,
          linkUrl: at('/two'),
          mediaType: 'image',
          isEditable: false,
        });
        await view.input.copyImage();
        await expect.poll(() => heard.find(({ kind }) => kind === 'copy')).toHaveProperty(['content', 'image/png']);
        expect(await rightClick(20)).toMatchObject({ isEditable: true, editFlags: { canPaste: true } });
        const selectAll = vi.fn(() => void view.input.edit('selectAll'));
        const menu = web.popupMenu(window, [{ label: 'Undo' }, 'separator', { label: 'Select All', click: selectAll }]);
        // The separator has no number of its own: 'Undo' is 0 and 'Select All' is 1.
        await answer(1);
        await menu;
        expect(selectAll).toHaveBeenCalledOnce();
        // Both run together, because the paste puts a question to the window and the answer
        // supplies the text. The field's content is selected at this point, so 'pasted ' replaces
        // 'word'.
        await Promise.all([view.input.edit('paste'), answer({ 'text/plain': 'pasted ' })]);
        // The key listener holds back 'a' and lets 'b' through, which is why the field ends as
        // 'pasted b' and not 'pasted ab'.
        view.input.onKey((key) => key.key === 'a' && key.preventDefault());
        for (const key of 'ab') person({ kind: 'key', action: { type: 'down', key, code: '', keyCode: 0, text: key } });
        await expect.poll(() => view.mainFrame.evaluate('document.querySelector("input").value')).toBe('pasted b');
        const { writing } = await rightClick(20);
        expect(writing).toMatchObject({ text: 'pasted b' });
        // The range from 0 to 6 covers 'pasted', and the rest of the text stays, which gives
        // 'typed b'.
        await view.input.replaceWord({ from: 0, to: 6, word: 'pasted' }, 'typed');
        expect(await view.mainFrame.evaluate('document.querySelector("input").value')).toBe('typed b');

        // The page fills the window until the person leaves its full screen.
        const width = () => view.mainFrame.evaluate('innerWidth');
        // A page may enter full screen only on a gesture of the person, so the request sits in a
        // click handler. The void keeps the evaluation from returning the function.
        await view.mainFrame.evaluate('void (onclick = () => document.body.requestFullscreen())');
        send({ kind: 'focus', layer: view.id, focused: true });
        for (const type of ['down', 'up'] as const) person({ kind: 'mouse', action: { type, x: 300, y: 200 } });
        // The width goes from the 400 of the placed view to the 800 of the screen announced
        // earlier, and Escape has to bring back 400.
        await expect.poll(width).toBe(800);
        const full = { kind: 'place', bounds: { x: 0, y: 0, width: 800, height: 600 }, isFull: true };
        expect(heard.findLast(({ kind }) => kind === 'place')).toMatchObject(full);
        person({ kind: 'key', action: { type: 'down', key: 'Escape', code: 'Escape', keyCode: 27 } });
        await expect.poll(width).toBe(400);
        await expect.poll(() => view.mainFrame.evaluate('document.fullscreenElement')).toBe(null);
        expect(heard.findLast(({ kind }) => kind === 'place')).toMatchObject({ isFull: false });

        view.surface.park({ width: 400, height: 300 });
        await expect.poll(() => heard.at(-1)?.kind).toBe('remove');
        // Counting starts again once the layer is removed. The text in the page is made to move
        // without end, so silence for 300 ms means that the streaming has stopped.
        pictures = 0;
        await pause(300);
        expect(pictures).toBe(0);
        window.destroy();
      });

      test('scripts, uploads and the search reach frames of any site, and the page sees nothing of the shell', async () => {
        const view = await bench().open('/frames');
        // The main frame comes first and the two children follow in document order, so skipping
        // one entry gives the frame on the other origin.
        const [main, , far] = view.frames();
        expect(view.frames().map(({ name, parent }) => [name, parent === main])).toEqual([
          ['', false],
          ['near', true],
          ['far', true],
        ]);
        // The assignment without a declaration makes a global in the page's own world. Evaluating
        // in the world 'mine' must not see it, which shows that the two are kept apart.
        const seen = `[marked = location.hostname, Object.keys(globalThis).filter(name => /shell|^api$/i.test(name))]`;
        expect(await far?.evaluate(seen)).toEqual(['localhost', []]);
        expect(await far?.evaluate('typeof marked', { world: 'mine' })).toBe('undefined');
        await expect(far?.evaluate('Promise.reject(new Error("No way"))')).rejects.toThrow(/^Error: No way$/);
        await far?.setInputFiles('document.querySelector("input")', [import.meta.filename]);
        expect(await far?.evaluate('document.querySelector("input").files[0].name')).toBe('web-contract.test.ts');
        view.finder.find('NEEDLE', { forward: true, findNext: false, matchCase: false });
        // The only match is in the far frame, so the search has to cross into another origin. It
        // is written in lower case there and found because case is ignored.
        expect(await next(view.finder.onReport)).toMatchObject({ matches: 1 });

        // This promise never settles by itself. Leaving the page must reject the evaluation, or
        // the caller would wait for ever.
        const waiting = far?.evaluate('new Promise(() => {})').catch(() => 'ended');
        await view.navigation.load(at('/one'));
        expect([await waiting, far?.detached, view.frames().length]).toEqual(['ended', true, 1]);
        const requestId = view.finder.find('needle', { forward: false, findNext: false, matchCase: true });
        // The text holds 'needle' twice, the second time split by the end of a bold element. A
        // backward search starts from the end, so the active match is number 2.
        expect(await next(view.finder.onReport)).toEqual({ requestId, matches: 2, activeMatchOrdinal: 2 });
        // The handle of the main frame was taken before the navigation and has to keep working
        // after it, unlike that of the far frame.
        expect(await main?.evaluate('fetch("file:///etc/passwd").then(() => "read", () => "refused")')).toBe('refused');
      });

      test('what a page navigates to can be refused, and the address of another program never loads', async () => {
        const view = await bench().open('/button');
        const asked: string[] = [];
        view.navigation.onRequest((request) => {
          asked.push(`${request.url.replace(site.origin, '')} ${request.isRedirect}`);
          if (request.url.endsWith('/two')) request.preventDefault();
        });
        for (const [index, url] of ['/to-two', '/to-app', 'mailto:a@example.com', 'otherapp:x'].entries()) {
          await view.mainFrame.evaluate(`location.href = '${url}'`, { userGesture: true });
          // The counts add up over the loop: each of the two redirecting addresses asks twice,
          // once for itself and once for its target, and the other two ask once, giving 2, 4, 5
          // and 6.
          await expect.poll(() => asked.length).toBe([2, 4, 5, 6][index]);
        }
        expect(asked).toEqual([
          '/to-two false',
          '/two true',
          '/to-app false',
          'someapp://done true',
          'mailto:a@example.com false',
          'otherapp:x false',
        ]);
        // Long enough for a question of the engine's own, which would block the page.
        await pause(2_000);
        // The original page must still be there and still take a click, even though the listener
        // refused nothing but /two.
        const logged = next(view.onConsole);
        await click(view, 20, 20);
        expect(await logged).toMatchObject({ frameUrl: at('/button') });
      });

      test('a window that a page opens keeps its opener and closes itself, and a refused one asks for nothing', async () => {
        const view = await bench().open('/one');
        // No handler has been set on this view yet, so the window is refused. The site's request
        // list is checked at the end to show that its address was never fetched.
        await view.mainFrame.evaluate(`void open('/two?refused')`, { userGesture: true });
        const requests: unknown[] = [];
        // The handler hands back the promise's own resolve function, which is then called with the
        // new view. Call this before the page opens its window.
        const opened = (): Promise<View> =>
          new Promise((adopt) =>
            view.setWindowOpenHandler((request) => {
              requests.push(request);
              return adopt;
            }),
          );
        const opening = opened();
        await view.mainFrame.evaluate(`void open('/two', 'signIn', 'width=400,height=500')`, { userGesture: true });
        const popup = await opening;
        await expect.poll(() => popup.navigation.title).toBe('Two');
        const closed = next<void>(popup.onClosed);
        // The timer lets the evaluation return before the window closes; closing at once could
        // destroy the page while its answer is still due.
        await popup.mainFrame.evaluate(`opener.token = 'signed'; setTimeout(close)`);
        await closed;
        expect(await view.mainFrame.evaluate('token')).toBe('signed');

        // The link covers the whole view, so a click at any point hits it. With control held it
        // asks for a background tab instead of following the link.
        await view.mainFrame.evaluate(
          `document.body.innerHTML = '<a href=/three style="position:fixed;inset:0">x</a>'`,
        );
        const inTab = opened();
        await click(view, 9, 9, { control: true });
        const tab = await inTab;
        await expect.poll(() => [tab.navigation.url, tab.navigation.title]).toEqual([at('/three'), 'Three']);
        // This view did not come from the bench's open function, so the cleanup after the test
        // does not know it.
        tab.close();
        expect(requests).toMatchObject([
          { url: at('/two'), disposition: 'new-window', features: expect.stringContaining('width=400') },
          { url: at('/three'), disposition: 'background-tab' },
        ]);
        expect(site.requests).not.toContain('/two?refused');
      });

      test('alerts and sign-ins wait for their answer', async () => {
        const view = await bench().open('/one');
        // One listener serves both kinds: a prompt gets 'yes', and the sign-in gets 'ada' with
        // 'pw', the pair that the /secret route demands.
        view.dialogs.onOpened(({ type }) =>
          view.dialogs.answer({ accept: true, text: type === 'prompt' ? 'yes' : 'ada', password: 'pw' }),
        );
        expect(await view.mainFrame.evaluate('prompt("Well?")')).toBe('yes');
        await view.navigation.load(at('/secret'));
        expect(await view.mainFrame.evaluate('document.body.textContent')).toBe('welcome');
      });

      test('a page gets a permission only from the policy, and loses it with it', async () => {
        const { session, open } = bench();
        const view = await open('/one');
        const ask = (): Promise<unknown> => view.mainFrame.evaluate('Notification.requestPermission()');
        const state = (): Promise<unknown> =>
          view.mainFrame.evaluate(`navigator.permissions.query({ name: 'notifications' }).then(({ state }) => state)`);
        // Asked before this test sets a policy, so the answer has to be a denial.
        expect(await ask()).toBe('denied');
        let isAllowed = false;
        session.setPermissionPolicy({
          // check reads the current state without asking, while request decides and records the
          // decision in the same expression. The states below are therefore 'prompt' before the
          // request and 'granted' after it.
          check: (_, permission) => isAllowed && permission === 'notifications',
          request: async ({ origin }) => (isAllowed = origin === site.origin),
        });
        expect([await state(), await ask(), await state()]).toEqual(['prompt', 'granted', 'granted']);
        isAllowed = false;
        // Changing the variable alone tells the session nothing. The refresh makes it consult the
        // policy again, after which the page is back at 'prompt'.
        await session.refreshPermissions();
        await expect.poll(state).toBe('prompt');
        const refused = next(view.onUnsupported);
        await expect(view.mainFrame.evaluate('navigator.mediaDevices.getDisplayMedia()')).rejects.toThrow(
          /cannot share/,
        );
        expect(await refused).toBe('screen-sharing');
      });

      test('headers and scripts name the same browser; styles, zoom and the tools work', async () => {
        const brands = [{ brand: 'Some Browser', version: '9' }];
        // The identity is set before the view is opened, so that its very first request already
        // carries it in the headers.
        bench().session.setIdentity({ brands, fullVersionList: brands, platform: 'Linux' });
        const view = await bench().open('/headers');
        const headers = JSON.parse(String(await view.mainFrame.evaluate('document.body.innerText'))) as Record<
          string,
          string
        >;
        expect([headers['sec-ch-ua'], headers['user-agent']]).toEqual([
          '"Some Browser";v="9"',
          expect.stringMatching(/ Chrome\/\d+\.0\.0\.0 /),
        ]);
        expect(await view.mainFrame.evaluate('navigator.userAgentData.brands')).toEqual(brands);
        const colour = (): Promise<unknown> => view.mainFrame.evaluate('getComputedStyle(document.body).color');
        const remove = await view.insertUserStyle('body { color: rgb(1, 2, 3) }');
        expect(await colour()).toBe('rgb(1, 2, 3)');
        await remove();
        expect(await colour()).not.toBe('rgb(1, 2, 3)');
        view.setZoomFactor(2);
        // A view that is placed nowhere is 1280 wide, and a zoom of 2 leaves the page 640 of its
        // own pixels.
        await expect.poll(() => view.mainFrame.evaluate('innerWidth')).toBe(640);
        view.setZoomFactor(1);
        expect(Buffer.from(await view.printToPdf()).toString('latin1', 0, 4)).toBe('%PDF');
        await view.devTools.open();
        expect(view.devTools.isOpen).toBe(true);
        await view.navigation.load(`view-source:${at('/two')}`);
        expect(view.navigation.url).toBe(`view-source:${at('/two')}`);
      });

      test('a download pauses, ends at its place, and its rest is fetched with the cookies', async () => {
        // Another try finds no cookie and no file of the one before.
        const folder = mkdtempSync(join(bench().folder, 'saved-'));
        // The session is named after the fresh random folder, so its cookie jar starts empty and
        // the first download takes the server's held path.
        const session = bench().web.session(basename(folder));
        const view = session.createView();
        await view.navigation.load(at('/one'));
        const savePath = join(folder, 'saved.bin');
        const began = new Promise<Download>((resolve) => {
          const stop = session.onDownload((download, from) => {
            // Stops listening first, so that the later downloads of this session do not pass
            // through this handler.
            stop();
            if (from === view) download.saveTo(savePath);
            resolve(download);
          });
        });
        // An address that turns out to be a download never becomes a page, so its load rejects
        // although the download goes on.
        await expect(view.navigation.load(at('/file.bin'))).rejects.toMatchObject({ code: -3 });
        const download = await began;
        await expect.poll(() => download.receivedBytes).toBeGreaterThan(0);
        await download.pause();
        expect(download).toMatchObject({
          paused: true,
          suggestedName: 'file.bin',
          eTag: '"v1"',
          totalBytes: FILE.length,
        });
        // The bytes collect in a separate partial file, and the chosen path stays free until the
        // download is complete.
        expect([existsSync(download.partialPath), existsSync(savePath)]).toEqual([true, false]);
        await download.resume();
        sendRestOfFile();
        expect(await next(download.onDone)).toBe('completed');
        expect(readFileSync(savePath).equals(FILE)).toBe(true);

        // From here on the server sends without holding back, but only to requests with a cookie.
        // A continued download that left the cookie out would stall after its first part.
        await session.cookies.set({ url: site.origin, name: 'who', value: 'ada' });
        // With the current tag, the 1000 held bytes are kept and the server sends the other
        // 299,000. With an older tag it sends the whole file, so the held bytes must be thrown
        // away. Both have to give the same file.
        for (const [eTag, held] of [
          ['"v1"', FILE.subarray(0, 1000)],
          ['"older"', Buffer.from('other bytes')],
        ] as const) {
          const partialPath = join(folder, 'partial');
          writeFileSync(partialPath, held);
          // The result of the round before is removed, or the comparison could pass on the old
          // file.
          rmSync(savePath);
          const { urlChain, mimeType, lastModified, totalBytes } = download;
          const rest = session.continueDownload({
            urlChain,
            mimeType,
            lastModified,
            totalBytes,
            eTag,
            savePath,
            partialPath,
          });
          await rest.resume();
          expect(await next(rest.onDone)).toBe('completed');
          expect(readFileSync(savePath).equals(FILE)).toBe(true);
        }

        rmSync(savePath);
        const saved = new Promise((done) =>
          session.onDownload((asked) => {
            asked.saveTo(savePath);
            asked.onDone((state) => done([state, asked.suggestedName]));
          }),
        );
        session.download(at('/file.bin'));
        expect([await saved, readFileSync(savePath).equals(FILE)]).toEqual([['completed', 'file.bin'], true]);

        const invoice = new Promise((done) => {
          const stop = session.onDownload((asked, from) => {
            stop();
            asked.saveTo(join(folder, 'invoice'));
            asked.onDone((state) => done([state, asked.suggestedName, from === view]));
          });
        });
        session.download(at('/invoice'), view);
        // The header gives two names, and the encoded one wins over the plain 'x': the bytes C3 A4
        // are 'ä' in UTF-8.
        expect(await invoice).toEqual(['completed', 'März.pdf', true]);
        // The route writes back the referrer it was sent, so the file shows that the download was
        // asked for in the name of the view's page.
        expect(readFileSync(join(folder, 'invoice'), 'utf8')).toBe(at('/one'));
      });

      // The timer lets the click finish and the link begin its navigation before the page falls
      // into its endless loop.
      const HANGS_LATER = 'onclick = () => setTimeout(() => { for (;;); })';
      /** A page that hangs, and whose link was clicked. */
      const openHung = async (link: string, hang: string) => {
        site.routes['/late'] = (_request, response) => void setTimeout(() => response.end('late'), 3_000);
        site.routes['/soon'] = (_request, response) => void setTimeout(() => response.end('soon'), 150);
        const { navigation, mainFrame, input } = await bench().open('/one');
        await mainFrame.evaluate(`document.body.innerHTML = '<a href=${link} style="position:fixed;inset:0">Link</a>'`);
        await mainFrame.evaluate(`void (${hang})`);
        await pause(100);
        // Not awaited, since a page that hangs may never acknowledge its input, and failures are
        // dropped for the same reason.
        for (const type of ['down', 'up'] as const) void input.mouse({ type, x: 20, y: 20 }).catch(() => {});
        // By now /soon, which takes 150 ms, has answered, while /late, which takes 3 seconds, has
        // not. The cases below rest on this difference.
        await pause(300);
        return navigation;
      };
      test.each([
        ['before the page hung, and whose server is slow', '/late', HANGS_LATER],
        ['before the page hung, and that was answered since', '/soon', HANGS_LATER],
        ['while it hung', '/two', 'setTimeout(() => { for (;;); })'],
      ])('an address wins over a link that was clicked %s', async (_, link, hang) => {
        const navigation = await openHung(link, hang);
        await navigation.load(at('/three'));
        await expect.poll(() => [navigation.url, navigation.isLoading]).toEqual([at('/three'), false]);
      });

      test('a stop brings a page back that hangs, and whose link was answered since', async () => {
        const navigation = await openHung('/soon', HANGS_LATER);
        navigation.stop();
        // The title is read along with the address, as it shows that the old page is back and not
        // only its entry in the history.
        const state = () => [navigation.title, navigation.url, navigation.isLoading];
        await expect.poll(state).toEqual(['One', at('/one'), false]);
      });

      test('a page that is busy for a while is still asked whether it may be left', async () => {
        const { navigation, dialogs, mainFrame, input } = await bench().open('/button');
        await mainFrame.evaluate('void addEventListener("beforeunload", event => event.preventDefault())');
        // Browsers ask before leaving only when the person has interacted with the page, so the
        // click has to come before the question.
        for (const type of ['move', 'down', 'up'] as const) await input.mouse({ type, x: 20, y: 20 });
        dialogs.onOpened(() => dialogs.answer({ accept: false }));
        const work = 'const end = performance.now() + 2000; while (performance.now() < end);';
        // The timer lets the evaluation return first. The page is then busy for two seconds, and
        // the question must wait for it rather than take silence for consent.
        await mainFrame.evaluate(`void setTimeout(() => { ${work} })`);
        expect(await navigation.mayLeave()).toBe(false);
      });

      test('a reload frees a page that hangs, and brings back one whose page or process was killed', async () => {
        const { session, open } = bench();
        const view = await open('/two');
        const { navigation, mainFrame } = view;
        // A second page is loaded so that there is something to go back to, which lets each reload
        // below show that the history survived.
        await navigation.load(at('/one'));
        const reloaded = async (): Promise<void> => {
          navigation.reload();
          // The listener is added in the same synchronous run as the reload, before its end can be
          // reported.
          await next<void>(navigation.onLoaded);
          await expect
            .poll(() => [navigation.title, navigation.canGoBack, navigation.isLoading])
            .toEqual(['One', true, false]);
        };
        await mainFrame.evaluate('void setTimeout(() => { for (;;); })');
        await reloaded();

        const crashed = next(view.onGone);
        navigation.load('chrome://crash').catch(() => {});
        await crashed;
        await reloaded();

        const kept = next<void>(session.cookies.onChanged);
        await mainFrame.evaluate('document.cookie = "kept=yes"');
        // Waits until the session has noticed the cookie, as the process is killed further on and
        // could otherwise take it along.
        await kept;
        // The response is never ended, so the download is still unfinished when the process dies.
        site.routes['/slow.bin'] = (_request, response) =>
          void response.writeHead(200, { 'content-type': 'application/octet-stream' }).write(FILE);
        const began = next<Download>((listener) =>
          session.onDownload((download) => {
            download.saveTo(join(bench().folder, 'slow'));
            listener(download);
          }),
        );
        await navigation.load(at('/slow.bin')).catch(() => {});
        const download = await began;
        await expect.poll(() => download.receivedBytes).toBeGreaterThan(0);
        const lost = next(view.onGone);
        // Chromium's lock is a symbolic link whose target ends in a hyphen and the process id, so
        // the part after the last hyphen is the number to kill. For 'host-1234' that is 1234.
        process.kill(
          Number(
            readlinkSync(join(session.storagePath ?? '', 'SingletonLock'))
              .split('-')
              .at(-1),
          ),
          'SIGKILL',
        );
        // The exit code is the number of the signal, and SIGKILL is 9.
        expect(await lost).toEqual({ reason: 'killed', exitCode: 9 });
        await reloaded();
        // The cookie has no expiry date and would normally end with the browser, so finding it
        // shows that it was carried over into the new process.
        expect(await mainFrame.evaluate('document.cookie')).toContain('kept=yes');
        expect(existsSync(download.partialPath), 'what was downloaded').toBe(true);
      });
    },
  ));
