import { KeychainClosedError } from '../../lib/keychain-closed-error.ts';
import { keychainHelp } from '../../lib/secrets/keychain-help.ts';
import { generatedSecretRef } from '../../lib/secrets/secret-refs.ts';
import { assertRecord, isRecord, requireString } from '../../lib/validation.ts';
import { JsonStore } from '../storage/json-store.ts';
import type { JsonStoreStorage } from '../storage/json-store.ts';
import { Logger } from '../base/logger.ts';
import type { Log } from '../base/logger.ts';
import { clearRepeatedFailure, reportRepeatedFailure } from '../base/repeated-failure.ts';

const STORE_PATH = 'secrets/vault.json';

/** Encryption with a key that the operating system's keychain holds. */
export interface SafeStorage {
  /** False without a keychain that works. */
  isAvailable(): Promise<boolean>;
  /** Rejects, as `decrypt` does, with a `KeychainClosedError` while there is no key. */
  encrypt(text: string): Promise<Uint8Array>;
  /** Rejects bytes of another key. `reencrypt` asks for a fresh encryption, because the key was replaced. */
  decrypt(bytes: Uint8Array): Promise<{ text: string; reencrypt: boolean }>;
}

/** The build that wrote a record. */
export interface SecretWriter {
  app: string;
  version: string;
  build: string;
  platform: string;
}

/** What a person can read about a secret. It decides nothing. */
export interface SecretMetadata {
  scope?: string;
  ownerId?: string;
  label?: string;
}

interface VaultRecord extends SecretMetadata {
  /** Encrypted, in base64. */
  value: string;
  createdAt: number;
  updatedAt: number;
  writer?: SecretWriter;
}

type VaultDocument = Record<string, VaultRecord>;

export class VaultUnavailableError extends Error {
  override readonly name = 'VaultUnavailableError';

  constructor(cause?: unknown) {
    const help = keychainHelp(process.platform);
    super(`Secrets cannot be kept on this device: its keychain is missing or locked. ${help}`, { cause });
  }
}

export class VaultRecordMissingError extends Error {
  override readonly name = 'VaultRecordMissingError';
  readonly ref: string;

  constructor(ref: string) {
    super(`No secret is stored under "${ref}".`);
    this.ref = ref;
  }
}

export class VaultCiphertextUnreadableError extends Error {
  override readonly name = 'VaultCiphertextUnreadableError';
}

export interface SecretsServiceOptions {
  safeStorage: SafeStorage;
  writer?: SecretWriter;
  log?: Log;
}

/** The one place where secrets are kept. All other stores hold refs to them. */
export class SecretsService {
  readonly #safeStorage: SafeStorage;
  readonly #writer: SecretWriter | undefined;
  readonly #log: Log;
  readonly #document: JsonStore<VaultDocument>;
  #available = false;

  constructor(storage: JsonStoreStorage, { safeStorage, writer, log = Logger }: SecretsServiceOptions) {
    this.#safeStorage = safeStorage;
    this.#writer = writer;
    this.#log = log;
    // Setting a damaged vault aside would cut every owner off from its secret without a word.
    this.#document = new JsonStore(storage, {
      path: STORE_PATH,
      parse: parseDocument,
      empty: () => ({}),
      damaged: 'fail',
      log,
    });
    void this.#probe();
  }

  /** The answer of the latest look at the keychain. One that was missing is looked for again, so the next answer knows. */
  isAvailable(): boolean {
    if (!this.#available) void this.#probe();
    return this.#available;
  }

  /** For whoever would otherwise learn only at the end of a sign-in that it can't be kept. */
  async requireKeychain(): Promise<void> {
    if (!(await this.#probe())) throw new VaultUnavailableError();
  }

  /** Answers the ref, which is all that its owner keeps. A ref given again gets a new value, and so repairs an unreadable one. */
  async save(value: string, existingRef?: string, metadata: SecretMetadata = {}): Promise<string> {
    await this.requireKeychain();
    if (value === '') throw new TypeError('Credential value must not be empty');
    const encrypted = await this.#encrypt(value);
    const ref = existingRef ?? generatedSecretRef();
    await this.#document.update((records) => {
      const existing = records[ref];
      const now = Date.now();
      const described = { ...pickMetadata(existing), ...pickMetadata(metadata) };
      const record: VaultRecord = {
        value: encrypted,
        createdAt: existing?.createdAt ?? now,
        updatedAt: now,
        ...(this.#writer && { writer: this.#writer }),
        ...(described.scope && { scope: described.scope }),
        ...(described.ownerId && { ownerId: described.ownerId }),
        ...(described.label && { label: described.label }),
      };
      return { ...records, [ref]: record };
    });
    clearRepeatedFailure(incidentOf(ref));
    return ref;
  }

  async resolve(ref: string): Promise<string> {
    await this.requireKeychain();
    const record = await this.#find(ref);
    if (!record) throw new VaultRecordMissingError(ref);
    const { text, reencrypt } = await this.#safeStorage
      .decrypt(Buffer.from(record.value, 'base64'))
      .catch((cause: unknown) => {
        // Nothing is wrong with the record.
        if (cause instanceof KeychainClosedError) throw new VaultUnavailableError(cause);
        const error = new VaultCiphertextUnreadableError(describeUnreadableRecord(ref, record), {
          cause,
        });
        reportRepeatedFailure(incidentOf(ref), error);
        throw error;
      });
    clearRepeatedFailure(incidentOf(ref));
    if (reencrypt) {
      await this.#rotateCiphertext(ref, record.value, text).catch((error: unknown) =>
        this.#log.dev('Vault record could not be re-encrypted after a key rotation:', error),
      );
    }
    return text;
  }

  /** For secrets that may be missing, or unreadable for good. One behind a closed keychain is neither. */
  resolveOrNull(ref: string): Promise<string | null> {
    return this.resolve(ref).catch(async (error: unknown) => {
      if (error instanceof VaultUnavailableError && (await this.exists(ref))) throw error;
      return null;
    });
  }

  async exists(ref: string): Promise<boolean> {
    return (await this.#find(ref)) !== undefined;
  }

  async remove(ref: string): Promise<void> {
    await this.#document.update((records) => {
      if (!Object.hasOwn(records, ref)) return undefined;
      const { [ref]: _removed, ...others } = records;
      return others;
    });
  }

  async #find(ref: string): Promise<VaultRecord | undefined> {
    const records = await this.#document.read();
    return Object.hasOwn(records, ref) ? records[ref] : undefined;
  }

  async #rotateCiphertext(ref: string, former: string, text: string): Promise<void> {
    const value = await this.#encrypt(text);
    await this.#document.update((records) => {
      const record = records[ref];
      // A new secret may have been saved meanwhile.
      return record?.value === former ? { ...records, [ref]: { ...record, value, updatedAt: Date.now() } } : undefined;
    });
  }

  async #encrypt(text: string): Promise<string> {
    const encrypted = await this.#safeStorage.encrypt(text).catch((cause: unknown) => {
      throw cause instanceof KeychainClosedError ? new VaultUnavailableError(cause) : cause;
    });
    return Buffer.from(encrypted).toString('base64');
  }

  async #probe(): Promise<boolean> {
    this.#available = await this.#safeStorage.isAvailable().catch(() => false);
    return this.#available;
  }
}

function parseDocument(value: unknown): VaultDocument {
  const document = assertRecord(value, 'The vault');
  const records: VaultDocument = Object.create(null);
  for (const [ref, record] of Object.entries(document)) records[ref] = parseRecord(ref, record);
  return records;
}

function parseRecord(ref: string, stored: unknown): VaultRecord {
  const { value, createdAt, updatedAt, writer, scope, ownerId, label } = assertRecord(
    stored,
    `The vault's record "${ref}"`,
  );
  return {
    value: requireString(value, `The vault's value of "${ref}"`),
    createdAt: Number(createdAt) || 0,
    updatedAt: Number(updatedAt) || 0,
    ...(isRecord(writer) && {
      writer: {
        app: String(writer['app']),
        version: String(writer['version']),
        build: String(writer['build']),
        platform: String(writer['platform']),
      },
    }),
    ...(typeof scope === 'string' && { scope }),
    ...(typeof ownerId === 'string' && { ownerId }),
    ...(typeof label === 'string' && { label }),
  };
}

function pickMetadata({ scope, ownerId, label }: SecretMetadata = {}): SecretMetadata {
  return {
    ...(scope !== undefined && { scope }),
    ...(ownerId !== undefined && { ownerId }),
    ...(label !== undefined && { label }),
  };
}

function incidentOf(ref: string): string {
  return `Credential "${ref}" could not be read`;
}

/** A key that was replaced and a damaged record look the same. */
function describeUnreadableRecord(ref: string, { label = ref, writer }: VaultRecord): string {
  const author = writer
    ? ` It was written by ${writer.app} ${writer.version} (${writer.build} build) on ${writer.platform}.`
    : '';
  return `The secret "${label}" can't be read: this computer's keychain holds another key than the one it was written with, or what is stored of it is damaged.${author} Enter it again.`;
}
