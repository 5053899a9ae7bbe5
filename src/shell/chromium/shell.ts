/*
 * Builds the shell that shows its windows through a Chromium browser. The kind of desktop is
 * settled first, since both the windows and each browser process depend on it. Loopback server,
 * page addresses and windows are created once and outlive a browser, while `open` starts a browser
 * and connects it to them. That happens only when the app calls `launch`, which lets the browser
 * choice decide which program `open` is given.
 */
import { childUtilityProcesses } from '../child-utility-process.ts';
import type { Shell, ShellOptions } from '../index.ts';
import { IpcRegistry } from '../ipc-registry.ts';
import { createDialogs } from '../native-dialogs.ts';
import type { ProtocolHandler } from '../protocol.ts';
import { ShellApp } from '../shell-app.ts';
import { SingleInstance } from '../single-instance.ts';
import { Browser, type BrowserOptions } from './browser.ts';
import { BrowserChoice } from './browser-program.ts';
import { OFFSCREEN, UNTOUCHABLE, type Desktop } from './desktop.ts';
import { LoopbackServer } from './loopback-server.ts';
import { PAGE_ORIGIN, PageAddresses } from './page-addresses.ts';
import { PageServer } from './page-server.ts';
import { ChromiumWindows } from './windows.ts';

const ANSWER_LIMIT_MS = 60_000;

export async function createChromiumShell(options: ShellOptions): Promise<Shell> {
  const { name, version, paths } = options;
  const { surface, desktop, ...facilities } = await findDesktop(options);
  const ipc = new IpcRegistry();
  const addresses = new PageAddresses(paths.pages);
  // Until `protocol.handle` is called every request gets a 404. The server's callback reads this
  // variable anew for each request, so a handler set later takes effect without another listen.
  let answerFile: ProtocolHandler = () => new Response(null, { status: 404 });
  const loopback = await LoopbackServer.listen(PAGE_ORIGIN, (request) => answerFile(request));
  const windows = new ChromiumWindows({ addresses, ipc, loopback }, desktop);
  const server = new PageServer(addresses, loopback, (frameId) => windows.pageInFrame(frameId));

  const choice = new BrowserChoice(options, process.env.PATH);

  async function open(program: string): Promise<Browser> {
    const browser = new Browser({
      program,
      profile: paths.profile,
      surface,
      windowClass: name,
      flags: options.browserFlags ?? [],
    });
    // A program that is no browser may run on without a word.
    const overdue = setTimeout(() => browser.kill(), ANSWER_LIMIT_MS);
    try {
      // Commands are carried out in their order, so no page is seen before its requests are answered.
      await Promise.all([server.serve(browser.root), windows.useBrowser(browser)]);
      return browser;
    } catch (error) {
      // A browser that failed to start must not keep running on the profile. The error goes on to
      // the browser choice, which may then try another program.
      browser.kill();
      throw error;
    } finally {
      // Left running, the timer would kill a working browser a minute after its start.
      clearTimeout(overdue);
    }
  }

  const app = new ShellApp({
    name,
    version,
    paths,
    windows,
    launch: () => choice.open(open),
    instance: new SingleInstance(paths.profile, undefined, options.siblings),
    endProcess: options.endProcess ?? ((code) => process.exit(code)),
  });
  return {
    app,
    windows,
    ipc,
    protocol: {
      // The scheme is ignored: there is one handler for all, and a later call replaces the earlier
      // one.
      handle: (_scheme, handler) => {
        answerFile = handler;
      },
    },
    dialogs: createDialogs({ answers: options.dialogAnswers, nativeIdOf: (window) => windows.nativeIdOf(window) }),
    utilityProcess: childUtilityProcesses,
    ...facilities,
    async openWeb(webOptions) {
      const [{ ChromiumWeb }, product] = await Promise.all([import('./web/web.ts'), app.engineVersion()]);
      if (product === undefined) throw new Error('The browser is not running');
      // The version is what follows the last slash of the product, so "Chrome/1.2" gives "1.2".
      return new ChromiumWeb({
        ...webOptions,
        program: choice.program,
        version: product.replace(/^.*\//, ''),
        loopback,
      });
    },
  };
}

/**
 * X11 is preferred, then Wayland, then no visible surface; `headless` rules out the first two.
 * Clipboard, screens and shortcuts are left out of the result where the desktop can't provide
 * them.
 */
async function findDesktop({
  name,
  headless,
}: ShellOptions): Promise<
  { surface: BrowserOptions['surface']; desktop: Desktop } & Pick<Shell, 'clipboard' | 'screens' | 'shortcuts'>
> {
  const { DISPLAY: display, WAYLAND_DISPLAY: wayland, XDG_SESSION_TYPE: session } = process.env;
  // Also under Wayland, whose own windows cannot be hidden or lose their frames.
  if (display && !headless) {
    // Loaded on demand, so that the other surfaces do without the X11 modules.
    const [{ X11Desktop }, { X11Clipboard }, { X11Screens }, { X11Shortcuts }] = await Promise.all([
      import('./x11-desktop.ts'),
      import('./x11-clipboard.ts'),
      import('./x11-screens.ts'),
      import('./x11-shortcuts.ts'),
    ]);
    const found = {
      surface: 'x11',
      desktop: await X11Desktop.connect(display, name),
      clipboard: new X11Clipboard(display),
    } as const;
    // Under Wayland its X server knows neither the screen nor the keys of other programs.
    if (wayland || session === 'wayland') return found;
    return { ...found, screens: new X11Screens(display, name), shortcuts: new X11Shortcuts(display) };
  }
  if (wayland && !headless) return { surface: 'wayland', desktop: UNTOUCHABLE };
  return { surface: 'offscreen', desktop: OFFSCREEN };
}
