import { isRemoteVantleId } from '../../lib/vantles/vantle.ts';
import type { Core } from '../core/core.ts';
import type { FirstUse } from '../core/first-use.ts';
import type { Vantles } from './vantles.ts';

/** Machines other than this one, which the user reaches over SSH. */
export function installVantles(core: Core): FirstUse<Vantles> {
  const vantles = core.atFirstUse('Vantles', ['vantle:'], async () =>
    (await import('./vantles.ts')).startVantles(core),
  );
  core.projectFilesService.remoteFileReader = async (projectId, threadId, path) => {
    const thread = await core.threadManager.getThreadViaWorker(projectId, threadId);
    return isRemoteVantleId(thread?.settings?.vantleId) ? (await vantles.get()).media.reader(thread, path) : undefined;
  };
  return vantles;
}
