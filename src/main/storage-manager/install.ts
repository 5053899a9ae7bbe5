import type { Core } from '../core/core.ts';

/** Sizes what the app keeps, and clears it. */
export function installStorageManager({ ipc, external, database, configRoot, atFirstUse }: Core): void {
  atFirstUse('storage manager', ['storageManager:'], async () => {
    const { registerStorageManagerHandlers } = await import('./storage-manager-handlers.ts');
    registerStorageManagerHandlers({ ipc, external, database, configRoot: () => configRoot });
  });
}
