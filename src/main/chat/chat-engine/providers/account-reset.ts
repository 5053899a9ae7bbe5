import type { AccountUsageTelemetry } from '../../../../lib/types/providers/account-usage.ts';
import { validateEntityId } from '../../../../lib/validation.ts';
import type { ChatEngine } from '../chat-engine.ts';

/** Spends one saved-up reset of the thread's account, at once and for good; the caller has asked the user. */
export async function activateBankedReset(
  host: ChatEngine,
  projectId: string,
  threadId: string,
): Promise<AccountUsageTelemetry | null> {
  validateEntityId(projectId, 'Project ID');
  await host.threadCreation.awaitReady(threadId);
  const settings = (await host.threadManager.getThread(projectId, threadId))?.settings;
  const harnessId = settings?.harnessId;
  if (!harnessId) return null;
  const { id: accountId } = await host.state.accountRegistry.resolveForProvider(
    harnessId,
    settings.providerId,
    settings.accountId,
  );
  const { driver, projectPath } = await host.units.turns.resolve(projectId, harnessId, threadId, accountId);
  const usage = await driver.activateBankedReset?.(projectPath);
  return usage ? { ...usage, harnessId, providerId: settings.providerId ?? harnessId, accountId } : null;
}
