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

/** The account of a harness's own home. */
export const legacyHarnessAccountId = (harnessId: string): string => `${harnessId}.default`;

/**
 * The one of a provider's accounts that is named. A credential in the harness's home gets another id when it isn't the only one
 * there any more; what began before still means it.
 */
export function namedAccount(accounts: readonly HarnessAccount[], accountId?: string): HarnessAccount | undefined {
  const atHome = accounts.filter(
    ({ containerKind, harnessId }) =>
      containerKind === 'legacy-default' && legacyHarnessAccountId(harnessId) === accountId,
  );
  return accounts.find(({ id }) => id === accountId) ?? atHome.find(({ isInUse }) => isInUse) ?? atHome[0];
}

/** Of the accounts of one provider, oldest first, the one that new threads take. It is never a hidden one. */
export function accountForNewThreads(accounts: readonly HarnessAccount[]): HarnessAccount | undefined {
  const offered = accounts.filter(({ hidden }) => !hidden);
  return offered.find(({ isDefault }) => isDefault) ?? offered.find(({ isInUse }) => isInUse) ?? offered[0];
}
