/*
 * Defines how the stored base URL providers are read from their JSON file and checked.
 * createProviderStore hands JsonStore the path and the parser; parseStore opens the document and
 * sends each entry through parseProvider, whose validators throw on a bad value. One throw
 * therefore rejects the whole document.
 */
import {
  normalizeHeaders,
  parseModels,
  parseRemovedModels,
  parseStoredRoute,
  parseUsageFormat,
  validateProviderBaseUrl,
  validateProviderHarnessId,
  validateProviderId,
  validateProviderName,
  validateProviderPackage,
} from '../../../lib/providers/base-url-provider-rules.ts';
import type { BaseUrlProvider } from '../../../lib/types/providers/base-url-provider.ts';
import { assertRecord, requireTimestamp, validateEntityId } from '../../../lib/validation.ts';
import { withoutAbsent } from '../../../lib/without-absent.ts';
import { PROVIDERS_FILE } from '../../base/config-layout.ts';
import { JsonStore, type JsonStoreStorage } from '../../storage/json-store.ts';

const STORE_VERSION = 1;

export interface ProviderDocument {
  version: number;
  providers: BaseUrlProvider[];
}

/** One bad record refuses all work: dropping it would cut its key off in the vault. */
export function createProviderStore(storage: JsonStoreStorage): JsonStore<ProviderDocument> {
  return new JsonStore(storage, {
    path: PROVIDERS_FILE,
    parse: parseStore,
    // Built anew at each call, so no two empty documents share a list.
    empty: () => ({ version: STORE_VERSION, providers: [] }),
    damaged: 'fail',
  });
}

function parseStore(value: unknown): ProviderDocument {
  const { version, providers: entries } = assertRecord(value, 'Base URL provider store');
  const providers = Array.isArray(entries) ? entries.map(parseProvider) : [];
  // A provider is known by its harness and id together: the same id may stand under two harnesses,
  // but not twice under one.
  const names = providers.map(({ harnessId, id }) => `${harnessId}:${id}`);
  // indexOf finds the first place of a name, so only a later copy differs from its own index: in
  // a, b, a the third has index 2 against 0.
  const repeated = names.find((name, index) => names.indexOf(name) !== index);
  if (repeated) throw new TypeError(`Base URL provider is stored twice: ${repeated}`);
  return { version: typeof version === 'number' ? version : STORE_VERSION, providers };
}

function parseProvider(value: unknown): BaseUrlProvider {
  const entry = assertRecord(value, 'Base URL provider');
  const { apiKeyRef, apiKeyEnvVar } = entry;
  // Read ahead of the rest because each model is stamped with it below, whatever providerId the
  // file holds for that model.
  const id = validateProviderId(entry['id']);
  // Only an explicit false turns a provider off; a missing `enabled` means on. The two key fields
  // may be missing, but a null there goes to the check.
  return withoutAbsent({
    id,
    harnessId: validateProviderHarnessId(entry['harnessId']),
    npm: validateProviderPackage(entry['npm']),
    name: validateProviderName(entry['name']),
    baseURL: validateProviderBaseUrl(entry['baseURL']),
    enabled: entry['enabled'] !== false,
    createdAt: requireTimestamp(entry['createdAt'], 'Base URL provider createdAt'),
    updatedAt: requireTimestamp(entry['updatedAt'], 'Base URL provider updatedAt'),
    apiKeyRef: apiKeyRef === undefined ? undefined : validateEntityId(apiKeyRef, 'API key reference'),
    apiKeyEnvVar: apiKeyEnvVar === undefined ? undefined : parseVariableName(apiKeyEnvVar),
    headers: normalizeHeaders(entry['headers']),
    models: parseModels(entry['models'] ?? []).map((model) => ({ ...model, providerId: id })),
    removedModels: parseRemovedModels(entry),
    modelsPath: parseStoredRoute(entry['modelsPath'], 'Model list route'),
    usagePath: parseStoredRoute(entry['usagePath'], 'Usage route'),
    usageFormat: parseUsageFormat(entry['usageFormat']),
  });
}

/**
 * Capitals, digits and underscores, with no digit in front: MY_KEY passes, while 1KEY and my_key
 * throw.
 */
function parseVariableName(value: unknown): string {
  if (typeof value === 'string' && /^[A-Z_][A-Z0-9_]*$/.test(value)) return value;
  throw new TypeError('API key env var is invalid');
}
