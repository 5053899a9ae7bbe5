/*
 * Finds the driver that a harness's work runs on, and ranks the accounts that may be asked for a
 * thread's summary. A managed account gets a driver of its own, kept in accountDrivers under the
 * account's id, while other accounts share the harness's entry in the host's drivers map, which
 * for an ACP agent may have to be started first. The sign-in check asks a driver that the turns
 * unit resolves. The ranking needs no driver: it reads the account registry, the registered
 * sessions and their threads' settings.
 */
import { errorText } from '../../../../lib/error-text.ts';
import { FailureOfKind } from '../../../../lib/providers/failure-of-kind.ts';
import { harnessFailureIssue } from '../../../../lib/providers/provider-issue.ts';
import type { ProviderIssue } from '../../../../lib/providers/provider-issue.ts';
import type { AgentDriver } from '../../../../lib/types/driver.ts';
import type { HarnessAccount } from '../../../../lib/types/harness.ts';
import { INBOX_PROJECT_ID } from '../../../../lib/types/thread.ts';
import { accountForNewThreads } from '../../../../lib/workspace/thread-account.ts';
import { validateBoundedString, validateEntityId } from '../../../../lib/validation.ts';
import { OPENCODE_HARNESS_ID } from '../../../../lib/opencode-version.ts';
import { agentRecord } from '../../../drivers/agent-records.ts';
import { EngineUnit } from '../engine-unit.ts';

export type { AccountUsageTarget } from './account-usage-chain.ts';

/** The drivers of accounts, and the failures of providers. */
export class ChatEngineProvidersAccounts extends EngineUnit {
  /** An account that is gone is replaced by the harness's default one. */
  async driverForAccount(harnessId: string, accountId?: string): Promise<AgentDriver> {
    // Loads the code that a managed account's driver is made of too.
    await this.host.sharedDriver(harnessId);
    // This may put another driver in the shared map, drop OpenCode's account drivers and dispose
    // the old ones, so a lookup made before it could return a disposed driver.
    if (harnessId === OPENCODE_HARNESS_ID) this.host.units['providers-catalog'].refreshOpenCodeHarness();
    const account = await this.#resolveAccount(harnessId, accountId);
    if (account.containerKind === 'managed') return this.#managedDriver(account);
    const driver = this.host.drivers.get(harnessId) ?? (await this.#createAcpDriver(harnessId));
    if (!driver) throw new Error(`Harness driver "${harnessId}" is not available.`);
    return driver;
  }

  /**
   * Throws when the harness's record names no driver for accounts, or when the factory returns
   * none. Nothing is stored here, so after a throw the next call tries again.
   */
  #createAccountDriver(harnessId: string, environment: Record<string, string>): AgentDriver {
    if (!agentRecord(harnessId)?.accounts?.driver)
      throw new Error(`${harnessId} does not support isolated account containers.`);
    const driver = this.host.state.accountDriverFactory(harnessId, environment);
    if (!driver) throw new Error(`Harness driver "${harnessId}" is not available.`);
    return driver;
  }

  /** For a request that comes before the agents' drivers were made. */
  async #createAcpDriver(harnessId: string): Promise<AgentDriver | undefined> {
    const { acpAgents } = this.host.state;
    if (!acpAgents.isAcpAgentId(harnessId)) return undefined;
    const agent = await acpAgents.findAcpAgent(harnessId);
    if (!agent?.enabled) return undefined;
    // Looked up again because another caller may have started this agent during the await above.
    // startAcpDriver disposes the driver it finds in the map, so a second start would take away
    // the first caller's.
    return this.host.drivers.get(harnessId) ?? this.host.units['providers-catalog'].startAcpDriver(agent);
  }

  /** For a turn that failed before its harness could say why. */
  fallbackProviderIssue(harnessId: string, error: unknown, rawError?: string): ProviderIssue {
    // A FailureOfKind brings its own kind, and isUnsent is set just when that kind is not
    // 'unknown'. A rawError of blanks trims to '' and gives way to the error's own text.
    const known = error instanceof FailureOfKind ? { kind: error.kind } : {};
    return {
      ...harnessFailureIssue(error, harnessId, this.host.drivers.get(harnessId)?.name, known),
      rawError: rawError?.trim() || errorText(error).trim(),
      ...(known.kind && known.kind !== 'unknown' && { isUnsent: true }),
    };
  }

  /** Nothing when the harness cannot tell. */
  async getHarnessAuthStatus(projectId: string, harnessId: string, accountId?: string): Promise<boolean | undefined> {
    validateEntityId(projectId, 'Project ID');
    const { driver, projectPath } = await this.host.units.turns.resolve(
      projectId,
      validateBoundedString(harnessId, 'Harness ID', 1, 256),
      undefined,
      accountId,
    );
    const status = await driver.getAuthStatus?.(projectPath);
    // Undefined when the driver has no getAuthStatus or it returns nothing; false for a state
    // other than 'authenticated'.
    return status && status.state === 'authenticated';
  }

  /** Whom to ask for a summary of a thread: the credentials in use come first, the thread's own last. */
  async summaryAccountIds(
    harnessId: string,
    providerId: string,
    modelId: string,
    threadAccountId?: string,
  ): Promise<string[]> {
    // A registry that fails counts as an empty one: no account is hidden then, and the thread's
    // own is still added below.
    const rows = await this.host.state.accountRegistry.list(harnessId).catch(() => []);
    const ofProvider = rows.filter((row) => row.providerId === providerId && !row.hidden);
    const hidden = new Set(rows.flatMap((row) => (row.hidden ? row.id : [])));
    const atWork = providerId && modelId ? await this.#accountsAtWork(harnessId, providerId, modelId) : [];
    const ids = atWork.filter((id) => !hidden.has(id));
    const first = accountForNewThreads(ofProvider);
    if (first) ids.push(first.id);
    ids.push(...ofProvider.toSorted((a, b) => b.updatedAt - a.updatedAt).map(({ id }) => id));
    const own = rows.find(({ id }) => id === threadAccountId);
    // An account without a row cannot be checked, so it stays as a last resort. One whose row
    // names another provider is left out.
    if (threadAccountId && (!own || own.providerId === providerId)) ids.push(threadAccountId);
    // A Set keeps the first place of each id. With b at work, a first for new threads and b
    // updated last, the list b, a, b, a becomes b, a.
    return [...new Set(ids)];
  }

  /**
   * Without an id the first call already asked for the default, so its error goes to the caller.
   * With an id, a failure leads to one more try without it.
   */
  async #resolveAccount(harnessId: string, accountId: string | undefined): Promise<HarnessAccount> {
    const accounts = this.host.state.accountRegistry;
    try {
      return await accounts.resolve(harnessId, accountId);
    } catch (error) {
      if (accountId === undefined) throw error;
      return accounts.resolve(harnessId);
    }
  }

  /** Waits for nothing, so two callers never make two drivers for one account. */
  #managedDriver(account: HarnessAccount): AgentDriver {
    const { accountDrivers, accountRegistry } = this.host.state;
    const existing = accountDrivers.get(account.id);
    if (existing) return existing;
    const driver = this.#createAccountDriver(account.harnessId, accountRegistry.environment(account));
    this.host.attachDriver(driver);
    // Stored last, so that a throw while making or attaching the driver leaves no entry for later
    // callers to find.
    accountDrivers.set(account.id, driver);
    return driver;
  }

  /**
   * The model is taken from the thread's stored settings, which is why sessions without a thread
   * are passed over. Ids may repeat when threads share an account; the caller drops the repeats.
   */
  async #accountsAtWork(harnessId: string, providerId: string, modelId: string): Promise<string[]> {
    const ids: string[] = [];
    for (const { projectId, threadId, driverId, accountId } of this.host.sessionRegistry.values()) {
      if (driverId !== harnessId || !accountId || !threadId || projectId === INBOX_PROJECT_ID) continue;
      const settings = (await this.host.threadManager.getThread(projectId, threadId))?.settings;
      if (settings?.providerId === providerId && settings.modelId === modelId) ids.push(accountId);
    }
    return ids;
  }
}
