/*
 * Binds the updater's IPC channels to one service, which holds the state; what its methods return
 * goes back to the caller.
 */
import type { TrustedIpcMain } from '../ipc/trusted-ipc-main.ts';
import type { UpdaterService } from './updater-service.ts';

export function registerUpdaterHandlers(ipc: Pick<TrustedIpcMain, 'handle'>, updater: UpdaterService): void {
  // Any argument but a literal `true` counts as a check nobody asked for explicitly.
  ipc.handle('updater:check', (_event, explicit) => updater.checkForUpdates(explicit === true));
  ipc.handle('updater:getStatus', () => updater.status);
  ipc.handle('updater:getChangelog', () => updater.fetchChangelog());
  ipc.handle('updater:download', () => updater.downloadUpdate());
  ipc.handle('updater:install', () => updater.retryInstall());
  ipc.handle('updater:blockers', () => updater.blockers());
  ipc.handle('updater:forceInstall', () => updater.forceInstall());
}
