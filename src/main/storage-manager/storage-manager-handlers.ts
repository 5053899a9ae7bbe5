/*
 * Answers the four `storageManager:` channels by passing each call to one service, which is loaded
 * and built on the first valid call and then shared.
 */
import { STORAGE_AREA_IDS } from '../../lib/types/storage-area.ts';
import { assertEnum } from '../../lib/validation.ts';
import type { StorageManagerDependencies, StorageManagerService } from './storage-manager-service.ts';
import type { TrustedIpcMain } from '../ipc/trusted-ipc-main.ts';

interface StorageManagerHandlerContext extends StorageManagerDependencies {
  ipc: Pick<TrustedIpcMain, 'handle'>;
}

/** Who never looks at the room the app takes pays nothing for it: the service is loaded with the first question. */
export function registerStorageManagerHandlers({ ipc, ...dependencies }: StorageManagerHandlerContext): void {
  // The promise is kept, not the service: calls that come while the module still loads wait for
  // the same one, so no second service with its own worker is made.
  let loading: Promise<StorageManagerService> | undefined;
  const service = () =>
    (loading ??= import('./storage-manager-service.ts').then(
      (module) => new module.StorageManagerService(dependencies),
    ));

  // Arguments from the window are untyped; only a real `true` skips the cache.
  ipc.handle('storageManager:usage', async (_event, force) => (await service()).usage(force === true));
  ipc.handle('storageManager:clear', async (_event, target) => {
    const area = assertEnum(target, STORAGE_AREA_IDS, 'Storage area');
    return (await service()).clear(area);
  });
  ipc.handle('storageManager:vacuum', async () => (await service()).vacuum());
  ipc.handle('storageManager:reveal', async (_event, target) => {
    // `root` can be shown but not cleared, so it is accepted here alone.
    const area = assertEnum(target, [...STORAGE_AREA_IDS, 'root'], 'Storage area');
    return (await service()).reveal(area);
  });
}
