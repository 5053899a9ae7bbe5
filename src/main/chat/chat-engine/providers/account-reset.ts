/*
 * Finds the account and driver that a thread works with, lets the driver activate a banked reset,
 * and returns the usage it reports, labelled with harness, provider and account.
 */
import type { AccountUsageTelemetry } from '../../../../lib/types/providers/account-usage.ts';
import { validateEntityId } from '../../../../lib/validation.ts';
import type { ChatEngine } from '../chat-engine.ts';
import { threadAccountId } from '../threads/thread-session.ts';

/** Spends one saved-up reset of the thread's account, at once and for good; the caller has asked the user. */
export async function activateBankedReset(
  host: ChatEngine,
  projectId: string,
  threadId: string,
): Promise<AccountUsageTelemetry | null> {
  validateEntityId(projectId, 'Project ID');
  // Awaited before the read, so that a thread still being created can be found.
  await host.threadCreation.awaitReady(threadId);
  const thread = await host.threadManager.getThread(projectId, threadId);
  const { settings } = thread ?? {};
  const harnessId = settings?.harnessId;
  if (!thread || !harnessId) return null;
  const accountId = await threadAccountId(host, thread, settings);
  const { driver, projectPath } = await host.units.turns.resolve(projectId, harnessId, threadId, accountId);
  // A driver without this method gives undefined, which ends as null, like a missing thread.
  const usage = await driver.activateBankedReset?.(projectPath);
  return usage ? { ...usage, harnessId, providerId: settings.providerId ?? harnessId, accountId } : null;
}
