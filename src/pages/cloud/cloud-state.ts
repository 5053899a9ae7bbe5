import type { PageApi } from '../../lib/ipc/page-api.ts';
import type { CloudDeploymentAccount, CloudDeploymentStatus } from '../../lib/types/source-control/cloud-deployment.ts';
import { type Reading, useReading } from '../github/use-reading.ts';
import { perWorkspace } from '../state/per-workspace.ts';
import { Store } from '../state/store.ts';
import { useWorkspace, type Workspace } from '../state/workspace.ts';
import type { MarkName } from '../ui/mark.tsx';

/** The one platform that there is a provider for. */
export const KIND = 'coolify';

export const STANDINGS: Record<CloudDeploymentStatus, { mark: MarkName; words: string }> = {
  building: { mark: 'run', words: 'building' },
  success: { mark: 'done', words: 'succeeded' },
  cancelled: { mark: 'stop', words: 'cancelled' },
  failed: { mark: 'fail', words: 'failed' },
  unknown: { mark: 'todo', words: 'state unknown' },
  running: { mark: 'done', words: 'running' },
  starting: { mark: 'run', words: 'starting' },
  degraded: { mark: 'fail', words: 'unhealthy' },
  paused: { mark: 'pause', words: 'paused' },
  stopped: { mark: 'stop', words: 'stopped' },
};

/** How the pages change cloud accounts and what projects monitor. */
class CloudState {
  readonly api: PageApi;
  /** Goes up whenever what is shown should be read again. */
  readonly changes = new Store(0);
  readonly #workspace: Workspace;

  constructor(workspace: Workspace) {
    this.#workspace = workspace;
    this.api = workspace.api;
  }

  readonly refresh = (): void => this.changes.update((count) => count + 1);

  /** Answers whether it was done, and tells the reader why not. */
  async change(work: () => Promise<unknown>): Promise<boolean> {
    const isDone = await this.#workspace.notices.succeeds(work);
    this.refresh();
    return isDone;
  }
}

const cloudOf = perWorkspace((workspace) => new CloudState(workspace));

export const useCloud = (): CloudState => cloudOf(useWorkspace());

export function useAccounts(): Reading<CloudDeploymentAccount[]> {
  const { api, changes } = useCloud();
  return useReading('', async () => (await api.invoke('cloudDeploy:listAccounts')).accounts, { changes });
}
