/*
 * Keeps the page's list of providers that are reached by a base URL, and sends what the user does
 * to them through the page API. After a create, update or delete that went through, the list is
 * read again, so the store shows what was saved and not what was asked for. Changes to one
 * provider wait in a queue under its key and are built from the list as it is when their turn
 * comes. Finding models is a separate path: fetch, filter, shorten, sort. `addListedModels` joins
 * both, as it fetches first and then saves through the queue.
 */
import { KeyedQueue } from '../../lib/async/keyed-queue.ts';
import { isProviderModelId, MAX_PROVIDER_MODELS } from '../../lib/providers/base-url-provider-rules.ts';
import { errorText } from '../../lib/error-text.ts';
import type { PageApi } from '../../lib/ipc/page-api.ts';
import type {
  BaseUrlProvider,
  BaseUrlProviderInput,
  BaseUrlProviderModelInput,
  BaseUrlProviderPatch,
  FetchModelsRequest,
  ProviderClipboardModel,
} from '../../lib/types/providers/base-url-provider.ts';
import { type Notices, sentenceOf } from '../state/notices.ts';
import { perWorkspace } from '../state/per-workspace.ts';
import { Store } from '../state/store.ts';
import type { Answer } from '../ui/use-answer.ts';
import { headerLines } from '../settings/header-lines.ts';

/**
 * Harness and id together, as in `codex:tdl-lab`. It finds a provider in a newly read list, where
 * the objects are others, and names its queue.
 */
export const providerKey = ({ harnessId, id }: BaseUrlProvider): string => `${harnessId}:${id}`;

/** Lists name these among the models that agents can talk to, often first. */
const OTHER_MODEL = /embed|rerank|\bbge\b|moderation|whisper|transcri|\btts\b|dall-e|diffusion/i;

/** The providers that were added by address. */
export class Providers {
  /**
   * Null until the first read has ended, then either a value or a failure. A later read that fails
   * takes the place of the list that was there.
   */
  readonly list = new Store<Answer<readonly BaseUrlProvider[]> | null>(null);
  readonly #api: PageApi;
  readonly #notices: Notices;
  readonly #changes = new KeyedQueue();

  constructor(api: PageApi, notices: Notices) {
    this.#api = api;
    this.#notices = notices;
  }

  /**
   * A failed read ends up in `list` and does not reject. So a change that was saved does not look
   * refused because the read after it failed.
   */
  async load(): Promise<void> {
    try {
      this.list.set({ value: await this.#api.invoke('baseUrlProviders:list') });
    } catch (error) {
      this.list.set({ failure: sentenceOf(error) });
    }
  }

  async add(input: BaseUrlProviderInput): Promise<BaseUrlProvider> {
    const added = await this.#api.invoke('baseUrlProviders:create', input);
    await this.load();
    return added;
  }

  /** One change after the other, each made from what the one before has left. Rejects with the refusal. */
  change(
    provider: BaseUrlProvider,
    patch: BaseUrlProviderPatch | ((current: BaseUrlProvider) => BaseUrlProviderPatch),
  ): Promise<void> {
    const key = providerKey(provider);
    return this.#changes.run(key, async () => {
      // Models that were found since the page read the list would count as removed.
      if (typeof patch === 'function') await this.load();
      // The provider that was passed in stands in when the read failed or the list no longer has
      // it.
      const current = this.list.get()?.value?.find((each) => providerKey(each) === key) ?? provider;
      const changes = typeof patch === 'function' ? patch(current) : patch;
      await this.#api.invoke('baseUrlProviders:update', provider.harnessId, provider.id, changes);
      await this.load();
    });
  }

  async remove({ harnessId, id }: BaseUrlProvider): Promise<void> {
    await this.#notices.attempt(() => this.#api.invoke('baseUrlProviders:delete', harnessId, id));
    await this.load();
  }

  /** Those that can be saved; rejects when there is none. Who has not chosen a model yet gets the first. */
  async #fetchModels(request: FetchModelsRequest): Promise<BaseUrlProviderModelInput[]> {
    const found = await this.#api.invoke('baseUrlProviders:fetchModels', { ...request, force: true });
    const models = found.filter(({ id }) => isProviderModelId(id));
    // This also happens when models were listed but none has an id that can be saved. The text
    // matches neither pattern in `findModels`, so it leads to no second try below `/v1`.
    if (!models.length) throw new Error('The provider lists no model.');
    return models
      .map((model) => ({ ...model, name: model.name.slice(0, 256) }))
      .toSorted((one, other) => Number(OTHER_MODEL.test(one.id)) - Number(OTHER_MODEL.test(other.id)));
  }

  /** Providers often give out their address without the `/v1` that their routes lie below. */
  async findModels(request: FetchModelsRequest): Promise<{ baseURL: string; models: BaseUrlProviderModelInput[] }> {
    // Answers the address along with the models, so that the caller learns which of the two
    // worked.
    const at = async (baseURL: string) => ({ baseURL, models: await this.#fetchModels({ ...request, baseURL }) });
    return at(request.baseURL).catch((error: unknown) => {
      if (!/failed: 404|not answer with a list/.test(errorText(error)) || /\/v\d|[?#]/.test(request.baseURL))
        throw error;
      return at(`${request.baseURL.replace(/\/+$/, '')}/v1`);
    });
  }

  /** Adds the models that it lists and that are not there yet, and answers how many. */
  async addListedModels(provider: BaseUrlProvider): Promise<number> {
    // A change still under way may alter the address or the headers, so the request waits for it
    // and then reads them from the list.
    await this.#changes.settled(providerKey(provider));
    const { harnessId, id, baseURL, headers, modelsPath } =
      this.list.get()?.value?.find((each) => providerKey(each) === providerKey(provider)) ?? provider;
    const listed = await this.#fetchModels({ harnessId, id, baseURL, headers, modelsPath });
    let added = 0;
    await this.change(provider, ({ models }) => {
      const known = new Set(models.map((model) => model.id));
      // What is there comes first, so the limit cuts off new models before old ones. With a saved
      // and a and b listed, the result is a and b, and `added` is 1. The count is taken in here
      // because the queue may have brought in other models since the fetch.
      const all = [...models, ...listed.filter((model) => !known.has(model.id ?? ''))].slice(0, MAX_PROVIDER_MODELS);
      added = all.length - models.length;
      return { models: all };
    });
    return added;
  }

  async copy(provider: BaseUrlProvider): Promise<void> {
    await this.#notices.attempt(async () => {
      // The clipboard form has limits as text: 128000 becomes '128000', and a missing one becomes
      // empty. Vision counts as present unless it is expressly false.
      await this.#api.invoke('baseUrlProviders:copyProviderToClipboard', {
        ...provider,
        headers: headerLines(provider.headers),
        models: provider.models.map((model): ProviderClipboardModel => ({
          id: model.id,
          name: model.name,
          contextWindow: String(model.contextWindow ?? ''),
          maxOutputTokens: String(model.maxOutputTokens ?? ''),
          reasoning: model.reasoning,
          defaultThinkingLevel: model.defaultThinkingLevel ?? '',
          vision: model.vision !== false,
        })),
      });
      const key = provider.apiKeyRef ? ', with its key' : '';
      this.#notices.add({ kind: 'info', message: `${provider.name} is on the clipboard${key}.` });
    });
  }
}

export const providersOf = perWorkspace(({ api, notices }) => new Providers(api, notices));
