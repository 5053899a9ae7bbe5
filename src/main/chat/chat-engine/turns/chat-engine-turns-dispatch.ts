import { isUsageResetWaitIssue } from '../../../../lib/providers/provider-issue.ts';
import type { AgentDriver } from '../../../../lib/types/driver.ts';
import { legacyHarnessAccountId } from '../../../accounts/harness-account-registry.ts';
import { EngineUnit } from '../engine-unit.ts';

/** What a turn is told besides the user's words. */
export class ChatEngineTurnsDispatch extends EngineUnit {
  /** The driver of an account that is in use already; makes none. */
  driverForRuntime(harnessId: string, accountId?: string): AgentDriver | undefined {
    return !accountId || accountId.startsWith(legacyHarnessAccountId(harnessId))
      ? this.host.drivers.get(harnessId)
      : this.host.state.accountDrivers.get(accountId);
  }

  /** While it waits, what else ends the session's turn is no failure. */
  isAutomaticRetryWaitActive(sessionId: string): boolean {
    const status = this.host.sessionStatuses.get(sessionId);
    return (
      status?.state === 'waiting' &&
      status.issue !== undefined &&
      (status.issue.kind === 'network' || isUsageResetWaitIssue(status.issue))
    );
  }
}
