import { lazy } from '../../lib/async/lazy.ts';
import type { Utilities } from '../agent-tools/install.ts';
import { Logger } from '../base/logger.ts';
import { DisplayDeviceAttention } from '../chat/chat-engine/media/display-device-attention.ts';
import type { Core } from '../core/core.ts';

/** Screens, windows, phones and simulators that the user watches beside a conversation, and pictures of the screen for agents. */
export function installDevices(core: Core, utilities: Utilities | undefined): void {
  const { ipc, hooks, shell } = core;
  const helper = lazy(async () => {
    const { InputHelper } = await import('./ios/input-helper.ts');
    return new InputHelper({ userData: shell.app.paths.profile });
  });
  const devices = core.atFirstUse('screens and devices', ['display:'], async () =>
    (await import('./start-devices.ts')).startDevices(core, await helper()),
  );
  const screenshots = core.atFirstUse('screenshots', ['screenshot:'], async () =>
    (await import('./screenshots/start-screenshots.ts')).startScreenshots(core, await helper()),
  );
  // A page asks this as it starts, when nothing of it may have been used yet.
  ipc.handle('display:presence', () => devices.loaded?.requests.state() ?? { available: false, offers: [] });
  hooks.regionWanted.add(async () => (await screenshots.get()).captureUnasked());
  core.chatEngine.state.displayDeviceAttention = new DisplayDeviceAttention(
    { request: async (target) => (await devices.get()).requests.request(target) },
    Logger,
  );
  utilities?.gateway.setExecutor('simulation', async (...call) => (await devices.get()).simulate(...call));
  core.onQuit('services', 'watched devices', () => devices.loaded?.service.dispose());
}
