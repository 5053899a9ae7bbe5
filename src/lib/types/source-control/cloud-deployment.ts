export const CLOUD_PROVIDER_KINDS = ['coolify'] as const;
export type CloudDeploymentProviderKind = (typeof CLOUD_PROVIDER_KINDS)[number];

/** How a deployment went, then how a running application fares. */
export const CLOUD_DEPLOYMENT_STATUSES = [
  'building',
  'success',
  'cancelled',
  'failed',
  'unknown',
  'running',
  'starting',
  'degraded',
  'paused',
  'stopped',
] as const;
export type CloudDeploymentStatus = (typeof CLOUD_DEPLOYMENT_STATUSES)[number];

/** A service of a compose application. */
export interface CloudDeploymentLogSource {
  id: string;
  label: string;
}

/** An application on the platform. */
export interface CloudDeploymentContainer {
  id: string;
  label: string;
  providerKind: CloudDeploymentProviderKind;
  /** Of the latest deployment; a list doesn't tell it. */
  status: CloudDeploymentStatus;
  runtimeStatus?: CloudDeploymentStatus;
  /** Without one it belongs to the project's active account. */
  accountId?: string;
  /** As the platform tells it: maybe several, with commas between. */
  url?: string;
  urls?: string[];
  /** The platform's own project. */
  project?: string;
  createdAt?: number;
  updatedAt?: number;
  log?: string;
  logSources?: CloudDeploymentLogSource[];
}

export interface CloudDeploymentDeployment {
  id: string;
  status: CloudDeploymentStatus;
  log?: string;
  updatedAt?: number;
  commit?: string;
}

export interface CloudDeploymentProviderInfo {
  kind: CloudDeploymentProviderKind;
  name: string;
  implemented: boolean;
  baseUrl?: string;
}

export interface CloudDeploymentAccount {
  id: string;
  label: string;
  providerKind: CloudDeploymentProviderKind;
  /** Where the vault keeps the token; empty in the answer to a change. */
  secretRef: string;
  baseUrl?: string;
  configured: boolean;
  enabled: boolean;
  createdAt: number;
  updatedAt: number;
}

export interface CloudDeploymentAccountRegistry {
  accounts: CloudDeploymentAccount[];
}

export interface CloudDeploymentProjectProviderAccounts {
  attachedAccountIds: string[];
  activeAccountId: string | null;
}

export const CLOUD_CONFIG_VERSION = 3;

export interface CloudDeploymentConfig {
  version: typeof CLOUD_CONFIG_VERSION;
  projectId: string;
  project: {
    providers: CloudDeploymentProviderKind[];
    containers: CloudDeploymentContainer[];
    providerAccounts?: Partial<Record<CloudDeploymentProviderKind, CloudDeploymentProjectProviderAccounts>>;
  };
  updatedAt: number;
}

export interface CloudDeploymentOverview {
  containers: CloudDeploymentContainer[];
  fetchedAt: number;
  hasDeployments: boolean;
  /** Why some or all of the live state is missing. */
  accessError?: string;
}

export interface CloudDeploymentContainerOwner {
  containerId: string;
  projectId: string;
  projectName: string;
}

export interface DeploymentLogWindow {
  /** Lines, or a JSON array of the platform's entries. */
  log: string;
  hasMore: boolean;
  /** Sent back as `before`, it asks for the text before this. */
  cursor: string | null;
}

export interface CloudDeploymentLogPage extends DeploymentLogWindow {
  containerId: string;
  deploymentId: string | null;
}
