/*
 * Lists, writes and deletes providers directly in the configuration files of two agents. OpenCode
 * has a list of disabled ids in its file, so switching a provider there is one edit. Pi has none,
 * so a provider switched off moves out of its file into a parked record, and its key into the
 * vault; switching it on reverses this. Because the move spans several stores, each step writes
 * the new place before clearing the old one. Readers therefore let the live entry win wherever
 * both exist.
 */
import { homedir } from 'node:os';
import { join } from 'node:path';
import { editJsonc } from '../../../../lib/formats/jsonc.ts';
import { readList, readRecord, readString } from '../../../../lib/formats/payload.ts';
import type { BaseUrlProvider } from '../../../../lib/types/providers/base-url-provider.ts';
import { OPENCODE_HARNESS_ID } from '../../../../lib/opencode-version.ts';
import { PI_AGENT_ID } from '../../../../lib/agents.ts';
import { Logger } from '../../../base/logger.ts';
import { keyForPiFile, keyFromPiFile, piAgentDirectory } from '../../../drivers/pi/pi-agent-files.ts';
import type { SecretsService } from '../../../secrets/secrets-service.ts';
import { changeJsonc, readJsoncObject, tryReadJsoncObject, updateJsonc } from '../../../storage/jsonc-file.ts';
import type { NativeProviderCatalog } from '../base-url-provider-service.ts';
import { DisabledProviderStore, type ParkingStorage } from './disabled-provider-store.ts';
import { NO_KEY, realKey } from './entry-fields.ts';
import { disabledProviderIds } from '../../../drivers/opencode/account/hidden-providers.ts';
import { openCodeProviders, serializeOpenCodeProvider } from './opencode-entries.ts';
import { piProvider, serializePiProvider } from './pi-entries.ts';

type Vault = Pick<SecretsService, 'save' | 'resolve' | 'remove'>;

/**
 * A function rather than a constant, so the home directory is looked up when a service is built
 * without files of its own.
 */
const ownFiles = () => ({
  opencode: join(homedir(), '.config/opencode/opencode.json'),
  pi: join(piAgentDirectory({}), 'models.json'),
});

/** Reads and edits the providers in the files of OpenCode and Pi, which belong to the user. It keeps nothing. */
export class NativeProviderConfigService implements NativeProviderCatalog {
  readonly #parked: DisabledProviderStore;
  readonly #vault: Vault;
  readonly #files: ReturnType<typeof ownFiles>;

  constructor(storage: ParkingStorage, vault: Vault, files = ownFiles()) {
    this.#parked = new DisabledProviderStore(storage);
    this.#vault = vault;
    this.#files = files;
  }

  async listProviders(): Promise<BaseUrlProvider[]> {
    const [config, pi] = await Promise.all([tryReadJsoncObject(this.#files.opencode), this.listGlobalPiProviders()]);
    return [...openCodeProviders(config), ...pi];
  }

  async listGlobalPiProviders(): Promise<BaseUrlProvider[]> {
    const [config, records] = await Promise.all([tryReadJsoncObject(this.#files.pi), this.#parked.list(PI_AGENT_ID)]);
    const entries = Object.entries(readRecord(config, 'providers') ?? {});
    const live = entries.flatMap(([id, entry]) => piProvider(id, entry, true) ?? []);
    const parked = records.flatMap(({ providerId, entry, disabledAt, apiKeyRef }) => {
      const provider = piProvider(providerId, entry, false);
      // After an interrupted move the provider is in both places; the live one is shown and the
      // record left out, so no id appears twice.
      if (!provider || live.some(({ id }) => id === providerId)) return [];
      // The parked entry carries the placeholder for no key, so whether a key exists has to be
      // told from the reference.
      return [{ ...provider, updatedAt: disabledAt, ...(apiKeyRef && { apiKeyConfigured: true }) }];
    });
    return [...live, ...parked];
  }

  async upsertProvider(record: BaseUrlProvider, apiKey?: string, removeApiKey = false): Promise<void> {
    const harness = nativeHarness(record);
    // It would stand in the file and in no list, from where it could be changed or removed.
    if (record.models.length === 0) throw new Error('This agent needs at least one model for a provider.');
    await (harness === PI_AGENT_ID
      ? this.#upsertPiProvider(record, apiKey, removeApiKey)
      : this.#upsertOpenCodeProvider(record, apiKey, removeApiKey));
  }

  /**
   * A path without a value takes the entry out of the file. For Pi, the parked record and its key
   * go as well, even when the provider was live.
   */
  async deleteProvider(record: BaseUrlProvider): Promise<void> {
    const { id } = record;
    if (nativeHarness(record) === OPENCODE_HARNESS_ID) return updateJsonc(this.#files.opencode, ['provider', id]);
    if (await this.#livePiEntry(id)) await updateJsonc(this.#files.pi, ['providers', id]);
    await this.#unpark(id);
  }

  /** A key of OpenCode's is never read back. */
  async readApiKey(harnessId: string, providerId: string): Promise<string | undefined> {
    if (harnessId !== PI_AGENT_ID) return undefined;
    const live = await this.#livePiEntry(providerId);
    // The record is read just when no live entry exists, so a leftover record can't supply an
    // outdated key.
    const { apiKeyRef } = (live ? undefined : await this.#parked.read(PI_AGENT_ID, providerId)) ?? {};
    const key = apiKeyRef ? await this.#vault.resolve(apiKeyRef) : realKey(live?.['apiKey']);
    // The vault holds the key in the form of Pi's file too, so one conversion back serves both
    // sources: a$$b becomes a$b.
    return key && keyFromPiFile(key);
  }

  /** Pi decides from its own file alone whether a model gets images. True when that file was changed. */
  async markModelVisionCapable(harnessId: string, providerId: string, modelId: string): Promise<boolean> {
    if (harnessId !== PI_AGENT_ID || !(await this.#livePiEntry(providerId))) return false;
    let isChanged = false;
    await changeJsonc(this.#files.pi, (text, config) => {
      const models = readList(config, 'providers', providerId, 'models');
      // An unknown model gives -1, which leaves the text as it was and the result false.
      const at = models.findIndex((model) => readString(model, 'id') === modelId);
      isChanged = at >= 0 && !readList(models[at], 'input').includes('image');
      return isChanged ? editJsonc(text, ['providers', providerId, 'models', at, 'input'], ['text', 'image']) : text;
    });
    return isChanged;
  }

  #upsertOpenCodeProvider(record: BaseUrlProvider, apiKey: string | undefined, removeApiKey: boolean): Promise<void> {
    const { id, enabled } = record;
    return changeJsonc(this.#files.opencode, (text, config) => {
      const entry = serializeOpenCodeProvider(readRecord(config, 'provider', id) ?? {}, record, apiKey, removeApiKey);
      // The id is added first and filtered out again if enabled. With "other" in the list,
      // switching lab off gives other and lab; switching it on gives other alone. The set keeps a
      // second switching-off from adding it twice.
      const disabled = [...new Set([...disabledProviderIds(config), id])].filter((each) => !enabled || each !== id);
      return editJsonc(editJsonc(text, ['provider', id], entry), ['disabled_providers'], disabled);
    });
  }

  /** The copy is written before the other goes, so an interruption leaves the provider in both places, never in none. */
  async #upsertPiProvider(record: BaseUrlProvider, apiKey: string | undefined, removeApiKey: boolean): Promise<void> {
    const { id, name, enabled } = record;
    const live = readRecord(await readJsoncObject(this.#files.pi), 'providers', id);
    // A failure to read the record must end the call here, before anything is written; going on as
    // if there were none would lose the reference to the key.
    const parked = await this.#parked.read(PI_AGENT_ID, id);
    const formerRef = parked?.apiKeyRef;
    // A function, so the vault isn't asked when the key is being replaced or removed.
    const existingKey = async () =>
      readString(live, 'apiKey') ?? (formerRef ? this.#vault.resolve(formerRef) : parked?.entry['apiKey']);
    // Removal beats a new key, and a new key beats the old one. Just the new one is converted,
    // since the old one is already in the file's form and a second pass would double its dollar
    // signs again.
    const key = removeApiKey ? undefined : realKey(apiKey ? keyForPiFile(apiKey) : await existingKey());
    // Fields of the live entry win over those of the parked one, whole field by whole field.
    const existing = { ...parked?.entry, ...live };
    if (enabled) {
      await updateJsonc(this.#files.pi, ['providers', id], serializePiProvider(existing, record, key ?? NO_KEY));
      return this.#unpark(id);
    }
    // Passing the former reference lets the vault replace the old secret instead of gathering a
    // second one.
    const apiKeyRef =
      key && (await this.#vault.save(key, formerRef, { scope: 'base-url-provider', label: `${name} API key` }));
    const entry = serializePiProvider(existing, record, NO_KEY);
    await this.#parked.save({ harnessId: PI_AGENT_ID, providerId: id, name, entry, apiKeyRef });
    // The old secret goes after the record that pointed to it has been overwritten, so no stored
    // record refers to a missing key.
    if (!apiKeyRef) await this.#forgetKey(formerRef);
    if (live) await updateJsonc(this.#files.pi, ['providers', id]);
  }

  async #livePiEntry(providerId: string) {
    return readRecord(await tryReadJsoncObject(this.#files.pi), 'providers', providerId);
  }

  /**
   * The reference must be read before the record is removed, as it stands nowhere else. Without a
   * record no key is touched.
   */
  async #unpark(providerId: string): Promise<void> {
    const parked = await this.#parked.read(PI_AGENT_ID, providerId);
    await this.#parked.remove(PI_AGENT_ID, providerId);
    await this.#forgetKey(parked?.apiKeyRef);
  }

  /**
   * A failure is logged and not thrown: the provider's change is already done by then, and a
   * leftover secret shouldn't report it as failed.
   */
  async #forgetKey(ref: string | undefined): Promise<void> {
    if (!ref) return;
    await this.#vault
      .remove(ref)
      .catch((error: unknown) => Logger.error("A provider's unused key could not be removed:", error));
  }
}

function nativeHarness({ harnessId }: BaseUrlProvider): typeof OPENCODE_HARNESS_ID | typeof PI_AGENT_ID {
  if (harnessId === OPENCODE_HARNESS_ID || harnessId === PI_AGENT_ID) return harnessId;
  throw new Error(`${harnessId} does not expose a native provider catalog`);
}
