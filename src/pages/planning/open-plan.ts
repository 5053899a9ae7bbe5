import type { Workspace } from '../state/workspace.ts';
import type { PlanTab } from './stages.ts';

export function openPlan({ navigation }: Workspace, threadId: string, tab?: PlanTab): void {
  navigation.openPage('plan', [threadId, tab].filter(Boolean).join(' '));
}
