import {
  CLOUD_PROVIDER_KINDS,
  type CloudDeploymentConfig,
  type CloudDeploymentContainer,
  type CloudDeploymentProjectProviderAccounts,
  type CloudDeploymentProviderKind as Kind,
} from '../../lib/types/source-control/cloud-deployment.ts';

// The rules of what one project monitors. The changing ones edit the record that they are given.

export type Monitoring = CloudDeploymentConfig['project'];

export function associationOf(project: Monitoring | undefined, kind: Kind): CloudDeploymentProjectProviderAccounts {
  return project?.providerAccounts?.[kind] ?? { attachedAccountIds: [], activeAccountId: null };
}

export function isAttached(project: Monitoring | undefined, kind: Kind, accountId: string): boolean {
  return associationOf(project, kind).attachedAccountIds.includes(accountId);
}

/** The first becomes the active one. */
export function attachAccount(project: Monitoring, kind: Kind, accountId: string): void {
  if (isAttached(project, kind, accountId)) throw new TypeError(`Account is already attached for ${kind}`);
  const { attachedAccountIds, activeAccountId } = associationOf(project, kind);
  (project.providerAccounts ??= {})[kind] = {
    attachedAccountIds: [...attachedAccountIds, accountId],
    activeAccountId: activeAccountId ?? accountId,
  };
  if (!project.providers.includes(kind)) project.providers.push(kind);
}

export function setActiveAccount(project: Monitoring, kind: Kind, accountId: string): void {
  requireAttached(project, kind, accountId).activeAccountId = accountId;
}

/** The containers that were read through the account go with it, and with the last account all of its kind. */
export function detachAccount(project: Monitoring, kind: Kind, accountId: string): void {
  const association = requireAttached(project, kind, accountId);
  const { activeAccountId } = association;
  keepAccounts(association, (id) => id !== accountId);
  const wasLast = association.attachedAccountIds.length === 0;
  project.containers = project.containers.filter(
    (container) =>
      container.providerKind !== kind || !(wasLast || (container.accountId ?? activeAccountId) === accountId),
  );
  if (!wasLast) return;
  delete project.providerAccounts?.[kind];
  project.providers = project.providers.filter((each) => each !== kind);
}

/** Keeps the containers. Answers whether an account was dropped. */
export function pruneDeadAccountReferences(project: Monitoring, knownIds: readonly string[]): boolean {
  const stale = CLOUD_PROVIDER_KINDS.map((kind) => associationOf(project, kind)).filter(({ attachedAccountIds }) =>
    attachedAccountIds.some((id) => !knownIds.includes(id)),
  );
  for (const association of stale) keepAccounts(association, (id) => knownIds.includes(id));
  return stale.length > 0;
}

export function requireMapping(project: Monitoring, kind: Kind, containerId: string): CloudDeploymentContainer {
  const mapping = project.containers.find(({ providerKind, id }) => providerKind === kind && id === containerId);
  if (!mapping) throw new TypeError('Container not found');
  return mapping;
}

/** The mapped containers of a kind with their live state, under the user's labels. */
export function mergeCloudDeploymentContainers(
  providerContainers: readonly CloudDeploymentContainer[],
  mappedContainers: readonly CloudDeploymentContainer[],
  kind: Kind,
): CloudDeploymentContainer[] {
  const liveById = new Map(providerContainers.map((container) => [container.id, container]));
  return mappedContainers
    .filter(({ providerKind }) => providerKind === kind)
    .map((mapping) => {
      const live = liveById.get(mapping.id);
      if (!live) return { ...mapping, status: 'unknown', runtimeStatus: 'unknown' };
      const { url: _url, log: _log, runtimeStatus: _runtime, ...kept } = mapping;
      const { urls: _urls, accountId: _accountId, ...state } = live;
      return { ...kept, ...state, label: mapping.label };
    });
}

function requireAttached(project: Monitoring, kind: Kind, accountId: string): CloudDeploymentProjectProviderAccounts {
  if (!isAttached(project, kind, accountId)) throw new TypeError(`Account is not attached for ${kind}`);
  return associationOf(project, kind);
}

function keepAccounts(association: CloudDeploymentProjectProviderAccounts, keeps: (id: string) => boolean): void {
  const kept = association.attachedAccountIds.filter(keeps);
  association.attachedAccountIds = kept;
  association.activeAccountId = kept.find((id) => id === association.activeAccountId) ?? kept[0] ?? null;
}
