/*
 * Builds the running parts of computer use and connects them to the IPC channels. The executor
 * reports each action and turn's end to the picture service, which broadcasts frames and states;
 * user requests come in through the handlers and go to the bridge or the picture. The returned
 * parts are what the installer uses for the gateway, upkeep and quitting.
 */
import { APP_CUA_DRIVER_UTILITY_ID } from '../../lib/utilities/app-utility-ids.ts';
import type { Utilities } from '../agent-tools/install.ts';
import { Logger } from '../base/logger.ts';
import type { Core } from '../core/core.ts';
import { CuaSnapshotLeases } from './addressing/snapshot-lease.ts';
import { ComputerUseExecutor } from './agent/computer-use-executor.ts';
import type { ComputerUseSettings } from './computer-use-settings.ts';
import { CuaBridgeService } from './cua-bridge-service.ts';
import { ComputerUsePipService } from './picture/computer-use-pip-service.ts';

export function startComputerUse({ ipc, broadcast, shell }: Core, utilities: Utilities, settings: ComputerUseSettings) {
  // One instance for both: the picture service checks it to keep off a window whose last look an
  // agent's call still builds on.
  const leases = new CuaSnapshotLeases();
  const { screens } = shell;
  // Without it the picture is only poorer.
  const uncover = screens && ((windowId: number) => screens.uncover(`window:${windowId}`).catch(() => undefined));
  const bridge = new CuaBridgeService({ settings, log: Logger });
  const pip = new ComputerUsePipService({
    bridge,
    leases,
    uncover,
    sendFrame: (frame) => broadcast('computerUse:pipFrame', frame),
    sendState: (state) => broadcast('computerUse:pipState', state),
    log: Logger,
  });
  const executor = new ComputerUseExecutor({
    daemon: bridge.daemon,
    leases,
    uncover,
    audience: {
      // The order matters although `track` is not awaited: it sets its run before its first await
      // and forgets the cursor for a new target. Moved earlier, the point would be ignored or
      // cleared.
      acted: (pid, { request: { threadId, sessionId, permissionLevel } }, cursor) => {
        void pip.track(pid, threadId, sessionId, permissionLevel);
        pip.moveCursor(threadId, cursor);
      },
      turnEnded: (threadId) => pip.notifyTurnEnded(threadId),
    },
    log: Logger,
  });

  ipc.handle('utilities:computerUseStatus', () => bridge.getStatus());
  ipc.handle('utilities:setComputerUse', async (_, enabled) => {
    const status = await bridge.setEnabled(enabled);
    // Goes by the status that the bridge reports, not by what was asked for.
    if (!status.enabled) await pip.hide();
    // Turns that run get it, or lose it, at once.
    await utilities.changed.run(APP_CUA_DRIVER_UTILITY_ID);
    return status;
  });
  ipc.handle('utilities:checkComputerUseUpdate', () => bridge.checkUpdate());
  ipc.handle('utilities:updateComputerUse', () =>
    bridge.applyUpdate((progress) => broadcast('utilities:computerUseUpdateProgress', progress)),
  );
  ipc.handle('utilities:pipBringToFront', () => pip.bringToFront());
  ipc.handle('utilities:pipClose', () => pip.close());
  // Anything but a literal `true` counts as hidden, which stops the live frames; requested ones
  // still come.
  ipc.handle('utilities:pipVisible', (_, visible) => pip.setVisible(visible === true));
  return { bridge, executor, pip };
}
