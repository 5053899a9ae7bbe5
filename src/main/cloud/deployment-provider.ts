import type {
  CloudDeploymentContainer,
  CloudDeploymentDeployment,
  CloudDeploymentProviderInfo,
} from '../../lib/types/source-control/cloud-deployment.ts';

export interface CloudDeploymentProviderContext {
  baseUrl?: string | undefined;
  token: string;
}

/** One platform as one account sees it. It lives for one call of a channel and keeps nothing. */
export interface CloudDeploymentProvider {
  listContainers(): Promise<CloudDeploymentContainer[]>;
  /** Null when the platform doesn't know the container. */
  getStatus(containerId: string): Promise<CloudDeploymentContainer | null>;
  /** Whole: of the service, else of the deployment or the latest one, else what the running application has written. */
  getLogs(containerId: string, deploymentId?: string, serviceName?: string): Promise<string>;
  /** The newest first, without logs. */
  listDeployments(containerId: string): Promise<CloudDeploymentDeployment[]>;
  getProviderInfo(): CloudDeploymentProviderInfo;
}
