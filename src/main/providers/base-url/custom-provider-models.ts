import { isDeepStrictEqual } from 'node:util';
import { mapConcurrent } from '../../../lib/async/work-queue.ts';
import {
  hasNativeProviderCatalog,
  isProviderModelId,
  MAX_PROVIDER_MODELS,
} from '../../../lib/providers/base-url-provider-rules.ts';
import { isReroruvCustomProviderId } from '../../../lib/providers/custom-provider-id.ts';
import type { BaseUrlProvider } from '../../../lib/types/providers/base-url-provider.ts';
import type { SecretsService } from '../../secrets/secrets-service.ts';
import type { BaseUrlProviderService } from './base-url-provider-service.ts';
import type { ModelDiscovery } from './model-discovery.ts';

const PROVIDERS_AT_A_TIME = 4;

interface RefreshServices {
  providers: BaseUrlProviderService;
  vault: Pick<SecretsService, 'resolve'>;
  discovery: ModelDiscovery;
}

/** Its list of models in the agent's own file is the user's choice, not a copy of what the endpoint serves. */
const isHandWritten = ({ harnessId, id }: BaseUrlProvider): boolean =>
  hasNativeProviderCatalog(harnessId) && !isReroruvCustomProviderId(id);

/**
 * Asks every enabled provider for models that it does not have yet; answers how many lists changed. Once all were asked, it fails where
 * some gave none.
 */
export async function refreshCustomProviderModels(services: RefreshServices): Promise<number> {
  const asked = (await services.providers.listProviders()).filter(
    (provider) => provider.enabled && !isHandWritten(provider),
  );
  const silent = new Set<string>();
  const changes = await mapConcurrent(asked, PROVIDERS_AT_A_TIME, (provider) =>
    refreshOne(services, provider).catch(() => void silent.add(provider.name)),
  );
  if (silent.size > 0) throw new Error(`No list of models came from ${[...silent].join(', ')}.`);
  return changes.filter(Boolean).length;
}

/** Each record is asked for itself, since one id may mean different endpoints under two harnesses. */
async function refreshOne({ providers, vault, discovery }: RefreshServices, provider: BaseUrlProvider) {
  const { id, harnessId, baseURL, apiKeyRef, headers, modelsPath } = provider;
  const apiKey = apiKeyRef ? await vault.resolve(apiKeyRef) : await providers.readNativeApiKey(harnessId, id);
  const found = await discovery.discoverBaseUrlModels(baseURL, { apiKey, headers, modelsPath, force: true });
  const current = await providers.getProvider(harnessId, id);
  if (!current) return false;
  const { models: stored, removedModels = [] } = current;
  const known = new Set([...stored.map((model) => model.id), ...removedModels]);
  const added = found
    .filter((model) => isProviderModelId(model.id) && !known.has(model.id))
    .map((model) => ({ ...model, name: model.name.slice(0, 256) }));
  const models = [
    // What the user has set for a model stays.
    ...stored.map((model) => ({ ...found.find((listed) => listed.id === model.id), ...model })),
    ...added,
  ].slice(0, MAX_PROVIDER_MODELS);
  if (isDeepStrictEqual(models, stored)) return false;
  await providers.updateProvider(harnessId, id, { models });
  return true;
}
