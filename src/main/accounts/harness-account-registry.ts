import { randomUUID } from 'node:crypto';
import { isReroruvCustomProviderId } from '../../lib/providers/custom-provider-id.ts';
import type { HarnessAccount, HarnessAuthEntry } from '../../lib/types/harness.ts';
import { accountForNewThreads, legacyHarnessAccountId, namedAccount } from '../../lib/workspace/thread-account.ts';
import { isRecord } from '../../lib/validation.ts';
import { JsonStore } from '../storage/json-store.ts';
import type { JsonStoreStorage } from '../storage/json-store.ts';
import { chooseAccount } from './account-choice.ts';
import { assertUniqueLabel, isGeneratedLabel, nextGeneratedLabel } from './account-labels.ts';
import { harnessHomeAccount, reconciledLegacyAccounts } from './legacy-accounts.ts';
import { agentRecord } from '../drivers/agent-records.ts';

const DOCUMENT = 'harness-accounts.json';
const CONTAINERS = 'harness-accounts';
/** Lies beside the container of a sign-in under way, and names the process that keeps it in mind. */
const PENDING = '.pending.json';

export interface AccountStorage extends JsonStoreStorage {
  ensureDirectory(relativePath: string): Promise<void>;
  remove(relativePath: string): Promise<void>;
  list(relativeFolder: string): Promise<string[]>;
  read(relativePath: string): Promise<unknown>;
}

export interface HarnessAccountRegistryOptions {
  /** Agents the user added sign in through their own protocol. */
  isAcpAgentId?: (harnessId: string) => boolean;
  platform?: NodeJS.Platform;
}

/** Fields and accounts of a form that this version does not know are kept as they are. */
interface AccountDocument {
  schemaVersion: 1;
  accounts: unknown[];
}

interface PendingSignIn {
  id: string;
  harnessId: string;
  /** Empty until the user has chosen. */
  providerId: string;
}

/** The accounts each harness runs under, and where the credentials of each lie. */
export class HarnessAccountRegistry {
  readonly #storage: AccountStorage;
  readonly #store: JsonStore<AccountDocument>;
  readonly #isAcpAgentId: (harnessId: string) => boolean;
  readonly #platform: NodeJS.Platform;
  readonly #pending = new Map<string, PendingSignIn>();
  readonly #repairedHomes = new Set<string>();

  constructor(
    storage: AccountStorage,
    { isAcpAgentId = () => false, platform = process.platform }: HarnessAccountRegistryOptions = {},
  ) {
    this.#storage = storage;
    this.#store = new JsonStore(storage, {
      path: DOCUMENT,
      parse: parseDocument,
      empty: () => ({ schemaVersion: 1, accounts: [] }),
      damaged: 'aside',
    });
    this.#isAcpAgentId = isAcpAgentId;
    this.#platform = platform;
  }

  /** Oldest first. */
  async list(harnessId?: string): Promise<HarnessAccount[]> {
    await this.#forgetAcpAccounts();
    const rows = accountsIn(await this.#store.read())
      .filter(
        (row) => (harnessId === undefined || row.harnessId === harnessId) && !isReroruvCustomProviderId(row.providerId),
      )
      .toSorted(byAge);
    await this.#repairContainerHomes(rows);
    return rows;
  }

  /** Makes the rows of the harness's own home what the harness says is signed in there. */
  async reconcileLegacy(harnessId: string, entries: readonly HarnessAuthEntry[]): Promise<HarnessAccount[]> {
    let own: HarnessAccount[] = [];
    await this.#mutate((rows) => {
      const isLegacy = (row: HarnessAccount) => row.harnessId === harnessId && row.containerKind === 'legacy-default';
      const managed = rows.filter((row) => row.harnessId === harnessId && !isLegacy(row));
      const legacy = reconciledLegacyAccounts({ harnessId, entries, managed, previous: rows.filter(isLegacy) });
      own = [...managed, ...legacy].toSorted(byAge);
      return [...rows.filter((row) => !isLegacy(row)), ...legacy];
    });
    return own;
  }

  /** The account to ask something of the harness itself, which costs nothing. */
  async resolve(harnessId: string, accountId?: string): Promise<HarnessAccount> {
    const rows = await this.list(harnessId);
    const named = rows.find(({ id }) => id === accountId);
    if (named) return named;
    const asked = accountId && !isReservedAccountId(accountId) ? accountId : undefined;
    if (asked === legacyHarnessAccountId(harnessId)) return harnessHomeAccount(harnessId);
    const [first] = rows;
    if (first && rows.length === 1) return first;
    if (asked === undefined) return accountForNewThreads(rows) ?? first ?? harnessHomeAccount(harnessId);
    throw new Error('The selected account no longer exists.');
  }

  /** The account that work runs under and is paid from: the named one, or one that is offered. It is of that provider. */
  async resolveForProvider(harnessId: string, providerId?: string, accountId?: string): Promise<HarnessAccount> {
    const rows = providerId
      ? (await this.list(harnessId)).filter((row) => row.providerId === providerId)
      : [await this.resolve(harnessId, accountId)];
    return namedAccount(rows, accountId) ?? chooseAccount(rows) ?? harnessHomeAccount(harnessId, providerId);
  }

  /** The variables that point the account's harness at its credentials; none for the harness's own home. */
  environment(account: Pick<HarnessAccount, 'id' | 'harnessId' | 'containerKind'>): Record<string, string> {
    if (account.containerKind !== 'managed') return {};
    return agentRecord(account.harnessId)?.accounts?.environment(this.containerPath(account.id)) ?? {};
  }

  /** Where a managed account's harness keeps its credentials. */
  containerPath(accountId: string): string {
    return this.#storage.resolve(`${CONTAINERS}/${accountId}`);
  }

  // Sign-ins under way

  /** Its container exists from now on, so that the harness can write the credential into it. */
  async beginPending(harnessId: string, providerId = ''): Promise<string> {
    const id = randomUUID();
    await this.#storage.write(`${CONTAINERS}/${id}${PENDING}`, { pid: process.pid });
    await this.#ensureContainerHome({ id, harnessId });
    this.#pending.set(id, { id, harnessId, providerId });
    return id;
  }

  findPending(pendingId: string): Readonly<PendingSignIn> | undefined {
    return this.#pending.get(pendingId);
  }

  pendingAccount(harnessId: string, pendingId: string): HarnessAccount {
    const pending = this.#pending.get(pendingId);
    if (pending?.harnessId !== harnessId) throw new Error('The pending account no longer exists.');
    const now = Date.now();
    return {
      ...pending,
      providerName: pending.providerId,
      label: '',
      containerKind: 'managed',
      createdAt: now,
      updatedAt: now,
    };
  }

  /** Makes an account of a sign-in that was confirmed. */
  async finalizePending(
    pendingId: string,
    providerId: string,
    providerName: string,
    label = '',
  ): Promise<HarnessAccount> {
    const pending = this.#pending.get(pendingId);
    if (!pending) throw new Error('The pending account no longer exists.');
    if (isReroruvCustomProviderId(providerId))
      throw new Error('Custom base URL providers do not create authenticated accounts.');
    const account = await this.create(
      pending.harnessId,
      providerId,
      providerName,
      label.trim() || undefined,
      pending.id,
    );
    this.#pending.delete(pendingId);
    await this.#storage.remove(`${CONTAINERS}/${pendingId}${PENDING}`);
    return account;
  }

  async discardPending(pendingId: string): Promise<void> {
    if (this.#pending.delete(pendingId)) await this.#removePending(pendingId);
  }

  /** Sign-ins that the end of the app cut short may have left a credential, which nobody could use or find. */
  async removeAbandonedPending(isOtherInstance: (pid: number) => boolean): Promise<void> {
    const names = await this.#storage.list(CONTAINERS).catch(() => []);
    for (const name of names.filter((each) => each.endsWith(PENDING))) {
      const id = name.slice(0, -PENDING.length);
      const mark = await this.#storage.read(`${CONTAINERS}/${name}`).catch(() => null);
      const pid = isRecord(mark) && typeof mark.pid === 'number' ? mark.pid : 0;
      if (!this.#pending.has(id) && !isOtherInstance(pid)) await this.#removePending(id);
    }
  }

  /** One that became an account keeps its container. */
  async #removePending(id: string): Promise<void> {
    const { accounts } = await this.#store.read();
    if (!accounts.some((row) => isRecord(row) && row['id'] === id)) await this.#storage.remove(`${CONTAINERS}/${id}`);
    await this.#storage.remove(`${CONTAINERS}/${id}${PENDING}`);
  }

  // Changes

  async create(
    harnessId: string,
    providerId: string,
    providerName = providerId,
    label?: string,
    id: string = randomUUID(),
  ): Promise<HarnessAccount> {
    const now = Date.now();
    const account: HarnessAccount = {
      id,
      harnessId,
      providerId,
      providerName,
      label: label?.trim() ?? '',
      containerKind: 'managed',
      createdAt: now,
      updatedAt: now,
    };
    await this.#mutate(async (rows) => {
      account.label ||= nextGeneratedLabel(rows, harnessId, providerName);
      assertUniqueLabel(rows, harnessId, account.label);
      await this.#ensureContainerHome(account);
      return [...rows, account];
    });
    return account;
  }

  setDefault(accountId: string): Promise<HarnessAccount> {
    return this.#change(accountId, (account, rows) => {
      for (const row of rows) {
        if (row.harnessId === account.harnessId && row.providerId === account.providerId) delete row.isDefault;
      }
      account.isDefault = true;
    });
  }

  rename(accountId: string, label: string): Promise<HarnessAccount> {
    return this.#change(accountId, (account, rows) => {
      assertUniqueLabel(rows, account.harnessId, label, accountId);
      account.label = label;
    });
  }

  setHidden(accountId: string, hidden: boolean): Promise<HarnessAccount> {
    return this.#change(accountId, (account) => {
      if (hidden) account.hidden = true;
      else delete account.hidden;
    });
  }

  /** Once it is known which provider the account's credential belongs to. */
  adoptManagedCredential(accountId: string, providerId: string, providerName: string): Promise<HarnessAccount> {
    return this.#change(accountId, (account, rows) => {
      if (account.containerKind !== 'managed') throw new Error('Account not found.');
      Object.assign(account, { providerId, providerName });
      if (account.label === '' || isGeneratedLabel(account.label, account.harnessId)) {
        account.label = nextGeneratedLabel(
          rows.filter((row) => row !== account),
          account.harnessId,
          providerName,
        );
      }
    });
  }

  /** A managed account's credentials go with it; the harness's own home stays untouched. */
  async remove(accountId: string): Promise<boolean> {
    let removed = false;
    await this.#mutate(async (rows) => {
      const account = rows.find(({ id }) => id === accountId);
      if (!account) return undefined;
      if (account.containerKind === 'managed') await this.#storage.remove(`${CONTAINERS}/${account.id}`);
      removed = true;
      return rows.filter((row) => row !== account);
    });
    return removed;
  }

  async #change(
    accountId: string,
    change: (account: HarnessAccount, rows: readonly HarnessAccount[]) => void,
  ): Promise<HarnessAccount> {
    const document = await this.#mutate((rows) => {
      const account = rows.find(({ id }) => id === accountId);
      if (!account) throw new Error('Account not found.');
      change(account, rows);
      account.updatedAt = Date.now();
      return rows;
    });
    const changed = accountsIn(document).find(({ id }) => id === accountId);
    if (!changed) throw new Error('Account not found.');
    return changed;
  }

  /** The rows are copies, so a change that fails leaves nothing behind. */
  #mutate(
    change: (rows: HarnessAccount[]) => HarnessAccount[] | undefined | Promise<HarnessAccount[] | undefined>,
  ): Promise<AccountDocument> {
    return this.#store.update(async (document) => {
      const accounts = await change(accountsIn(document));
      const unknown = document.accounts.filter((row) => !isAccountRow(row));
      return accounts && { ...document, accounts: [...accounts, ...unknown] };
    });
  }

  async #forgetAcpAccounts(): Promise<void> {
    const isForeign = (row: HarnessAccount) => this.#isAcpAgentId(row.harnessId);
    if (!accountsIn(await this.#store.read()).some(isForeign)) return;
    await this.#mutate((rows) => rows.filter((row) => !isForeign(row)));
  }

  async #ensureContainerHome({ id, harnessId }: Pick<HarnessAccount, 'id' | 'harnessId'>): Promise<void> {
    await this.#storage.ensureDirectory(`${CONTAINERS}/${id}`);
    await agentRecord(harnessId)?.accounts?.prepare?.(this.containerPath(id), this.#platform);
  }

  /** Containers made before they were linked to the login keychain. */
  async #repairContainerHomes(rows: readonly HarnessAccount[]): Promise<void> {
    if (this.#platform !== 'darwin') return;
    for (const row of rows) {
      const needsMore = row.containerKind === 'managed' && agentRecord(row.harnessId)?.accounts?.prepare;
      if (!needsMore || this.#repairedHomes.has(row.id)) continue;
      this.#repairedHomes.add(row.id);
      await this.#ensureContainerHome(row);
    }
  }
}

/** Usage of a custom provider is kept under the provider's id, which names no account. */
function isReservedAccountId(accountId: string): boolean {
  return isReroruvCustomProviderId(accountId);
}

const byAge = (a: HarnessAccount, b: HarnessAccount): number => a.createdAt - b.createdAt;

function parseDocument(value: unknown): AccountDocument {
  if (!isRecord(value) || value.schemaVersion !== 1 || !Array.isArray(value.accounts))
    throw new Error('The list of accounts has a form this version does not know');
  return { ...value, schemaVersion: 1, accounts: value.accounts };
}

const accountsIn = ({ accounts }: AccountDocument): HarnessAccount[] =>
  accounts.filter(isAccountRow).map((row) => ({ ...row, providerName: row.providerName || row.providerId }));

function isAccountRow(value: unknown): value is HarnessAccount {
  return (
    isRecord(value) &&
    ['id', 'harnessId', 'providerId', 'label'].every((field) => typeof value[field] === 'string') &&
    (value.containerKind === 'managed' || value.containerKind === 'legacy-default')
  );
}
