import { readFile } from 'node:fs/promises';
import { isRecord } from '../../lib/validation.ts';
import { numberOf, recordOf, textOf } from '../../lib/wire-readers.ts';
import { importPiAiProvidersRegistry, piPublishedAt } from '../drivers/pi/accounts/pi-ai-registry.ts';
import type { PriceEntry } from './model-price.ts';
import type { ShippedPrices } from './model-pricing-service.ts';

export const SHIPPED_PRICES_FILE = 'shipped-prices.json';

/** What TDL Pi knows of the providers' prices. Asking it takes the app half a second and stays in its memory, so the build writes the answer down. */
export const SHIPPED_PRICES: ShippedPrices = {
  publishedAt: piPublishedAt,
  entries: async () =>
    import.meta.url.endsWith('.ts')
      ? pricesOfPi()
      : JSON.parse(await readFile(new URL(SHIPPED_PRICES_FILE, import.meta.url), 'utf8')),
};

export async function pricesOfPi(): Promise<PriceEntry[]> {
  const registry = await importPiAiProvidersRegistry('The list of prices');
  return registry
    .getBuiltinProviders()
    .flatMap((provider) => registry.getBuiltinModels(provider).flatMap((model) => priceOf(provider, model)));
}

function priceOf(provider: string, model: unknown): PriceEntry[] {
  const id = isRecord(model) && textOf(model, 'id');
  const cost = (isRecord(model) && recordOf(model, 'cost')) || {};
  const {
    input = 0,
    output = 0,
    cacheRead = 0,
    cacheWrite = 0,
  } = {
    input: numberOf(cost, 'input'),
    output: numberOf(cost, 'output'),
    cacheRead: numberOf(cost, 'cacheRead'),
    cacheWrite: numberOf(cost, 'cacheWrite'),
  };
  // The list does not tell what is free from what has no price of its own.
  if (!id || input + output === 0) return [];
  return [
    {
      id: `${provider}/${id}`,
      inputUsdPer1M: input,
      outputUsdPer1M: output,
      cacheReadUsdPer1M: cacheRead,
      cacheWriteUsdPer1M: cacheWrite,
      reasoningUsdPer1M: output,
    },
  ];
}
