/*
 * Keeps a list of model ids in a JSON file through a `JsonStore`. Adding and looking up normalize
 * the id in the same way, so ` Model-A ` is stored as `model-a` and found under either spelling.
 */
import { isRecord } from '../../lib/validation.ts';
import type { Log } from '../base/logger.ts';
import { VISION_MODELS_FILE } from '../base/config-layout.ts';
import { JsonStore, type JsonStoreStorage } from './json-store.ts';

interface VisionModel {
  /** Trimmed and in lower case. */
  id: string;
  addedAt: number;
}

/** Models the user reported as able to read images, whatever their catalog says. */
export class VisionModels {
  private readonly store: JsonStore<VisionModel[]>;

  constructor(storage: JsonStoreStorage, log: Log) {
    this.store = new JsonStore(storage, {
      path: VISION_MODELS_FILE,
      parse: readRecords,
      empty: () => [],
      damaged: 'aside',
      log,
    });
  }

  async add(modelId: string): Promise<void> {
    const id = normalizeId(modelId);
    if (id === '') throw new Error('Vision model id cannot be empty');
    // An id already held answers `undefined` instead of a new list, so its first `addedAt` stays.
    // The check lies inside the update, where it sees the current list.
    await this.store.update((models) =>
      models.some((model) => model.id === id) ? undefined : [...models, { id, addedAt: Date.now() }],
    );
  }

  async has(modelId: string): Promise<boolean> {
    const id = normalizeId(modelId);
    return (await this.store.read()).some((model) => model.id === id);
  }
}

function normalizeId(modelId: string): string {
  return modelId.trim().toLowerCase();
}

/**
 * A value that is no list throws, which marks the whole file as damaged. Single malformed entries
 * are merely left out, so the good ones survive.
 */
function readRecords(value: unknown): VisionModel[] {
  if (!Array.isArray(value)) throw new TypeError('The list of vision models is not a list');
  return value.filter(
    (entry): entry is VisionModel =>
      isRecord(entry) && typeof entry['id'] === 'string' && typeof entry['addedAt'] === 'number',
  );
}
