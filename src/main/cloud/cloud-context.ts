/*
 * Declares the one object that each group of channel handlers receives, so that they all work on
 * the same accounts, configurations and log pages, and see only the picked methods of the larger
 * services.
 */
import type { ProjectManager } from '../projects/project-manager.ts';
import type { TrustedIpcMain } from '../ipc/trusted-ipc-main.ts';
import type { CloudAccounts } from './cloud-accounts.ts';
import type { CloudDeploymentConfigStore } from './cloud-deployment-config-store.ts';
import type { DeploymentLogPageCache } from './deployment-log-pages.ts';

/** What the families of the cloud's channels share. */
export interface CloudContext {
  ipc: Pick<TrustedIpcMain, 'handle'>;
  accounts: CloudAccounts;
  configs: CloudDeploymentConfigStore;
  projects: Pick<ProjectManager, 'getProject'>;
  logPages: DeploymentLogPageCache;
}
