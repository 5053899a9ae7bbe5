import { validateEntityId } from '../../../lib/validation.ts';
import type { OrchestrationDispatchRepo } from '../../database/repositories/orchestration-dispatch-repo.ts';
import type { TrustedIpcMain } from '../trusted-ipc-main.ts';

export interface OrchestrationHandlerContext {
  ipc: Pick<TrustedIpcMain, 'handle'>;
  orchestrationDispatchRepo: Pick<OrchestrationDispatchRepo, 'listByInitiator' | 'listInitiators'>;
}

/** What pages see of the runs that threads start in other threads. */
export function registerOrchestrationHandlers({ ipc, orchestrationDispatchRepo: dispatches }: OrchestrationHandlerContext): void {
  ipc.handle('orchestration:dispatches', (_event, project, thread) => (
    dispatches.listByInitiator(validateEntityId(project, 'Project ID'), validateEntityId(thread, 'Thread ID'))
  ));
  ipc.handle('orchestration:initiators', () => dispatches.listInitiators());
}
