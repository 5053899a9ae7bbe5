/*
 * Holds several implementations of the shell to the same promises: one in memory, and one on
 * Chromium, both off screen and in real windows. describeShell registers the shared tests around
 * one subject, which is started once for a group and loses its windows after each test. A group
 * may add tests that make sense just for its kind of shell. Most checks send a command to the test
 * page with page.do and compare its answer with what the program's side saw. Much of that arrives
 * later, so such values are polled, while calls that must act at once are checked directly.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { setImmediate as nextTurn, setTimeout as pause } from 'node:timers/promises';
import { pathToFileURL } from 'node:url';
import { chromium } from 'playwright-core';
import { afterAll, afterEach, beforeAll, describe, expect, test, vi } from 'vitest';
import type { Bounds, NavigationEvent } from '../src/shell/index.ts';
import { TestSessionBus } from '../src/shell/test-session-bus.ts';
import { startChromium, startFake, type Subject } from './shell-subjects.ts';
import { TestDesktop } from './test-desktop.ts';

describe('a shell in memory', () => describeShell(startFake));
describe('a shell on Chromium, off screen', () =>
  describeShell(
    () => startChromium(),
    (subject) => {
      test('a page learns where picked files lie and may copy, but not look or listen around, and another client may join', async () => {
        const { pages, profile } = subject();
        const page = await subject().open();
        // Chromium writes this file into its profile: the first line is the port for debugging
        // clients, the second the path of the browser's own socket.
        const [port, path] = readFileSync(join(profile, 'DevToolsActivePort'), 'utf8').split('\n');
        const client = await chromium.connectOverCDP(`ws://127.0.0.1:${port}${path}`, { noDefaults: true });
        const files = [join(pages, 'index.html'), join(pages, 'page.js')];
        const context = client.contexts()[0]!;
        // A foreign client sees the address under which the page is served, not the file address
        // that getURL tells the program.
        const session = await context.newCDPSession(
          context.pages().find((each) => each.url().startsWith('https://app.reroruv.invalid'))!,
        );
        // Without returnByValue the answer is a handle to the element, and its objectId is what
        // the next command needs to name the input.
        const { result } = await session.send('Runtime.evaluate', {
          expression: 'document.querySelector("[type=file]")',
        });
        await session.send('DOM.setFileInputFiles', { files, objectId: result.objectId! });
        await expect.poll(() => page.do('paths')).toEqual(files);

        // The answers come in the order of the names: camera and geolocation are denied, writing
        // to the clipboard is granted.
        const asked = `Promise.all(['camera', 'geolocation', 'clipboard-write'].map(async name => (await navigator.permissions.query({ name })).state))`;
        expect(
          (await session.send('Runtime.evaluate', { expression: asked, awaitPromise: true, returnByValue: true }))
            .result.value,
        ).toEqual(['denied', 'denied', 'granted']);
        // For a browser that was joined over its debugging port this just disconnects. The browser
        // goes on for the tests that follow.
        await client.close();
      });

      test('a crashed page is not reported as one that hangs', async () => {
        // Faked before the window opens, so that intervals started from here on obey the test.
        // Promises and setTimeout stay real, because the crash itself has to happen in real time.
        vi.useFakeTimers({ toFake: ['setInterval'] });
        try {
          const { contents } = (await subject().open()).window;
          const gone = new Promise((resolve) => contents.onGone(resolve));
          let hangs = false;
          contents.onUnresponsive(() => {
            hangs = true;
          });
          contents.forceCrash();
          await gone;
          // Twenty seconds of intervals pass in a moment, time in which a watch that asks the dead
          // page for a sign of life could wrongly report it.
          await vi.advanceTimersByTimeAsync(20_000);
          expect(hangs).toBe(false);
        } finally {
          vi.useRealTimers();
        }
      });
    },
  ));

test('large messages go on between a page and the program when the computer has slept', async () => {
  await using system = await TestSessionBus.start();
  // Plays the system's login service with the one signal that announces sleep: true before it,
  // false after waking.
  const login = await system.serve('org.freedesktop.login1', '/org/freedesktop/login1', {
    name: 'org.freedesktop.login1.Manager',
    signals: { PrepareForSleep: { args: { start: 'b' } } },
  });
  // Has to be set before the start, so that what is started finds this bus and not the computer's
  // real one.
  vi.stubEnv('DBUS_SYSTEM_BUS_ADDRESS', system.address);
  const { shell, open, stop } = await startChromium();
  shell.ipc.handle('echo', (_event, bytes) => bytes);
  await shell.app.start();
  const page = await open();
  // The browser closes every connection a moment after it has heard of the sleep.
  for (let round = 0; round < 30; round += 1) {
    // Sleep is announced in rounds 5, 15 and 25 and its end in rounds 9, 19 and 29, so messages
    // also travel between the two signals.
    if (round % 10 === 5) login.emit.PrepareForSleep?.(true);
    if (round % 10 === 9) login.emit.PrepareForSleep?.(false);
    // The large size grows by one byte each round, 300000, 300001 and so on, so an echo left over
    // from another round would not match.
    const sizes = [50_000, 300_000 + round];
    const echoes = (await Promise.all(
      sizes.map((size) => page.do('invoke', 'echo', new Uint8Array(size))),
    )) as Uint8Array[];
    expect(echoes.map(({ length }) => length)).toEqual(sizes);
    // Gives the connections time to close between rounds. Thirty rounds without it could be over
    // before the sleep had any effect.
    await pause(50);
  }
  await stop();
});

describe.skipIf(!TestDesktop.isAvailable())(
  'a shell on Chromium, in real windows (needs Xvfb, openbox and xdotool)',
  () => {
    let desktop: TestDesktop;
    // Registered before describeShell adds its own hook, because the browser can be started only
    // when the display exists.
    beforeAll(async () => {
      desktop = await TestDesktop.start();
    });
    afterAll(() => desktop.stop());

    describeShell(
      () => startChromium(desktop.display),
      (subject) => {
        test('the desktop can close a window, unless somebody objects', async () => {
          const { window } = await subject().open();
          let asked = 0;
          window.onClose((event) => {
            // The first two requests are refused and the third goes through, which is why the loop
            // below counts to three.
            if (++asked < 3) event.preventDefault();
          });
          // The browser takes this key for itself, and asks the page as it does before it closes.
          await expect.poll(() => window.isFocused()).toBe(true);
          desktop.xdotool('key', 'XF86Reload');
          // That something does not happen cannot be polled for, so the test waits a second and
          // then looks.
          await pause(1_000);
          expect(asked).toBe(0);
          for (const count of [1, 2, 3]) {
            // The key goes to whichever window has the focus, so the focus is checked anew before
            // each press.
            await expect.poll(() => window.isFocused()).toBe(true);
            desktop.xdotool('key', 'alt+F4');
            await expect.poll(() => asked).toBe(count);
          }
          expect(window.isDestroyed()).toBe(true);
          await expect.poll(() => desktop.visible('ShellTest')).toEqual([]);
        });

        test('a hidden window paints and cannot be seen until it is shown', async () => {
          const { shell, pages } = subject();
          const window = shell.windows.create({
            url: pathToFileURL(join(pages, 'index.html')).href,
            width: 500,
            height: 400,
            show: false,
          });
          // The window has not been shown yet, so this promise resolves only if a hidden window
          // really paints.
          await new Promise<void>((resolve) => {
            window.onFirstFrame(resolve);
          });
          await expect.poll(() => desktop.visible('ShellTest')).toEqual([]);
          window.show();
          await expect.poll(() => desktop.visible('ShellTest')).toHaveLength(1);
          window.hide();
          await expect.poll(() => desktop.visible('ShellTest')).toEqual([]);
        });

        test('keys reach the program first, and never the browser', async () => {
          const page = await subject().open();
          const { window } = page;
          const keys: string[] = [];
          let heard = 0;
          window.contents.onKey(({ type, key, control, withheld }) => {
            heard += 1;
            // Names of one character are kept, so the Shift presses used for probing below are
            // counted in heard but stay out of this list.
            if (type === 'keyDown' && key.length === 1)
              keys.push(`${control ? 'ctrl+' : ''}${key}${withheld ? ' withheld' : ''}`);
          });
          // A withheld key is still reported to the listener, with its mark, but the page does not
          // get it.
          window.contents.withholdKeys([{ key: 'W', control: true }]);
          // A window has the focus some moments before its page takes keys.
          await expect
            .poll(() => {
              // Pressed again at every poll, since a key sent too early is simply lost. Shift
              // types nothing into the page.
              desktop.xdotool('key', 'Shift_L');
              return heard;
            })
            .toBeGreaterThan(0);
          for (const key of ['a', 'ctrl+t', 'ctrl+w', 'ctrl+n', 'ctrl+p', 'ctrl+r', 'b']) desktop.xdotool('key', key);
          await expect.poll(() => keys).toEqual(['a', 'ctrl+t', 'ctrl+w withheld', 'ctrl+n', 'ctrl+p', 'ctrl+r', 'b']);
          // The w is missing because it was withheld. The other shortcuts reach the page.
          expect(await page.do('keys')).toEqual(['a', 't', 'n', 'p', 'r', 'b']);
          expect(await page.do('text')).toBe('ab');
          // Still exactly one window: ctrl+n opened none and ctrl+w did not close this one.
          expect(desktop.visible('ShellTest')).toHaveLength(1);
        });
      },
    );
  },
);

/**
 * Registers the shared tests for one kind of shell. The subject exists only once beforeAll has
 * run, so further receives a function to fetch it and must call that inside its tests, not while
 * it registers them.
 */
function describeShell(start: () => Subject | Promise<Subject>, further?: (subject: () => Subject) => void): void {
  let subject: Subject;
  beforeAll(async () => {
    subject = await start();
    await subject.shell.app.start();
  });
  afterEach(() => {
    // Destroyed rather than closed, because a listener left by a test could object to closing and
    // keep the window for the next one.
    for (const window of subject.shell.windows.all()) window.destroy();
  });
  afterAll(() => subject.stop());
  // Added before the shared tests, so that the one that quits the app stays the last of the group.
  further?.(() => subject);

  test('carries every kind of value both ways, and failures as sentences', async () => {
    const {
      shell: { ipc },
    } = subject;
    const page = await subject.open({ pageArguments: ['--tdl-build-environment=dev'] });
    // Besides the value, the answer tells who asked, so each round trip also checks the sender and
    // its frame.
    ipc.handle('echo', (event, value) => ({
      value,
      url: event.senderFrame?.url,
      parent: event.senderFrame?.parent,
      same: event.sender === page.window.contents,
    }));
    // Just the instance's own field crosses over. The getter lives on the prototype, so { x: 1 }
    // arrives.
    class Point {
      readonly x = 1;
      get double(): number {
        return this.x * 2;
      }
    }
    // Each entry is a value and, where something else arrives, what is expected instead. The cut
    // Buffer is a view into a larger memory: bytes 98 and 99 must arrive, and nothing that lies
    // around them.
    const values: [unknown, unknown?][] = [
      [undefined],
      [null],
      [{ a: undefined, b: null }],
      [[Number.NaN, Infinity, -Infinity, -0]],
      [new Date(5)],
      [new Map([[1, new Set(['é\ud83d\ude00'])]])],
      [new Uint8Array([1, 2, 3])],
      [Buffer.from('abc').subarray(1), new Uint8Array([98, 99])],
      [new Uint8Array(300_000).fill(7)],
      ['x'.repeat(600_000)],
      [new Point(), { x: 1 }],
    ];
    for (const [value, expected = value] of values) {
      expect(await page.do('invoke', 'echo', value)).toEqual({
        value: expected,
        url: page.window.contents.getURL(),
        parent: null,
        same: true,
      });
    }
    expect(page.window.contents.getURL()).toBe(pathToFileURL(join(subject.pages, 'index.html')).href);
    expect(await page.do('arguments')).toEqual(['--tdl-build-environment=dev']);
    // Signal 0 stops nothing: the call returns true when the process exists and throws when it
    // does not, so this waits for the id of a living one.
    await expect.poll(() => page.window.contents.getProcessId()).toSatisfy((pid: number) => process.kill(pid, 0));

    ipc.handle('fail', () => {
      throw new TypeError('Project ID is required');
    });
    // The handler succeeds, but a function cannot be cloned for the journey. The page must get an
    // error instead of waiting for ever.
    ipc.handle('uncloneable', () => () => 1);
    await expect(page.do('invoke', 'fail')).rejects.toThrow('Project ID is required');
    await expect(page.do('invoke', 'uncloneable')).rejects.toThrow('function');
    // A taken channel is refused at once, in the caller. It has to be freed with removeHandler
    // before another handler may have it.
    expect(() => ipc.handle('fail', () => 1)).toThrow('already has a handler');
    ipc.removeHandler('fail');
    await expect(page.do('invoke', 'fail')).rejects.toThrow('no handler');
    ipc.handle('fail', () => 'works again');
    expect(await page.do('invoke', 'fail')).toBe('works again');
  });

  test('keeps replies and events of one page in the order in which they were sent, whatever their size', async () => {
    const {
      shell: { ipc },
    } = subject;
    const page = await subject.open();
    const { contents } = page.window;
    ipc.handle('create', () => {
      void nextTurn().then(() => contents.send('note', 'updated'));
      // A reply this large takes another road than the event behind it.
      return 'x'.repeat(400_000);
    });
    // The page puts the reply into the same list as its events, so one list shows which came
    // first.
    await page.do('noteReply', 'create');
    await nextTurn();
    expect(await page.do('notes')).toEqual([['x'.repeat(400_000)], ['updated']]);
    // Every third message varies in size: index 0 gives 0 bytes, 3 gives 600000, 6 gives 200000, 9
    // gives 800000 and 12 gives 400000. The others have 10, so small ones keep following large
    // ones and must not overtake them.
    const sizes = Array.from({ length: 60 }, (_, index) => (index % 3 ? 10 : 200_000 * (index % 5)));
    sizes.forEach((size, index) => contents.send('note', index, new Uint8Array(size)));
    // Asked for without waiting: the command itself is sent behind the sixty events and must not
    // arrive before them. The earlier pair is gone, as reading the notes empties the list.
    const notes = (await page.do('notes')) as [number, Uint8Array][];
    expect(notes.map(([index, bytes]) => [index, bytes.length])).toEqual(sizes.map((size, index) => [index, size]));
    expect(() => contents.send('note', () => 1)).toThrow('function');
  });

  test('drops events to a page that loads, crashed or closed, and reaches the next document', async () => {
    const page = await subject.open();
    const { contents } = page.window;
    contents.reload();
    // The state has to change within the call to reload, otherwise the next event would still
    // count as sent to the old document.
    expect(contents.isLoadingMainFrame()).toBe(true);
    contents.send('note', 'lost');
    await page.listening();
    contents.send('note', 'seen');
    expect(await page.do('notes')).toEqual([['seen']]);

    const gone = new Promise((resolve) => contents.onGone(resolve));
    contents.forceCrash();
    expect(await gone).toMatchObject({ reason: 'crashed' });
    expect(contents.isCrashed()).toBe(true);
    contents.send('note', 'lost');
    contents.reload();
    await page.listening();
    // Neither the event sent during the crash nor an older one is here: the new document begins
    // with an empty list.
    expect(await page.do('notes')).toEqual([]);

    page.window.destroy();
    expect(contents.isDestroyed()).toBe(true);
    // After the end, sending is silently ignored, since events may well be under way then, while
    // reload reports the mistake.
    contents.send('note', 'lost');
    expect(() => contents.reload()).toThrow('destroyed');
  });

  test("answers file addresses with the caller's handler", async () => {
    const {
      shell: { protocol },
    } = subject;
    const page = await subject.open();
    const seen: string[] = [];
    // The address must arrive as the page wrote it. If %2F were decoded, a slash within a name
    // would look like one between folders.
    protocol.handle('appfile', ({ url, method }) => {
      seen.push(`${method} ${url}`);
      return new Response(url.includes('missing') ? null : 'x'.repeat(3_000_000), {
        status: url.includes('missing') ? 404 : 200,
      });
    });
    expect(await page.do('readFile', 'appfile://project/p1/a%20b/c%2Fd.txt')).toHaveLength(3_000_000);
    expect(await page.do('readFile', 'appfile://standalone/?path=%2Ftmp%2Fit%27s%20missing')).toBe('');
    expect(seen).toEqual([
      'GET appfile://project/p1/a%20b/c%2Fd.txt',
      'GET appfile://standalone/?path=%2Ftmp%2Fit%27s%20missing',
    ]);
  });

  test('asks before the page leaves for another document, and opens no window by itself', async () => {
    const page = await subject.open();
    const { contents } = page.window;
    const asked: string[] = [];
    const opened: string[] = [];
    let refuse = true;
    contents.onNavigate((event: NavigationEvent) => {
      asked.push(event.url);
      if (refuse) event.preventDefault();
    });
    contents.onOpenWindow((url) => opened.push(url));
    const other = `${pathToFileURL(join(subject.pages, 'index.html')).href}?theme=dark`;
    const toPage = (url: string): string =>
      contents.constructor.name.startsWith('Fake')
        ? url
        : url.replace(pathToFileURL(subject.pages).href, 'https://app.reroruv.invalid');

    await page.do('go', 'https://example.invalid/');
    await expect.poll(() => asked).toEqual(['https://example.invalid/']);
    refuse = false;
    await page.do('go', 'https://example.invalid/again');
    await expect.poll(() => asked.length).toBe(2);
    // The page still answers although nobody objected to the last address, so that attempt must
    // not have cost it its document.
    expect(await page.do('openWindow', 'https://example.invalid/new')).toBeUndefined();
    await expect.poll(() => opened).toEqual(['https://example.invalid/new']);
    expect(subject.shell.windows.all()).toHaveLength(1);

    // Taken before the page leaves, so that the new document's sign cannot be missed.
    const next = page.listening();
    // The old document may be gone before it can report the command as done, so a failure here
    // says nothing.
    await page.do('go', toPage(other)).catch(() => {});
    await next;
    expect(contents.getURL()).toBe(other);
  });

  test('places windows, remembers their normal bounds and tells who has the focus', async () => {
    const { windows } = subject.shell;
    const first = (await subject.open({ x: 40, y: 50, width: 700, height: 500 })).window;
    const second = (await subject.open({ show: false })).window;
    const seen: Bounds[] = [];
    first.onBoundsChanged((bounds) => seen.push(bounds));
    expect(windows.all()).toEqual([first, second]);
    expect([first.isVisible(), second.isVisible()]).toEqual([true, false]);
    // The second window was opened later but is hidden, so the focus has to stay with the first.
    await expect.poll(() => windows.focused()).toBe(first);

    // Just x and width are given. The height must stay 500.
    first.setBounds({ x: 60, width: 640 });
    await expect.poll(() => first.getBounds()).toMatchObject({ x: 60, width: 640, height: 500 });
    const normal = first.getBounds();
    first.maximize();
    await expect.poll(() => first.isMaximized()).toBe(true);
    // While the window is maximized, the normal bounds are still those from before, and restoring
    // brings them back.
    expect(first.getNormalBounds()).toEqual(normal);
    first.restore();
    await expect.poll(() => first.isMaximized()).toBe(false);
    first.minimize();
    await expect.poll(() => first.isMinimized()).toBe(true);
    first.restore();
    await expect.poll(() => first.isMinimized()).toBe(false);
    await expect.poll(() => first.getBounds()).toEqual(normal);
    // Five steps change the window: setBounds, maximize, restore, minimize and restore. A desktop
    // may report more changes than that.
    expect(seen.length).toBeGreaterThanOrEqual(5);

    second.show();
    await expect.poll(() => windows.focused()).toBe(second);
  });

  test('closes a window only when nobody objects', async () => {
    const { windows } = subject.shell;
    const { window } = await subject.open();
    const events: string[] = [];
    let refuse = true;
    window.onClose((event) => {
      events.push('close');
      if (refuse) event.preventDefault();
    });
    window.onClosed(() => events.push('closed'));
    window.close();
    // Checked without polling: the listeners are asked, and the decision is made, before close
    // returns.
    expect(window.isDestroyed()).toBe(false);
    refuse = false;
    window.close();
    expect(events).toEqual(['close', 'close', 'closed']);
    expect([window.isDestroyed(), windows.all()]).toEqual([true, []]);

    const other = (await subject.open()).window;
    other.onClose(() => events.push('must not be asked'));
    // destroy skips the question, so the count stays at the three events from above.
    other.destroy();
    expect([other.isDestroyed(), events.length]).toEqual([true, 3]);
  });

  test('brings the windows back after the browser was lost', async () => {
    const { app } = subject.shell;
    const page = await subject.open({ x: 70, y: 80 });
    const bounds = page.window.getNormalBounds();
    // Both promises are made before the loss, so that neither the report nor the page's return can
    // slip by.
    const lost = new Promise((resolve) => app.onBrowserLost(resolve));
    const back = page.listening();
    subject.loseBrowser();
    expect(await lost).toMatchObject({ recovered: true, reason: expect.stringContaining('SIGKILL') as string });
    await back;
    // The same window object is used as before the loss, so whoever holds one need not fetch
    // another.
    page.window.contents.send('note', 'here again');
    expect(await page.do('notes')).toEqual([['here again']]);
    expect(page.window.getNormalBounds()).toEqual(bounds);
  });

  test('quits only when neither a listener nor a window objects, and asks anew each time', async () => {
    const { app } = subject.shell;
    const { window } = await subject.open();
    const asked: string[] = [];
    let objector: 'listener' | 'window' | null = 'listener';
    app.onBeforeQuit((event) => {
      asked.push('listener');
      if (objector === 'listener') event.preventDefault();
    });
    window.onClose((event) => {
      asked.push('window');
      if (objector === 'window') event.preventDefault();
    });
    app.quit();
    objector = 'window';
    app.quit();
    // The first attempt ended at the listener, so the window was not asked. The second passed the
    // listener and ended at the window, which makes three questions.
    expect(asked).toEqual(['listener', 'listener', 'window']);
    expect(window.isDestroyed()).toBe(false);
    objector = null;
    app.quit();
    // This ends the app that the whole group shares, so no shared test may come after this one.
    await expect.poll(() => subject.exits).toEqual([0]);
    expect(window.isDestroyed()).toBe(true);
  });
}
