/*
 * Joins two sources of providers behind one set of methods: a JSON store, and the catalog of the
 * harnesses that keep providers in their own files. hasNativeProviderCatalog picks the source for
 * a harness in most methods, while deletion looks in the store first. Creating, updating and
 * deleting pass through one queue, so each change decides on the state that the one before it
 * left; reads do not wait for the queue. Keys differ by source: store records carry a reference
 * and a variable name, native ones hand the plain key to the catalog.
 */
import { DEFAULT_AGENT_ID, PI_AGENT_ID } from '../../../lib/agents.ts';
import { KeyedQueue } from '../../../lib/async/keyed-queue.ts';
import {
  hasNativeProviderCatalog,
  normalizeCreateInput,
  validateProviderHarnessId,
  validateProviderId,
  validateProviderName,
} from '../../../lib/providers/base-url-provider-rules.ts';
import { apiKeyEnvVarFor, deriveProviderId } from '../../../lib/providers/custom-provider-id.ts';
import type {
  BaseUrlProvider,
  BaseUrlProviderInput,
  BaseUrlProviderPatch,
} from '../../../lib/types/providers/base-url-provider.ts';
import { withoutAbsent } from '../../../lib/without-absent.ts';
import type { JsonStore, JsonStoreStorage } from '../../storage/json-store.ts';
import { createProviderStore, type ProviderDocument } from './provider-store.ts';

/** The providers that OpenCode and Pi keep in their own files, keys included. */
export interface NativeProviderCatalog {
  listProviders(): Promise<BaseUrlProvider[]>;
  listGlobalPiProviders(): Promise<BaseUrlProvider[]>;
  upsertProvider(record: BaseUrlProvider, apiKey?: string, removeApiKey?: boolean): Promise<void>;
  deleteProvider(record: BaseUrlProvider): Promise<void>;
  readApiKey(harnessId: string, providerId: string): Promise<string | undefined>;
}

/** A provider of the store gets its key as a reference to the vault; a plain `apiKey` is for native ones only. */
interface KeyReference {
  apiKeyRef?: string;
}

/** The one way to the providers that users add by address. It keeps nothing: every answer is read anew. */
export class BaseUrlProviderService {
  readonly #store: JsonStore<ProviderDocument>;
  readonly #native: NativeProviderCatalog | undefined;
  /**
   * Covers the reading as well as the writing within a change; the store's own update would not
   * span both sources.
   */
  readonly #changes = new KeyedQueue();

  constructor(storage: JsonStoreStorage, native?: NativeProviderCatalog) {
    this.#store = createProviderStore(storage);
    this.#native = native;
  }

  async listProviders(): Promise<BaseUrlProvider[]> {
    const [{ providers }, native] = await Promise.all([this.#store.read(), this.#listNative()]);
    // Store records of harnesses with a native catalog are left out, so what their own files say
    // is what gets listed.
    return [...providers.filter(({ harnessId }) => !hasNativeProviderCatalog(harnessId)), ...native];
  }

  async getProvider(harnessId: string, providerId: string): Promise<BaseUrlProvider | null> {
    // Rejects for an invalid id, whereas a valid id that is not found gives null.
    const isWanted = matching(harnessId, providerId);
    return (await this.#listOf(harnessId)).find(isWanted) ?? null;
  }

  async readNativeApiKey(harnessId: string, providerId: string): Promise<string | undefined> {
    // Undefined for harnesses of the store, whose keys are reached through apiKeyRef.
    return hasNativeProviderCatalog(harnessId) ? this.#native?.readApiKey(harnessId, providerId) : undefined;
  }

  /** For drivers. OpenCode and Pi read their own files, except for a Pi account whose folder has none. */
  async listEnabled(harnessId?: string, containerAgentDir?: string): Promise<BaseUrlProvider[]> {
    // Taken from the store alone, without the filter on native harnesses that listProviders
    // applies.
    const stored = (await this.#store.read()).providers.filter(
      (provider) => provider.enabled && (harnessId === undefined || provider.harnessId === harnessId),
    );
    // The global Pi providers matter only when a folder is given and the harness is Pi. The
    // folder's path itself is not used, and a missing harness stands for the default one.
    if (!containerAgentDir || (harnessId ?? DEFAULT_AGENT_ID) !== PI_AGENT_ID) return stored;
    // If Pi's own files cannot be read, the stored providers are still returned.
    const global = ((await this.#native?.listGlobalPiProviders().catch(() => [])) ?? []).filter(
      ({ enabled }) => enabled,
    );
    // An enabled global provider replaces a stored Pi one with the same id: stored a and b with
    // global b and c give a, b, c, where b is the global one. Disabled ones were dropped before,
    // so they displace nothing. Other harnesses may use the same id freely.
    const ids = new Set(global.map(({ id }) => id));
    return [...stored.filter((provider) => provider.harnessId !== PI_AGENT_ID || !ids.has(provider.id)), ...global];
  }

  createProvider(input: BaseUrlProviderInput & KeyReference): Promise<BaseUrlProvider> {
    return this.#enqueue(async () => {
      // Collected inside the queue, so that two creations in a row with the same name see each
      // other's id.
      const taken = new Set((await this.#listOf(validateProviderHarnessId(input.harnessId))).map(({ id }) => id));
      const id =
        input.id === undefined
          ? deriveProviderId(validateProviderName(input.name), taken)
          : validateProviderId(input.id);
      const now = Date.now();
      // The key is not part of these fields; it is added below in the way that the source
      // requires.
      const fields = { id, ...normalizeCreateInput({ ...input }, id), createdAt: now, updatedAt: now };
      if (hasNativeProviderCatalog(fields.harnessId)) {
        await this.#requireNative(fields.harnessId).upsertProvider(fields, input.apiKey);
        // The answer says only whether there is a key, not what it is. A key made of blanks counts
        // as none.
        return { ...fields, apiKeyConfigured: Boolean(input.apiKey?.trim()) };
      }
      const record = withKey(fields, input.apiKeyRef);
      await this.#store.update((store) => {
        // Checked on the same list that the record is added to. An id that the caller chose has
        // not been compared with existing ones before this point.
        if (store.providers.some(matching(record.harnessId, id))) {
          throw new Error(`Base URL provider already exists: ${record.harnessId}:${id}`);
        }
        return { ...store, providers: [...store.providers, record] };
      });
      return record;
    });
  }

  async updateProvider(
    harnessId: string,
    id: string,
    patch: BaseUrlProviderPatch & KeyReference,
  ): Promise<BaseUrlProvider> {
    // Checks both ids before the change is queued.
    const isWanted = matching(harnessId, id);
    const pick = (providers: BaseUrlProvider[]): BaseUrlProvider => {
      const provider = providers.find(isWanted);
      if (!provider) throw providerNotFound(harnessId, id);
      return provider;
    };
    return this.#enqueue(async () => {
      if (hasNativeProviderCatalog(harnessId)) return this.#updateNative(pick(await this.#listOf(harnessId)), patch);
      const { providers } = await this.#store.update((store) => {
        const current = pick(store.providers);
        // Removal wins over a new reference in the same patch. Without either, the present
        // reference stays.
        const reference = patch.removeApiKey ? undefined : (patch.apiKeyRef ?? current.apiKeyRef);
        // The variable's name is carried over, so a provider keeps it even when the key behind it
        // changes.
        const record = withKey(patched(current, patch), reference, current.apiKeyEnvVar);
        // Compared by identity, which works because `current` was picked from this very list.
        return { ...store, providers: store.providers.map((other) => (other === current ? record : other)) };
      });
      return pick(providers);
    });
  }

  /** False when there is none. Its key in the vault is the caller's to remove. */
  async deleteProvider(harnessId: string, id: string): Promise<boolean> {
    const isWanted = matching(harnessId, id);
    return this.#enqueue(async () => {
      // A match in the store ends the call, and the native catalog is asked only when there is
      // none.
      if ((await this.#store.read()).providers.some(isWanted)) {
        await this.#store.update((store) => ({ ...store, providers: store.providers.filter((one) => !isWanted(one)) }));
        return true;
      }
      const native = (await this.#listNative()).find(isWanted);
      if (native) await this.#requireNative(harnessId).deleteProvider(native);
      return native !== undefined;
    });
  }

  async #updateNative(current: BaseUrlProvider, patch: BaseUrlProviderPatch): Promise<BaseUrlProvider> {
    const record = patched(current, patch);
    const { apiKey, removeApiKey = false } = patch;
    await this.#requireNative(record.harnessId).upsertProvider(record, apiKey, removeApiKey);
    // Without a new key the old answer holds, and a blank one means that there is none. Removal
    // overrides both: a patch with a key and removeApiKey still reports false.
    const hasKey = apiKey === undefined ? current.apiKeyConfigured === true : apiKey.trim() !== '';
    return { ...record, apiKeyConfigured: hasKey && !removeApiKey };
  }

  async #listOf(harnessId: string): Promise<BaseUrlProvider[]> {
    const { providers } = await this.#store.read();
    const candidates = hasNativeProviderCatalog(harnessId) ? await this.#listNative() : providers;
    return candidates.filter((provider) => provider.harnessId === harnessId);
  }

  async #listNative(): Promise<BaseUrlProvider[]> {
    // Without a catalog the list is empty, whereas #requireNative throws: reading may go on
    // without one, writing may not.
    return (await this.#native?.listProviders()) ?? [];
  }

  #requireNative(harnessId: string): NativeProviderCatalog {
    if (!this.#native) throw new Error(`${harnessId} does not expose a native provider catalog`);
    return this.#native;
  }

  #enqueue<T>(change: () => Promise<T>): Promise<T> {
    // One key for all harnesses, so changes to different providers wait for each other too.
    return this.#changes.run('providers', change);
  }
}

export function providerNotFound(harnessId: string, id: string): Error {
  return new Error(`Base URL provider not found: ${harnessId}:${id}`);
}

/** Throws for an id that no provider can have. */
function matching(harnessId: string, id: string): (provider: BaseUrlProvider) => boolean {
  // Both checks run when the predicate is built, not when it is applied, so a bad id fails even
  // against an empty list.
  validateProviderHarnessId(harnessId);
  validateProviderId(id);
  return (provider) => provider.harnessId === harnessId && provider.id === id;
}

/** Without the reference to its key. */
function patched(current: BaseUrlProvider, patch: BaseUrlProviderPatch): BaseUrlProvider {
  // These three come from the existing record, and a patch cannot change them.
  const { id, harnessId, createdAt } = current;
  // Fields that the patch leaves undefined are dropped first; spread as they are, they would erase
  // current values.
  const fields = normalizeCreateInput({ ...current, ...withoutAbsent(patch), harnessId }, id);
  const listed = new Set(fields.models.map((model) => model.id));
  // Remembers models that were taken off the list, so that refreshCustomProviderModels does not
  // add them again. With a and b listed and c removed earlier, a patch that lists b and c leaves
  // only a as removed.
  const once = new Set([...(current.removedModels ?? []), ...current.models.map((model) => model.id)]);
  const removedModels = [...once].filter((model) => !listed.has(model));
  return { id, ...fields, ...(removedModels.length > 0 && { removedModels }), createdAt, updatedAt: Date.now() };
}

function withKey(record: BaseUrlProvider, apiKeyRef: string | undefined, variable?: string): BaseUrlProvider {
  // Without a reference the record stays as it is, with no variable name added. A name is derived
  // from the id only when none is passed in.
  return apiKeyRef === undefined
    ? record
    : { ...record, apiKeyRef, apiKeyEnvVar: variable ?? apiKeyEnvVarFor(record.id) };
}
