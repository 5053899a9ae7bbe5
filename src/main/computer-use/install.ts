/*
 * Wires computer use into the core while building only the settings up front; the bridge, executor
 * and picture come from a dynamic import behind `started`. The gateway's lookup and the upkeep
 * task ask the settings first, so while the feature is off the lookup answers null and neither of
 * them triggers that import.
 */
import type { Utilities } from '../agent-tools/install.ts';
import type { Core } from '../core/core.ts';
import { ComputerUseSettings } from './computer-use-settings.ts';

/** Lets agents operate other programs on the desktop. Nothing of it is loaded, or looked for, until the user switches it on. */
export function installComputerUse(core: Core, utilities: Utilities): void {
  const settings = new ComputerUseSettings(core.storage);
  const started = core.atFirstUse(
    'computer use',
    [
      'utilities:computerUse',
      'utilities:setComputerUse',
      'utilities:checkComputerUse',
      'utilities:updateComputerUse',
      'utilities:pip',
    ],
    async () => (await import('./start-computer-use.ts')).startComputerUse(core, utilities, settings),
  );
  const isOn = async (): Promise<boolean> => (await settings.loadConfig()).enabled;
  utilities.gateway.serveComputerUse(
    async ({ harnessId, permissionLevel }) =>
      (await isOn()) ? (await started.get()).bridge.resolveUtility(harnessId, permissionLevel) : null,
    {
      capability: async (...call) => (await started.get()).executor.capability(...call),
      invoke: async (...call) => (await started.get()).executor.invoke(...call),
    },
  );
  core.onStart('upkeep', 'computer-use driver', async () => {
    if (!(await isOn())) return;
    const { bridge } = await started.get();
    bridge.refreshStatusInBackground();
    await bridge.daemon.reapAbandonedDaemon();
  });
  // Uses `loaded`, not `get()`: quitting must not start the feature merely to hide a picture that
  // was never shown.
  core.onQuit('services', 'computer-use picture', () => started.loaded?.pip.hide());
}
