import { isRemoteVantleId, LOCAL_VANTLE_ID } from '../../lib/vantles/vantle.ts';
import { Logger } from '../base/logger.ts';
import type { Core } from '../core/core.ts';
import type { FirstUse } from '../core/first-use.ts';
import { LOCAL_VANTLE } from './registry/local-vantle.ts';
import { VANTLE_REGISTRY_PATH } from './registry/registry-path.ts';
import { PREFERENCES_PATH, wantsAutoUpdates } from './setup/harnesses/update-preferences.ts';
import type { Vantles } from './vantles.ts';

/** Machines other than this one, which the user reaches over SSH. */
export function installVantles(core: Core): FirstUse<Vantles> {
  const vantles = core.atFirstUse('Vantles', ['vantle:'], async () =>
    (await import('./vantles.ts')).startVantles(core),
  );
  // Every conversation asks, and most people have no other machine.
  core.ipc.handle('vantle:getState', async () =>
    (await core.storage.exists(VANTLE_REGISTRY_PATH))
      ? (await vantles.get()).registry.state()
      : {
          vantles: [LOCAL_VANTLE],
          defaultVantleId: LOCAL_VANTLE_ID,
          secureStorageAvailable: core.vault.isAvailable(),
        },
  );
  core.projectFilesService.remoteFileReader = async (projectId, threadId, path) => {
    const thread = await core.threadManager.getThreadViaWorker(projectId, threadId);
    return isRemoteVantleId(thread?.settings?.vantleId) ? (await vantles.get()).media.reader(thread, path) : undefined;
  };
  // Nobody opens the settings for the harnesses that update by themselves.
  const update = async (): Promise<void> => {
    if (await wantsAutoUpdates(core.storage)) await vantles.get();
  };
  core.storage.onWrite(PREFERENCES_PATH, () => {
    update().catch((error: unknown) => Logger.error('The updates of harnesses on Vantles could not begin', error));
  });
  core.onStart('upkeep', 'updates of harnesses on Vantles', update);
  return vantles;
}
