/*
 * Joins provider requests from pages with the clients that contact providers, and returns the
 * usage client and a refresh function for the engine. One `services` object is built per call and
 * feeds both the IPC registration and the refresh, so discovery is not split between them.
 */
import type { Core } from '../core/core.ts';
import type { BaseUrlProviderService } from '../providers/base-url/base-url-provider-service.ts';
import { refreshCustomProviderModels } from '../providers/base-url/custom-provider-models.ts';
import { CustomProviderUsageClient } from '../providers/base-url/custom-provider-usage-client.ts';
import { ModelDiscovery } from '../providers/base-url/model-discovery.ts';
import { registerBaseUrlProviderIpc } from './base-url-provider-ipc.ts';

export interface ProviderEndpoints {
  usage: CustomProviderUsageClient;
  refreshModels(): Promise<number>;
}

/** Everything that talks to a provider itself. Pages and the engine share what it remembers. */
export function serveProviderEndpoints(core: Core, providers: BaseUrlProviderService): ProviderEndpoints {
  const { ipc, vault, shell, chatEngine } = core;
  const services = { providers, vault, discovery: new ModelDiscovery(), usage: new CustomProviderUsageClient() };
  registerBaseUrlProviderIpc({
    ...services,
    ipc,
    async writeClipboard(text) {
      // Checked at the time of writing, so a desktop without a clipboard rejects this one request
      // and does not stop the registration.
      if (!shell.clipboard) throw new Error('The clipboard of this desktop cannot be reached.');
      await shell.clipboard.writeText(text);
    },
    onProvidersChanged: () => chatEngine.units['providers-catalog'].invalidateProviderCatalogs(),
  });
  return { usage: services.usage, refreshModels: () => refreshCustomProviderModels(services) };
}
