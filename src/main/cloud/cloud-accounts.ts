/*
 * Keeps the cloud accounts in one JSON registry and their tokens in the vault, and turns an
 * account into a provider that can be called. Lookups go through `list` and `require`. `create`
 * and `change` share `#write`, which edits the list inside the store's update, reports the change
 * and hands back a copy of the account. A token's place in the vault is derived from the account
 * id, so saving, resolving and removing it need no other key.
 */
import { randomUUID } from 'node:crypto';
import { providerTokenRef } from '../../lib/secrets/secret-refs.ts';
import type {
  CloudDeploymentAccount,
  CloudDeploymentAccountRegistry,
  CloudDeploymentProviderKind,
} from '../../lib/types/source-control/cloud-deployment.ts';
import type { SecretsService } from '../secrets/secrets-service.ts';
import { JsonStore, type JsonStoreStorage } from '../storage/json-store.ts';
import { parseAccountRegistry } from './cloud-validation.ts';
import type { CloudDeploymentProvider } from './deployment-provider.ts';
import { resolveDeploymentProvider } from './provider-table.ts';

type Vault = Pick<SecretsService, 'save' | 'resolve' | 'remove'>;

/** What is absent stays as it is. */
export interface AccountChange {
  label?: string | undefined;
  baseUrl?: string | undefined;
  enabled?: boolean | undefined;
  token?: string | undefined;
}

/** The user's accounts with cloud platforms, for all projects. Their tokens lie in the vault. */
export class CloudAccounts {
  readonly #registry: JsonStore<CloudDeploymentAccountRegistry>;
  readonly #vault: Vault;
  /**
   * Called after the registry's update has gone through, for a write as well as a removal; an
   * update that throws doesn't reach it.
   */
  readonly #changed: () => void;

  constructor(storage: JsonStoreStorage, vault: Vault, changed: () => void) {
    this.#registry = new JsonStore(storage, {
      path: 'cloud-deployment-accounts.json',
      parse: parseAccountRegistry,
      empty: () => ({ accounts: [] }),
      damaged: 'aside',
    });
    this.#vault = vault;
    this.#changed = changed;
  }

  async list(): Promise<CloudDeploymentAccount[]> {
    return (await this.#registry.read()).accounts;
  }

  /**
   * `kind` is compared only when it is given. An unknown id throws too, so the caller gets an
   * account or an exception, never undefined.
   */
  async require(accountId: string, kind?: CloudDeploymentProviderKind): Promise<CloudDeploymentAccount> {
    const account = accountIn(await this.list(), accountId);
    if (kind && account.providerKind !== kind)
      throw new TypeError(`Account "${account.label}" is not a ${String(kind)} account`);
    return account;
  }

  async create(
    providerKind: CloudDeploymentProviderKind,
    label: string,
    token: string,
    baseUrl?: string,
  ): Promise<CloudDeploymentAccount> {
    const [id, now] = [randomUUID(), Date.now()];
    return this.#write(id, async (accounts) => {
      // The label is checked before the token is saved, so a refused name leaves no token behind
      // in the vault.
      refuseTakenLabel(accounts, label, id);
      const secretRef = await this.#saveToken(id, label, token);
      accounts.push({
        id,
        label,
        providerKind,
        secretRef,
        ...(baseUrl && { baseUrl }),
        configured: true,
        enabled: true,
        createdAt: now,
        updatedAt: now,
      });
    });
  }

  change(accountId: string, { label, baseUrl, enabled, token }: AccountChange): Promise<CloudDeploymentAccount> {
    return this.#write(accountId, async (accounts) => {
      const account = accountIn(accounts, accountId);
      if (label) refuseTakenLabel(accounts, label, accountId);
      account.label = label ?? account.label;
      // `??` keeps a given `false`, which is how an account gets disabled; only an absent value
      // leaves the old one.
      account.enabled = enabled ?? account.enabled;
      account.updatedAt = Date.now();
      if (baseUrl) account.baseUrl = baseUrl;
      // The other fields are done by now. Without a new token the stored reference and
      // `configured` stay as they are.
      if (!token) return;
      account.secretRef = await this.#saveToken(accountId, account.label, token);
      account.configured = true;
    });
  }

  async remove(accountId: string): Promise<void> {
    await this.#registry.update(({ accounts }) => {
      // Throws for an unknown id, and then neither the notice nor the removal from the vault below
      // is reached.
      const removed = accountIn(accounts, accountId);
      return { accounts: accounts.filter((account) => account !== removed) };
    });
    this.#changed();
    await this.#vault.remove(providerTokenRef(accountId));
  }

  /** With the account's own token and address, unless others are to be tried. */
  async connect(
    account: CloudDeploymentAccount,
    { token, baseUrl }: AccountChange = {},
  ): Promise<CloudDeploymentProvider> {
    // Checked before the token is resolved, so a disabled account doesn't get as far as the vault.
    if (!account.enabled) throw new TypeError(`Cloud deployment account "${account.label}" is disabled`);
    // The vault is asked only when no token was passed. Trying out a new token therefore neither
    // reads nor changes the stored one.
    return resolveDeploymentProvider(account.providerKind, {
      baseUrl: baseUrl ?? account.baseUrl,
      token: token ?? (await this.#vault.resolve(providerTokenRef(account.id))),
    });
  }

  async #write(
    accountId: string,
    edit: (accounts: CloudDeploymentAccount[]) => Promise<void>,
  ): Promise<CloudDeploymentAccount> {
    // `edit` changes the array in place and the same registry object is returned to be stored. For
    // `create`, the account looked up afterwards is the one that `edit` has just pushed.
    const { accounts } = await this.#registry.update(async (registry) => {
      await edit(registry.accounts);
      return registry;
    });
    this.#changed();
    // The spread makes a copy, so replacing `secretRef` for the caller leaves the account's own
    // reference in the registry untouched.
    return { ...accountIn(accounts, accountId), secretRef: '' };
  }

  #saveToken(accountId: string, label: string, token: string): Promise<string> {
    return this.#vault.save(token, providerTokenRef(accountId), { scope: 'cloud-provider', ownerId: accountId, label });
  }
}

function accountIn(accounts: readonly CloudDeploymentAccount[], accountId: string): CloudDeploymentAccount {
  const account = accounts.find(({ id }) => id === accountId);
  if (!account) throw new TypeError('Provider account not found');
  return account;
}

/**
 * `ownId` exempts the account itself, so it can be saved again under its present label. The
 * comparison is exact: `Prod` and `prod` count as two labels.
 */
function refuseTakenLabel(accounts: readonly CloudDeploymentAccount[], label: string, ownId: string): void {
  if (accounts.some((account) => account.label === label && account.id !== ownId))
    throw new TypeError(`A provider account named "${label}" already exists`);
}
