import type { Core } from '../core/core.ts';

/** Accounts with cloud platforms, and the containers that projects monitor through them. */
export function installCloud(core: Core): void {
  core.atFirstUse('cloud deployments', ['cloudDeploy:'], async () =>
    (await import('./cloud.ts')).registerCloudHandlers(core),
  );
}
