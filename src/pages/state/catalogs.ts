/*
 * Keeps the list of models that the agents offer, and turns a pick from it into the settings of a
 * thread. `load`, `refresh` and an event from the agents replace the list, while `refreshWindows`
 * changes one model within it. What `load` and `refresh` receive goes through `#show`, which
 * passes over an empty answer so that a known list isn't wiped. `findModel` and `selectModel` work
 * on what they are handed and touch no store.
 */
import { DEFAULT_THINKING_LEVEL, resolveDefaultThinkingLevel } from '../../lib/providers/thinking-levels.ts';
import type { PageApi } from '../../lib/ipc/page-api.ts';
import type { CatalogModel, ProviderCatalog } from '../../lib/types/provider-catalog.ts';
import { INBOX_PROJECT_ID, type ThreadSettings } from '../../lib/types/thread.ts';
import { isRecord } from '../../lib/validation.ts';
import { isEngineEvent } from './cards.ts';
import { Store } from './store.ts';

export type Catalogs = readonly ProviderCatalog[];

/** Which models the agents of this machine offer. */
export class ModelCatalogs {
  readonly list = new Store<Catalogs>([]);
  readonly reading = new Store(false);
  readonly #api: PageApi;
  #loading: Promise<void> | undefined;

  constructor(api: PageApi) {
    this.#api = api;
    api.on('agent:event', (event) => {
      if (isEngineEvent(event) && event.type === 'providerCatalog.updated') this.list.set(event.catalogs);
    });
  }

  /** Shows the last known list at once and the agents' own answer when it is there. */
  load(projectId: string): Promise<void> {
    // Whoever calls while a load runs shares it, and with it the project it was started for.
    // Clearing the field at the end lets the next call ask again.
    this.#loading ??= this.#read(projectId).finally(() => {
      this.#loading = undefined;
    });
    return this.#loading;
  }

  /** Has the agents ask their providers, which may offer more than the agents know. Answers the names of what is new. */
  async refresh(): Promise<string[]> {
    // Has to be taken before the request, since the answer replaces the list.
    const before = new Set(modelsIn(this.list.get()).map(({ key }) => key));
    this.#show(
      await this.#api.invoke('agent:refreshProviderCatalog', INBOX_PROJECT_ID, { refreshModelCatalogs: true }),
    );
    // An empty array makes `flatMap` drop a model that was known. If A and B were listed and the
    // answer holds B and C, the name of C is left.
    return modelsIn(this.list.get()).flatMap(({ key, name }) => (before.has(key) ? [] : name));
  }

  /** How much a model takes in may have changed since it was listed. */
  async refreshWindows({ harnessId, providerId, modelId, accountId }: ThreadSettings): Promise<void> {
    if (!harnessId || !providerId || !modelId) return;
    const model = [INBOX_PROJECT_ID, harnessId, providerId, modelId] as const;
    // A failed request is treated like one without an answer: the listed values stay.
    const context = await this.#api.invoke('agent:refreshModelContext', ...model, accountId).catch(() => null);
    if (!context) return;
    this.list.update((list) =>
      list.map((catalog) =>
        catalog.harnessId === harnessId && catalog.id === providerId
          ? { ...catalog, models: catalog.models.map((each) => (each.id === modelId ? { ...each, ...context } : each)) }
          : catalog,
      ),
    );
  }

  async #read(projectId: string): Promise<void> {
    this.reading.set(true);
    try {
      // The snapshot only fills an empty list; the agents are asked afterwards in either case. An
      // error in one of the two ends the read without rejecting `load`.
      if (!this.list.get().length) this.#show(await this.#api.invoke('agent:listProviderSnapshot', projectId));
      this.#show(await this.#api.invoke('agent:listProviders', projectId));
    } catch {
      // The picker says that it has nothing to choose from, and asks again when it opens.
    } finally {
      this.reading.set(false);
    }
  }

  #show(answer: unknown): void {
    if (Array.isArray(answer) && answer.length) this.list.set(answer.filter(isCatalog));
  }
}

/**
 * A model's id is unique only together with its harness and provider. JSON keeps the three apart,
 * where plain joining would make `a` and `bc` the same as `ab` and `c`.
 */
const modelsIn = (catalogs: Catalogs): { key: string; name: string }[] =>
  catalogs.flatMap(({ harnessId, id: providerId, models }) =>
    models.map(({ id, name }) => ({ key: JSON.stringify([harnessId, providerId, id]), name })),
  );

function isCatalog(value: unknown): value is ProviderCatalog {
  return (
    isRecord(value) &&
    typeof value.id === 'string' &&
    typeof value.harnessId === 'string' &&
    Array.isArray(value.models)
  );
}

export function findModel(
  catalogs: Catalogs,
  settings: Pick<ThreadSettings, 'harnessId' | 'providerId' | 'modelId'>,
): CatalogModel | undefined {
  return catalogs
    .find((catalog) => catalog.harnessId === settings.harnessId && catalog.id === settings.providerId)
    ?.models.find((model) => model.id === settings.modelId);
}

/** The settings that select a model, keeping from before only what the model also offers. */
export function selectModel(catalog: ProviderCatalog, model: CatalogModel, before: ThreadSettings): ThreadSettings {
  // These four are taken out of `rest`, so each must pass its own test below to get back in.
  const { thinkingLevel, contextWindow, inferenceMode, accountId, ...rest } = before;
  const levels = model.thinkingPresets ?? [];
  const isOther = before.providerId !== catalog.id || before.modelId !== model.id;
  const offered = (wanted: string | undefined) => levels.find(({ id }) => id === wanted)?.id;
  const declared = offered(model.defaultThinkingLevel);
  // Another model with a default of its own drops the earlier level: going from `high` to a model
  // that declares `low` leaves `kept` undefined. The default counts only if it is among the
  // model's presets.
  const kept = isOther && declared ? undefined : thinkingLevel;
  const level = resolveDefaultThinkingLevel(levels, declared ?? offered(DEFAULT_THINKING_LEVEL), kept);
  // A context window stays if the model lists that same value, and an account only within the same
  // harness. What fails is left out, not set to undefined.
  return {
    ...rest,
    harnessId: catalog.harnessId,
    providerId: catalog.id,
    modelId: model.id,
    ...(level && { thinkingLevel: level }),
    ...(contextWindow && model.contextWindows?.includes(contextWindow) && { contextWindow }),
    ...(inferenceMode === 'fast' && model.fastSupported && { inferenceMode }),
    ...(inferenceMode === 'ultrafast' && model.ultrafastSupported && { inferenceMode }),
    ...(accountId && catalog.harnessId === before.harnessId && { accountId }),
  };
}
