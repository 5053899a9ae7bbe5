/*
 * Keeps two JSON files for the search: its settings and the index of installed models. Both go
 * through a JsonStore that is given a parser for what is on disk and a function for the value that
 * stands in when there is nothing. The parsers repair what they can field by field or entry by
 * entry and throw when the outer shape is wrong. Writes run as updates of the store, so a change
 * to the models starts from the list the store hands over and not from one read earlier.
 */
import type { InstalledSearchModel, SearchSettings } from '../../lib/types/search-model.ts';
import { assertRecord, isRecord, type UnknownRecord } from '../../lib/validation.ts';
import { JsonStore, type JsonStoreStorage } from '../storage/json-store.ts';

export const SEARCH_SETTINGS_FILE = 'search/settings.json';
const MODELS_FILE = 'search/models/index.json';
const MIN_CONTEXT_TOKENS = 512;
const MAX_CONTEXT_TOKENS = 8192;
const DEFAULT_SEARCH_SETTINGS: SearchSettings = { enabled: false, activeModelId: null, contextTokens: 2048 };

/**
 * Rounds first, then forces the result into 512 to 8192: 100 gives 512, 3000.6 gives 3001 and
 * 10000 gives 8192. NaN would pass through unchanged, which is why parseSettings checks for a
 * finite number before calling this.
 */
export function clampSearchContextTokens(tokens: number): number {
  return Math.min(MAX_CONTEXT_TOKENS, Math.max(MIN_CONTEXT_TOKENS, Math.round(tokens)));
}

interface ModelList {
  models: InstalledSearchModel[];
}

/** The settings and the list of models on disk, which other instances change as well. */
export class SearchRecords {
  readonly #settings: JsonStore<SearchSettings>;
  readonly #models: JsonStore<ModelList>;

  constructor(storage: JsonStoreStorage) {
    this.#settings = new JsonStore(storage, {
      path: SEARCH_SETTINGS_FILE,
      parse: (value) => parseSettings(assertRecord(value, 'The settings of the search')),
      // A fresh copy, so that changing the object handed out cannot alter the defaults.
      empty: () => ({ ...DEFAULT_SEARCH_SETTINGS }),
      damaged: 'aside',
    });
    this.#models = new JsonStore(storage, {
      path: MODELS_FILE,
      parse: parseModels,
      empty: () => ({ models: [] }),
      damaged: 'aside',
    });
  }

  readSettings(): Promise<SearchSettings> {
    return this.#settings.read();
  }

  async writeSettings(settings: SearchSettings): Promise<void> {
    await this.#settings.update(() => settings);
  }

  async readModels(): Promise<InstalledSearchModel[]> {
    await this.#models.read();
    // One that was installed meanwhile is among them.
    return this.#models.current.models;
  }

  /** Answers all that are there then. */
  async changeModels(
    change: (models: InstalledSearchModel[]) => InstalledSearchModel[],
  ): Promise<InstalledSearchModel[]> {
    // The callback gets the list the store holds at the time of the update; what it returns
    // replaces the whole list.
    return (await this.#models.update(({ models }) => ({ models: change(models) }))).models;
  }
}

/**
 * A wrong field falls back by itself and leaves the others alone. A search with enabled set to the
 * text "true" counts as off.
 */
function parseSettings({ enabled, activeModelId, contextTokens }: UnknownRecord): SearchSettings {
  return {
    enabled: enabled === true,
    activeModelId: typeof activeModelId === 'string' ? activeModelId : null,
    contextTokens: Number.isFinite(contextTokens)
      ? clampSearchContextTokens(Number(contextTokens))
      : DEFAULT_SEARCH_SETTINGS.contextTokens,
  };
}

/**
 * A missing list is an error, but a malformed entry in a list is dropped and the rest are kept.
 */
function parseModels(value: unknown): ModelList {
  const models = isRecord(value) ? value['models'] : undefined;
  if (!Array.isArray(models)) throw new TypeError('This is no list of search models');
  return { models: models.filter(isInstalledSearchModel) };
}

function isInstalledSearchModel(value: unknown): value is InstalledSearchModel {
  if (!isRecord(value)) return false;
  const texts = ['id', 'directory', 'runtime', 'queryPrefix', 'documentPrefix'];
  const numbers = ['dimensions', 'contextTokens', 'byteSize', 'installedAt'];
  return (
    texts.every((name) => typeof value[name] === 'string') && numbers.every((name) => typeof value[name] === 'number')
  );
}
