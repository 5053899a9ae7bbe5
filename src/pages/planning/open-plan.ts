import type { Workspace } from '../state/workspace.ts';
import type { PlanTab } from './stages.ts';

export const PLAN_PAGE = 'plan';

export function openPlan({ navigation }: Workspace, threadId: string, tab?: PlanTab): void {
  navigation.openPage(PLAN_PAGE, [threadId, tab].filter(Boolean).join(' '));
}
