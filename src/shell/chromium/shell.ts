import { childUtilityProcesses } from '../child-utility-process.ts';
import type { Shell, ShellOptions } from '../index.ts';
import { IpcRegistry } from '../ipc-registry.ts';
import { createDialogs } from '../native-dialogs.ts';
import type { ProtocolHandler } from '../protocol.ts';
import { ChromiumApp } from './app.ts';
import { Browser } from './browser.ts';
import { findBrowser } from './browser-program.ts';
import { OFFSCREEN } from './desktop.ts';
import { LoopbackServer } from './loopback-server.ts';
import { PAGE_ORIGIN, PageAddresses } from './page-addresses.ts';
import { PageServer } from './page-server.ts';
import { ChromiumWindows } from './windows.ts';

export async function createChromiumShell(options: ShellOptions): Promise<Shell> {
  const { name, version, paths } = options;
  const headless = options.headless ?? !(process.env.DISPLAY || process.env.WAYLAND_DISPLAY);
  const ipc = new IpcRegistry();
  const addresses = new PageAddresses(paths.pages);
  let answerFile: ProtocolHandler = () => new Response(null, { status: 404 });
  const loopback = await LoopbackServer.listen(PAGE_ORIGIN, request => answerFile(request));
  const windows = new ChromiumWindows({ addresses, ipc, loopback }, OFFSCREEN);
  const server = new PageServer(addresses, loopback, frameId => windows.pageInFrame(frameId));

  async function launch(): Promise<Browser> {
    const browser = new Browser({
      program: findBrowser(options.browser, process.env.PATH), profile: paths.profile, headless, windowClass: name, flags: options.browserFlags ?? [],
    });
    await server.serve(browser.root);
    await windows.useBrowser(browser);
    return browser;
  }

  return {
    app: new ChromiumApp({ name, version, paths, windows, launch, endProcess: options.endProcess ?? (code => process.exit(code)) }),
    windows,
    ipc,
    protocol: { handle: (_scheme, handler) => { answerFile = handler; } },
    dialogs: createDialogs({ answers: options.dialogAnswers, nativeIdOf: window => windows.nativeIdOf(window) }),
    utilityProcess: childUtilityProcesses,
  };
}
