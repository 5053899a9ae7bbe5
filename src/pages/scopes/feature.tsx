import { HIDDEN_CONTAINER_PROJECT_IDS } from '../../lib/types/thread.ts';
import type { Feature } from '../feature.ts';
import { later } from '../ui/later.tsx';
import { AgentConfirmation } from './agent-confirmation.tsx';
import { ScopeOfThread } from './scope-of-thread.tsx';

export const scopes: Feature = {
  projectTabs: [
    { id: 'scopes', name: 'Scopes', Page: later(async () => (await import('./scopes-view.tsx')).ScopesView) },
  ],
  ThreadHead: ({ thread }) =>
    !HIDDEN_CONTAINER_PROJECT_IDS.includes(thread.projectId) && <ScopeOfThread thread={thread} />,
  Overlay: AgentConfirmation,
};
