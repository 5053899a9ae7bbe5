import type { BaseUrlProvider } from '../../src/lib/types/providers/base-url-provider.ts';
import type { DriverOptions } from '../../src/main/drivers/driver-table.ts';

type DriverServices = Omit<DriverOptions, 'storage' | 'environment'>;

const NO_RATES = {
  inputUsdPer1M: 0,
  outputUsdPer1M: 0,
  cacheReadUsdPer1M: 0,
  cacheWriteUsdPer1M: 0,
  reasoningUsdPer1M: 0,
};

/** A dollar for a thousand tokens. */
export const estimateCost: DriverOptions['estimateCost'] = (_model, _provider, tokens) =>
  tokens ? { costUsd: tokens.total / 1000, entryId: 'test', rates: NO_RATES, window: null, priceVersion: null } : null;

/** What the app hands to the drivers of a user who has added these providers, all with the same key. */
export function driverServices(providers: readonly BaseUrlProvider[] = [], key?: string): DriverServices {
  return {
    baseUrlProviders: {
      listEnabled: async () => providers,
      getProvider: async (_harnessId, providerId) => providers.find(({ id }) => id === providerId),
      readNativeApiKey: async () => undefined,
    },
    secretVault: { resolve: async () => key },
    estimateCost,
    readPressure: async () => ({ action: 'proceed' }),
  };
}
