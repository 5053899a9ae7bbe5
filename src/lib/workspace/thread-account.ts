import { DEFAULT_AGENT_ID } from '../agents.ts';
import type { HarnessAccount } from '../types/harness.ts';
import type { Thread, ThreadSettings } from '../types/thread.ts';

/** The account that was chosen for a thread, or else the one it began with; nothing before it has begun with the harness. */
export function accountOfThread(
  thread: Pick<Thread, 'sessionHarnessId' | 'sessionAccountId'> | undefined,
  { harnessId = DEFAULT_AGENT_ID, accountId }: Pick<ThreadSettings, 'harnessId' | 'accountId'>,
): string | undefined {
  return accountId ?? ((thread?.sessionHarnessId ?? harnessId) === harnessId ? thread?.sessionAccountId : undefined);
}

/** Of the accounts of one provider, oldest first, the one that new threads take. It is never a hidden one. */
export function accountForNewThreads(accounts: readonly HarnessAccount[]): HarnessAccount | undefined {
  const offered = accounts.filter(({ hidden }) => !hidden);
  return offered.find(({ isDefault }) => isDefault) ?? offered.find(({ isInUse }) => isInUse) ?? offered[0];
}
