/*
 * Sets up the preview service for the app and answers requests for the origin of previews. The
 * content policy is taken from the stored settings and follows their changes, and the service is
 * stopped when the app quits.
 */
import { PROTOTYPE_PREVIEW_ORIGIN } from '../../../lib/brand.ts';
import {
  prototypeCdnPolicyFromConfig,
  resolvePrototypePreviewOrigin,
} from '../../../lib/planning/prototype-origins.ts';
import { isUnpackagedLaunch } from '../../base/config-root.ts';
import type { Core } from '../../core/core.ts';
import { appServiceRegistry } from '../../system/app-service-registry.ts';
import { PrototypePreviewService } from './prototype-preview-service.ts';

/** Previews of prototypes: from a public origin where one is named, else from this computer. */
export async function startPrototypes({ ipc, storage, hooks, onQuit }: Core): Promise<PrototypePreviewService> {
  const previews = new PrototypePreviewService(appServiceRegistry);
  previews.setCdnPolicy(prototypeCdnPolicyFromConfig(await storage.getConfig()));
  hooks.settingsChanged.add((config) => previews.setCdnPolicy(prototypeCdnPolicyFromConfig(config)));
  onQuit('services', 'prototype previews', () => previews.stop());

  // Both conditions are needed: an unpackaged launch with NODE_ENV set to production does not
  // count as development.
  const development = isUnpackagedLaunch() && process.env['NODE_ENV'] !== 'production';
  const options = { development, bakedOrigin: PROTOTYPE_PREVIEW_ORIGIN };
  const named = resolvePrototypePreviewOrigin(process.env, options);
  ipc.handle('prototypePreview:getOrigin', async () => {
    // The local server is started only here, when an origin is asked for, none is named and this
    // is development. Later requests get the same port, as start() keeps it.
    if (named.source !== 'missing' || !development) return named.origin;
    return resolvePrototypePreviewOrigin(process.env, { ...options, allocatedPort: await previews.start() }).origin;
  });
  return previews;
}
