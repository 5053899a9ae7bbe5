/*
 * Keeps the GitHub accounts and their credentials as one JSON document in the vault. Reading
 * parses that document and drops what can't be used, or first moves a credential over from the
 * legacy record. Changes run read, edit and write under one lock, which spans this instance's
 * queue and a mutex between processes. An async context marks the lock's holder, so that `change`
 * can be called inside `locked`.
 */
import { AsyncLocalStorage } from 'node:async_hooks';
import { KeyedQueue } from '../../../lib/async/keyed-queue.ts';
import { parseJson } from '../../../lib/formats/parse-json.ts';
import { uuidv7 } from '../../../lib/ids.ts';
import { GITHUB_ACCOUNTS_REF, LEGACY_GITHUB_TOKEN_REF } from '../../../lib/secrets/secret-refs.ts';
import { isRecord } from '../../../lib/validation.ts';
import type { CrossProcessMutex } from '../../base/cross-process-mutex.ts';
import { Logger } from '../../base/logger.ts';
import { type SecretsService, VaultCiphertextUnreadableError } from '../../secrets/secrets-service.ts';
import { mapUsable, readId, readNumber, readRecord, readString, readText } from '../../../lib/formats/payload.ts';

const ACCOUNTS_VERSION = 1;
/** Longer than one exchange with GitHub can take. */
const REFRESH_LOCK_WAIT_MS = 12_000;

/** The two times are in epoch milliseconds. */
export interface GitHubCredentials {
  version: 1;
  accessToken: string;
  /**
   * The sign-in service discards an account whose client id differs from its own, but lets
   * credentials without one pass.
   */
  clientId?: string;
  refreshToken?: string;
  /**
   * A missing time counts as never expiring when the sign-in service checks it.
   */
  accessTokenExpiresAt?: number;
  refreshTokenExpiresAt?: number;
}

export interface GitHubAccount {
  /**
   * Made here and not taken from GitHub, so it stays the same when the login changes.
   */
  id: string;
  /** Empty until it is known. */
  login: string;
  name: string | null;
  credentials: GitHubCredentials;
  addedAt: number;
  /**
   * Decides who takes over when the active account is removed: the highest value wins.
   */
  lastUsedAt: number;
}

export interface GitHubAccountList {
  version: number;
  /**
   * Null when there are no accounts. `listOf` makes sure that it otherwise names one of them.
   */
  activeId: string | null;
  accounts: GitHubAccount[];
}

export type AccountVault = Pick<SecretsService, 'exists' | 'resolve' | 'save' | 'remove' | 'requireKeychain'>;

export function newAccount(login: string, credentials: GitHubCredentials): GitHubAccount {
  const now = Date.now();
  return { id: uuidv7(), login, name: null, credentials, addedAt: now, lastUsedAt: now };
}

/** The signed-in accounts: one document in the vault, which all instances of the app share. */
export class GitHubAccountStore {
  readonly #vault: AccountVault;
  readonly #mutex: Pick<CrossProcessMutex, 'acquire'>;
  readonly #queue = new KeyedQueue();
  /**
   * Set just for the calls made from within a locked operation. Other callers running at the same
   * time see nothing here and have to queue.
   */
  readonly #holder = new AsyncLocalStorage<true>();

  constructor(vault: AccountVault, mutex: Pick<CrossProcessMutex, 'acquire'>) {
    this.#vault = vault;
    this.#mutex = mutex;
  }

  /** Fails where no account could be kept. */
  requireKeychain(): Promise<void> {
    return this.#vault.requireKeychain();
  }

  /** Fails while the keychain is locked, which costs no account. */
  async read(): Promise<GitHubAccountList> {
    if (await this.#vault.exists(GITHUB_ACCOUNTS_REF)) return this.#readList();
    if (!(await this.#vault.exists(LEGACY_GITHUB_TOKEN_REF))) return listOf([]);
    // Looks for the list again under the lock, since another instance may have moved the
    // credential while this one waited.
    return this.locked(async () =>
      (await this.#vault.exists(GITHUB_ACCOUNTS_REF)) ? this.#readList() : this.#migrateLegacyCredentials(),
    );
  }

  async find(id: string): Promise<GitHubAccount | undefined> {
    return (await this.read()).accounts.find((account) => account.id === id);
  }

  /** `edit` changes the list in place. */
  change(edit: (list: GitHubAccountList) => void): Promise<void> {
    // The list is read inside the lock, so the edit applies to the latest copy. If `edit` throws,
    // nothing is written.
    return this.locked(async () => {
      const list = await this.read();
      edit(list);
      await this.#write(list);
    });
  }

  /**
   * Keeps this instance and all others from the list, since an older copy written back would restore a refresh token
   * that is redeemed already. Its holder may take it again.
   */
  locked<T>(operation: () => Promise<T>): Promise<T> {
    // Without this shortcut a `change` inside `locked` would wait in the queue for the very
    // operation that is waiting for it.
    if (this.#holder.getStore()) return operation();
    // One key for all operations puts this instance's callers in a row before they compete with
    // other processes for the mutex.
    return this.#queue.run('accounts', async () => {
      const release = await this.#mutex.acquire({ timeoutMs: REFRESH_LOCK_WAIT_MS });
      try {
        return await this.#holder.run(true, operation);
      } finally {
        await release();
      }
    });
  }

  async #readList(): Promise<GitHubAccountList> {
    const text = await this.#decrypted(GITHUB_ACCOUNTS_REF);
    if (text === undefined) return listOf([]);
    const document = parseJson(text);
    // A document of another version or shape is removed from the vault below, while one that can't
    // be decrypted is left there and just reads as empty.
    if (isRecord(document) && document['version'] === ACCOUNTS_VERSION && Array.isArray(document['accounts']))
      return listOf(mapUsable(document['accounts'], parseAccount), readString(document, 'activeId'));
    Logger.error('Discarding unusable GitHub accounts');
    await this.#vault.remove(GITHUB_ACCOUNTS_REF);
    return listOf([]);
  }

  async #migrateLegacyCredentials(): Promise<GitHubAccountList> {
    const text = await this.#decrypted(LEGACY_GITHUB_TOKEN_REF);
    if (text === undefined) return listOf([]);
    const credentials = parseCredentials(parseJson(text));
    // The legacy record holds no login, so the account starts with an empty one, which the sign-in
    // service fills in once it has read the profile.
    const list = listOf(credentials ? [newAccount('', credentials)] : []);
    // Written before the old record is removed: if the process stops in between, the credential is
    // still in the vault, and the next read finds the list first.
    if (credentials) await this.#write(list);
    await this.#vault.remove(LEGACY_GITHUB_TOKEN_REF);
    if (credentials) Logger.info('Moved the stored GitHub credential into the account list');
    else Logger.error('Discarding unusable GitHub credentials');
    return list;
  }

  /** A record of another key reads as absent, so that signing in again replaces it. */
  #decrypted(ref: string): Promise<string | undefined> {
    return this.#vault.resolve(ref).catch((error: unknown) => {
      // Other errors, such as a locked keychain, have to be passed on. Taken for an empty list,
      // they would let the next change overwrite the stored accounts.
      if (error instanceof VaultCiphertextUnreadableError) return undefined;
      throw error;
    });
  }

  async #write(list: GitHubAccountList): Promise<void> {
    await this.#vault.save(JSON.stringify(list), GITHUB_ACCOUNTS_REF, { label: 'GitHub accounts' });
  }
}

function listOf(accounts: GitHubAccount[], activeId?: string | null): GitHubAccountList {
  // An id that matches no account falls back to the first one: with accounts a and b and a stored
  // id of c, a becomes active. An empty list gives null.
  const active = accounts.find(({ id }) => id === activeId) ?? accounts[0];
  return { version: ACCOUNTS_VERSION, activeId: active?.id ?? null, accounts };
}

function parseAccount(entry: unknown): GitHubAccount | null {
  const id = readString(entry, 'id');
  const stored = readRecord(entry, 'credentials');
  // Null marks the entry as unusable, so that one bad entry doesn't cost the rest of the list.
  if (!id || !stored) return null;
  const credentials = parseCredentials(stored);
  if (!credentials) {
    Logger.error('Discarding a malformed GitHub account entry');
    return null;
  }
  return {
    id,
    login: readText(entry, 'login'),
    name: readString(entry, 'name'),
    credentials,
    addedAt: readNumber(entry, 'addedAt'),
    lastUsedAt: readNumber(entry, 'lastUsedAt'),
  };
}

function parseCredentials(stored: unknown): GitHubCredentials | null {
  const accessToken = readString(stored, 'accessToken');
  // The access token and the version are required. The other values are optional, and one that is
  // empty or zero is left out of the result altogether.
  if (readNumber(stored, 'version') !== 1 || !accessToken) return null;
  const clientId = readString(stored, 'clientId');
  const refreshToken = readString(stored, 'refreshToken');
  const accessTokenExpiresAt = readId(stored, 'accessTokenExpiresAt');
  const refreshTokenExpiresAt = readId(stored, 'refreshTokenExpiresAt');
  return {
    version: 1,
    accessToken,
    ...(clientId && { clientId }),
    ...(refreshToken && { refreshToken }),
    ...(accessTokenExpiresAt && { accessTokenExpiresAt }),
    ...(refreshTokenExpiresAt && { refreshTokenExpiresAt }),
  };
}
