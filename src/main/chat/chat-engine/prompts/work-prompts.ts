import type { AgentProviderIssueKind } from '../../../../lib/providers/provider-issue.ts';
import type { AgentMessage } from '../../../../lib/types/agent-message.ts';
import type { AgentDriver } from '../../../../lib/types/driver.ts';
import type { SessionRecord } from '../../../../lib/types/session.ts';
import type { UndoNews } from '../../../checkpoints/turn-checkpoints.ts';
import type { ChatEngine } from '../chat-engine.ts';
import { CALL } from '../processes/chat-engine-runtime-agents.ts';
import { readHarnessAccountUsage } from '../providers/account-usage-chain.ts';

/**
 * Hands the text over, with news in front of it: work folders that were moved, and files of the thread that were undone. The
 * stored message shows what the harness was given.
 */
export async function deliverWorkPrompt(
  host: ChatEngine,
  projectId: string,
  threadId: string,
  message: AgentMessage,
  text: string,
  deliver: (text: string) => Promise<void>,
): Promise<void> {
  // An agent finds its command only where the words begin. The news waits for other words.
  if (CALL.test(text)) return deliver(text);
  const recordTransport = async (sent: string): Promise<void> => {
    const part = message.transportParts?.find(({ type }) => type === 'text');
    if (part?.type !== 'text') throw new Error('Outbound message has no transport text');
    const transportParts = message.transportParts?.map((each) => (each === part ? { ...part, text: sent } : each));
    await host.threadManager.upsertMessages(projectId, threadId, [{ ...message, transportParts }]);
  };
  const news = await host.checkpointManager.undoNews(threadId).catch((error: unknown) => {
    host.log.error('What was undone of a thread could not be read:', error);
    return undefined;
  });
  const told = news ? `[update notice]\n${undoneInWords(news)}\n\n[user message]\n${text}` : text;
  if (news) await recordTransport(told);
  const { deliverWithWorkPathNotices } = host.state;
  await (deliverWithWorkPathNotices
    ? deliverWithWorkPathNotices({ projectId, threadId, text: told, deliver, recordTransport })
    : deliver(told));
  // The agent has the message; it may only hear of this once more.
  await news?.heard().catch((error: unknown) => host.log.error('What an agent has heard of stays noted:', error));
}

const MOST_NAMED = 20;
const UNDONE = 'Your changes of these files were undone since, so read them anew:';
const REDONE = 'Your changes of these files, undone before, are there again:';
const KEPT = 'These files were changed for messages that are no longer in this conversation, so read them anew:';

/** Whether an agent has learnt from this message that files are otherwise than it knew. */
export const tellsOfUndone = ({ transportParts = [] }: AgentMessage): boolean =>
  transportParts.some(
    (part) => part.type === 'text' && [UNDONE, REDONE, KEPT].some((words) => part.text.includes(words)),
  );

function undoneInWords({ undone, redone, kept }: UndoNews): string {
  const named = (paths: readonly string[]): string => {
    const names = paths.slice(0, MOST_NAMED).map((path) => JSON.stringify(path));
    return `${names.join(', ')}${paths.length > MOST_NAMED ? ` and ${paths.length - MOST_NAMED} more` : ''}`;
  };
  const news = [
    [UNDONE, undone],
    [REDONE, redone],
    [KEPT, kept],
  ] as const;
  return news.flatMap(([words, paths]) => (paths.length > 0 ? `${words} ${named(paths)}` : [])).join('\n');
}

/** When the window that stopped the session opens again. Never rejects. */
export async function deriveUsageResetRetryAt(
  host: ChatEngine,
  record: SessionRecord,
  driver: AgentDriver,
  kind: AgentProviderIssueKind,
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
        Number.isFinite(resetsAt) && resetsAt > now ? [{ resetsAt, used: Math.min(100, usedPercent) }] : [],
      ) ?? [];
    const most = Math.max(...ahead.map(({ used }) => used));
    const times = ahead.filter(({ used }) => used === most).map(({ resetsAt }) => resetsAt);
    if (most === 100) return Math.min(...times);
    // With every window open, too many requests came at once: that passes within minutes.
    return kind === 'rate_limit' || times.length === 0 ? undefined : Math.max(...times);
  } catch (error) {
    host.log.dev('Auto-resume retry time derivation unavailable:', error);
    return undefined;
  }
}
