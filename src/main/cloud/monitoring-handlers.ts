import { mapInBatches } from '../../lib/async/work-queue.ts';
import { errorText } from '../../lib/error-text.ts';
import type {
  CloudDeploymentContainerOwner,
  CloudDeploymentOverview,
  CloudDeploymentProviderKind as Kind,
} from '../../lib/types/source-control/cloud-deployment.ts';
import { requireString } from '../../lib/validation.ts';
import type { CloudContext } from './cloud-context.ts';
import { hasCloudDeployments } from './cloud-deployment-config-store.ts';
import { unlessBlank, validateAccountId, validateMonitored } from './cloud-validation.ts';
import { readPreparedDeploymentLogPage } from './deployment-log-pages.ts';
import type { CloudDeploymentProvider } from './deployment-provider.ts';
import { associationOf, mergeCloudDeploymentContainers } from './project-monitoring.ts';

const CONFIGS_AT_ONCE = 8;

const notConfigured = (kind: Kind): string => `Cloud deployment provider ${kind} is not configured for this project`;
const failureText = (error: unknown): string => errorText(error) || 'Provider request failed';
const validateContainerId = (value: unknown): string => requireString(value, 'Container ID');
const optionalText = (value: unknown, label: string) => unlessBlank(value, (text) => requireString(text, label));

/** The live state of what a project monitors. */
export function registerCloudDeploymentMonitoringHandlers(cloud: CloudContext): void {
  const { ipc, logPages } = cloud;
  const providerOf = (args: readonly unknown[], accountId: unknown) =>
    resolveProvider(cloud, ...validateMonitored(args), unlessBlank(accountId, validateAccountId));

  ipc.handle('cloudDeploy:overview', (_event, ...args) => readOverview(cloud, ...validateMonitored(args)));
  ipc.handle('cloudDeploy:containerOwners', (_event, ...args) => listOwners(cloud, ...validateMonitored(args)));

  ipc.handle('cloudDeploy:availableContainers', (_event, ...args) =>
    providerOf(args, args[2])
      .then((provider) => provider.listContainers())
      .catch((error: unknown) => ({ accessError: failureText(error) })),
  );

  ipc.handle('cloudDeploy:containerStatus', async (_event, ...args) =>
    (await providerOf(args, args[3])).getStatus(validateContainerId(args[2])),
  );

  ipc.handle('cloudDeploy:deployments', async (_event, ...args) =>
    (await providerOf(args, args[3])).listDeployments(validateContainerId(args[2])),
  );

  ipc.handle('cloudDeploy:containerLog', async (_event, ...args) => {
    const [, , container, deployment, account, service, before, refresh] = args;
    const containerId = validateContainerId(container);
    const deploymentId = optionalText(deployment, 'Deployment ID');
    const serviceName = optionalText(service, 'Service name');
    const cursor = optionalText(before, 'Log cursor');
    const key = JSON.stringify([
      validateMonitored(args),
      optionalText(account, 'Account ID'),
      containerId,
      deploymentId,
      serviceName,
    ]);
    if (refresh === true) logPages.drop(key);
    const prepared =
      logPages.get(key) ??
      logPages.set(key, await (await providerOf(args, account)).getLogs(containerId, deploymentId, serviceName));
    return { containerId, deploymentId: deploymentId ?? null, ...readPreparedDeploymentLogPage(prepared, cursor) };
  });
}

/** Through the named account, else the project's active one. */
async function resolveProvider(
  { accounts, configs }: CloudContext,
  projectId: string,
  kind: Kind,
  accountId: string | undefined,
): Promise<CloudDeploymentProvider> {
  const { attachedAccountIds, activeAccountId } = associationOf((await configs.read(projectId))?.project, kind);
  if (accountId !== undefined && !attachedAccountIds.includes(accountId))
    throw new TypeError(`Cloud deployment account is not attached to this project for ${kind}`);
  const account = (await accounts.list()).find(({ id }) => id === (accountId ?? activeAccountId));
  if (!account?.configured || !account.secretRef) throw new TypeError(notConfigured(kind));
  return accounts.connect(account);
}

/** An account that fails costs only the live state of its own containers. */
async function readOverview(cloud: CloudContext, projectId: string, kind: Kind): Promise<CloudDeploymentOverview> {
  const [config, known] = await Promise.all([cloud.configs.read(projectId), cloud.accounts.list()]);
  const hasDeployments = hasCloudDeployments(config);
  const { attachedAccountIds, activeAccountId } = associationOf(config?.project, kind);
  const ids = [...new Set([activeAccountId, ...attachedAccountIds])].filter((id) => id !== null);
  const attached = ids.flatMap((id) => known.filter((account) => account.id === id));
  if (!config || attached.length === 0) {
    const accessError =
      ids.length === 0
        ? notConfigured(kind)
        : `No attached ${kind} account could be found (${ids.join(', ')}). Reconnect a ${kind} account to monitor this project's containers again.`;
    return { containers: [], fetchedAt: Date.now(), hasDeployments, accessError };
  }

  const failures: string[] = [];
  const live = await Promise.all(
    attached.map(async ({ id, label }) => {
      try {
        return await (await resolveProvider(cloud, projectId, kind, id)).listContainers();
      } catch (error) {
        failures.push(`${label}: ${failureText(error)}`);
        return [];
      }
    }),
  );
  const shown = config.project.containers.filter(
    ({ accountId }) => !accountId || known.some(({ id }) => id === accountId),
  );
  return {
    containers: mergeCloudDeploymentContainers(live.flat(), shown, kind),
    fetchedAt: Date.now(),
    hasDeployments,
    ...(failures.length > 0 && { accessError: failures.join(' · ') }),
  };
}

/** The containers that other projects monitor, each with the first of them. */
async function listOwners(
  { configs, projects }: CloudContext,
  askingId: string,
  kind: Kind,
): Promise<CloudDeploymentContainerOwner[]> {
  const others = (await configs.projectIds()).filter((id) => id !== askingId);
  const stored = await mapInBatches(others, CONFIGS_AT_ONCE, (id) => configs.read(id));
  const owners = new Map<string, CloudDeploymentContainerOwner>();
  for (const { projectId, project } of stored.filter((config) => config !== null)) {
    const projectName = (await projects.getProject(projectId))?.name ?? projectId;
    for (const { id, providerKind } of project.containers)
      if (providerKind === kind && !owners.has(id)) owners.set(id, { containerId: id, projectId, projectName });
  }
  return [...owners.values()];
}
