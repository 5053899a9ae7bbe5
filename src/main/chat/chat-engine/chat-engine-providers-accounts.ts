/*
 * Finds the driver that serves an account and turns a provider's failure message into an issue
 * that other units can handle. Drivers come from two shared maps of the host, one by account and
 * one by harness, and the lookup changes neither. Noting the kind of work in a thread is best
 * effort, while operations on the accounts themselves reject with an error.
 */
import { classifyProviderIssue } from '../../../lib/provider-issue.ts';
import type { ProviderIssue } from '../../../lib/provider-issue.ts';
import type { AccountUsageTelemetry } from '../../../lib/types/account-usage.ts';
import type { AgentDriver } from '../../../lib/types/driver.ts';
import type { AuthoredWorkKind } from '../../../lib/types/thread.ts';
import { EngineUnit } from './engine-unit.ts';
import { notAvailable } from './not-available.ts';

export interface AccountUsageTarget {
  harnessId: string;
  providerId: string;
  accountId: string;
  accountEnvironment: Record<string, string>;
  driver: AgentDriver;
  projectPath: string;
  conversationSessionId?: string;
}

/** The drivers of accounts, and the failures of providers. */
export class ChatEngineProvidersAccounts extends EngineUnit {
  async driverForAccount(harnessId: string, accountId?: string): Promise<AgentDriver> {
    // The account's own driver wins. An account without one, like a missing or empty accountId,
    // gets the harness's driver, and the caller is not told which it received.
    const driver = (accountId ? this.host.state.accountDrivers.get(accountId) : undefined) ?? this.host.drivers.get(harnessId);
    if (!driver) throw new Error(`Harness driver "${harnessId}" is not available.`);
    return driver;
  }

  /** Starts the wait of a failed turn, or ends it. */
  async handleProviderFailure(_sessionId: string, _issue: ProviderIssue, _error?: string): Promise<void> {
    throw notAvailable('Handling the failure of a provider');
  }

  fallbackProviderIssue(harnessId: string, message: string, rawError?: string): ProviderIssue {
    // The kind is judged from message alone; rawError is only carried along. The issue is marked
    // retryable whatever kind comes out.
    return { kind: classifyProviderIssue(message), message, rawError, harnessId, retryable: true };
  }

  async removeHarnessAccount(_accountId: string): Promise<boolean> {
    throw notAvailable('Removing an account');
  }

  /** Never fails. */
  async readHarnessAccountUsage(_target: AccountUsageTarget): Promise<AccountUsageTelemetry | undefined> {
    throw notAvailable('Reading the usage of an account');
  }

  async getHarnessAuthStatus(_projectId: string, _harnessId: string, _accountId?: string): Promise<boolean | undefined> {
    throw notAvailable('Asking whether somebody is signed in');
  }

  async rememberAuthoredWorkKind(projectId: string, threadId: string, kind: AuthoredWorkKind): Promise<void> {
    // A rejected write is swallowed, so failed bookkeeping cannot fail the caller's turn; the
    // await still holds the caller until the write has settled.
    await this.host.threadManager.recordAuthoredWorkKind(projectId, threadId, kind).catch(() => undefined);
  }
}
