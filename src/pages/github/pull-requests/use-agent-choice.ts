import { useEffect, useState } from 'react';
import type { ThreadSettings } from '../../../lib/types/thread.ts';
import { settingsForNew } from '../../state/settings-for-new.ts';
import { useStore } from '../../state/store.ts';
import type { GitHubRepository } from '../github-repository.ts';

/** The agent and model for one job: those of a new thread until the reader picks others. */
export function useAgentChoice({
  workspace,
  projectId,
}: GitHubRepository): [ThreadSettings, (settings: ThreadSettings) => void] {
  const [chosen, choose] = useState<ThreadSettings>();
  const hasModels = useStore(workspace.catalogs.list).length > 0;
  useEffect(() => {
    if (!hasModels) void workspace.catalogs.load(projectId);
  }, [workspace, projectId, hasModels]);
  // What others wrote reaches this agent, so more rights are never taken over unasked.
  return [chosen ?? { ...settingsForNew(workspace, projectId), permissionLevel: 'auto_review' }, choose];
}
