import type { AgentDriver } from '../../../../lib/types/driver.ts';
import { legacyHarnessAccountId } from '../../../../lib/workspace/thread-account.ts';
import type { ChatEngine } from '../chat-engine.ts';

/** The driver of an account that is in use already; makes none. */
export function driverForRuntime(
  { drivers, state }: ChatEngine,
  harnessId: string,
  accountId?: string,
): AgentDriver | undefined {
  return !accountId || accountId.startsWith(legacyHarnessAccountId(harnessId))
    ? drivers.get(harnessId)
    : state.accountDrivers.get(accountId);
}
