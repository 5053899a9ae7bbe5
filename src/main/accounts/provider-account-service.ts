/*
 * Keeps the app's registry of accounts in step with what the harnesses report, and works out which
 * account a sign-in, sign-out or status query means. Status reads and credential changes go
 * through the orchestrator with the environment that the registry gives for the account, and what
 * comes back updates the registry. A list reads the harness again once its last sync is 30 seconds
 * old, and a logout clears that time. Adding an account by key has a fixed order: begin a pending
 * record, store the key in its environment, then finalize it, or discard it on failure.
 */
import { SingleFlight } from '../../lib/async/single-flight.ts';
import type { HarnessAccount, HarnessAuthEntry, HarnessAuthStatus } from '../../lib/types/harness.ts';
import type { LoginOptions, ProviderAuthStatus } from '../../lib/types/providers/provider-account.ts';
import { legacyHarnessAccountId } from '../../lib/workspace/thread-account.ts';
import type { HarnessAccountRegistry } from './harness-account-registry.ts';
import { agentRecord } from '../drivers/agent-records.ts';
import { credentialsAreReadable } from '../drivers/sign-in-status.ts';
import type { ProviderAccountOrchestrator } from './provider-account-orchestrator.ts';

const SYNC_LIFETIME_MS = 30_000;
const ACCOUNT_GONE = 'The selected account no longer exists.';

export interface ProviderAccountsOptions {
  registry: HarnessAccountRegistry;
  orchestrator: ProviderAccountOrchestrator;
  /** Removes an account with all that the app holds for it. */
  removeAccount: (accountId: string) => Promise<boolean>;
}

/** The accounts of every harness as the pages see them, kept in step with what the harnesses say. */
export class ProviderAccounts {
  readonly #registry: HarnessAccountRegistry;
  readonly #orchestrator: ProviderAccountOrchestrator;
  readonly #removeAccount: (accountId: string) => Promise<boolean>;
  /**
   * The time of the last sync by harness id, in memory only. A missing entry counts as time 0, so
   * the next list is due at once.
   */
  readonly #lastSync = new Map<string, number>();
  /**
   * Keyed by harness id, so that callers who ask for the same list at the same time share one
   * read.
   */
  readonly #lists = new SingleFlight<HarnessAccount[]>();

  constructor({ registry, orchestrator, removeAccount }: ProviderAccountsOptions) {
    this.#registry = registry;
    this.#orchestrator = orchestrator;
    this.#removeAccount = removeAccount;
  }

  list(harnessId?: string, refresh = false): Promise<HarnessAccount[]> {
    // Without a harness the registry answers as it stands; no harness is asked.
    if (harnessId === undefined) return this.#registry.list();
    // After 29,999 ms the registry is still trusted to be current; from 30,000 ms on the harness
    // is asked first.
    const isDue = refresh || Date.now() - (this.#lastSync.get(harnessId) ?? 0) >= SYNC_LIFETIME_MS;
    return this.#lists.run(harnessId, () => this.#read(harnessId, isDue));
  }

  /** For whoever has just signed in or out: an answer that is under way may not know of it. */
  listAnew(harnessId: string): Promise<HarnessAccount[]> {
    return this.#lists.runAnew(harnessId, () => this.#read(harnessId, true));
  }

  /** Makes an account of a sign-in that the user has just done. One whose harness cannot tell the provider now is named later. */
  async finalizePending(pendingId: string, providerId?: string, label?: string): Promise<HarnessAccount> {
    const pending = this.#registry.findPending(pendingId);
    if (!pending) throw new Error('The pending account no longer exists.');
    const { harnessId } = pending;
    const { state, accounts } = await this.#statusOf(this.#registry.pendingAccount(harnessId, pendingId));
    // Without a providerId the comparison is of a value with itself, so the first account not
    // marked inactive is taken.
    const entry = accounts.find((each) => each.active !== false && each.providerId === (providerId ?? each.providerId));
    // Only a definite answer may refuse the sign-in. With 'error' or 'unknown' the account is
    // still made, from the provider the caller named, if any.
    if (!entry && (state === 'authenticated' || state === 'unauthenticated'))
      throw new Error('The provider did not report a completed sign-in.');
    const provider = entry?.providerId ?? providerId ?? '';
    // The name falls back from the reported label to the provider id and then to the harness id.
    return this.#registry.finalizePending(pendingId, provider, entry?.label || provider || harnessId, label);
  }

  /** An account of its own, beside those that the provider has already. */
  async addByKey(harnessId: string, providerId: string, key: string): Promise<HarnessAccount> {
    // Stands outside the try: if no pending record could be made, there is none to discard.
    const id = await this.#registry.beginPending(harnessId, providerId);
    try {
      const environment = this.#registry.environment(this.#registry.pendingAccount(harnessId, id));
      await this.#orchestrator.setCredential(harnessId, providerId, key, environment);
      // The await matters: without it a rejection from finalizePending would bypass the catch, and
      // the pending record would stay behind.
      return await this.finalizePending(id, providerId);
    } catch (error) {
      await this.#registry.discardPending(id);
      throw error;
    }
  }

  /** Answers whether another account is in use now. */
  async activate(accountId: string): Promise<boolean> {
    const account = (await this.#registry.list()).find(({ id }) => id === accountId);
    if (!account) throw new Error(ACCOUNT_GONE);
    const { containerKind, sourceId, harnessId, providerId } = account;
    // Switching applies to accounts in the harness's own home that carry a source id, which is the
    // credential id handed to the harness. For the rest false is answered and nothing is changed.
    if (
      containerKind !== 'legacy-default' ||
      !sourceId ||
      !this.#orchestrator.capabilities(harnessId)?.accountActivation
    )
      return false;
    await this.#orchestrator.activateAccount(harnessId, providerId, sourceId, this.#registry.environment(account));
    return true;
  }

  async getAuthStatus(harnessId: string, projectPath?: string, accountId?: string): Promise<ProviderAuthStatus> {
    const capabilities = this.#orchestrator.capabilities(harnessId);
    if (!capabilities)
      return {
        capabilities,
        state: 'unsupported',
        accounts: [],
        detail: `Authentication is not supported for harness: ${harnessId}`,
      };
    // Without an account id the home and the managed accounts are merged; with one, that account
    // alone is read.
    if (accountId === undefined) return { capabilities, ...(await this.mergedAuthStatus(harnessId, projectPath)) };
    return {
      capabilities,
      ...(await this.#statusOf(await this.#resolveCredentialAccount(harnessId, accountId), projectPath)),
    };
  }

  /** The harness's own home together with the accounts the app keeps for it. */
  async mergedAuthStatus(harnessId: string, projectPath?: string): Promise<HarnessAuthStatus> {
    const home = await this.#orchestrator.getStatus(harnessId, projectPath);
    // A failed read is returned as it is, before reconcileLegacy, so the registry is not compared
    // with a list that nobody could read.
    if (home.state === 'error' || home.state === 'unknown' || this.#orchestrator.isAcpAgent(harnessId)) return home;
    // Gets the accounts of the home alone; the managed ones are added to a separate copy further
    // down and must not be taken for home accounts.
    await this.#registry.reconcileLegacy(harnessId, home.accounts);
    this.#lastSync.set(harnessId, Date.now());
    const accounts: HarnessAuthEntry[] = [...home.accounts];
    let isSignedIn = home.state === 'authenticated';
    for (const account of await this.#managed(harnessId)) {
      // An account whose provider is not known yet is left out here; #settleUnnamed deals with it
      // during a sync.
      if (!account.providerId) continue;
      const status = await this.#statusOf(account, projectPath);
      isSignedIn ||= status.state === 'authenticated';
      // One unreadable account is skipped and does not spoil the answer for the others.
      if (status.state === 'error' || status.state === 'unknown') continue;
      await this.#followRenamed(account, status.accounts);
      for (const entry of status.accounts) {
        if (entry.active === false) continue;
        // The same provider by the same method would show up twice under one name. If the list
        // already has such an entry, a second one labelled "Acme" from the account "Work" becomes
        // "Acme (Work)".
        const isAlike = accounts.some(
          ({ providerId, method }) => providerId === entry.providerId && method === entry.method,
        );
        accounts.push({
          ...entry,
          id: `${entry.id}.${account.id}`,
          label: isAlike && account.label ? `${entry.label} (${account.label})` : entry.label,
        });
      }
    }
    // One signed-in account is enough for 'authenticated', even if the home itself is signed out.
    return { ...home, state: isSignedIn ? 'authenticated' : 'unauthenticated', accounts };
  }

  /** The account a sign-in is for: the one that is named, the harness's own home while nobody uses that, or else a new one. */
  async loginAccount(
    harnessId: string,
    { accountId, providerId }: LoginOptions,
  ): Promise<{ id?: string; providerId?: string; environment: Record<string, string> }> {
    if (accountId !== undefined) {
      const account = await this.#resolveCredentialAccount(harnessId, accountId);
      return {
        id: account.id,
        ...(account.providerId && { providerId: account.providerId }),
        environment: this.#registry.environment(account),
      };
    }
    // Goes through list, so the harness may be synced first and a recent sign-in in its home is
    // noticed.
    const isHomeFree = !(await this.list(harnessId)).some(({ containerKind }) => containerKind === 'legacy-default');
    // An empty environment sends the sign-in to the harness's own home, which is also how
    // beginLogin recognises it. This happens too when the home is taken but the harness has no
    // account driver to keep a second one apart.
    if (isHomeFree || !agentRecord(harnessId)?.accounts?.driver) return { environment: {} };
    // The pending record exists before the sign-in starts, because its environment decides where
    // the credentials land. Its id is what finalizePending needs afterwards.
    const id = await this.#registry.beginPending(harnessId, providerId);
    return { id, environment: this.#registry.environment(this.#registry.pendingAccount(harnessId, id)) };
  }

  async #resolveCredentialAccount(harnessId: string, accountId: string): Promise<HarnessAccount> {
    const account = (await this.#registry.list(harnessId)).find(({ id }) => id === accountId);
    if (account) return account;
    // The harness's own home can be named even while the registry lists no account for it.
    if (accountId === legacyHarnessAccountId(harnessId)) return this.#registry.resolve(harnessId, accountId);
    // A pending account is accepted only for the harness it was begun for; otherwise the id counts
    // as gone.
    if (this.#registry.findPending(accountId)?.harnessId === harnessId)
      return this.#registry.pendingAccount(harnessId, accountId);
    throw new Error(ACCOUNT_GONE);
  }

  async logout(harnessId: string, providerId?: string, accountId?: string): Promise<void> {
    const holders =
      providerId === undefined
        ? []
        : (await this.#registry.list(harnessId)).filter((account) => account.providerId === providerId);
    const [holder] = holders;
    // Refuses to guess: with two accounts for one provider and no account id, the logout could hit
    // the wrong one. An explicit accountId skips this check.
    if (accountId === undefined && holder && holders.length > 1) {
      throw new Error(
        `${holder.providerName || providerId} is connected on ${holders.length} accounts. Disconnect it from the accounts tab to choose which one.`,
      );
    }
    // There is no harness logout to run in these cases, so at most the app's own record is
    // removed.
    if (!this.#orchestrator.capabilities(harnessId) || this.#orchestrator.isAcpAgent(harnessId)) {
      if (accountId !== undefined) await this.#registry.remove(accountId);
      return;
    }
    // With no account found the environment below is undefined, the orchestrator's default
    // applies, and the logout acts on the harness's own home.
    const account = accountId === undefined ? holder : await this.#resolveCredentialAccount(harnessId, accountId);
    await this.#orchestrator.logout(
      harnessId,
      providerId ?? account?.providerId,
      account && this.#registry.environment(account),
      { provider: account?.providerName || account?.label, credential: account?.sourceId },
    );
    // Makes the next list ask the harness again and not show the account for up to 30 seconds
    // more. It is reached only if the logout did not throw.
    this.#lastSync.delete(harnessId);
  }

  async environmentOf(harnessId: string, accountId: string | undefined): Promise<Record<string, string> | undefined> {
    return accountId === undefined
      ? undefined
      : this.#registry.environment(await this.#resolveCredentialAccount(harnessId, accountId));
  }

  async #read(harnessId: string, synchronizes: boolean): Promise<HarnessAccount[]> {
    // The sync's findings are written to the registry, so the list must be read after it.
    if (synchronizes) await this.#synchronize(harnessId);
    return this.#registry.list(harnessId);
  }

  async #synchronize(harnessId: string): Promise<void> {
    // An agent that the user added is its own account.
    if (!this.#orchestrator.capabilities(harnessId) || this.#orchestrator.isAcpAgent(harnessId)) return;
    const { state, accounts } = await this.#orchestrator.getStatus(harnessId);
    // Reconciling needs a definite answer; after a failed read the stored accounts stay as they
    // were.
    if (state !== 'error' && state !== 'unknown') await this.#registry.reconcileLegacy(harnessId, accounts);
    for (const account of await this.#managed(harnessId)) if (!account.providerId) await this.#settleUnnamed(account);
    // Set even if the home could not be read, so a harness in trouble is not asked again on each
    // list within the 30 seconds.
    this.#lastSync.set(harnessId, Date.now());
  }

  /** An account may name its provider by an id that was made of the provider's name. */
  async #followRenamed({ id, providerId, providerName }: HarnessAccount, entries: HarnessAuthEntry[]): Promise<void> {
    // The stored id is still in use, so there is nothing to follow. Otherwise an entry whose label
    // equals the stored name is taken as the same provider: "my-acme" named "Acme" moves to id
    // "a1" if the harness lists "a1" as "Acme".
    if (entries.some((entry) => entry.providerId === providerId)) return;
    const renamed = entries.find(({ label }) => label === providerName);
    if (renamed) await this.#registry.adoptManagedCredential(id, renamed.providerId, providerName);
  }

  /** An account that was made before its provider was known. */
  async #settleUnnamed(account: HarnessAccount): Promise<void> {
    // Ends in one of three ways: a usable entry gives the account its provider, a definite
    // sign-out with readable credentials removes it, and in any other case it stays for a later
    // sync.
    const { state, accounts } = await this.#statusOf(account);
    const entry = accounts.find(({ active }) => active !== false);
    if (entry) await this.#registry.adoptManagedCredential(account.id, entry.providerId, entry.label);
    // Its credentials go with it, so nothing may be left in doubt.
    else if (
      state === 'unauthenticated' &&
      (await credentialsAreReadable(agentRecord(account.harnessId)?.signIn, this.#registry.environment(account)))
    )
      await this.#removeAccount(account.id);
  }

  /**
   * The account's environment is what makes the harness report on this account and not on its own
   * home.
   */
  #statusOf(account: HarnessAccount, projectPath?: string): Promise<HarnessAuthStatus> {
    return this.#orchestrator.getStatus(account.harnessId, projectPath, this.#registry.environment(account));
  }

  /**
   * Leaves out accounts in the harness's own home, since those are covered by the status read
   * without an environment.
   */
  async #managed(harnessId: string): Promise<HarnessAccount[]> {
    return (await this.#registry.list(harnessId)).filter(({ containerKind }) => containerKind === 'managed');
  }
}
