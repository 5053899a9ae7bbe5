import type { DriverOptions } from '../../../drivers/driver-table.ts';
import type { EngineServices } from '../engine-services.ts';

/** For drivers, which may be made before the features that keep the user's providers and their keys. */
export function driverProviders(
  services: () => Promise<Pick<EngineServices, 'baseUrlProviders' | 'secretVault'>>,
): Pick<DriverOptions, 'baseUrlProviders' | 'secretVault'> {
  return {
    baseUrlProviders: {
      listEnabled: async (...query) => (await services()).baseUrlProviders?.listEnabled(...query) ?? [],
      getProvider: async (...query) => (await services()).baseUrlProviders?.getProvider(...query),
      readNativeApiKey: async (...query) => (await services()).baseUrlProviders?.readNativeApiKey(...query),
    },
    secretVault: { resolve: async (reference) => (await services()).secretVault?.resolve(reference) },
  };
}
