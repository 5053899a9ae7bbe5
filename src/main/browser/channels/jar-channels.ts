/*
 * Registers the handlers for answering permission requests, setting a site's permission by hand,
 * and clearing or forgetting a box. Project and box together name the partition whose permissions
 * change.
 */
import { browserPartitionFor } from '../../../lib/browser/partitions.ts';
import { assertEnum, validateEntityId } from '../../../lib/validation.ts';
import type { TrustedIpcMain } from '../../ipc/trusted-ipc-main.ts';
import type { BrowserService } from '../browser-service.ts';
import { SITE_PERMISSION_CATALOG } from '../permissions/permission-keys.ts';
import { validateBoxId, validateOptionalBoxId, validateProjectId, validateSiteMenuOrigin } from '../validation/ids.ts';

export function serveJarChannels(ipc: Pick<TrustedIpcMain, 'handle'>, { permissions, jars }: BrowserService): void {
  ipc.handle('browser:answerPermission', (_event, id, decision) =>
    permissions.resolvePermission(
      validateEntityId(id, 'Permission request ID'),
      assertEnum(decision, ['allow', 'block', 'dismiss'], 'Permission decision'),
    ),
  );
  // Every argument is checked before anything is stored, so a refused call changes no permission.
  ipc.handle('browser:setSitePermission', async (_event, projectId, boxId, site, permissionId, action) => {
    const partition = browserPartitionFor(validateProjectId(projectId), validateOptionalBoxId(boxId));
    const origin = validateSiteMenuOrigin(site);
    // The validator lets a null origin through, which the site menu accepts, but a permission has
    // to be stored for some origin.
    if (origin === null) throw new Error('Site permissions require a site origin');
    const entry = SITE_PERMISSION_CATALOG.find(({ id }) => id === permissionId);
    if (!entry) throw new Error('Site permission is unknown');
    const state = assertEnum(action, ['allow', 'block', 'ask'], 'Site permission state');
    // Awaited before the reload, so that the reloaded tabs meet the new state; if storing fails,
    // nothing is reloaded.
    await permissions.applySitePermission(partition, entry.keysFor(origin), state);
    permissions.reloadOriginTabs(partition, origin);
  });
  // The box id is required here, unlike in the handler above.
  ipc.handle('browser:clearBox', (_event, projectId, boxId) =>
    jars.clearBoxData(validateProjectId(projectId), validateBoxId(boxId)),
  );
  ipc.handle('browser:forgetBox', (_event, projectId, boxId) =>
    jars.forgetBox(validateProjectId(projectId), validateBoxId(boxId)),
  );
}
