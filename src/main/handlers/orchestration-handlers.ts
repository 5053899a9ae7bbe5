/*
 * Offers pages two dispatch queries over trusted IPC, each answered straight from the repository.
 */
import type { OrchestrationDispatchRepo } from '../database/repositories/orchestration-dispatch-repo.ts';
import type { TrustedIpcMain } from '../ipc/trusted-ipc-main.ts';
import { threadIds } from '../ipc/validation/fields.ts';

interface OrchestrationHandlerContext {
  ipc: Pick<TrustedIpcMain, 'handle'>;
  orchestrationDispatchRepo: Pick<OrchestrationDispatchRepo, 'listByInitiator' | 'listInitiators'>;
}

/** What pages see of the runs that threads start in other threads. */
export function registerOrchestrationHandlers({
  ipc,
  orchestrationDispatchRepo: dispatches,
}: OrchestrationHandlerContext): void {
  // However many ids the page sends, they pass through `threadIds` together before the query sees
  // them.
  ipc.handle('orchestration:dispatches', (_event, ...ids) => dispatches.listByInitiator(...threadIds(...ids)));
  ipc.handle('orchestration:initiators', () => dispatches.listInitiators());
}
