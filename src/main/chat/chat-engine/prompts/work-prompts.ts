import type { AgentMessage } from '../../../../lib/types/agent-message.ts';
import type { AgentDriver } from '../../../../lib/types/driver.ts';
import type { SessionRecord } from '../../../../lib/types/session.ts';
import type { ChatEngine } from '../chat-engine.ts';
import { readHarnessAccountUsage } from '../providers/account-usage-chain.ts';

/** Hands the text over, with news about moved work folders in front of it. The stored message shows what the harness was given. */
export async function deliverWorkPrompt(
  host: ChatEngine,
  projectId: string,
  threadId: string,
  message: AgentMessage,
  text: string,
  deliver: (text: string) => Promise<void>,
): Promise<void> {
  const { deliverWithWorkPathNotices } = host.state;
  if (!deliverWithWorkPathNotices) return deliver(text);
  await deliverWithWorkPathNotices({
    projectId,
    threadId,
    text,
    deliver,
    async recordTransport(sent) {
      const part = message.transportParts?.find(({ type }) => type === 'text');
      if (part?.type !== 'text') throw new Error('Outbound message has no transport text');
      const transportParts = message.transportParts?.map((each) => (each === part ? { ...part, text: sent } : each));
      await host.threadManager.upsertMessages(projectId, threadId, [
        { ...message, transportParts, transportOrigin: 'orchestrator' },
      ]);
    },
  });
}

/** When the window that stopped the session opens again. Never rejects. */
export async function deriveUsageResetRetryAt(
  host: ChatEngine,
  record: SessionRecord,
  driver: AgentDriver,
): Promise<number | undefined> {
  const { projectId, threadId, driverId: harnessId, accountId, projectPath, sessionId } = record;
  const { accountRegistry } = host.state;
  try {
    const thread = await host.threadManager.getThread(projectId, threadId);
    const providerId = thread?.settings?.providerId ?? harnessId;
    const account = await accountRegistry.resolveForProvider(harnessId, providerId, accountId);
    const usage = await readHarnessAccountUsage(host, {
      harnessId,
      providerId,
      driver,
      projectPath,
      conversationSessionId: sessionId,
      accountId: account.id,
      accountEnvironment: accountRegistry.environment(account),
    });
    const now = Date.now();
    const ahead =
      usage?.rateLimits.flatMap(({ resetsAt = 0, usedPercent = 0 }) =>
        Number.isFinite(resetsAt) && resetsAt > now ? [{ resetsAt, usedPercent }] : [],
      ) ?? [];
    const usedUp = ahead.filter(({ usedPercent }) => usedPercent >= 100);
    if (usedUp.length > 0) return Math.min(...usedUp.map(({ resetsAt }) => resetsAt));
    return ahead.length > 0 ? Math.max(...ahead.map(({ resetsAt }) => resetsAt)) : undefined;
  } catch (error) {
    host.log.dev('Auto-resume retry time derivation unavailable:', error);
    return undefined;
  }
}
