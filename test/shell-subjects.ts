/*
 * Gives shell tests two subjects with the same surface: a fake shell inside the test process, and
 * a real Chromium behind createShell. A test opens a window, which counts as open once its page
 * has sent 'listening'; from then on each 'do' message carries an id, and the 'done' message with
 * that id settles the command. All windows of a shell share these ipc channels, so replies are
 * told apart by id and greetings by sender. A Chromium subject has to be stopped, as that ends the
 * program and deletes its temporary folder.
 */
import { mkdirSync, mkdtempSync, readlinkSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { pathToFileURL } from 'node:url';
import { build } from 'esbuild';
import { vi } from 'vitest';
import { FakeShell, type FakeWindow } from '../src/shell/fake.ts';
import { createShell, type AppWindow, type Shell, type WindowOptions } from '../src/shell/index.ts';
import { runTestPage } from './shell-page.ts';

/** A running shell with a page that follows the test's commands. */
export interface Subject {
  readonly shell: Shell;
  readonly pages: string;
  /** The browser's own folder; it names the port for a second client there. */
  readonly profile: string;
  /** Codes with which the program ended itself. */
  readonly exits: readonly number[];
  /**
   * Settles after the page has said that it listens, so a command can follow at once. Options
   * override the default url and the size of 800 by 600.
   */
  open(options?: Partial<WindowOptions>): Promise<TestWindow>;
  loseBrowser(): void;
  stop(): Promise<void>;
}

export class TestWindow {
  readonly window: AppWindow;
  readonly #shell: Shell;
  /**
   * Joined with the window's id, as in 3.1 and 3.2 for a window 3, so that commands of two windows
   * cannot be confused.
   */
  #lastId = 0;

  constructor(shell: Shell, window: AppWindow) {
    this.#shell = shell;
    this.window = window;
  }

  /** Has the page do something and answers with its result. */
  do(command: string, ...args: unknown[]): Promise<unknown> {
    const id = `${this.window.id}.${++this.#lastId}`;
    return new Promise((resolve, reject) => {
      // Registered before the send, so that even an immediate reply is heard. Replies to other
      // commands are passed over; without a reply of its own, the promise stays pending and the
      // listener stays in place.
      const stop = this.#shell.ipc.on('done', (_event, answered, value, failure) => {
        if (answered !== id) return;
        stop();
        // The third value alone decides: a command whose result is undefined still resolves.
        if (failure === undefined) resolve(value);
        else reject(failure as Error);
      });
      this.window.contents.send('do', id, command, ...args);
    });
  }

  /** Settles when a new document of this window speaks, which it does not before it can hear. */
  listening(): Promise<void> {
    return new Promise((resolve) => {
      // An earlier greeting is not remembered, so this has to be called before the step that loads
      // the new document.
      const stop = this.#shell.ipc.on('listening', ({ sender }) => {
        if (sender !== this.window.contents) return;
        stop();
        resolve();
      });
    });
  }
}

export function startFake(): Subject {
  const shell = new FakeShell();
  const { pages } = shell.app.paths;
  const exits: number[] = [];
  return {
    shell,
    pages,
    profile: shell.app.paths.profile,
    // A getter, because the fake's exit code is set long after this object is made. Until then the
    // empty array says that the program still runs.
    get exits() {
      return shell.exitCode === undefined ? exits : [shell.exitCode];
    },
    open: (options) =>
      open(shell, pages, options, (window) => {
        const { contents } = window as FakeWindow;
        // There is no script tag to run here, so the page's code is started by hand and its
        // browser actions are mapped to the fake window and shell.
        contents.onLoaded(() =>
          runTestPage(contents.page, {
            go: (url) => contents.navigate(url),
            openWindow: (url) => contents.openLink(url),
            readFile: async (url) => await (await shell.fetchFile(url)).text(),
          }),
        );
      }),
    loseBrowser: () => shell.loseBrowser(),
    stop: async () => {},
  };
}

/** In a real browser, whose windows are drawn off screen unless there is a display for them. */
export async function startChromium(display = ''): Promise<Subject> {
  const folder = mkdtempSync(join(tmpdir(), 'reroruv-shell-'));
  const pages = join(folder, 'pages');
  const profile = join(folder, 'profile');
  const bridge = join(folder, 'bridge.js');
  mkdirSync(pages);
  // Has to be finished before a window opens, since index.html loads page.js from this folder.
  await buildPage(bridge, join(pages, 'page.js'));
  writeFileSync(
    join(pages, 'index.html'),
    '<!doctype html><title>Test page</title><input autofocus><input type=file multiple><script src="page.js"></script>',
  );
  const exits: number[] = [];
  // Set before createShell, so that a display of the developer's own session is not taken for the
  // test's.
  vi.stubEnv('DISPLAY', display);
  vi.stubEnv('WAYLAND_DISPLAY', '');
  const shell = await createShell({
    name: 'ShellTest',
    version: '1.0.0',
    paths: { app: folder, profile, pages },
    browserFlags: ['--remote-debugging-port=0'],
    // Collects the code instead of ending the test process; stop() waits for the first one.
    endProcess: (code) => exits.push(code),
  });
  // Chromium makes SingletonLock a symbolic link to its host name and process id. Taking the part
  // after the last hyphen also works for hosts with hyphens: my-box-4242 gives 4242.
  const browser = (): number => Number(readlinkSync(join(profile, 'SingletonLock')).split('-').at(-1));
  return {
    shell,
    pages,
    profile,
    exits,
    open: (options) => open(shell, pages, { bridge, ...options }),
    loseBrowser: () => process.kill(browser(), 'SIGKILL'),
    async stop() {
      for (const window of shell.windows.all()) window.destroy();
      // A test may already have made the program end, and then there is nothing left to quit. The
      // folder is deleted last, because a running browser still writes to its profile.
      if (!exits.length) shell.app.quit();
      while (!exits.length) await pause(10);
      rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
    },
  };
}

async function buildPage(bridge: string, page: string): Promise<void> {
  const bundle = (contents: string, outfile: string): Promise<unknown> =>
    build({
      stdin: { contents, resolveDir: import.meta.dirname, loader: 'ts' },
      outfile,
      bundle: true,
      format: 'iife',
      target: 'esnext',
    });
  // The bridge leaves its connection in the global `line`, which the page's script uses without
  // importing it. Of the keys, just those with a one-character name are noted, so "a" is kept and
  // "Enter" is not.
  await Promise.all([
    bundle("import { connect } from '../src/preload/transport.ts'; globalThis.line = connect();", bridge),
    bundle(
      `import { toWebAddress } from '../src/lib/windows/app-file-address.ts';
      import { runTestPage } from './shell-page.ts';
      const keys = [];
      const field = document.querySelector('input');
      field.addEventListener('keydown', event => { if (event.key.length === 1 && !event.defaultPrevented) keys.push(event.key); });
      const paths = [];
      document.querySelector('[type=file]').addEventListener('change', event => paths.push(...[...event.target.files].map(file => line.pathOf(file))));
      runTestPage(line, {
        paths, readFile: async url => await (await fetch(toWebAddress(url))).text(),
        keys, text: () => field.value, go: url => { location.href = url; }, openWindow: url => { window.open(url); },
      });`,
      page,
    ),
  ]);
}

async function open(
  shell: Shell,
  pages: string,
  options: Partial<WindowOptions> = {},
  prepare?: (window: AppWindow) => void,
): Promise<TestWindow> {
  const url = pathToFileURL(join(pages, 'index.html')).href;
  const window = shell.windows.create({ url, width: 800, height: 600, ...options });
  // There is no await between creating the window, preparing it and listening, so a page that
  // loads asynchronously cannot greet before it is heard.
  prepare?.(window);
  const tested = new TestWindow(shell, window);
  await tested.listening();
  return tested;
}
