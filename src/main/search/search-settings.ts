import type { InstalledSearchModel, SearchSettings } from '../../lib/types/search-model.ts';
import { isRecord } from '../../lib/validation.ts';
import type { StorageEngine } from '../storage/storage-engine.ts';

export const SEARCH_SETTINGS_FILE = 'search/settings.json';
const MODELS_FILE = 'search/models/index.json';
const MIN_CONTEXT_TOKENS = 512;
const MAX_CONTEXT_TOKENS = 8192;
const DEFAULT_SEARCH_SETTINGS: SearchSettings = { enabled: false, activeModelId: null, contextTokens: 2048 };

export function clampSearchContextTokens(tokens: number): number {
  return Math.min(MAX_CONTEXT_TOKENS, Math.max(MIN_CONTEXT_TOKENS, Math.round(tokens)));
}

type SettingsStorage = Pick<StorageEngine, 'read' | 'write'>;

/** The settings and the list of models on disk. A file that can't be read counts as missing. */
export class SearchRecords {
  readonly #storage: SettingsStorage;

  constructor(storage: SettingsStorage) {
    this.#storage = storage;
  }

  async readSettings(): Promise<SearchSettings> {
    const stored = await this.#storage.read(SEARCH_SETTINGS_FILE).catch(() => null);
    if (!isRecord(stored)) return { ...DEFAULT_SEARCH_SETTINGS };
    const { enabled, activeModelId, contextTokens } = stored;
    return {
      enabled: enabled === true,
      activeModelId: typeof activeModelId === 'string' ? activeModelId : null,
      contextTokens: Number.isFinite(contextTokens)
        ? clampSearchContextTokens(Number(contextTokens))
        : DEFAULT_SEARCH_SETTINGS.contextTokens,
    };
  }

  writeSettings(settings: SearchSettings): Promise<void> {
    return this.#storage.write(SEARCH_SETTINGS_FILE, settings);
  }

  async readModels(): Promise<InstalledSearchModel[]> {
    const stored = await this.#storage.read(MODELS_FILE).catch(() => null);
    const models: unknown = isRecord(stored) ? stored['models'] : undefined;
    return Array.isArray(models) ? models.filter(isInstalledSearchModel) : [];
  }

  writeModels(models: readonly InstalledSearchModel[]): Promise<void> {
    return this.#storage.write(MODELS_FILE, { models });
  }
}

function isInstalledSearchModel(value: unknown): value is InstalledSearchModel {
  if (!isRecord(value)) return false;
  const texts = ['id', 'directory', 'runtime', 'queryPrefix', 'documentPrefix'];
  const numbers = ['dimensions', 'contextTokens', 'byteSize', 'installedAt'];
  return (
    texts.every((name) => typeof value[name] === 'string') && numbers.every((name) => typeof value[name] === 'number')
  );
}
