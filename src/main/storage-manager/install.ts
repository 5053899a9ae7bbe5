/*
 * Hands `atFirstUse` a callback that registers the storage manager's IPC handlers, under the
 * prefix `storageManager:`. Besides the core's services they get two folders that are sized apart
 * from the data root.
 */
import { join } from 'node:path';
import { APP_SLUG } from '../../lib/brand.ts';
import type { Core } from '../core/core.ts';
import { unpackedProgramsFolder, userCacheFolder } from '../updates/build-settings.ts';

/** Sizes what the app keeps, and clears it. */
export function installStorageManager({ ipc, external, database, configRoot, atFirstUse }: Core): void {
  atFirstUse('storage manager', ['storageManager:'], async () => {
    // Imported within the callback, so the handlers load when it runs and not with this module.
    const { registerStorageManagerHandlers } = await import('./storage-manager-handlers.ts');
    const otherFolders = [
      { path: unpackedProgramsFolder(), detail: 'The installed program, unpacked from its file.' },
      { path: join(userCacheFolder(), `${APP_SLUG}-updater`), detail: 'Updates that are being loaded.' },
    ];
    registerStorageManagerHandlers({ ipc, external, database, configRoot: () => configRoot, otherFolders });
  });
}
