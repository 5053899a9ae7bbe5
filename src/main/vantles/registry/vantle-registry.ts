import { randomUUID } from 'node:crypto';
import type {
  PresentedVantleEntry,
  VantleConnectionStatus,
  VantleEntry,
  VantleRegistryState,
  VantleSecretRefs,
  VantleSettingsInput,
} from '../../../lib/types/vantle.ts';
import { isRecord } from '../../../lib/validation.ts';
import { LOCAL_VANTLE_ID } from '../../../lib/vantles/vantle.ts';
import { Logger } from '../../base/logger.ts';
import { readIconDataUrl, removeIconFile, storeCustomIconFile } from '../../projects/project-icon-files.ts';
import type { SecretsService } from '../../secrets/secrets-service.ts';
import { JsonStore, type JsonStoreStorage } from '../../storage/json-store.ts';
import type { VantleSource } from '../ssh/vantle-ssh.ts';
import { LOCAL_VANTLE } from './local-vantle.ts';
import { VANTLE_REGISTRY_PATH } from './registry-path.ts';

const MAX_VANTLES = 100;
/** By these words callers know that a Vantle was removed. */
export const VANTLE_MISSING = 'This Vantle no longer exists.';

const SECRETS = [
  { field: 'privateKey', ref: 'privateKeyRef', label: 'Private key' },
  { field: 'passphrase', ref: 'passphraseRef', label: 'Key passphrase' },
  { field: 'publicKey', ref: 'publicKeyRef', label: 'Public key' },
  { field: 'password', ref: 'passwordRef', label: 'Password' },
] as const;

interface RegistryDocument {
  version: 1;
  vantles: VantleEntry[];
  defaultVantleId: string;
}

type Vault = Pick<SecretsService, 'isAvailable' | 'save' | 'resolve' | 'remove'>;

/** The machines that the user can work on. Any number of registries may share one configuration store. */
export class VantleRegistry implements VantleSource {
  readonly storage: JsonStoreStorage;
  readonly vault: Vault;
  readonly #documents: JsonStore<RegistryDocument>;
  /** The file holds Vantles from before there was an order. */
  #isUnordered = false;

  constructor(storage: JsonStoreStorage, vault: Vault) {
    this.storage = storage;
    this.vault = vault;
    this.#documents = new JsonStore(storage, {
      path: VANTLE_REGISTRY_PATH,
      parse: (value) => this.#parse(value),
      empty: () => ({ version: 1, vantles: [], defaultVantleId: LOCAL_VANTLE_ID }),
      damaged: 'fail',
    });
  }

  async state(): Promise<VantleRegistryState> {
    const { vantles, defaultVantleId } = await this.#documents.read();
    if (this.#isUnordered) await this.#documents.update((document) => document);
    const ordered = vantles.toSorted((left, right) => left.order - right.order);
    return {
      vantles: [LOCAL_VANTLE, ...(await Promise.all(ordered.map((entry) => this.present(entry))))],
      defaultVantleId,
      secureStorageAvailable: this.vault.isAvailable(),
    };
  }

  /** The remote ones, by their names. */
  async listOthers(): Promise<{ id: string; name: string }[]> {
    return (await this.#documents.read()).vantles.map(({ id, name }) => ({ id, name }));
  }

  /** With the places of its secrets; never for a page. */
  async require(vantleId: string): Promise<VantleEntry> {
    return requireEntry(await this.#documents.read(), vantleId);
  }

  /** Adds or changes a remote Vantle: all of it, or nothing. */
  async save(input: VantleSettingsInput): Promise<PresentedVantleEntry> {
    if (input.id === LOCAL_VANTLE_ID) throw new Error('The Local Vantle cannot be edited.');
    const added: (() => Promise<void>)[] = [];
    let previous: VantleEntry | undefined;
    let saved: VantleEntry | undefined;
    try {
      await this.#documents.update(async (document) => {
        previous = input.id === undefined ? undefined : requireEntry(document, input.id);
        requireRoom(document, input, previous);
        const entry = composeEntry(document, input, previous);
        await this.#storeSecrets(entry, input, added);
        requireCredentials(entry);
        await this.#storeImage(entry, input, added);
        saved = entry;
        const others = document.vantles.filter(({ id }) => id !== entry.id);
        const place = previous ? document.vantles.indexOf(previous) : others.length;
        return { ...document, vantles: others.toSpliced(place, 0, entry) };
      });
    } catch (error) {
      await this.#tidy(added);
      throw error;
    }
    if (!saved) throw new Error(VANTLE_MISSING);
    const entry = saved;
    if (previous) await this.#removeOwned(previous, entry);
    return this.present(entry);
  }

  /** Checks may end in another order than they began; the newest stays. */
  async recordConnectionHealth(vantleId: string, status: VantleConnectionStatus): Promise<void> {
    await this.#documents.update((document) => {
      const entry = document.vantles.find(({ id }) => id === vantleId);
      const known = entry?.connectionStatus;
      if (!entry || (known?.checkedAt ?? 0) > status.checkedAt) return undefined;
      const { specs = known?.specs, sshProtection = known?.sshProtection } = status;
      const connectionStatus = { ...status, ...(specs && { specs }), ...(sshProtection && { sshProtection }) };
      return withEntries(document, (each) => (each === entry ? { ...entry, connectionStatus } : each));
    });
  }

  async setDefault(vantleId: string): Promise<VantleRegistryState> {
    await this.#documents.update((document) => {
      if (vantleId !== LOCAL_VANTLE_ID) requireEntry(document, vantleId);
      return { ...document, defaultVantleId: vantleId };
    });
    return this.state();
  }

  /** A page may not know of every Vantle, or of one too many: those keep their places. */
  async reorder(vantleIds: readonly string[]): Promise<VantleRegistryState> {
    await this.#documents.update((document) =>
      withEntries(document, (entry) => {
        const order = vantleIds.indexOf(entry.id);
        return order < 0 ? entry : { ...entry, order };
      }),
    );
    return this.state();
  }

  async remove(vantleId: string): Promise<VantleRegistryState> {
    if (vantleId === LOCAL_VANTLE_ID) throw new Error('The Local Vantle cannot be removed.');
    let removed: VantleEntry | undefined;
    await this.#documents.update((document) => {
      removed = document.vantles.find(({ id }) => id === vantleId);
      if (!removed) return undefined;
      const { defaultVantleId } = document;
      return {
        ...document,
        vantles: document.vantles.filter((entry) => entry !== removed),
        defaultVantleId: defaultVantleId === vantleId ? LOCAL_VANTLE_ID : defaultVantleId,
      };
    });
    if (removed) await this.#removeOwned(removed);
    return this.state();
  }

  /** As pages see it: no place of a secret leaves the main process. */
  async present(entry: VantleEntry): Promise<PresentedVantleEntry> {
    const { privateKeyRef, passphraseRef, publicKeyRef, passwordRef, imageFile, ...shown } = entry;
    const imageDataUrl = imageFile === undefined ? undefined : await readIconDataUrl(this.#folderOf(entry), imageFile);
    return {
      ...shown,
      ...(imageDataUrl !== undefined && { imageDataUrl }),
      hasPrivateKey: privateKeyRef !== undefined,
      hasPassphrase: passphraseRef !== undefined,
      hasPublicKey: publicKeyRef !== undefined,
      hasPassword: passwordRef !== undefined,
    };
  }

  async #storeSecrets(entry: VantleEntry, input: VantleSettingsInput, added: (() => Promise<void>)[]): Promise<void> {
    for (const { field, ref, label } of SECRETS) {
      const secret = input[field];
      if (secret === undefined) continue;
      delete entry[ref];
      if (secret === '') continue;
      const metadata = { scope: 'vantle', ownerId: entry.id, label: `${entry.name} · ${label}` };
      const place = await this.vault.save(secret, undefined, metadata);
      added.push(() => this.vault.remove(place));
      entry[ref] = place;
    }
  }

  /** The picture before it stays until the new one is named in the registry. */
  async #storeImage(
    entry: VantleEntry,
    { image, clearImage }: VantleSettingsInput,
    added: (() => Promise<void>)[],
  ): Promise<void> {
    if (image) {
      const folder = this.#folderOf(entry);
      const file = await storeCustomIconFile(folder, image);
      added.push(() => removeIconFile(folder, file));
      entry.imageFile = file;
    } else if (clearImage) {
      delete entry.imageFile;
    }
  }

  /** What a Vantle kept outside the registry, except what `current` still has. */
  async #removeOwned(entry: VantleEntry, current?: VantleEntry): Promise<void> {
    const { imageFile } = entry;
    const refs = SECRETS.flatMap(({ ref }) => (entry[ref] === current?.[ref] ? [] : (entry[ref] ?? [])));
    await this.#tidy([
      ...(imageFile === undefined || imageFile === current?.imageFile
        ? []
        : [() => removeIconFile(this.#folderOf(entry), imageFile)]),
      ...refs.map((ref) => () => this.vault.remove(ref)),
    ]);
  }

  /** What is left behind harms nobody, and the change itself is decided by then. */
  async #tidy(steps: readonly (() => Promise<void>)[]): Promise<void> {
    for (const step of steps)
      await step().catch((error: unknown) => Logger.error('A Vantle left something behind:', error));
  }

  #folderOf({ id }: Pick<VantleEntry, 'id'>): string {
    return this.storage.resolve(`vantles/${id}`);
  }

  #parse(value: unknown): RegistryDocument {
    if (!isRecord(value) || value.version !== 1 || !Array.isArray(value.vantles))
      throw new Error('Unsupported Vantle registry format.');
    const vantles = value.vantles.filter(isEntry);
    this.#isUnordered = assignMissingOrder({ vantles });
    const { defaultVantleId } = value;
    return {
      version: 1,
      vantles,
      defaultVantleId: typeof defaultVantleId === 'string' ? defaultVantleId : LOCAL_VANTLE_ID,
    };
  }
}

/** Numbers all Vantles anew when one has no place yet: it follows by its age. Answers whether it did. */
export function assignMissingOrder({ vantles }: Pick<RegistryDocument, 'vantles'>): boolean {
  const hasOrder = ({ order }: { order?: unknown }): boolean => typeof order === 'number';
  if (vantles.every(hasOrder)) return false;
  const place = (entry: VantleEntry): number => (hasOrder(entry) ? entry.order : entry.createdAt);
  vantles.toSorted((left, right) => place(left) - place(right)).forEach((entry, order) => (entry.order = order));
  return true;
}

function isEntry(value: unknown): value is VantleEntry {
  return (
    isRecord(value) && typeof value.id === 'string' && typeof value.name === 'string' && isRecord(value.connection)
  );
}

function requireEntry({ vantles }: RegistryDocument, vantleId: string): VantleEntry {
  const entry = vantles.find(({ id }) => id === vantleId);
  if (!entry) throw new Error(VANTLE_MISSING);
  return entry;
}

function requireRoom({ vantles }: RegistryDocument, { name }: VantleSettingsInput, previous?: VantleEntry): void {
  if (!previous && vantles.length >= MAX_VANTLES) throw new Error(`You can save up to ${MAX_VANTLES} Vantles.`);
  const isTaken = vantles.some(
    (other) => other !== previous && other.name.toLocaleLowerCase() === name.toLocaleLowerCase(),
  );
  if (isTaken) throw new Error('A Vantle with this name already exists.');
}

function composeEntry(
  { vantles }: RegistryDocument,
  { name, icon, customSvg, color, connection }: VantleSettingsInput,
  previous?: VantleEntry,
): VantleEntry {
  const now = Date.now();
  const { customSvg: _svg, connectionStatus, ...kept } = previous ?? {};
  const isSameConnection = JSON.stringify(previous?.connection) === JSON.stringify(connection);
  return {
    id: randomUUID(),
    order: Math.max(-1, ...vantles.map(({ order }) => order)) + 1,
    createdAt: now,
    ...kept,
    kind: 'ssh',
    name,
    icon,
    ...(customSvg !== undefined && { customSvg }),
    color,
    connection,
    ...(isSameConnection && connectionStatus && { connectionStatus }),
    updatedAt: now,
  };
}

function requireCredentials({ connection, privateKeyRef, passwordRef }: VantleEntry & VantleSecretRefs): void {
  if (connection.authentication === 'vault' && privateKeyRef === undefined)
    throw new Error('Import a private key before using vaulted authentication.');
  if (connection.authentication === 'password' && passwordRef === undefined)
    throw new Error('Enter the SSH account password.');
}

function withEntries(document: RegistryDocument, change: (entry: VantleEntry) => VantleEntry): RegistryDocument {
  return { ...document, vantles: document.vantles.map(change) };
}
