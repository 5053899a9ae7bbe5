/*
 * Connects the display service to the device kinds it can show: Android, iOS simulators, and
 * desktop screens and windows. Sources are listed per kind, and a session request becomes a
 * capture object through createCapture(). Requests from agents go through simulate() to
 * DisplayRequests, which finds sources through the service and reports to the main window. The
 * encoder pool, the simulator windows and the permissions are created once here and shared by what
 * is built from them.
 */
import { release } from 'node:os';
import type { DisplaySessionRequest } from '../../lib/types/display.ts';
import type { UnknownRecord } from '../../lib/validation.ts';
import { Logger } from '../base/logger.ts';
import type { Core } from '../core/core.ts';
import { sendToRenderer } from '../ipc/renderer-delivery.ts';
import { appServiceRegistry } from '../system/app-service-registry.ts';
import { listAndroidSources, resolveAdb } from './android/adb.ts';
import { AndroidDisplayCapture } from './android/android-display-capture.ts';
import { DesktopDisplayCapture, listDesktopSources, NO_SCREENS } from './desktop/desktop-display-capture.ts';
import { PngEncoderPool } from './desktop/png-encoder-pool.ts';
import type { DisplayCapture } from './display-capture.ts';
import { registerDisplayIpc } from './display-handlers.ts';
import { DisplayService } from './display-service.ts';
import type { InputHelper } from './ios/input-helper.ts';
import { InputPermission } from './ios/input-permission.ts';
import { IosDisplayCapture } from './ios/ios-display-capture.ts';
import { SimulatorWindows } from './ios/simulator-windows.ts';
import { listIosSources } from './ios/simulators.ts';
import { type DisplayRequestResult, DisplayRequests } from './requests/display-requests.ts';
import { ScreenPermissions } from './screenshots/screen-permission.ts';
import { DeviceServer } from './stream/device-server.ts';
import { streamStarter } from './stream/start-display-stream.ts';

interface Devices {
  service: DisplayService;
  requests: DisplayRequests;
  /** For an agent that works on a device. */
  simulate(input: UnknownRecord, caller: { threadId: string; projectId?: string }): Promise<DisplayRequestResult>;
}

export function startDevices(core: Core, helper: InputHelper): Devices {
  const { shell, external, ipc, mainWindow } = core;
  const open = (url: string): Promise<void> => external.open(url);
  const encoders = new PngEncoderPool();
  const simulators = new SimulatorWindows(helper);
  const permissions = new ScreenPermissions({ helper, open, log: Logger, release: release() });
  const server = new DeviceServer(core.configRoot, Logger);

  // Returns a lister for one kind. The permission state is asked for at each listing, so the
  // lister does not hold on to an answer from startup.
  const listDesktop = (kind: 'desktop-screen' | 'desktop-window') => async () =>
    listDesktopSources({ kind, screens: shell.screens, permission: await permissions.state() });

  // Makes the capture for one session. A missing tool or screen throws here, so it fails that
  // session and not the start of the app.
  function createCapture({ kind, sourceId }: DisplaySessionRequest): DisplayCapture {
    if (kind === 'android') {
      const adb = resolveAdb();
      if (!adb) throw new Error('adb was not found, so the Android target cannot be read.');
      return new AndroidDisplayCapture(sourceId, sourceId, adb);
    }
    if (kind === 'ios') return new IosDisplayCapture(sourceId, sourceId, simulators);
    // What remains are the two desktop kinds, and both need the shell's screens.
    if (!shell.screens) throw new Error(`The desktop cannot be shown: ${NO_SCREENS}`);
    // Desktop captures draw on the one encoder pool, whereas the Android and iOS captures above do
    // without it.
    return new DesktopDisplayCapture(kind, sourceId, shell.screens, encoders.retain());
  }

  const service = new DisplayService({
    window: mainWindow,
    // Passed as a function, so windows that open or close later are taken into account.
    windows: () => shell.windows.all(),
    list: {
      android: listAndroidSources,
      ios: () => listIosSources(),
      'desktop-screen': listDesktop('desktop-screen'),
      'desktop-window': listDesktop('desktop-window'),
    },
    createCapture,
    startStream: streamStarter(shell.utilityProcess, Logger),
    // Also a function, so the server's path is requested when a stream needs it and not at
    // startup.
    streamServer: () => server.path(),
    // Any action other than "proceed" counts as a shortage, so a new kind of action would count as
    // one too.
    isShort: async () => (await core.resourcePressure.read()).action !== 'proceed',
    services: appServiceRegistry,
    log: Logger,
  });
  // The main window is looked up at each message, because it may be missing or replaced between
  // two of them.
  const requests = new DisplayRequests((platform) => service.listSources(platform), {
    target: (offer) => sendToRenderer(mainWindow()?.contents, 'display:target', offer),
    activity: (activity) => sendToRenderer(mainWindow()?.contents, 'display:activity', activity),
    available: () => sendToRenderer(mainWindow()?.contents, 'display:available', true),
  });
  registerDisplayIpc({ ipc, service, requests, inputPermission: new InputPermission(helper, open) });

  return {
    service,
    requests,
    async simulate({ platform, device, close }, { threadId, projectId }) {
      // Checked before close, so releasing a device needs a valid platform as well.
      if (platform !== 'android' && platform !== 'ios')
        throw new Error('ext_simulation needs platform "android" or "ios"');
      // Only the boolean true releases; a text such as "true" goes on as an ordinary request. The
      // release goes by thread, so the device name plays no part.
      if (close === true) return requests.release(threadId);
      // " emu-1 " becomes "emu-1". Blank text or a value that is no string becomes empty, and the
      // request then carries no device at all.
      const named = typeof device === 'string' ? device.trim() : '';
      return await requests.request({
        platform,
        threadId,
        ...(named && { device: named }),
        ...(projectId && { projectId }),
      });
    },
  };
}
