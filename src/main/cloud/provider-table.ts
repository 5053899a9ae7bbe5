/*
 * Picks the provider class for a deployment kind and constructs it with the given context, anew on
 * each call.
 */
import type { CloudDeploymentProviderKind } from '../../lib/types/source-control/cloud-deployment.ts';
import { CoolifyProvider } from './coolify-provider.ts';
import type { CloudDeploymentProvider, CloudDeploymentProviderContext } from './deployment-provider.ts';

/**
 * `satisfies` turns a kind without a class into a compile error.
 */
const PROVIDERS = { coolify: CoolifyProvider } satisfies Record<CloudDeploymentProviderKind, unknown>;

export function resolveDeploymentProvider(
  kind: CloudDeploymentProviderKind,
  context: CloudDeploymentProviderContext,
): CloudDeploymentProvider {
  return new PROVIDERS[kind](context);
}
