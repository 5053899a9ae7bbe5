/*
 * Offers the clean-up service over IPC: its state, a manual run, a cancel and the switching of an
 * exclusion. Input for the last two arrives unchecked, so it is validated and brought into the
 * service's own shape here before the service is called.
 */
import { isRecord, requireString, validateEntityId } from '../../lib/validation.ts';
import type { Mount } from './cleanup-targets.ts';
import type { TdlCleanupService } from './tdl-cleanup-service.ts';
import type { TrustedIpcMain } from '../ipc/trusted-ipc-main.ts';

interface TdlCleanupHandlerContext {
  ipc: Pick<TrustedIpcMain, 'handle'>;
  tdlCleanup: Pick<TdlCleanupService, 'state' | 'runManually' | 'cancel' | 'toggleExclusion'>;
}

const MAX_EXCLUSION_PATH_LENGTH = 4_096;

/** The clean-up of scratch folders, as the settings and the file tree show it. */
export function registerTdlCleanupHandlers({ ipc, tdlCleanup }: TdlCleanupHandlerContext): void {
  ipc.handle('tdlCleanup:state', () => tdlCleanup.state());
  ipc.handle('tdlCleanup:run', () => tdlCleanup.runManually());
  // The service ignores an id that isn't that of the current run, so a cancel that comes late does
  // nothing.
  ipc.handle('tdlCleanup:cancel', (_event, runId) => tdlCleanup.cancel(validateEntityId(runId, 'Cleanup run ID')));
  ipc.handle('tdlCleanup:toggleExclusion', (_event, input) => {
    const { mount, path } = validateExclusionInput(input);
    return tdlCleanup.toggleExclusion(mount, path);
  });
}

function validateExclusionInput(value: unknown): { mount: Mount; path: string } {
  if (!isRecord(value)) throw new TypeError('Exclusion input must be an object');
  // Absent, null and empty all mean a mount without a thread, and the key is then left out. The
  // project and the scope are required.
  const { threadId } = value;
  return {
    mount: {
      projectId: validateEntityId(value.projectId, 'Project ID'),
      scopeBucketId: validateEntityId(value.scopeBucketId, 'Scope bucket ID'),
      ...(threadId !== undefined &&
        threadId !== null &&
        threadId !== '' && { threadId: validateEntityId(threadId, 'Thread ID') }),
    },
    path: requireString(value.path, 'Exclusion path').slice(0, MAX_EXCLUSION_PATH_LENGTH),
  };
}
