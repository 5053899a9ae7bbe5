import type { Workspace } from '../state/workspace.ts';
import type { PlanTab } from './stages.ts';

export const PLAN_PAGE = 'plan';

/** A worker of an Assignment has no plan but that of its lead. */
export function openPlan({ navigation, threads }: Workspace, threadId: string, tab?: PlanTab): void {
  const { assignmentRole, coordinatorThreadId } = threads.get(threadId) ?? {};
  const lead = assignmentRole === 'worker' ? coordinatorThreadId : undefined;
  navigation.openPage(PLAN_PAGE, [lead ?? threadId, tab].filter(Boolean).join(' '));
}

/** Opens the choice of stages below the thread's message. */
export function pickStages({ navigation, composer }: Workspace, threadId: string): void {
  navigation.openThread(threadId);
  // The message may have to be drawn first.
  requestAnimationFrame(() => {
    const pick = composer.current?.picker('Stages');
    pick?.focus();
    pick?.click();
  });
}
