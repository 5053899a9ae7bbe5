/*
 * Builds the accounts, the configuration store and the log page cache, and hands them to three
 * groups of IPC handlers as one shared object. The accounts are made first, because the store asks
 * them which ids still exist. Both get the same callback, which clears the cache whenever one of
 * them reports a change. Nothing is returned: the objects live on through the registered handlers.
 */
import type { ProjectManager } from '../projects/project-manager.ts';
import type { SecretsService } from '../secrets/secrets-service.ts';
import type { StorageEngine } from '../storage/storage-engine.ts';
import { registerCloudDeploymentAccountHandlers } from './account-handlers.ts';
import { CloudAccounts } from './cloud-accounts.ts';
import type { CloudContext } from './cloud-context.ts';
import { CloudDeploymentConfigStore } from './cloud-deployment-config-store.ts';
import { registerCloudDeploymentConfigHandlers } from './config-handlers.ts';
import { DeploymentLogPageCache } from './deployment-log-pages.ts';
import { registerCloudDeploymentMonitoringHandlers } from './monitoring-handlers.ts';

interface CloudOptions {
  ipc: CloudContext['ipc'];
  storage: StorageEngine;
  vault: SecretsService;
  projectManager: Pick<ProjectManager, 'getProject' | 'setHasDeployments'>;
}

export function registerCloudHandlers({ ipc, storage, vault, projectManager: projects }: CloudOptions): void {
  // One cache serves all projects and accounts, so a change to one account also costs the others
  // their pages.
  const logPages = new DeploymentLogPageCache();
  // A cached log is served without a look at the account, so none may outlive a change of who reads what.
  const changed = (): void => logPages.clear();
  const accounts = new CloudAccounts(storage, vault, changed);
  const configs = new CloudDeploymentConfigStore({ storage, accounts, projects, changed });
  const cloud = { ipc, accounts, configs, projects, logPages };
  registerCloudDeploymentConfigHandlers(cloud);
  registerCloudDeploymentAccountHandlers(cloud);
  registerCloudDeploymentMonitoringHandlers(cloud);
}
