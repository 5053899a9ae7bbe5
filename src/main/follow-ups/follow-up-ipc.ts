/*
 * Serves two calls from the user interface, one that lists the armed wakes and one that pauses,
 * resumes or cancels one. Both go to the service, and a bad id or action is refused before it gets
 * there.
 */
import { FOLLOW_UP_ACTIONS, type FollowUp, type FollowUpNotice } from '../../lib/types/follow-up.ts';
import type { TrustedIpcMain } from '../ipc/trusted-ipc-main.ts';
import type { FollowUpService } from './follow-up-service.ts';

/** The user sees and changes the wakes of all threads. */
export function serveFollowUps(ipc: TrustedIpcMain, service: FollowUpService): void {
  ipc.handle('followUps:list', async () => {
    // Without this, wakes that another instance armed or removed would be wrong in the answer.
    await service.refresh();
    return service.list().map(followUpNotice);
  });
  ipc.handle('followUps:update', async (_event, givenId, givenAction) => {
    const id = typeof givenId === 'string' ? givenId.trim() : '';
    if (id === '') throw new TypeError('A follow-up id is required');
    const action = FOLLOW_UP_ACTIONS.find((each) => each === givenAction);
    if (!action) throw new TypeError('A follow-up action must be pause, resume or cancel');
    if (!(await service.update(id, action))) throw new Error('That wake is no longer armed');
  });
}

export function followUpNotice({ id, projectId, threadId, dueAt, note, pausedAt, heldFor }: FollowUp): FollowUpNotice {
  // The prompt stays behind. An absent `heldFor` spreads to nothing, so the notice has no such
  // key.
  return { id, projectId, threadId, dueAt, note, paused: pausedAt !== undefined, ...(heldFor && { heldFor }) };
}
