/*
 * Builds the service for providers added by address and connects it to the chat engine's state,
 * while deferring the modules behind it. Work on the native configuration goes through `native`,
 * whose import and construction sit inside a lazy callback. Code that contacts a provider sits
 * behind `endpoints`, which is tied to the `baseUrlProviders:` prefix. The same service object is
 * given to the endpoints, used by the engine callbacks and returned to the caller.
 */
import { lazy } from '../../lib/async/lazy.ts';
import { Logger } from '../base/logger.ts';
import type { Core } from '../core/core.ts';
import { BaseUrlProviderService } from '../providers/base-url/base-url-provider-service.ts';

/** Providers that the user adds by address. One service answers drivers and pages, so all writes share its queue. */
export function installProviderSettings(core: Core): BaseUrlProviderService {
  const native = lazy(async () => {
    const module = await import('../providers/base-url/native/native-provider-config-service.ts');
    return new module.NativeProviderConfigService(core.storage, core.vault);
  });
  const providers = new BaseUrlProviderService(core.storage, {
    listProviders: async () => (await native()).listProviders(),
    listGlobalPiProviders: async () => (await native()).listGlobalPiProviders(),
    upsertProvider: async (...change) => (await native()).upsertProvider(...change),
    deleteProvider: async (record) => (await native()).deleteProvider(record),
    readApiKey: async (...ids) => (await native()).readApiKey(...ids),
  });
  const endpoints = core.atFirstUse('provider settings', ['baseUrlProviders:'], async () =>
    (await import('./provider-endpoints.ts')).serveProviderEndpoints(core, providers),
  );
  const { state } = core.chatEngine;
  state.baseUrlProviders = {
    // A damaged file must not take a harness's own models away.
    listEnabled: (...query) =>
      providers.listEnabled(...query).catch((error: unknown) => {
        Logger.error('The added providers could not be read:', error);
        return [];
      }),
    // Unlike `listEnabled`, these lookups pass a rejection on, so the engine must handle a failed
    // read itself.
    getProvider: (...ids) => providers.getProvider(...ids),
    readNativeApiKey: (...ids) => providers.readNativeApiKey(...ids),
    markModelVisionCapable: async (...ids) => (await native()).markModelVisionCapable(...ids),
    // Going through `endpoints` lets the engine's refresh use the same discovery object as the
    // pages.
    refreshModels: async () => (await endpoints.get()).refreshModels(),
  };
  state.customProviderUsage = { read: async (route) => (await endpoints.get()).usage.read(route) };
  return providers;
}
